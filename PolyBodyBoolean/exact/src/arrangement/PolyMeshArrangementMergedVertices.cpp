/*
 * Reduces a list of vertex keys to one key per distinct point and records in numbers which one
 * each original entry became. Equal keys are welded first, then the rounded positions are used to
 * find the few candidates for an exact comparison. This relies on equal points having equal
 * rounded positions.
 */
#include "PolyMeshArrangementMergedVertices.h"

#include <algorithm>
#include <numeric>

#include "PolyExactPredicates.h"
#include "PolyIndexGraph.h"
#include "PolyIndexLoops.h"
#include "PolyMeshArrangementVertexPoint.h"
#include "PolyWeld.h"
#include "PolyWeldPoints.h"

namespace Poly::MeshArrangement {

namespace {

constexpr std::size_t ExactGrain = 128;  ///< of loops that compute with exact numbers

/// Of keys with one rounded position, each gets the smallest that names the same point.
void FindEqualPoints(const MeshAccess& mesh, const std::vector<VertexKey>& keys, std::span<const int> near,
                     std::vector<int>& smallest) {
  std::vector<VertexPoint> points;
  points.reserve(near.size());
  for (int vertex : near) points.emplace_back(mesh, keys[vertex]);
  std::vector<int> order(near.size());
  std::iota(order.begin(), order.end(), 0);
  // Equal points end up side by side, with the smallest key in front.
  std::sort(order.begin(), order.end(), [&](int a, int b) {
    const int sign = Exact::Compare(points[a], points[b]);
    return sign != 0 ? sign < 0 : keys[near[a]] < keys[near[b]];
  });
  // The front entry of a run keeps its own number and the others take it over one after another,
  // so the order of this loop matters.
  for (std::size_t i = 1; i < order.size(); ++i)
    if (Exact::Compare(points[order[i - 1]], points[order[i]]) == 0)
      smallest[near[order[i]]] = smallest[near[order[i - 1]]];
}

}  // namespace

std::vector<QORMathPoint> RoundPoints(const MeshAccess& mesh, const std::vector<VertexKey>& keys,
                                      ThreadMode mode) {
  std::vector<QORMathPoint> positions = LargeArray<QORMathPoint>(keys.size(), mode);
  ForEachIndex(keys.size(), ExactGrain, mode,
               [&](int i) { positions[i] = VertexPoint(mesh, keys[i]).Get().GetApproximation(); });
  return positions;
}

MergedVertices::MergedVertices(const MeshAccess& mesh, std::vector<VertexKey> met, ThreadMode mode)
    : keys(std::move(met)) {
  numbers = Weld(
      keys, [](const VertexKey& key) { return key.GetHash(); }, mode);
  keys.shrink_to_fit();
  const int count = static_cast<int>(keys.size());
  positions = RoundPoints(mesh, keys, mode);

  std::vector<QORMathPoint> places = positions;
  const std::vector<int> placeOf = WeldPoints(places, mode);
  // If all positions differ, no two keys name the same point, and numbers is already final.
  if (places.size() == positions.size()) return;
  const auto atPlace = IndexGraph::Build(count, static_cast<int>(places.size()),
                                         [&](int vertex, const auto& name) { name(placeOf[vertex]); });
  std::vector<int> smallest(count);
  std::iota(smallest.begin(), smallest.end(), 0);
  // Each vertex is at one place only, so threads write to different entries of smallest.
  ForEachIndex(places.size(), ExactGrain, mode, [&](int place) {
    if (atPlace[place].size() > 1) FindEqualPoints(mesh, keys, atPlace[place], smallest);
  });

  std::vector<int> renumbered(count);
  int left = 0;
  // The kept entries move forward in place, which is possible as left never exceeds vertex. If
  // smallest is 0, 1, 1, 3, then vertices 0, 1 and 3 become 0, 1 and 2, and an entry with number 2
  // ends up as 1.
  for (int vertex = 0; vertex < count; ++vertex)
    if (smallest[vertex] == vertex)
      keys[left] = keys[vertex], positions[left] = positions[vertex], renumbered[vertex] = left++;
  keys.resize(left);
  positions.resize(left);
  // Goes through smallest first, since renumbered is set only for the keys that were kept.
  ForEachIndex(numbers.size(), mode, [&](int i) { numbers[i] = renumbered[smallest[numbers[i]]]; });
}

}  // namespace Poly::MeshArrangement
