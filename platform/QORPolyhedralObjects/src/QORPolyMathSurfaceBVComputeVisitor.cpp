/*
 * Computes a box around a whole mathematical surface, one coordinate at a time, as its origin plus
 * and minus a reach and the tolerance. Where the surface has no limit, or none is worked out for
 * its kind, the box is unbounded in that coordinate.
 */
#include "QORPolyMathSurfaceBVComputeVisitor.h"

#include <cmath>

namespace {

/// Returns how far a circle of radius 1 about an axis of length 1 reaches in one coordinate.
double GetReachOfCircle(const QORMathVector& axis, int coordinate) {
  // About the axis 0 0 1 the circle reaches 1 in x and y and 0 in z. Rounding can push the square
  // above 1, hence the lower limit.
  return std::sqrt(std::max(0.0, 1 - axis[coordinate] * axis[coordinate]));
}

}  // namespace

HRESULT QORPolyMathSurfaceBVComputeVisitor::ComputeAABB(const QORPolyMathSurface* surface,
                                                        QORMathBox& box) const {
  if (!surface || surface->kind == QORPolyMathSurface::Other) return E_FAIL;
  const QORMathVector axis = surface->direction.Normalized();
  QORMathPoint low, high;
  for (int i = 0; i < 3; ++i) {
    double reach = Unbounded;
    // A torus about z with radius 5 and second radius 1 reaches 6 in x and y, but 1 in z. A
    // cylinder is limited only in coordinates in which its axis does not run at all.
    if (surface->kind == QORPolyMathSurface::Sphere)
      reach = surface->radius;
    else if (surface->kind == QORPolyMathSurface::Torus)
      reach = surface->radius * GetReachOfCircle(axis, i) + surface->second;
    else if (surface->kind == QORPolyMathSurface::Cylinder && axis[i] == 0)
      reach = surface->radius;
    low[i] = reach < Unbounded ? surface->origin[i] - reach - _tolerance : -Unbounded;
    high[i] = reach < Unbounded ? surface->origin[i] + reach + _tolerance : Unbounded;
  }
  box = QORMathBox(low, high);
  return S_OK;
}
