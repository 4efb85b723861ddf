#pragma once

#include <functional>
#include <vector>

#include "MeshCurvesEnergy.h"

namespace Poly::MeshCurves {

/// The points that move together: those of a curve, or that of a vertex.
struct Unit {
  std::vector<PointLocation> points;
  Energy energy;
  bool isSharp = false;  ///< its curve had a sharp turn when the stage began
  bool isConverged = false;
  bool staysOnBoundary = false;  ///< its points lie on the boundary of the mesh
  double step = 0;
};

/// Gradient descent whose steps are projected back onto the mesh.
struct Descent {
  const Walker& walker;
  double stepSize, maxResidue;
  int nbMaxIters;
  bool optimStepSize;
  double stopDistance;  ///< of the projection

  /// Sweep after sweep, each unit that still moves takes one step. `afterSweep` gets the number of sweeps and
  /// of the units that are done.
  void ProjectedGradientDescent(std::vector<Unit>& units,
                                const std::function<void(int, int)>& afterSweep) const;
  /// Halves the step until the energy falls by a tenth of what the gradient promises (the rule of Armijo),
  /// and takes it. S_FALSE, with the points as they were, when 25 trials are not enough.
  HRESULT ComputeOptimalStepSize(Unit& unit, const std::vector<QORMathVector>& gradient) const;
  /// Moves points freely in space, with the first step size. S_FALSE when the iterations run out.
  HRESULT GradientDescent(const Energy& energy, std::vector<QORMathPoint>& points) const;

  double ComputeEnergy(const Energy& energy, const std::vector<PointLocation>& points) const;
  std::vector<QORMathVector> ComputeGradient(const Unit& unit) const;

 private:
  std::vector<PointLocation> Move(const Unit& unit, const std::vector<QORMathVector>& gradient) const;
};

}  // namespace Poly::MeshCurves
