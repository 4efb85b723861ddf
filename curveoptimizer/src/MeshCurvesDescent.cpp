/*
 * Moves the points of curves downhill on an Energy, step by step, until they hardly move or the
 * iterations run out. ProjectedGradientDescent sweeps over units whose points lie on a mesh: for
 * each, Move takes a step against the gradient and lets the Walker bring the points back to the
 * mesh, with a step length that is either fixed or found by ComputeOptimalStepSize.
 * GradientDescent does the same for plain points without a mesh.
 */
#include "MeshCurvesDescent.h"

#include <algorithm>
#include <cmath>
#include <ostream>
#include <utility>

#include "QORZULOutput.h"

namespace Poly::MeshCurves {

namespace {

constexpr int MostTrials = 25;
constexpr double LeastGain = 0.1;  ///< of what the gradient promises
/// Of the first step. A step that the search has brought down to it is taken in any case.
constexpr double LeastStep = 1e-3;

struct Sample {
  Sample(const Walker& walker, const Energy& energy, const std::vector<PointLocation>& locations) {
    for (const PointLocation& location : locations) {
      points.push_back(location.position);
      // Normals stay empty without a curvature weight, and the energy then skips its bending term.
      if (energy.curvature != 0) normals.push_back(walker.ComputeNormal(location));
    }
  }
  std::vector<QORMathPoint> points;
  std::vector<QORMathVector> normals;
};

double SquareNorm(const std::vector<QORMathVector>& gradient) {
  double square = 0;
  for (const QORMathVector& part : gradient) square += part.SquareNorm();
  return square;
}

double SquareDistance(const std::vector<PointLocation>& from, const std::vector<PointLocation>& to) {
  double square = 0;
  for (std::size_t i = 0; i < from.size(); ++i) square += from[i].position.SquareDistanceTo(to[i].position);
  return square;
}

}  // namespace

double Descent::ComputeEnergy(const Energy& energy, const std::vector<PointLocation>& points) const {
  const Sample sample(walker, energy, points);
  return energy.ComputeEnergy(sample.points, sample.normals);
}

std::vector<QORMathVector> Descent::ComputeGradient(const Unit& unit) const {
  const Sample sample(walker, unit.energy, unit.points);
  return unit.energy.ComputeGradient(sample.points, sample.normals);
}

// Works on a copy, so that the step search can reject the result and try again from the same
// points. Points with a zero gradient, such as fixed ends, are not projected at all.
std::vector<PointLocation> Descent::Move(const Unit& unit, const std::vector<QORMathVector>& gradient) const {
  const auto project = unit.staysOnBoundary ? &Walker::SlideAlongBoundary : &Walker::StrongProjection;
  std::vector<PointLocation> moved = unit.points;
  for (std::size_t i = 0; i < moved.size(); ++i)
    if (gradient[i] != QORMathVector())
      (walker.*project)(moved[i], moved[i].position - gradient[i] * unit.step, stopDistance);
  return moved;
}

HRESULT Descent::ComputeOptimalStepSize(Unit& unit, const std::vector<QORMathVector>& gradient) const {
  const double before = ComputeEnergy(unit.energy, unit.points), leastStep = LeastStep * stepSize;
  for (int trial = 0; trial < MostTrials; ++trial) {
    std::vector<PointLocation> moved = Move(unit, gradient);
    // Only the part of the gradient that lies in the mesh can pay: that which has moved the points.
    const double slope = SquareDistance(unit.points, moved) / (unit.step * unit.step);
    // With a step of 0.5 and a summed square movement of 0.04, the slope is 0.16, so the energy
    // must fall by at least 0.1 * 0.5 * 0.16 = 0.008.
    if (unit.step <= leastStep ||
        ComputeEnergy(unit.energy, moved) <= before - LeastGain * unit.step * slope) {
      unit.points = std::move(moved);
      return S_OK;
    }
    unit.step = std::max(unit.step / 2, leastStep);
  }
  QORZULOutput::GetOut() << "STEP OPTIMIZATION FAILED!\n";
  return S_FALSE;
}

void Descent::ProjectedGradientDescent(std::vector<Unit>& units,
                                       const std::function<void(int, int)>& afterSweep) const {
  for (Unit& unit : units) unit.step = stepSize;
  const int nbUnits = static_cast<int>(units.size());
  bool lastSharpness = true;
  for (int sweep = 1, nbDone = 0; nbDone < nbUnits; ++sweep) {
    for (Unit& unit : units) {
      if (unit.isConverged) continue;
      const std::vector<PointLocation> before = unit.points;
      // The search starts afresh whenever tension comes or goes from one unit to the next.
      if (std::exchange(lastSharpness, unit.isSharp) != unit.isSharp) unit.step = stepSize;
      if (optimStepSize)
        ComputeOptimalStepSize(unit, ComputeGradient(unit));
      else
        unit.points = Move(unit, ComputeGradient(unit));
      // The residue is taken over all points of the unit together: 100 points that move 0.001 each
      // give 0.01.
      unit.isConverged = std::sqrt(SquareDistance(before, unit.points)) < maxResidue;
    }
    // At the last permitted sweep every unit counts as done, converged or not, which ends the
    // loop.
    const auto isDone = [&](const Unit& unit) { return unit.isConverged || sweep >= nbMaxIters; };
    nbDone = static_cast<int>(std::count_if(units.begin(), units.end(), isDone));
    afterSweep(sweep, nbDone);
  }
}

HRESULT Descent::GradientDescent(const Energy& energy, std::vector<QORMathPoint>& points) const {
  for (int iteration = 0; iteration < nbMaxIters; ++iteration) {
    // Without normals the curvature weight has no effect here.
    const std::vector<QORMathVector> gradient = energy.ComputeGradient(points, {});
    for (std::size_t i = 0; i < points.size(); ++i) points[i] -= gradient[i] * stepSize;
    if (stepSize * std::sqrt(SquareNorm(gradient)) <= maxResidue) return S_OK;
  }
  // The points keep the positions of the last iteration.
  return S_FALSE;
}

}  // namespace Poly::MeshCurves
