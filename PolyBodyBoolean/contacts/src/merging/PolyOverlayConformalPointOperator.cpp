/*
 * Ties tips that lie within a given distance of each other by points. The tips to process may
 * first be thinned to one for each group already joined by points. Tasks then look up their
 * neighbours in a k-d tree, each filling a list of its own, and the points are made afterwards,
 * one by one, from the sorted pairs. Until then a pair is just two keys, so its tips need not
 * exist before `MakePoint`.
 */
#include "PolyOverlayConformalPointOperator.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyForEachRange.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayMarks.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayTipKDTree.h"

namespace Poly::Overlay {

using namespace PolyOverlay;

namespace {

constexpr std::size_t TipsPerTask = 100;

/// Visits the tip and those that a point joins to it.
template <class Visitor>
void VisitWithNeighbours(QORPolyOverlayTip* tip, Visitor&& visit) {
  visit(tip);
  for (const QORPolyCopoint* side : tip->Points())
    if (QORPolyOverlayTip* other = GetTipOfSide(side->GetMate())) visit(other);
}

}  // namespace

HRESULT ConformalPointOperator::GetConformalPoints(const QORPolyOverlayTipKDTree& tree,
                                                   std::vector<QORPolyOverlayPoint*>& points) {
  if (_selectsTips) GetTipsToProcess(_overlay, _givenTips, _tipsToProcess, &_chosen);
  return CodeOf([&] {
    for (const Pair& pair : FindAllPairs(tree)) MakePoint(pair, points);
  });
}

std::vector<ConformalPointOperator::Pair> ConformalPointOperator::FindAllPairs(
    const QORPolyOverlayTipKDTree& tree) const {
  // Rounded up, so 250 tips give (250 + 99) / 100 = 3 lists. The task that begins at 200 writes to
  // list 2; this needs ranges that begin at multiples of `TipsPerTask`, and spares a lock.
  std::vector<std::vector<Pair>> found((_tipsToProcess.Size() + TipsPerTask - 1) / TipsPerTask);
  const auto runTask = [&](std::size_t begin, std::size_t end, unsigned) {
    FindPairs(tree, begin, end, found[begin / TipsPerTask]);
  };
  ForEachRange(_tipsToProcess.Size(), TipsPerTask, runTask, _overlay.GetThreadMode());
  std::vector<Pair> pairs;
  for (const std::vector<Pair>& some : found) pairs.insert(pairs.end(), some.begin(), some.end());
  std::sort(pairs.begin(), pairs.end());
  return pairs;
}

void ConformalPointOperator::FindPairs(const QORPolyOverlayTipKDTree& tree, std::size_t begin,
                                       std::size_t end, std::vector<Pair>& pairs) const {
  std::vector<std::pair<Tip, double>> found;
  for (std::size_t i = begin; i < end; ++i) {
    const Tip& key = _tipsToProcess[static_cast<unsigned>(i)];
    QORMathPoint position;
    found.clear();
    ThrowIfFailed(GetTipPosition(_overlay, key, position));
    ThrowIfFailed(tree.FindTipsInRadius(position, _distance, found));
    for (const auto& near : found) {
      const Tip& other = near.first;
      if (!_overlay.GetCell(other.cellId)) ThrowExceptionHR(E_FAIL);
      // A tip that exists but was not chosen is passed over, because the chosen one of its group
      // stands for it. A key without a tip stays a candidate.
      if (const QORPolyOverlayTip* tip = _selectsTips ? FindTip(_overlay, other) : nullptr;
          tip && !_chosen.Has(tip))
        continue;
      // Of keys 3 and 7, both to be processed, only 3 yields the pair. The test also drops the key
      // itself, which the search finds at distance zero.
      if (!(key < other) && _tipsToProcess.Contains(other))
        continue;  // The pair is found from the other one.
      if (!_filter || _filter(key, other)) pairs.emplace_back(key, other);
    }
  }
}

void ConformalPointOperator::MakePoint(const Pair& pair, std::vector<QORPolyOverlayPoint*>& points) {
  QORPolyOverlayTip* first = GetOrCreateTip(_overlay, pair.first);
  QORPolyOverlayTip* second = GetOrCreateTip(_overlay, pair.second);
  QORPolyOverlayPoint* point = nullptr;
  if (!first || !second) ThrowExceptionHR(E_FAIL);
  const bool isNew = IsDone(_overlay.AddPointOnElements(first, second, point));
  if (isNew) point->SetPosition(first->position);
  // A point that was there already is reported only on request or if its tips are still apart.
  if (isNew || _keepsExistingPoints || first->position != second->position) points.push_back(point);
}

void ConformalPointOperator::GetTipsToProcess(QORPolyBodyOverlay& overlay, const TipKeys& givenTips,
                                              TipKeys& tipsToProcess, Marks* chosen) {
  Marks visited;
  for (QORPolyOverlayTip* tip : overlay.Tips()) {
    if (visited.Has(tip)) continue;
    QORPolyOverlayTip* least = tip;
    VisitWithNeighbours(tip,
                        [&](QORPolyOverlayTip* member) { least = member->id < least->id ? member : least; });
    // Marks the neighbours of the least tip, not those of the tip the loop came from. Groups reach
    // one step only, so a longer chain of tips may get several chosen ones.
    VisitWithNeighbours(least, [&](const QORPolyOverlayTip* member) { visited.Set(member); });
    if (chosen) chosen->Set(least);
    if (least->points) tipsToProcess.Insert(Tip(least));
  }
  for (const Tip& key : givenTips) {
    if (!overlay.GetCell(key.cellId)) continue;
    // Tips with points were dealt with in the loop above.
    if (const QORPolyOverlayTip* tip = FindTip(overlay, key); !tip || !tip->points)
      tipsToProcess.Insert(GetCanonicalTip(overlay, key));
  }
}

}  // namespace Poly::Overlay
