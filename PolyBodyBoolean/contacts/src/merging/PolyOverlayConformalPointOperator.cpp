#include "PolyOverlayConformalPointOperator.h"

#include <algorithm>
#include <utility>
#include <vector>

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
  if (_selectsTips)
    if (const HRESULT code = GetTipsToProcess(_overlay, _givenTips, _tipsToProcess, &_chosen); FAILED(code))
      return code;

  struct Task {
    std::vector<Pair> pairs;
    HRESULT code = S_OK;
  };
  std::vector<Task> tasks((_tipsToProcess.Size() + TipsPerTask - 1) / TipsPerTask);
  const auto runTask = [&](std::size_t begin, std::size_t end, unsigned) {
    Task& task = tasks[begin / TipsPerTask];
    task.code = FindPairs(tree, begin, end, task.pairs);
  };
  ForEachRange(_tipsToProcess.Size(), TipsPerTask, runTask, _overlay.GetThreadMode());

  std::vector<Pair> pairs;
  for (const Task& task : tasks) {
    if (FAILED(task.code)) return task.code;
    pairs.insert(pairs.end(), task.pairs.begin(), task.pairs.end());
  }
  std::sort(pairs.begin(), pairs.end());
  HRESULT code = S_FALSE;
  for (std::size_t i = 0; i < pairs.size() && SUCCEEDED(code); ++i) code = MakePoint(pairs[i], points);
  return code;
}

HRESULT ConformalPointOperator::FindPairs(const QORPolyOverlayTipKDTree& tree, std::size_t begin,
                                          std::size_t end, std::vector<Pair>& pairs) const {
  std::vector<std::pair<Tip, double>> found;
  for (std::size_t i = begin; i < end; ++i) {
    const Tip& key = _tipsToProcess[static_cast<unsigned>(i)];
    QORMathPoint position;
    found.clear();
    HRESULT code = GetTipPosition(_overlay, key, position);
    if (SUCCEEDED(code)) code = tree.FindTipsInRadius(position, _distance, found);
    if (FAILED(code)) return code;
    for (const auto& near : found) {
      const Tip& other = near.first;
      if (!_overlay.GetCell(other.cellId)) return E_FAIL;
      if (const QORPolyOverlayTip* tip = _selectsTips ? FindTip(_overlay, other) : nullptr;
          tip && !_chosen.Has(tip))
        continue;
      if (!(key < other) && _tipsToProcess.Contains(other))
        continue;  // The pair is found from the other one.
      if (!_filter || _filter(key, other)) pairs.emplace_back(key, other);
    }
  }
  return S_OK;
}

HRESULT ConformalPointOperator::MakePoint(const Pair& pair, std::vector<QORPolyOverlayPoint*>& points) {
  QORPolyOverlayTip* first = GetOrCreateTip(_overlay, pair.first);
  QORPolyOverlayTip* second = GetOrCreateTip(_overlay, pair.second);
  QORPolyOverlayPoint* point = nullptr;
  const HRESULT code = first && second ? _overlay.AddPointOnElements(first, second, point) : E_FAIL;
  if (FAILED(code)) return code;
  if (code == S_OK) point->SetPosition(first->position);
  if (code == S_OK || _keepsExistingPoints || first->position != second->position) points.push_back(point);
  return code;
}

HRESULT ConformalPointOperator::GetTipsToProcess(QORPolyBodyOverlay& overlay, const TipKeys& givenTips,
                                                 TipKeys& tipsToProcess, Marks* chosen) {
  Marks visited;
  for (QORPolyOverlayTip* tip : overlay.Tips()) {
    if (visited.Has(tip)) continue;
    QORPolyOverlayTip* least = tip;
    VisitWithNeighbours(tip,
                        [&](QORPolyOverlayTip* member) { least = member->id < least->id ? member : least; });
    VisitWithNeighbours(least, [&](const QORPolyOverlayTip* member) { visited.Set(member); });
    if (chosen) chosen->Set(least);
    if (least->points) tipsToProcess.Insert(Tip(least));
  }
  for (const Tip& key : givenTips) {
    if (!overlay.GetCell(key.cellId)) continue;
    if (const QORPolyOverlayTip* tip = FindTip(overlay, key); !tip || !tip->points)
      tipsToProcess.Insert(GetCanonicalTip(overlay, key));
  }
  return S_OK;
}

}  // namespace Poly::Overlay
