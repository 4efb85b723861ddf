/*
 * Cuts triangles into n rows of smaller ones, with the vertices on a bar made once and shared by
 * the triangles beside it. The bars of a triangle must be cut before GetBarVertex or CutTriangle
 * asks for their vertices. SplitInFour uses the same bars for halving but lays out its four
 * triangles itself.
 */
#include "PolyRemeshingTriangleGrid.h"

#include <algorithm>

#include "QORIPolyMeshTriangleIterator.h"

namespace Poly::Remeshing {

void TriangleGrid::CutBar(int a, int b, const MakeVertex& makeVertex) {
  const std::size_t start = _vertices.size();
  // The key ignores direction, so the neighbour that runs along the bar the other way finds it
  // already cut.
  if (_bars.Insert(std::minmax(a, b), start) == S_FALSE) return;
  for (int i = 1; i < _n; ++i) _vertices.push_back(makeVertex(a, b, static_cast<double>(i) / _n));
  // Vertices are stored from the lower end to the higher. With n = 4, GetBarVertex(9, 5, 1)
  // therefore reads the last of the three, the one next to 9.
  if (a > b) std::reverse(_vertices.begin() + start, _vertices.end());
}

void TriangleGrid::CutBars(int triangle) {
  const Triple v = VerticesOf(_mesh, triangle);
  for (int k = 0; k < 3; ++k) CutBar(v[k], v[(k + 1) % 3]);
}

int TriangleGrid::GetBarVertex(int a, int b, int i) const {
  if (i == 0 || i == _n) return i == 0 ? a : b;
  return _vertices[*_bars.Find(std::minmax(a, b)) + (a < b ? i : _n - i) - 1];
}

// Row r joins n - r + 1 segments to n - r, so n = 3 gives 5 + 3 + 1 = 9 triangles. Vertices inside
// the triangle are made here and belong to it alone.
HRESULT TriangleGrid::CutTriangle(int triangle, Rows rows) {
  // The first row runs from `left` to `right`, the last one is the apex alone.
  const Triple v = VerticesOf(_mesh, triangle);
  const int left = v[0], right = rows == AlongFirstSide ? v[1] : v[2],
            apex = rows == AlongFirstSide ? v[2] : v[1];
  HRESULT result = S_OK;
  const auto add = [&](int a, int b, int c) {
    // Along the last side the apex is the second vertex, which mirrors the layout; the swap
    // restores the turn of the old triangle.
    if (rows == AlongLastSide) std::swap(b, c);
    int added;
    result = FirstFailure(result, _mesh.AddTriangle(a, b, c, added));
  };

  _row.clear();
  for (int i = 0; i <= _n; ++i) _row.push_back(GetBarVertex(left, right, i));
  for (int r = 1; r <= _n; ++r) {
    const int nbSegments = _n - r, first = GetBarVertex(left, apex, r), last = GetBarVertex(right, apex, r);
    _nextRow.assign(1, first);
    for (int i = 1; i < nbSegments; ++i)
      _nextRow.push_back(_makeVertex(first, last, static_cast<double>(i) / nbSegments));
    // In the last row both ends are the apex, which must be entered only once.
    if (nbSegments > 0) _nextRow.push_back(last);
    for (int i = 0; i <= nbSegments; ++i) add(_row[i], _row[i + 1], _nextRow[i]);
    for (int i = 0; i < nbSegments; ++i) add(_nextRow[i], _row[i + 1], _nextRow[i + 1]);
    _row.swap(_nextRow);
  }
  return FirstFailure(result, _mesh.RemoveTriangle(triangle));
}

// Callers add and remove triangles while they go through the list, so it is taken beforehand.
std::vector<int> ListTriangles(const QORIPolyMesh& mesh) {
  std::vector<int> triangles;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) triangles.push_back(triangle);
  return triangles;
}

HRESULT SplitInFour(QORIPolyMesh& mesh, QORMapOfIntIntToInt* barValues) {
  HRESULT result = S_OK;
  TriangleGrid grid(mesh, 2, [&](int a, int b, double) {
    int middle = 0;
    result =
        FirstFailure(result, mesh.AddVertex(PositionOf(mesh, a) * 0.5 + PositionOf(mesh, b) * 0.5, middle));
    // Each direction of a bar is a key of its own, so the two halves need four entries to carry
    // the value on.
    if (int value = 0; barValues && barValues->Locate({a, b}, value))
      for (const std::pair<int, int>& half : {std::pair(a, middle), {middle, a}, {middle, b}, {b, middle}})
        barValues->Insert(half, value);
    return middle;
  });
  const std::vector<int> triangles = ListTriangles(mesh);
  for (const int triangle : triangles) grid.CutBars(triangle);
  if (FAILED(result)) return result;

  for (const int triangle : triangles) {
    const auto [a, b, c] = VerticesOf(mesh, triangle);
    const int ab = grid.GetBarVertex(a, b, 1), bc = grid.GetBarVertex(b, c, 1),
              ca = grid.GetBarVertex(c, a, 1);
    result = FirstFailure(result, mesh.RemoveTriangle(triangle));
    // The middle triangle comes first, then the three at the corners, all with the turn of the old
    // one.
    for (const Triple& v : {Triple{ab, bc, ca}, Triple{a, ab, ca}, Triple{b, bc, ab}, Triple{c, ca, bc}}) {
      int added;
      result = FirstFailure(result, mesh.AddTriangle(v[0], v[1], v[2], added));
    }
  }
  return result;
}

}  // namespace Poly::Remeshing
