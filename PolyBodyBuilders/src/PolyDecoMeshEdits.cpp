#include "PolyDecoMeshEdits.h"

#include <algorithm>
#include <array>
#include <map>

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

}  // namespace

namespace Poly {

HRESULT RemoveRepeatedTriangles(QORPolyDecoMeshBars& decorated, const Corners& corners, bool byFace,
                                std::vector<int>* removed) {
  QORIPolyMesh& mesh = *decorated.GetPolyMesh();
  const QORPolySupportLayer& faces = *decorated.GetFacetSupportLayer();
  const std::vector<int> order = SortTriangles(corners, mesh.GetMaxVertexIndex());
  const auto isSame = [&](int a, int b) {
    return corners[a][2] == corners[b][2] && corners[a][1] == corners[b][1] && corners[a][0] == corners[b][0];
  };
  for (auto same = order.begin(); (same = std::adjacent_find(same, order.end(), isSame)) != order.end();) {
    QORSetOfInt served;  // faces
    for (const int first = *same; same != order.end() && isSame(first, *same); ++same)
      if (served.Insert(byFace ? faces.Get(*same) : 0) == S_FALSE) {
        if (const HRESULT result = mesh.RemoveTriangle(*same); FAILED(result)) return result;
        if (removed) removed->push_back(*same);
      }
  }
  return S_OK;
}

HRESULT RemoveDegenerateTriangles(QORPolyDecoMeshBars& decorated, std::span<const int> points) {
  QORIPolyMesh& mesh = *decorated.GetPolyMesh();
  Corners corners = ReadCorners(mesh, points);
  for (int t = 1; t < static_cast<int>(corners.size()); ++t) {
    std::rotate(corners[t].begin(), std::ranges::min_element(corners[t]), corners[t].end());
    const auto [a, b, c] = corners[t];
    if (!a || (a != b && b != c && c != a)) continue;
    if (const HRESULT result = mesh.RemoveTriangle(t); FAILED(result)) return result;
    corners[t] = {};
  }
  std::vector<int> removed;
  if (const HRESULT result = RemoveRepeatedTriangles(decorated, corners, true, &removed);
      FAILED(result) || removed.empty())
    return result;

  // Two equal triangles and one back to back with them count as one: without the repeated one alone, a closed
  // mesh would come open.
  std::map<std::array<int, 3>, int> surplus;
  for (const int triangle : removed) {
    const Place place(corners[triangle]);
    surplus[place.key] += place.sense;
    corners[triangle] = {};
  }
  for (int t = 1; t < static_cast<int>(corners.size()); ++t) {
    if (!corners[t][0]) continue;
    const Place place(corners[t]);
    const auto found = surplus.find(place.key);
    if (found == surplus.end() || found->second * place.sense >= 0) continue;
    if (const HRESULT result = mesh.RemoveTriangle(t); FAILED(result)) return result;
    found->second += place.sense;
  }
  return S_OK;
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
