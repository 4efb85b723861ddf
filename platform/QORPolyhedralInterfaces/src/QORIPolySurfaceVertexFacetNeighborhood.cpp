/*
 * Answers questions about what surrounds a vertex or a bar, from the triangles that GetFacets
 * lists at a vertex and the corners that the mesh gives for them. GetFacetsOfBar filters them by a
 * second corner, and IsBar and IsBoundaryBar count what it finds. IsBoundaryVertex and
 * IsVertexManifold look at the far ends of the bars instead.
 */
#include "QORIPolySurfaceVertexFacetNeighborhood.h"

#include <algorithm>

namespace {

bool Holds(const int (&corners)[3], int vertex) {
  return corners[0] == vertex || corners[1] == vertex || corners[2] == vertex;
}

/// The ends of all bars at a vertex, one entry for each triangle on a bar, sorted.
std::vector<int> SortedBarEnds(const QORIPolySurfaceVertexFacetNeighborhood& neighborhood,
                               const QORIPolyMesh& mesh, int vertex) {
  QORRawCollint facets;
  std::vector<int> ends;
  if (FAILED(neighborhood.GetFacets(vertex, facets))) return ends;
  for (const int facet : facets) {
    int corners[3];
    if (FAILED(mesh.GetTriangle(facet, corners))) continue;
    for (const int corner : corners)
      if (corner != vertex) ends.push_back(corner);
  }
  std::sort(ends.begin(), ends.end());
  return ends;
}

}  // namespace

HRESULT QORIPolySurfaceVertexFacetNeighborhood::GetVertexNeighborsOfVertex(int vertex,
                                                                           QORRawCollint& vertices) const {
  QORRawCollint facets;
  const HRESULT result = GetFacets(vertex, facets);
  if (FAILED(result)) return result;
  // Positions count from 1. What the caller already had in the list stays, even where it repeats a
  // neighbor.
  const int first = vertices.Size() + 1;
  for (const int facet : facets) {
    int corners[3];
    if (FAILED(_mesh.GetTriangle(facet, corners))) continue;
    for (const int corner : corners)
      if (corner != vertex) vertices.Append(corner);
  }
  // Each vertex stays where it comes first.
  std::vector<std::pair<int, int>> order;
  for (int i = first; i <= vertices.Size(); ++i) order.emplace_back(vertices[i], i);
  // Equal vertices sort by position, so unique keeps the earliest: 2, 3, 3, 4 at positions 1 to 4
  // leave (2,1), (3,2), (4,4).
  std::sort(order.begin(), order.end());
  order.erase(std::unique(order.begin(), order.end(), [](auto& a, auto& b) { return a.first == b.first; }),
              order.end());
  std::sort(order.begin(), order.end(), [](auto& a, auto& b) { return a.second < b.second; });
  vertices.Resize(first - 1);
  for (const auto& [neighbor, position] : order) vertices.Append(neighbor);
  return S_OK;
}

HRESULT QORIPolySurfaceVertexFacetNeighborhood::GetFacetsOfBar(int a, int b, QORRawCollint& facets) const {
  // Otherwise every triangle around a would pass as one of the bar.
  if (a == b) return E_INVALIDARG;
  QORRawCollint around;
  const HRESULT result = GetFacets(a, around);
  if (FAILED(result)) return result;
  for (const int facet : around) {
    int corners[3];
    if (SUCCEEDED(_mesh.GetTriangle(facet, corners)) && Holds(corners, b)) facets.Append(facet);
  }
  return S_OK;
}

bool QORIPolySurfaceVertexFacetNeighborhood::IsBar(int a, int b) const {
  QORRawCollint facets;
  return SUCCEEDED(GetFacetsOfBar(a, b, facets)) && !facets.IsEmpty();
}

bool QORIPolySurfaceVertexFacetNeighborhood::IsBoundaryBar(int a, int b) const {
  QORRawCollint facets;
  return SUCCEEDED(GetFacetsOfBar(a, b, facets)) && facets.Size() == 1;
}

bool QORIPolySurfaceVertexFacetNeighborhood::IsBoundaryVertex(int vertex) const {
  const std::vector<int> ends = SortedBarEnds(*this, _mesh, vertex);
  for (std::size_t i = 0; i < ends.size();) {
    const std::size_t start = i;
    while (i < ends.size() && ends[i] == ends[start]) ++i;
    // A run is as long as its bar has triangles. Three triangles closed around the vertex give 2,
    // 2, 3, 3, 4, 4 and no run of one; a single triangle gives two.
    if (i - start == 1) return true;
  }
  return false;
}

bool QORIPolySurfaceVertexFacetNeighborhood::IsVertexManifold(int vertex) const {
  QORRawCollint facets;
  if (FAILED(GetFacets(vertex, facets)) || facets.IsEmpty()) return false;
  // The bars opposite to the vertex have to make one chain: no end more than twice, and all connected.
  std::vector<std::pair<int, int>> links;  // both ways
  for (const int facet : facets) {
    int corners[3];
    // A skipped triangle would leave a gap in the chain, so a failure decides the answer here.
    if (FAILED(_mesh.GetTriangle(facet, corners))) return false;
    const int at = corners[0] == vertex ? 0 : corners[1] == vertex ? 1 : 2;
    const int a = corners[(at + 1) % 3], b = corners[(at + 2) % 3];
    links.emplace_back(a, b);
    links.emplace_back(b, a);
  }
  std::sort(links.begin(), links.end());
  const auto linksOf = [&](int end) {
    return std::equal_range(links.begin(), links.end(), std::pair(end, 0),
                            [](const auto& x, const auto& y) { return x.first < y.first; });
  };
  int start = links.front().first;
  for (const auto& [end, other] : links) {
    const auto [from, to] = linksOf(end);
    if (to - from > 2) return false;
    // An open fan must be walked from one of its ends, since a walk from the middle misses one
    // side. A closed fan may start anywhere.
    if (to - from == 1) start = end;
  }
  // Counts the links it walks. With links 5-6 and 6-7 it starts at 7, passes 6 and stops at 5 with
  // met at 2. The first previous, 0, must not be a vertex number.
  int met = 0, previous = 0, current = start;
  do {
    const auto [from, to] = linksOf(current);
    auto next = from;
    if (to - from == 2 && next->second == previous) ++next;
    if (next->second == previous && to - from == 1) break;  // the other end of an open fan
    previous = current;
    current = next->second;
    ++met;
  } while (current != start);
  // A second fan that shares only the vertex is not reached, which leaves met too small.
  return met == facets.Size();
}
