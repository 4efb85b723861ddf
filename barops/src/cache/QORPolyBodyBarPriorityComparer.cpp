/*
 * Orders bars by the manager's judgement, then by the index of their cell, then by their ends, so
 * that ties in cost are settled the same way each time. `FillCellIndexMap` has to fill
 * `cellIndices` before bars are queued.
 */
#include "QORPolyBodyBarPriorityComparer.h"

#include "QORPolyBody.h"

using BarOps::CompareNumbers;

int QORPolyBodyBarPriorityComparer::Compare(const Bar_Data* a, const Bar_Data* b) const {
  if (!a || !b || (a->first == b->first && a->second == b->second && a->cell == b->cell)) return 0;
  if (const int order = _manager ? _manager->Compare(a, b) : 0) return order;
  if (a->cell != b->cell) {
    const int *const ofA = cellIndices.Find(a->cell), *const ofB = cellIndices.Find(b->cell);
    if (ofA && ofB) return CompareNumbers(*ofA, *ofB);
  }
  return CompareNumbers(std::pair(a->first, a->second), std::pair(b->first, b->second));
}

QORPolyBodyBarQueue::Rank QORPolyBodyBarPriorityComparer::GetRank(const Bar_Data& bar) const {
  if (!_ranking) return {};
  const int* const index = _ranking->IsRankAll() ? cellIndices.Find(bar.cell) : nullptr;
  // Cell index 2 and first end 5 give 2 * 2^32 + 5 = 8589934597, the order in which `Compare`
  // breaks ties. If the rank does not cover the manager's whole order, the number stays 0 and
  // `Compare` decides.
  const auto number =
      index ? static_cast<unsigned long long>(*index) << 32 | static_cast<unsigned>(bar.first) : 0;
  return {_ranking->GetRank(bar), number};
}

HRESULT FillCellIndexMap(const QORPolyBody& body, QORMapOfPtrToInt& map) {
  map.RemoveAll();
  const auto add = [&map](const QORPolyCell* cell) {
    // The map's size serves as the next index: with 3 edges, the first face gets 3.
    return map.Insert(cell, static_cast<int>(map.Size())) == S_OK;
  };
  return std::ranges::all_of(body.GetEdges(), add) && std::ranges::all_of(body.GetFaces(), add) ? S_OK
                                                                                                : E_FAIL;
}
