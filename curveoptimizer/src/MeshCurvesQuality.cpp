// How smooth the curves of a body are, and how well they fit their canonic surfaces.
#include "MeshCurvesQuality.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <ostream>
#include <set>
#include <utility>
#include <vector>

#include "MeshCurvesCurves.h"
#include "MeshCurvesEnergy.h"
#include "QORMathConstants.h"
#include "QORPolyBodyMeshCurveOptimizer.h"
#include "QORPolyCellQueries.h"
#include "QORZULOutput.h"

namespace Poly::MeshCurves {

namespace {

// With nothing to count the share is NaN, and every `<`, `>` or `<=` on it is false.
// `ComputeCanonicsTolerance` relies on that to get out of its loops.
double Share(std::size_t part, std::size_t all) {
  return all ? static_cast<double>(part) / all : std::numeric_limits<double>::quiet_NaN();
}

/// For each point that has canonics, the largest distance to them. A vertex counts once.
std::vector<double> GetCanonicsDistances(const QORPolyBody& body) {
  std::vector<double> distances;
  const auto measure = [&](const QORMathPoint& point, const Surfaces& surfaces) {
    double largest = 0;
    for (const QORPolyMathSurface* const surface : surfaces) {
      QORMathVector direction;
      const double distance = ComputeDistance(*surface, point, direction);
      const bool isSigned =
          surface->kind == QORPolyMathSurface::Sphere || surface->kind == QORPolyMathSurface::Cylinder;
      largest = std::max(largest, isSigned ? distance : std::abs(distance));
    }
    if (!surfaces.empty()) distances.push_back(largest);
  };
  std::set<const QORPolyVertex*> seen;
  for (const QORPolyEdge* const edge : body.GetEdges()) {
    const QORPolyMeshCurve* const curve = GetMeshCurve(edge);
    if (!curve) continue;
    const Surfaces own = GetCurveCanonics(*curve);
    const std::vector<QORMathPoint> points = GetPositions(*curve);
    for (std::size_t i = 0; i < points.size(); ++i) {
      // Tells the ends of the curve from the points between them. A curve with a single point
      // counts it as the start.
      const QORPolyVertex* const vertex = i == 0                   ? edge->GetStartVertex()
                                          : i + 1 == points.size() ? edge->GetEndVertex()
                                                                   : nullptr;
      // Points between the ends, and all points of a closed curve, are measured against the
      // canonics of the curve. A vertex where open curves meet has canonics of its own, and is
      // measured only for the first curve that reaches it.
      if (!vertex || curve->IsClosed())
        measure(points[i], own);
      else if (seen.insert(vertex).second)
        measure(points[i], GetVertexCanonics(*vertex));
    }
  }
  return distances;
}

double GetShareWithin(const std::vector<double>& distances, double tolerance) {
  return Share(std::count_if(distances.begin(), distances.end(),
                             [&](double distance) { return distance <= tolerance; }),
               distances.size());
}

}  // namespace

// First by decades, then by bisection.
double ComputeCanonicsTolerance(const QORPolyBody& body, double resolution) {
  // The tolerance sought is one that about half of the measured points keep. Any share from 0.49
  // to 0.51 will do.
  constexpr double TooFew = 0.49, TooMany = 0.51, Largest = 1e5;
  constexpr int MostBisections = 60;  // the share is a step function, and may jump over the half
  const std::vector<double> distances = GetCanonicsDistances(body);
  double low = 10 * resolution, high = 1;
  // Raises both bounds until enough points lie within the upper one. If 30% lie within 1 and 70%
  // within 10, low becomes 1 and high 10. An empty list skips both loops and ends the bisection at
  // once, halfway between 10 * resolution and 1.
  while (GetShareWithin(distances, high) < TooFew) {
    low = std::exchange(high, 10 * high);
    if (high > Largest) return high;
  }
  // Runs only if the first loop left `low` alone, since a raised `low` holds too few points.
  // `high` follows it down, so the two still enclose the half.
  while (GetShareWithin(distances, low) > TooMany) {
    high = std::exchange(low, low / 10);
    if (low < resolution / 10) return low;
  }
  double middle = high;
  for (int i = 0; i < MostBisections; ++i) {
    middle = (low + high) / 2;
    const double share = GetShareWithin(distances, middle);
    // The share cannot fall as the tolerance grows, so too many points within `middle` means that
    // the upper bound has to come down.
    if (!(share > TooMany || share < TooFew)) break;
    (share > TooMany ? high : low) = middle;
  }
  if (middle < resolution)
    QORZULOutput::GetOut() << "CANONIC TOLERANCE IS TOO SMALL! CANONICS ARE WELL FIT!\n";
  return std::max(middle, resolution);
}

}  // namespace Poly::MeshCurves

using namespace Poly::MeshCurves;

double QORPolyBodyMeshCurveOptimizer::ComputeRegularityQuality(zul::SharedPtr<QORPolyBody> body) const {
  std::size_t nbTurns = 0, nbSmooth = 0;
  for (int i = 1; body && i <= body->GetNbEdges(); ++i) {
    // Without a curve the list of turns stays empty, so the loop below never touches the null
    // pointer.
    const QORIPolyCurve* const curve = Poly::GetCurve(body->GetEdge(i));
    const std::vector<double> turns = curve ? GetTurns(*curve) : std::vector<double>();
    for (std::size_t k = 0; k < turns.size(); ++k)
      nbSmooth += turns[k] <= (curve->IsClosed() && k + 1 == turns.size() ? RegularityTolerance : QORPIBY4);
    nbTurns += turns.size();
  }
  return Share(nbSmooth, nbTurns);
}

double QORPolyBodyMeshCurveOptimizer::ComputeCanonicsQuality(zul::SharedPtr<QORPolyBody> body) const {
  return GetShareWithin(body ? GetCanonicsDistances(*body) : std::vector<double>(), CanonicsTolerance);
}
