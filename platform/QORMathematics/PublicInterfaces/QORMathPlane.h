#pragma once

#include "QORMathDirection.h"
#include "QORMathPoint.h"
#include "QORMathPoint2D.h"

/// A plane with a frame of its own: u and v run along two orthonormal directions whose cross product is the
/// normal, so that what turns counter-clockwise about the normal does so in (u, v).
class QOR_EXPORT QORMathPlane {
 public:
  /// The plane z = 0.
  QORMathPlane() = default;
  /// The normal may have any length but 0: that makes no plane, its normal stays 0, and operators refuse it.
  QORMathPlane(const QORMathPoint& origin, const QORMathVector& normal);
  /// The directions have to be orthonormal.
  QORMathPlane(const QORMathPoint& origin, const QORMathVector& first, const QORMathVector& second)
      : _origin(origin), _first(first), _second(second), _normal(first ^ second) {}
  /// Through three points; the normal sees them turn counter-clockwise.
  QORMathPlane(const QORMathPoint& p, const QORMathPoint& q, const QORMathPoint& r)
      : QORMathPlane(p, (q - p) ^ (r - p)) {}

  const QORMathPoint& GetOrigin() const { return _origin; }
  const QORMathVector& GetNormal() const { return _normal; }
  void GetDirections(QORMathVector& first, QORMathVector& second) const { first = _first, second = _second; }

  void Project(const QORMathPoint& p, double& u, double& v) const {
    u = (p - _origin) * _first, v = (p - _origin) * _second;
  }
  /// The plane's point closest to p.
  QORMathPoint Project(const QORMathPoint& p) const { return p - _normal * SignedDistanceTo(p); }
  QORMathPoint EvalPoint(double u, double v) const { return _origin + _first * u + _second * v; }

  /// Above 0 on the normal's side.
  double SignedDistanceTo(const QORMathPoint& p) const { return (p - _origin) * _normal; }
  double DistanceTo(const QORMathPoint& p) const { return std::abs(SignedDistanceTo(p)); }

 private:
  QORMathPoint _origin;
  QORMathVector _first{1, 0, 0}, _second{0, 1, 0}, _normal{0, 0, 1};
};
