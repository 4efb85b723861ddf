#pragma once

#include <span>

#include "QORPolyGeometricForm.h"

namespace Poly::Builders {

/// A plane, sphere, cylinder or cone, ready for quick questions.
struct PolyForm {
  QORPolyGeometricForm::Kind kind = QORPolyGeometricForm::Other;
  QORMathPoint origin;          ///< on the plane or axis, the centre, the apex
  QORMathVector direction;      ///< unit normal or axis; that of a cone leads into it
  double radius = 0;            ///< of spheres and cylinders
  double cosine = 1, sine = 0;  ///< of the cone's half angle

  /// Signed distance from the form.
  double DistanceTo(const QORMathPoint& point) const {
    const QORMathVector v = point - origin;
    if (kind == QORPolyGeometricForm::Plane) return v * direction;
    if (kind == QORPolyGeometricForm::Sphere) return v.Norm() - radius;
    const double height = v * direction;
    return (v - direction * height).Norm() * cosine - height * sine - radius;
  }
  /// The direction in which the distance grows.
  QORMathVector GetNormalAt(const QORMathPoint& point) const {
    const QORMathVector v = point - origin;
    if (kind == QORPolyGeometricForm::Plane) return direction;
    if (kind == QORPolyGeometricForm::Sphere) return v.Normalized();
    return (v - direction * (v * direction)).Normalized() * cosine - direction * sine;
  }

  /// The sphere that touches a cylinder or cone all around, at the height of one of its points.
  PolyForm GetTouchingSphere(const QORMathPoint& point) const;

  /// How many numbers determine the form.
  int GetNbFreedoms() const;

  static PolyForm Plane(const QORMathPoint& point, const QORMathVector& unitNormal);
  // These answer false when the input does not determine the form.
  static bool Sphere(const QORMathPoint (&on)[4], PolyForm& form);
  /// Through the facets beside a line that runs along the axis: its point, its far ends on both sides, and
  /// the facets' unit normals.
  static bool Cylinder(const QORMathPoint& middle, const QORMathPoint& before, const QORMathPoint& after,
                       const QORMathVector& n1, const QORMathVector& n2, PolyForm& form);
  /// A cylinder or cone, about through the points and along the facets, given by a point and the unit normal
  /// of each.
  static bool Around(QORPolyGeometricForm::Kind kind, std::span<const QORMathPoint> points,
                     std::span<const QORMathPoint> onFacets, std::span<const QORMathVector> normals,
                     PolyForm& form);

  /// Moves and bends the form towards the points, by least squares.
  bool FitTo(std::span<const QORMathPoint> points);

  QORPolyGeometricForm GetGeometricForm() const;
};

}  // namespace Poly::Builders
