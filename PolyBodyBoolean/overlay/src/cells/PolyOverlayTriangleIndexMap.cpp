/*
 * Gives triangles compact row numbers and hands freed rows out again, last freed first.
 */
#include "PolyOverlayTriangleIndexMap.h"

namespace PolyOverlay {

HRESULT TriangleIndexMap::Insert(int triangle, int& row) {
  row = GetRow(triangle);
  if (row != NoRow) return S_FALSE;
  if (triangle < 1) return E_INVALIDARG;
  while (triangle >= static_cast<int>(_rows.size())) _rows.push_back(NoRow);
  // At capacity 3 with row 1 freed, a new triangle takes row 1 and the capacity stays 3.
  if (_freeRows.empty()) {
    row = _capacity++;
  } else {
    row = _freeRows.back();
    _freeRows.pop_back();
  }
  _rows[triangle] = row;
  return S_OK;
}

HRESULT TriangleIndexMap::Remove(int triangle) {
  const int row = GetRow(triangle);
  if (row == NoRow) return S_FALSE;
  _freeRows.push_back(row);
  _rows[triangle] = NoRow;
  return S_OK;
}

}  // namespace PolyOverlay
