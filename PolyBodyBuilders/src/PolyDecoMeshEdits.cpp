#include "PolyDecoMeshEdits.h"

#include <algorithm>

namespace Poly {

HRESULT RemoveRepeatedTriangles(QORPolyDecoMeshBars& decorated, const Corners& corners, bool byFace) {
  QORIPolyMesh& mesh = *decorated.GetPolyMesh();
  const QORPolySupportLayer& faces = *decorated.GetFacetSupportLayer();
  const std::vector<int> order = SortTriangles(corners, mesh.GetMaxVertexIndex());
  const auto isSame = [&](int a, int b) {
    return corners[a][2] == corners[b][2] && corners[a][1] == corners[b][1] && corners[a][0] == corners[b][0];
  };
  for (auto same = order.begin(); (same = std::adjacent_find(same, order.end(), isSame)) != order.end();) {
    QORSetOfInt served;  // faces
    for (const int first = *same; same != order.end() && isSame(first, *same); ++same)
      if (served.Insert(byFace ? faces.Get(*same) : 0) == S_FALSE)
        if (const HRESULT result = mesh.RemoveTriangle(*same); FAILED(result)) return result;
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
  return RemoveRepeatedTriangles(decorated, corners, true);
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
