/*
 * Shortens a mesh by merging the two ends of bars below a length limit, the shortest bar first.
 * `Run` fills a queue ordered by squared length, and `Collapse` takes one bar at a time, checks it
 * again and merges its ends. Each merge changes the lengths around it, so `Collapse` also updates
 * the queue that `Run` is emptying.
 */
#include "PolyOverlayCollapseOperator.h"

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentMates.h"
#include "PolyOverlayPermanentTriangles.h"
#include "PolyOverlayTipClusters.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayCell.h"

namespace PolyOverlay {

void CollapseOperator::Run(std::span<const Bar> bars) {
  _candidates.clear();
  // Bars are queued by their reference key, so that coinciding bars share one entry.
  for (const Bar& bar : bars) Enqueue(GetPermanentRefKey(_overlay, bar));
  while (!_candidates.empty()) Collapse(_candidates.extract(_candidates.begin()).value().second);
}

// Gives the squared length, or -1 if the positions can't be had or the limit is reached. With the
// limit of 100 squared lengths set by `DelaunayRefiner`, a bar 9 long costs 81, and one 10 long is
// refused.
double CollapseOperator::GetCost(const Bar& bar) const {
  QORMathPoint first, second;
  if (FAILED(GetBarPositions(_overlay, bar, first, second))) return -1;
  const double squareLength = first.SquareDistanceTo(second);
  return squareLength < _squareLengthLimit ? squareLength : -1;
}

void CollapseOperator::Enqueue(const Bar& bar) {
  // A bar of length zero costs 0 and is queued, too.
  if (const double cost = GetCost(bar); cost >= 0) _candidates.emplace(cost, bar);
}

bool CollapseOperator::IsLeadingToScale(const Bar& bar, const Tip& first, const Tip& second) const {
  const Tip ends[2] = {GetPermanentRefKey(_overlay, first), GetPermanentRefKey(_overlay, second)};
  KeySet<Tip> neighbours;
  IterateThroughRefPermanentTriangles(_overlay, ends[0], [&](const Triangle&, const Tip& b, const Tip& c) {
    neighbours.Insert(b);
    return neighbours.Insert(c);
  });
  // What remains are neighbours of the first end that don't face the bar. If the second end has
  // one as well, the merge would lay two separate bars onto each other.
  neighbours.Remove(ends[1]);
  IterateThroughRefPermanentTriangles(
      _overlay, bar, [&](const Triangle&, const Tip& apex) { return neighbours.Remove(apex); });
  // `E_ABORT` stops the walk at the first shared neighbour. Any other failure of this walk also
  // counts as a hit, which refuses the collapse.
  return FAILED(IterateThroughRefPermanentTriangles(
      _overlay, ends[1], [&](const Triangle&, const Tip& b, const Tip& c) {
        return neighbours.Contains(b) || neighbours.Contains(c) ? E_ABORT : S_OK;
      }));
}

void CollapseOperator::Collapse(const Bar& bar) {
  // The bar may have gone or grown since it was queued.
  const QORPolyOverlayCell* cell = _overlay.GetCell(bar.cellId);
  Tip keys[2];
  if (!cell || !AreAdjacentVertices(cell, bar.vertex[0], bar.vertex[1]) || GetCost(bar) < 0 ||
      FAILED(GetBarTipHandles(_overlay, bar, keys[0], keys[1])) ||
      GetPermanentRefKey(_overlay, keys[0]) == GetPermanentRefKey(_overlay, keys[1]) ||
      (_checksLink && IsLeadingToScale(bar, keys[0], keys[1])) || !Accepts(bar, keys[0], keys[1]))
    return;
  QORPolyOverlayTip* tips[2] = {GetOrCreateTip(_overlay, keys[0]), GetOrCreateTip(_overlay, keys[1])};
  if (!tips[0] || !tips[1]) return;

  // The tip on the lower cell keeps its place, and so does a second one that alone is in contact.
  const auto dimensionOf = [&](int end) {
    return _overlay.GetCell(GetLowestCellPermanentTipKey(_overlay, keys[end]).cellId)->GetDimension();
  };
  QORMathPoint target = tips[0]->position + (tips[1]->position - tips[0]->position) * 0.5;
  if (dimensionOf(0) != dimensionOf(1))
    target = tips[dimensionOf(1) < dimensionOf(0)]->position;
  else if (!HasPermanentMate(tips[0]) && HasPermanentMate(tips[1]))
    target = tips[1]->position;

  // This has to precede the merge: entries are found by their cost, which can't be computed again
  // once the tips have moved.
  for (const Tip& key : keys)
    IterateThroughRefPermanentBar(_overlay, GetPermanentRefKey(_overlay, key), [&](const Bar& around) {
      _candidates.erase({GetCost(around), around});
      return S_OK;
    });
  ReconcileAndTryToMerge(_overlay, target, tips[0], tips[1]);
  if (!tips[0]->IsLive()) return;
  IterateThroughRefPermanentBar(_overlay, Tip(tips[0]), [&](const Bar& around) {
    Enqueue(around);
    return S_OK;
  });
}

}  // namespace PolyOverlay
