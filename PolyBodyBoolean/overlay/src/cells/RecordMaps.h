#pragma once

#include <new>
#include <vector>

#include "PolyMap.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayCell.h"

// What the kinds of cells do alike with the maps from their numbers to records.
namespace PolyOverlay {

template <class Record>
Record* FindRecord(const Poly::Map<int, Record*>& map, int number) {
  Record* const* const found = map.Find(number);
  return found ? *found : nullptr;
}

/// Null takes the entry out.
template <class Record>
void EnterRecord(Poly::Map<int, Record*>& map, int number, Record* record) {
  if (FAILED(record ? map.Update(number, record) : map.Remove(number))) throw std::bad_alloc();
}

template <class Record>
std::vector<Record*> GetRecords(const Poly::Map<int, Record*>& map) {
  std::vector<Record*> records;
  for (unsigned i = 0; i < map.Size(); ++i) records.push_back(map.GetValue(i));
  return records;
}

/// Removes those of the records from the overlay that belong to the cell itself.
template <class Record>
HRESULT RemoveOwnRecords(const QORPolyOverlayCell& cell, const std::vector<Record*>& records) {
  HRESULT result = S_OK;
  for (Record* const record : records)
    if (record->cell == &cell) result = FirstFailure(result, cell.GetOverlay().RemoveElement(record));
  return FAILED(result) ? result : S_OK;
}

/// Adds the tip of a vertex of the cell, on the cell that owns the vertex.
inline QORPolyOverlayTip* AddTipOnOwner(const QORPolyOverlayCell& cell, int vertex) {
  QORMathPoint position;
  if (FAILED(cell.GetVertexPosition(vertex, position))) return nullptr;
  QORPolyOverlayCell* const owner = cell.GetOwnerOfVertex(vertex);
  QORPolyOverlayTip* tip = owner->GetTip(vertex);
  if (!tip) cell.GetOverlay().AddTipFromCell(owner, vertex, tip);
  return tip;
}

}  // namespace PolyOverlay
