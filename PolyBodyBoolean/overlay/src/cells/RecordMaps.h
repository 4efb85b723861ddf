#pragma once

#include <vector>

#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayCell.h"

// What the kinds of cells do alike with their records.
namespace PolyOverlay {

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
