/*
 * Computes the energy of a curve given as points, and its gradient. Sum goes over the points once
 * and adds up squared bar lengths (tension), squared distances from the surfaces (canonics) and
 * squared bends within the mesh surface (curvature), each times its weight. ComputeEnergy and
 * ComputeGradient both rely on it, so value and gradient stay consistent.
 */
#include "MeshCurvesEnergy.h"

#include <cmath>

namespace Poly::MeshCurves {

// The distance is signed, and the direction is that in which it grows fastest, so Sum can use it
// as the derivative.
double ComputeDistance(const QORPolyMathSurface& surface, const QORMathPoint& point,
                       QORMathVector& direction) {
  const QORMathVector offset = point - surface.origin, axis = surface.direction.Normalized();
  const double height = offset * axis;
  const QORMathVector radial = offset - axis * height, outwards = radial.Normalized();
  switch (surface.kind) {
    case QORPolyMathSurface::Plane:
      direction = axis;
      return height;
    case QORPolyMathSurface::Sphere:
      direction = offset.Normalized();
      return offset.Norm() - surface.radius;
    case QORPolyMathSurface::Cylinder:
      direction = outwards;
      return radial.Norm() - surface.radius;
    // With a half angle of 45 degrees, a point 3 from the axis at height 1 gets (3 - 1) * 0.707 =
    // 1.41.
    case QORPolyMathSurface::Cone:  // both halves of it
      direction =
          outwards * std::cos(surface.second) - axis * std::copysign(std::sin(surface.second), height);
      return offset * direction;
    case QORPolyMathSurface::Torus: {
      const QORMathVector fromRing = offset - outwards * surface.radius;
      direction = fromRing.Normalized();
      return std::hypot(radial.Norm() - surface.radius, height) - surface.second;
    }
    default:
      // An unknown kind adds neither energy nor pull.
      direction = {};
      return 0;
  }
}

HRESULT Energy::NormalizeWeights() {
  const double sum = tension + canonics + curvature;
  // Written this way, the test also turns away a sum that is not a number; the weights then stay
  // as they were.
  if (!(sum > 0)) return S_FALSE;
  for (double* const weight : {&tension, &canonics, &curvature}) *weight /= sum;
  return S_OK;
}

// Adds to the gradient, which needs a zeroed slot for each point; null asks for the energy alone.
double Energy::Sum(const std::vector<QORMathPoint>& p, const std::vector<QORMathVector>& normals,
                   QORMathVector* gradient) const {
  const std::size_t n = p.size();
  const auto isFree = [&](std::size_t i) { return !hasFixedEnds || (i > 0 && i + 1 < n); };
  const auto pull = [&](std::size_t i, const QORMathVector& term) {
    if (gradient && isFree(i)) gradient[i] += term;
  };
  double energy = 0;
  for (std::size_t i = 0; i < n; ++i) {
    const std::size_t next = (i + 1) % n, previous = (i + n - 1) % n;
    // In an open curve the last point wraps to next = 0, which fails next > i, so no bar closes
    // it.
    if (tension != 0 && (isClosed || next > i)) {
      const QORMathVector bar = p[next] - p[i];
      energy += tension * bar.SquareNorm();
      pull(i, bar * (-2 * tension));
      pull(next, bar * (2 * tension));
    }
    if (curvature != 0 && !normals.empty() && n >= 3 && (isClosed || (previous < i && next > i))) {
      // The part of the second difference that lies in the surface.
      const QORMathVector second = (p[next] - p[i]) + (p[previous] - p[i]);
      // The normal is held constant in the derivative, hence the factors 2, -4 and 2 below.
      const QORMathVector bend = second - normals[i] * (second * normals[i]);
      energy += curvature * bend.SquareNorm();
      pull(previous, bend * (2 * curvature));
      pull(i, bend * (-4 * curvature));
      pull(next, bend * (2 * curvature));
    }
    // Fixed ends still count in the bars and bends above, but their distance from the surfaces
    // does not.
    if (!isFree(i)) continue;
    for (const QORPolyMathSurface* const surface : surfaces) {
      QORMathVector direction;
      const double distance = ComputeDistance(*surface, p[i], direction);
      energy += canonics * distance * distance;
      pull(i, direction * (2 * canonics * distance));
    }
  }
  return energy;
}

double Energy::ComputeEnergy(const std::vector<QORMathPoint>& points,
                             const std::vector<QORMathVector>& normals) const {
  return Sum(points, normals, nullptr);
}

std::vector<QORMathVector> Energy::ComputeGradient(const std::vector<QORMathPoint>& points,
                                                   const std::vector<QORMathVector>& normals) const {
  std::vector<QORMathVector> gradient(points.size());
  Sum(points, normals, gradient.data());
  return gradient;
}

}  // namespace Poly::MeshCurves
