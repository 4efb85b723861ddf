#include "MeshCurvesCrossings.h"

#include <algorithm>
#include <array>
#include <map>
#include <set>
#include <utility>

namespace Poly::MeshCurves {

namespace {

/// Below this sine two bars count as parallel, and within this share of a bar a crossing counts as its end.
constexpr double Negligible = 1e-9;

struct Bar {
  std::size_t curve, index;  ///< it starts at the point of this index
  QORMathPoint start;
  QORMathVector way;
  double low, high;  ///< the range of its projection on the line along which its triangle is swept
};

/// Leaves out the bars that run along a side of a triangle, since nothing can cross them inside it.
std::map<int, std::vector<Bar>> GetBarsByTriangle(const Walker& walker, const std::vector<Points>& curves) {
  std::map<int, std::vector<Bar>> bars;
  for (std::size_t curve = 0; curve < curves.size(); ++curve)
    for (std::size_t i = 0; i + 1 < curves[curve].size(); ++i) {
      const PointLocation from = walker.Locate(curves[curve][i]), to = walker.Locate(curves[curve][i + 1]);
      std::set<int> carriers(from.vertices.begin(), from.vertices.end());
      carriers.insert(to.vertices.begin(), to.vertices.end());
      carriers.erase(0);
      if (carriers.size() != 3) continue;
      std::array<int, 3> corners;
      std::copy(carriers.begin(), carriers.end(), corners.begin());
      const QORMathPoint origin = walker.At(corners[0]);
      const QORMathVector side = walker.At(corners[1]) - origin;
      const double first = (from.position - origin) * side, second = (to.position - origin) * side;
      if (const int triangle = walker.FindTriangle(corners))
        bars[triangle].push_back({curve, i, from.position, to.position - from.position,
                                  std::min(first, second), std::max(first, second)});
    }
  return bars;
}

}  // namespace

void AddCrossings(const Walker& walker, std::vector<Points>& curves) {
  // For each curve the new points, by the index of their bar and their parameter on it.
  std::vector<std::map<std::pair<std::size_t, double>, QORPolyMeshPointDef>> added(curves.size());
  for (auto& [triangle, bars] : GetBarsByTriangle(walker, curves)) {
    std::stable_sort(bars.begin(), bars.end(), [](const Bar& a, const Bar& b) { return a.low < b.low; });
    for (auto a = bars.begin(); a != bars.end(); ++a)
      for (auto b = a + 1; b != bars.end() && b->low <= a->high; ++b) {
        const QORMathVector normal = a->way ^ b->way, offset = b->start - a->start;
        if (normal.Norm() <= Negligible * a->way.Norm() * b->way.Norm()) continue;
        const double onA = (offset ^ b->way) * normal / normal.SquareNorm(),
                     onB = (offset ^ a->way) * normal / normal.SquareNorm();
        if (std::min(onA, onB) < Negligible || std::max(onA, onB) > 1 - Negligible) continue;
        const QORPolyMeshPointDef crossing = walker.Define({a->start + a->way * onA, {}, triangle});
        added[a->curve][{a->index, onA}] = crossing;
        added[b->curve][{b->index, onB}] = crossing;
      }
  }
  for (std::size_t curve = 0; curve < curves.size(); ++curve) {
    for (std::size_t i = 0; i < curves[curve].size(); ++i) added[curve][{i, 0.0}] = curves[curve][i];
    curves[curve].clear();
    for (const auto& [place, point] : added[curve]) curves[curve].push_back(point);
  }
}

}  // namespace Poly::MeshCurves
