/*
 * Splits the accepted triangles of a face into sheets, the sets that hang together across plain
 * bars. Disjoint sets join the neighbours, then the sheets are numbered by their lowest triangles,
 * and a counting sort lists the triangles sheet by sheet. The bars must have been built for the
 * same face before.
 */
#include "PolyOverlayPlainSheets.h"

#include <numeric>

#include "PolyDisjointSets.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

void PlainSheets::Build(const QORPolyOverlayFace& face, const PlainBars& bars,
                        Poly::FunctionRef<bool(int triangle)> accepts) {
  // At first, each accepted triangle has any other entry than `NoSheet`.
  _sheetOf.assign(face.mesh->GetMaxTriangleIndex() + 1, NoSheet);
  const int end = static_cast<int>(_sheetOf.size());
  Poly::DisjointSets joined(end);
  for (const int triangle : QORIPolyMeshTriangleIterator(*face.mesh)) {
    if (!accepts(triangle)) continue;
    _sheetOf[triangle] = 0;
    for (int edge = 0; edge < 3; ++edge)
      if (const int neighbor = bars.GetAcross(triangle, edge).triangle; _sheetOf[neighbor] != NoSheet)
        joined.Unite(triangle, neighbor);
  }

  // Going up, the lowest triangle of a sheet has its number already.
  _starts.assign(1, 0);
  const std::vector<int>& lowest = joined.FindAll();
  for (int triangle = 1; triangle < end; ++triangle) {
    int& sheet = _sheetOf[triangle];
    if (sheet == NoSheet) continue;
    if (lowest[triangle] == triangle) _starts.push_back(0);
    sheet = lowest[triangle] == triangle ? GetNbSheets() - 1 : _sheetOf[lowest[triangle]];
    ++_starts[sheet];
  }
  // Sheets of 3 and 2 triangles have the counts 3, 2, 0, which become the ends 3, 5, 5. Filling
  // from the back moves them to the starts 0, 3, 5.
  std::partial_sum(_starts.begin(), _starts.end(), _starts.begin());
  _triangles.resize(_starts.back());
  // Going down leaves the triangles of each sheet in ascending order, so its first one is its
  // lowest.
  for (int triangle = end - 1; triangle > 0; --triangle)
    if (_sheetOf[triangle] != NoSheet) _triangles[--_starts[_sheetOf[triangle]]] = triangle;
}

}  // namespace PolyOverlay
