#pragma once

#include <vector>

#include "MeshCurvesCurves.h"
#include "MeshCurvesWalker.h"

namespace Poly::MeshCurves {

/// Returns the distance of a point from an analytic surface: below 0 inside a sphere, cylinder, cone or torus
/// and behind a plane, and 0 for other kinds. `direction` gets its gradient, which is zero where there is
/// none.
double ComputeDistance(const QORPolyMathSurface& surface, const QORMathPoint& point,
                       QORMathVector& direction);

/// What the descent lowers for the points of one curve, or for the one point of a vertex.
struct Energy {
  double tension = 0, canonics = 0, curvature = 0;  ///< the weights; 0 switches a term off
  Surfaces surfaces = {};
  bool isClosed = false;
  bool hasFixedEnds = false;  ///< the first and the last point do not move

  /// Makes the sum of the weights 1. S_FALSE, and no change, when it is not above 0.
  HRESULT NormalizeWeights();

  /// The normals are those of the mesh at the points. Without them curvature is left out.
  double ComputeEnergy(const std::vector<QORMathPoint>& points,
                       const std::vector<QORMathVector>& normals) const;
  /// By the points, with the normals held fixed; zero at fixed ends.
  std::vector<QORMathVector> ComputeGradient(const std::vector<QORMathPoint>& points,
                                             const std::vector<QORMathVector>& normals) const;

 private:
  /// Returns the energy, and adds its gradient unless that is null.
  double Sum(const std::vector<QORMathPoint>& points, const std::vector<QORMathVector>& normals,
             QORMathVector* gradient) const;
};

}  // namespace Poly::MeshCurves
