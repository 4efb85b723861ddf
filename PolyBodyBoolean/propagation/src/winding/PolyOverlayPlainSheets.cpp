#include "PolyOverlayPlainSheets.h"

#include <algorithm>
#include <numeric>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

void PlainSheets::Build(const QORPolyOverlayFace& face, const PlainBars& bars,
                        Poly::FunctionRef<bool(int triangle)> accepts) {
  // At first the entry of a triangle is a lower triangle of its sheet, or the triangle itself.
  _sheetOf.assign(face.mesh->GetMaxTriangleIndex() + 1, NoSheet);
  const auto lowest = [this](int triangle) {
    while (_sheetOf[triangle] != triangle) triangle = _sheetOf[triangle] = _sheetOf[_sheetOf[triangle]];
    return triangle;
  };
  for (const int triangle : QORIPolyMeshTriangleIterator(*face.mesh)) {
    if (!accepts(triangle)) continue;
    int root = _sheetOf[triangle] = triangle;
    for (int edge = 0; edge < 3; ++edge) {
      const int neighbor = bars.GetAcross(triangle, edge).triangle;
      if (neighbor > triangle || _sheetOf[neighbor] == NoSheet) continue;
      const auto [low, high] = std::minmax({root, lowest(neighbor)});
      root = _sheetOf[high] = low;
    }
  }

  // Going up, the entries of the lower triangles are the numbers of their sheets already.
  _starts.assign(1, 0);
  const int end = static_cast<int>(_sheetOf.size());
  for (int triangle = 1; triangle < end; ++triangle) {
    int& entry = _sheetOf[triangle];
    if (entry == NoSheet) continue;
    if (entry == triangle) _starts.push_back(0);
    entry = entry == triangle ? GetNbSheets() - 1 : _sheetOf[entry];
    ++_starts[entry];
  }
  std::partial_sum(_starts.begin(), _starts.end(), _starts.begin());
  _triangles.resize(_starts.back());
  for (int triangle = end - 1; triangle > 0; --triangle)
    if (_sheetOf[triangle] != NoSheet) _triangles[--_starts[_sheetOf[triangle]]] = triangle;
}

}  // namespace PolyOverlay
