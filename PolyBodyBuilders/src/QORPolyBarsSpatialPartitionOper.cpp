/*
 * Files vertices and bars of a mesh by the cells of a grid, and answers which of them lie within a
 * radius of a place. A vertex is filed in the one cell that holds it, a bar in the cells that
 * GetBarCellsFromPoints gives for its ends. Questions first gather the cells near the place, then
 * measure the real distances, since a cell also holds things beyond the radius. The cells hold
 * numbers but no positions: these are read from the mesh each time, so mesh and cells must be kept
 * in step.
 */
#include "QORPolyBarsSpatialPartitionOper.h"

#include <algorithm>

#include "PolyProjection.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORTolerance.h"

namespace {

// Packs the three indices like digits of one number: with a base of 10, the cell 1, 2, 3 would get
// the key 123. This can be undone by IndexOf as long as no index is negative or reaches the base.
std::int64_t KeyOf(const QORPolyBaseSpatialPartitionOper::CellIndex& index) {
  constexpr std::int64_t Base = QORPolyBaseSpatialPartitionOper::MostCells;
  return (index[0] * Base + index[1]) * Base + index[2];
}

QORPolyBaseSpatialPartitionOper::CellIndex IndexOf(std::int64_t key) {
  constexpr std::int64_t Base = QORPolyBaseSpatialPartitionOper::MostCells;
  return {static_cast<int>(key / Base / Base), static_cast<int>(key / Base % Base),
          static_cast<int>(key % Base)};
}

void Remove(QORRawCollint& list, int number) {
  if (const int position = list.Locate(number)) list.RemovePosition(position);
}

}  // namespace

bool QORPolyBarsSpatialPartitionOper::GetPosition(int vertex, QORMathPoint& position) const {
  return _mesh && SUCCEEDED(_mesh->GetVertexPosition(vertex, position));
}

bool QORPolyBarsSpatialPartitionOper::GetEnds(int bar, QORMathPoint& p, QORMathPoint& q) const {
  int first, second;
  return _bars && SUCCEEDED(_bars->GetBar(bar, first, second)) && GetPosition(first, p) &&
         GetPosition(second, q);
}

auto QORPolyBarsSpatialPartitionOper::FindOrMakeCell(const CellIndex& index) -> Cell& {
  // This counts on Insert leaving a cell that is already there as it is; otherwise the numbers
  // filed earlier would be lost with each new one.
  _cells.Insert(KeyOf(index), {});
  return *_cells.Find(KeyOf(index));
}

// Calls `act` for the filled cells in the block around the position. It takes the shorter of two
// ways, so the order in which cells come can differ between them, and callers must not depend on
// it.
template <class Act>
void QORPolyBarsSpatialPartitionOper::ForEachCellNear(const QORMathPoint& position, double radius,
                                                      Act act) const {
  CellIndex low, high;
  if (!GetCells(position, radius, low, high)) return;
  std::int64_t count = 1;
  for (int axis = 0; axis < 3; ++axis) count *= high[axis] - low[axis] + 1;
  // With 1000 cells in the block and 50 filled ones, it is quicker to test 50 keys than to look up
  // 1000.
  if (count > _cells.Size()) {  // most of them are empty
    for (unsigned i = 0; i < _cells.Size(); ++i) {
      const CellIndex index = IndexOf(_cells.GetKey(i));
      const auto isWithin = [&](int axis) { return index[axis] >= low[axis] && index[axis] <= high[axis]; };
      if (isWithin(0) && isWithin(1) && isWithin(2)) act(_cells.GetValue(i));
    }
    return;
  }
  for (int x = low[0]; x <= high[0]; ++x)
    for (int y = low[1]; y <= high[1]; ++y)
      for (int z = low[2]; z <= high[2]; ++z)
        if (const Cell* const cell = _cells.Find(KeyOf({x, y, z}))) act(*cell);
}

// ---- filing ----

HRESULT QORPolyBarsSpatialPartitionOper::Set(const QORIPolyMesh* mesh, const QORPolyBars* bars) {
  _mesh = mesh;
  _bars = bars;
  return S_OK;
}

// Leaves the partition without bars, so that GetBars fails until bars are set. What was filed
// before a failing vertex stays filed.
HRESULT QORPolyBarsSpatialPartitionOper::AddVertices(const QORIPolyMesh* mesh,
                                                     const QORRawCollint& vertices) {
  Set(mesh, nullptr);
  if (!mesh) return E_FAIL;
  for (const int vertex : vertices)
    if (FAILED(AddVertex(vertex))) return E_FAIL;
  return S_OK;
}

HRESULT QORPolyBarsSpatialPartitionOper::AddVerticesAndBars(const QORIPolyMesh* mesh,
                                                            const QORPolyBars* bars) {
  Set(mesh, bars);
  if (!mesh || !bars) return E_FAIL;
  // Vertices without bars are left out, so the questions about vertices do not find them either.
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh))
    if (!bars->GetBarsOfVertex(vertex).IsEmpty() && FAILED(AddVertex(vertex))) return E_FAIL;
  for (int bar = 1, first, second; bar <= bars->GetMaxBarIndex(); ++bar)
    if (SUCCEEDED(bars->GetBar(bar, first, second)) && FAILED(AddBar(bar))) return E_FAIL;
  return S_OK;
}

HRESULT QORPolyBarsSpatialPartitionOper::AddVertex(int vertex) {
  QORMathPoint position;
  CellIndex index;
  if (!GetPosition(vertex, position) || !GetCellFromPoint(position, index)) return E_FAIL;
  FindOrMakeCell(index).vertices.Append(vertex);
  return S_OK;
}

HRESULT QORPolyBarsSpatialPartitionOper::AddBar(int bar) {
  QORMathPoint p, q;
  if (!GetEnds(bar, p, q)) return E_FAIL;
  for (const CellIndex& index : GetBarCellsFromPoints(p, q)) FindOrMakeCell(index).bars.Append(bar);
  return S_OK;
}

// The cell is worked out from the present position, so a vertex must be removed before it is
// moved. One that is not filed there is no error.
HRESULT QORPolyBarsSpatialPartitionOper::RemoveVertex(int vertex) {
  QORMathPoint position;
  CellIndex index;
  if (!GetPosition(vertex, position)) return E_FAIL;
  if (Cell* const cell = GetCellFromPoint(position, index) ? _cells.Find(KeyOf(index)) : nullptr)
    Remove(cell->vertices, vertex);
  return S_OK;
}

// Both ends must still be where they were when the bar was added, or other cells are searched and
// the bar stays behind in the old ones.
HRESULT QORPolyBarsSpatialPartitionOper::RemoveBar(int bar) {
  QORMathPoint p, q;
  if (!GetEnds(bar, p, q)) return E_FAIL;
  for (const CellIndex& index : GetBarCellsFromPoints(p, q))
    if (Cell* const cell = _cells.Find(KeyOf(index))) Remove(cell->bars, bar);
  return S_OK;
}

// ---- questions ----

HRESULT QORPolyBarsSpatialPartitionOper::GetBarCells(int bar, QORRawCollint& x, QORRawCollint& y,
                                                     QORRawCollint& z) const {
  x.RemoveAll(), y.RemoveAll(), z.RemoveAll();
  QORMathPoint p, q;
  if (!GetEnds(bar, p, q)) return E_FAIL;
  for (const CellIndex& index : GetBarCellsFromPoints(p, q))
    x.Append(index[0]), y.Append(index[1]), z.Append(index[2]);
  return S_OK;
}

HRESULT QORPolyBarsSpatialPartitionOper::GetVertices(int vertex, double radius,
                                                     QORRawCollint& vertices) const {
  QORMathPoint center, position;
  if (!GetPosition(vertex, center)) return E_FAIL;
  // The caller's entries stay in front, unsorted; what is found here is sorted behind them.
  const int nbBefore = vertices.Size();
  ForEachCellNear(center, radius, [&](const Cell& cell) {
    for (const int other : cell.vertices)
      if (other != vertex && GetPosition(other, position) && position.DistanceTo(center) <= radius)
        vertices.Append(other);
  });
  std::sort(vertices.begin() + nbBefore, vertices.end());
  return S_OK;
}

HRESULT QORPolyBarsSpatialPartitionOper::GetBars(int vertex, double radius, QORRawCollint& bars) const {
  QORMathPoint center, p, q;
  if (!_bars || !GetPosition(vertex, center)) return E_FAIL;
  ForEachCellNear(center, radius, [&](const Cell& cell) {
    // A bar shorter than the tolerance has no reliable direction to project on. Bars that end at
    // the vertex itself are at distance 0 and are found too.
    for (const int bar : cell.bars)
      if (GetEnds(bar, p, q) && p.DistanceTo(q) > QORGetDefaultTolerance().GetLengthEpsilon() &&
          ProjectVertexOnBar(center, p, q).distance <= radius)
        bars.Append(bar);
  });
  // A long bar is met once in each of its cells near the vertex, so repeats must go. This sorts
  // the whole list, including what the caller had in it.
  std::sort(bars.begin(), bars.end());
  bars.Resize(static_cast<int>(std::unique(bars.begin(), bars.end()) - bars.begin()));
  return S_OK;
}

HRESULT QORPolyBarsSpatialPartitionOper::GetClosestVertexToPosition(const QORMathPoint& position,
                                                                    double radius, int& vertex) const {
  // Stays 0, with S_OK, if nothing lies within the radius.
  vertex = 0;
  if (!_mesh) return E_FAIL;
  double closest = radius;
  QORMathPoint other;
  ForEachCellNear(position, radius, [&](const Cell& cell) {
    for (const int candidate : cell.vertices) {
      // The limit shrinks with each find. A vertex exactly at the radius still counts, and of two
      // that are equally near the one met later wins.
      if (!GetPosition(candidate, other) || other.DistanceTo(position) > closest) continue;
      closest = other.DistanceTo(position);
      vertex = candidate;
    }
  });
  return S_OK;
}
