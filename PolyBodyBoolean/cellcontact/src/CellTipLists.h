#pragma once

#include <algorithm>

#include "PolyOverlayIncidentCells.h"
#include "QORPolyCellContactTriangleOverlap.h"
#include "QORPolyOverlayTip.h"

// The lists of tips that the queries read. Their orders do not depend on who entered what first.
namespace PolyOverlay::CellContact {

using CellTipLists = QORPolyCellContactTriangleOverlap::CellTipLists;
using Tips = QORPolyCellContactTriangleOverlap::Tips;

/// By length, then by the ids of the tips.
inline bool IsTipListLess(const Tips& a, const Tips& b) {
  if (a.size() != b.size()) return a.size() < b.size();
  return std::ranges::lexicographical_compare(a, b, {}, &QORPolyOverlayTip::id, &QORPolyOverlayTip::id);
}

/// Returns the entry of a cell, which is put in its place if there is none yet: by dimension, then by id.
inline CellTipLists& GetOrInsertCell(std::vector<CellTipLists>& cells, QORPolyOverlayCell* cell) {
  const auto isLess = [](const CellTipLists& entry, const QORPolyOverlayCell* other) {
    return std::pair(entry.cell->GetDimension(), entry.cell->id) <
           std::pair(other->GetDimension(), other->id);
  };
  const auto place = std::lower_bound(cells.begin(), cells.end(), cell, isLess);
  return place != cells.end() && place->cell == cell ? *place : *cells.insert(place, {cell, {}});
}

/// Sorts the lists of each cell and drops those that come again.
inline void SortTipLists(std::vector<CellTipLists>& cells) {
  for (CellTipLists& entry : cells) {
    std::ranges::sort(entry.lists, IsTipListLess);
    entry.lists.erase(std::unique(entry.lists.begin(), entry.lists.end()), entry.lists.end());
  }
}

/// Gives a cell the lists of entry `source` that it lacks. Its entry, when it is new, comes behind that one,
/// since the cell is of a higher dimension.
inline void RegisterContactCell(std::vector<CellTipLists>& cells, QORPolyOverlayCell* cell,
                                std::size_t source) {
  if (cells[source].cell == cell) return;
  std::vector<Tips>& target = GetOrInsertCell(cells, cell).lists;
  for (const Tips& list : cells[source].lists)
    if (const auto place = std::ranges::lower_bound(target, list, IsTipListLess);
        place == target.end() || *place != list)
      target.insert(place, list);
}

/// Gives the lists of a vertex to the edges that end there.
inline void RegisterIncidentEdges(std::vector<CellTipLists>& cells, std::size_t source) {
  QORPolyOverlayCell* const cell = cells[source].cell;
  if (!cell->AsVertex()) return;
  IterateOnIncidentEdgeCells(cell, [&](QORPolyOverlayEdge* edge) {
    RegisterContactCell(cells, edge, source);
    return S_OK;
  });
}

}  // namespace PolyOverlay::CellContact
