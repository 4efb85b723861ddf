#pragma once

#include <array>
#include <span>

#include "QORMathPoint.h"

/// A box that lies freely in space: centre, three orthonormal directions (right-handed) and half of the
/// extent along each. The first direction is that of the largest extent, the earlier one of equal ones.
class QOR_EXPORT QORMathOBB {
 public:
  /// Empty: contains nothing.
  QORMathOBB() = default;
  explicit QORMathOBB(std::span<const QORMathPoint> points) { DefineElements(points); }
  /// The smallest box of the points along two orthonormal directions and their cross product.
  QORMathOBB(std::span<const QORMathPoint> points, const QORMathVector& first, const QORMathVector& second);
  QORMathOBB(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c);

  /// A tight box around the points, the same for the same list; their order may matter where the shape leaves
  /// the directions open.
  void DefineElements(std::span<const QORMathPoint> points);

  bool IsEmpty() const { return _halfExtents.x < 0.0; }
  const QORMathPoint& GetCenter() const { return _center; }
  const QORMathVector& GetDirection(int axis) const { return _directions[axis]; }  ///< axis 0 to 2
  const QORMathVector& GetHalfExtents() const { return _halfExtents; }
  /// Bits 0, 1 and 2 of a corner's number say on which side it lies along each direction.
  std::array<QORMathPoint, 8> GetCorners() const;
  /// The surface belongs to the box.
  bool IsContaining(const QORMathPoint& p, double tolerance = 0.0) const;

 private:
  QORMathPoint _center;
  QORMathVector _directions[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  QORMathVector _halfExtents{-1, -1, -1};
};

using QORMathOBBBase = QORMathOBB;
