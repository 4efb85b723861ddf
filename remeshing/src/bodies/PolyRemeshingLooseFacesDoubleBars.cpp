/*
 * Numbers the points that faces share, then uses these numbers to find bars that would coincide
 * once the faces are joined. The numbering has to come first, because it lets bars of different
 * meshes be compared by their ends. The bars are then gathered, sorted by ends and examined in
 * groups with equal ends. A group is reported whole when its bars are not all one and the same bar
 * of an edge.
 */
#include <algorithm>
#include <tuple>

#include "PolyRemeshingGeometry.h"
#include "PolyRemeshingLooseFaces.h"
#include "QORIPolyMeshTriangleIterator.h"

namespace Poly::Remeshing {

/// Gives each point on an edge or a body vertex one number, from 1, in all faces. Other vertices get 0.
std::vector<std::vector<int>> LooseFaces::NameSharedPoints(const Faces& faces) const {
  std::vector<std::vector<int>> names;
  for (const MeshWithBoundaries& face : faces) names.emplace_back(face.mesh->GetMaxVertexIndex() + 1);
  int nbNames = 0;
  // Takes over a number that one of the uses already has, so the end of an edge keeps the number
  // its body vertex got before. On a closed polyline the last point finds the number given to the
  // first.
  const auto join = [&](const std::vector<Use>& uses, const auto& vertexOf) {
    int name = 0;
    for (const Use& use : uses) name = std::max(name, names[use.face][vertexOf(use)]);
    if (name == 0) name = ++nbNames;
    for (const Use& use : uses) names[use.face][vertexOf(use)] = name;
  };
  for (const std::vector<Use>& uses : _vertices)
    join(uses, [&](const Use& use) { return faces[use.face].points[use.item]; });
  // The polylines of all uses of an edge must have equal length and order, as point k of one is
  // joined with point k of the others.
  for (const std::vector<Use>& uses : _edges)
    for (std::size_t k = 0; k < faces[uses[0].face].polylines[uses[0].item].size(); ++k)
      join(uses, [&](const Use& use) { return faces[use.face].polylines[use.item][k]; });
  return names;
}

std::vector<LooseFaces::Bar> LooseFaces::FindDoubleBars(const Faces& faces) const {
  constexpr int NoEdge = -1;
  struct Entry {
    std::pair<int, int> ends;                            ///< the names of its points
    std::tuple<int, int, std::pair<int, int>> identity;  ///< the same in all faces for a bar of an edge
    Bar bar;
  };
  const std::vector<std::vector<int>> names = NameSharedPoints(faces);
  std::vector<Entry> entries;
  std::vector<Poly::Set<std::pair<int, int>>> entered(faces.size());
  const auto enter = [&](int face, int a, int b, int edge, int place) {
    // Insert answers S_OK only for a new pair, so a side shared by two triangles of a face is
    // entered once.
    if (names[face][a] == 0 || names[face][b] == 0 || entered[face].Insert(std::minmax(a, b)) != S_OK) return;
    const std::pair<int, int> vertices = std::minmax(a, b);
    entries.push_back({std::minmax(names[face][a], names[face][b]),
                       {edge, place, edge == NoEdge ? vertices : std::pair(0, 0)},
                       {face, a, b}});
  };
  for (int edge = 0; edge < std::ssize(_edges); ++edge)
    for (const Use& use : _edges[edge]) {
      const MeshWithBoundaries::Polyline& polyline = faces[use.face].polylines[use.item];
      for (int k = 1; k < std::ssize(polyline); ++k) enter(use.face, polyline[k - 1], polyline[k], edge, k);
    }
  // The triangles come after the edges: a side that is also a bar of an edge is then already
  // entered, and keeps the identity it shares with the other faces.
  for (int face = 0; face < std::ssize(faces); ++face)
    for (const int triangle : QORIPolyMeshTriangleIterator(*faces[face].mesh)) {
      const Triple v = VerticesOf(*faces[face].mesh, triangle);
      for (int k = 0; k < 3; ++k) enter(face, v[k], v[(k + 1) % 3], NoEdge, face);
    }

  std::stable_sort(entries.begin(), entries.end(),
                   [](const Entry& a, const Entry& b) { return a.ends < b.ends; });
  std::vector<Bar> doubles;
  for (auto first = entries.begin(), last = first; first != entries.end(); first = last) {
    // A bar whose two ends are one point counts as double even when it is alone. Otherwise
    // identities decide: bar 2 of edge 0 gives (0, 2, (0, 0)) in both of its faces, which is no
    // double, but a triangle side in face 2 with the same ends gives (-1, 2, its vertices), and
    // all three are reported.
    bool isDouble = first->ends.first == first->ends.second;
    for (; last != entries.end() && last->ends == first->ends; ++last)
      isDouble |= last->identity != first->identity;
    for (auto entry = first; isDouble && entry != last; ++entry) doubles.push_back(entry->bar);
  }
  return doubles;
}

}  // namespace Poly::Remeshing
