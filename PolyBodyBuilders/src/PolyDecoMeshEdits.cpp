#include "PolyDecoMeshEdits.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <map>
#include <utility>

#include "PolyDisjointSets.h"
#include "QORAssert.h"

namespace {

/// The corners of a triangle in increasing order, and whether it goes round them in that order.
struct Place {
  std::array<int, 3> key;
  int sense;

  /// `corners` begin with the least one.
  template <class Triple>
  explicit Place(const Triple& corners)
      : key{corners[0], std::min(corners[1], corners[2]), std::max(corners[1], corners[2])},
        sense(corners[1] < corners[2] ? 1 : -1) {}
};

/// Hands over the ends of each bar in increasing order, the corner across from it, and whether the triangle
/// goes along it that way.
template <class Act>
void ForEachBar(const std::array<int, 3>& corners, Act act) {
  for (int k = 0; k < 3; ++k) {
    const int a = corners[k], b = corners[(k + 1) % 3];
    act(std::pair(std::min(a, b), std::max(a, b)), corners[(k + 2) % 3], a < b ? 1 : -1);
  }
}

/// Tells for each of the triangles how many bars fewer would be open without it and those that hang together
/// with it by bars. A bar is open unless as many triangles go along it one way as the other.
std::vector<int> CountOpenedBars(const Poly::TriangleList& corners, const std::vector<int>& triangles) {
  struct Bar {
    int first;                 ///< of the triangles that have it, as an index
    int balance = 0, own = 0;  ///< of all triangles along it, and of the given ones
  };
  std::map<std::pair<int, int>, Bar> bars;
  Poly::DisjointSets groups(static_cast<int>(triangles.size()));
  for (int i = 0; i < groups.Size(); ++i)
    ForEachBar(corners[triangles[i]], [&](const auto& ends, int, int sense) {
      Bar& bar = bars.try_emplace(ends, Bar{i}).first->second;
      bar.own += sense;
      groups.Unite(bar.first, i);
    });
  for (int t = 1; t < static_cast<int>(corners.size()); ++t)
    if (corners[t][0])
      ForEachBar(corners[t], [&](const auto& ends, int, int sense) {
        if (const auto bar = bars.find(ends); bar != bars.end()) bar->second.balance += sense;
      });

  std::vector<int> gains(triangles.size());
  for (const auto& [ends, bar] : bars)
    gains[groups.Find(bar.first)] += std::abs(bar.balance) - std::abs(bar.balance - bar.own);
  for (int i = 0; i < groups.Size(); ++i) gains[i] = gains[groups.Find(i)];
  return gains;
}

using Pair = std::array<int, 2>;  ///< two triangles back to back

/// Keeps the pairs that hang together, by bars, with one whose triangles meet each other alone at some bar.
/// The others are the sides of two solids that stand on each other.
void SelectFolds(const Poly::TriangleList& corners, std::vector<Pair>& pairs) {
  struct Bar {
    int first;  ///< of the pairs that have it, as an index
    int apex;   ///< the corner across from it that all triangles have there, or 0
  };
  std::map<std::pair<int, int>, Bar> bars;
  Poly::DisjointSets groups(static_cast<int>(pairs.size()));
  for (int i = 0; i < groups.Size(); ++i)
    ForEachBar(corners[pairs[i][0]], [&](const auto& ends, int apex, int) {
      groups.Unite(bars.try_emplace(ends, Bar{i, apex}).first->second.first, i);
    });
  for (const std::array<int, 3>& triangle : corners)
    if (triangle[0])
      ForEachBar(triangle, [&](const auto& ends, int apex, int) {
        if (const auto bar = bars.find(ends); bar != bars.end() && bar->second.apex != apex)
          bar->second.apex = 0;
      });
  std::vector<bool> isFold(pairs.size());
  for (const auto& [ends, bar] : bars)
    if (bar.apex) isFold[groups.Find(bar.first)] = true;
  int next = 0;
  std::erase_if(pairs, [&](const Pair&) { return !isFold[groups.Find(next++)]; });
}

/// Removes each pair of triangles that came to lie back to back because points at different positions were
/// joined: the walls of a pocket or a fin without any thickness now. `corners` hold the joined points.
HRESULT RemoveFlattenedPairs(QORIPolyMesh& mesh, std::span<const int> points,
                             const Poly::TriangleList& corners) {
  std::vector<bool> hasMoved(points.size());
  for (std::size_t vertex = 1; vertex < points.size(); ++vertex)
    hasMoved[vertex] =
        points[vertex] != static_cast<int>(vertex) &&
        Poly::PositionOf(mesh, static_cast<int>(vertex)) != Poly::PositionOf(mesh, points[vertex]);
  if (std::ranges::find(hasMoved, true) == hasMoved.end()) return S_OK;

  std::map<std::array<int, 3>, std::vector<int>> places;
  for (int t = 1, own[3]; t < static_cast<int>(corners.size()); ++t)
    if (corners[t][0] && SUCCEEDED(mesh.GetTriangle(t, own)) &&
        std::ranges::any_of(own, [&](int vertex) { return hasMoved[vertex]; }))
      places.try_emplace(Place(corners[t]).key);
  std::vector<Pair> pairs;
  for (int t = 1; t < static_cast<int>(corners.size()); ++t) {
    if (!corners[t][0]) continue;
    const Place place(corners[t]);
    const auto found = places.find(place.key);
    if (found == places.end()) continue;
    std::vector<int>& open = found->second;
    const auto mate =
        std::ranges::find_if(open, [&](int other) { return Place(corners[other]).sense != place.sense; });
    if (mate == open.end()) {
      open.push_back(t);
      continue;
    }
    pairs.push_back({*mate, t});
    open.erase(mate);
  }
  if (!pairs.empty()) SelectFolds(corners, pairs);
  for (const Pair& pair : pairs)
    for (const int triangle : pair)
      if (const HRESULT result = mesh.RemoveTriangle(triangle); FAILED(result)) return result;
  return S_OK;
}

/// Removes repeated triangles, but for those without which a closed mesh would come open. `corners` begin
/// with the least one, and become 0 for what goes.
HRESULT RemoveUnneeded(QORIPolyMesh& mesh, const std::vector<int>& repeated, Poly::TriangleList& corners) {
  struct Repeated {
    int triangle;
    std::array<int, 3> corners;
  };
  struct AtPlace {
    int surplus = 0;
    std::vector<Repeated> repeated;
  };
  std::map<std::array<int, 3>, AtPlace> places;
  for (const int triangle : repeated) {
    const Place place(corners[triangle]);
    AtPlace& here = places[place.key];
    here.surplus += place.sense;
    here.repeated.push_back({triangle, std::exchange(corners[triangle], {})});
  }
  if (places.empty()) return S_OK;

  // Two equal triangles and one back to back with them may count as one: without the repeated one alone, a
  // closed mesh would come open there. It does not where a solid that is given twice touches another one.
  std::vector<int> opposite;
  for (int t = 1; t < static_cast<int>(corners.size()); ++t) {
    if (!corners[t][0]) continue;
    const Place place(corners[t]);
    const auto found = places.find(place.key);
    if (found == places.end() || found->second.surplus * place.sense >= 0) continue;
    opposite.push_back(t);
    found->second.surplus += place.sense;
  }
  std::vector<int> gone;
  const std::vector<int> gainsOfOpposite = CountOpenedBars(corners, opposite);
  for (std::size_t i = 0; i < opposite.size(); ++i) {
    if (gainsOfOpposite[i] <= 0) continue;
    const Place place(std::exchange(corners[opposite[i]], {}));
    std::vector<Repeated>& here = places[place.key].repeated;
    const auto mate =
        std::ranges::find_if(here, [&](const Repeated& r) { return Place(r.corners).sense != place.sense; });
    QOR_ASSERT(mate != here.end());
    gone.insert(gone.end(), {opposite[i], mate->triangle});
    here.erase(mate);
  }

  // A file with few digits may press a fold onto the surface, which then goes through one place twice and
  // needs both triangles there.
  std::vector<int> left;
  for (const auto& [key, here] : places)
    for (const Repeated& each : here.repeated) {
      left.push_back(each.triangle);
      corners[each.triangle] = each.corners;
    }
  const std::vector<int> gainsOfLeft = CountOpenedBars(corners, left);
  for (std::size_t i = 0; i < left.size(); ++i) {
    if (gainsOfLeft[i] < 0) continue;
    gone.push_back(left[i]);
    corners[left[i]] = {};
  }
  for (const int triangle : gone)
    if (const HRESULT result = mesh.RemoveTriangle(triangle); FAILED(result)) return result;
  return S_OK;
}

}  // namespace

namespace Poly {

std::vector<int> FindRepeatedTriangles(const QORPolyDecoMeshBars& decorated, const TriangleList& corners,
                                       bool byFace) {
  std::vector<int> repeated;
  const QORPolySupportLayer& faces = *decorated.GetFacetSupportLayer();
  const std::vector<int> order = SortTriangles(corners, decorated.GetPolyMesh()->GetMaxVertexIndex());
  const auto isSame = [&](int a, int b) {
    return corners[a][2] == corners[b][2] && corners[a][1] == corners[b][1] && corners[a][0] == corners[b][0];
  };
  for (auto same = order.begin(); (same = std::adjacent_find(same, order.end(), isSame)) != order.end();) {
    QORSetOfInt served;  // faces
    for (const int first = *same; same != order.end() && isSame(first, *same); ++same)
      if (served.Insert(byFace ? faces.Get(*same) : 0) == S_FALSE) repeated.push_back(*same);
  }
  return repeated;
}

HRESULT RemoveDegenerateTriangles(QORPolyDecoMeshBars& decorated, std::span<const int> points) {
  QORIPolyMesh& mesh = *decorated.GetPolyMesh();
  TriangleList corners = ReadCorners(mesh, points);
  for (int t = 1; t < static_cast<int>(corners.size()); ++t) {
    std::rotate(corners[t].begin(), std::ranges::min_element(corners[t]), corners[t].end());
    const auto [a, b, c] = corners[t];
    if (!a || (a != b && b != c && c != a)) continue;
    if (const HRESULT result = mesh.RemoveTriangle(t); FAILED(result)) return result;
    corners[t] = {};
  }
  const std::vector<int> repeated = FindRepeatedTriangles(decorated, corners, true);
  if (const HRESULT result = RemoveUnneeded(mesh, repeated, corners); FAILED(result)) return result;
  return RemoveFlattenedPairs(mesh, points, corners);
}

void FillFaceValues(QORPolyDecoMeshBars& decorated) {
  FillFaceValues(decorated, decorated.GetNormalLayer(), *decorated.GetNNormalsLayer());
  FillFaceValues(decorated, decorated.GetTexCoordLayer(), *decorated.GetNTexCoordsLayer());
  FillFaceValues(decorated, decorated.GetUVLayer(), *decorated.GetNUVsLayer());
}

HRESULT SplitWithBars(QORPolyDecoMeshBars& decorated, int a, int b, double t, int& vertex) {
  if (const HRESULT result = decorated.SplitBar(a, b, t, vertex); FAILED(result)) return result;
  QORPolyBars& bars = *decorated.GetPolyBars();
  while (const int bar = bars.FindBar(a, b)) {
    const int support = decorated.GetBarSupportLayer()->Get(bar);
    int half;
    bars.RemoveBar(bar);
    decorated.AddBar(a, vertex, half, support);
    decorated.AddBar(vertex, b, half, support);
  }
  return S_OK;
}

}  // namespace Poly
