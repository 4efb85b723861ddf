#pragma once

#include "QORMathBox.h"
#include "QORPolyMathSurface.h"

/// Finds the box around a whole analytic surface.
class QOR_EXPORT QORPolyMathSurfaceBVComputeVisitor {
 public:
  /// The limit of a coordinate in which a surface has no end: a float still holds it, and twice as much.
  static constexpr double Unbounded = 1e38;

  /// Boxes are wider than the surface by the tolerance, on each side.
  explicit QORPolyMathSurfaceBVComputeVisitor(double tolerance) : _tolerance(tolerance) {}

  /// Gives the box. Returns E_FAIL, and leaves the box as it was, without a surface and for one of an unknown
  /// kind.
  HRESULT ComputeAABB(const QORPolyMathSurface* surface, QORMathBox& box) const;

 private:
  double _tolerance;
};
