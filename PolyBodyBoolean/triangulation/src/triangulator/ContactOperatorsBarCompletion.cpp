// How the contact operators give all bars that coincide the same tips, before any of them is split.
//
// Bars coincide in three ways: a segment between tips joins two whole bars; an explicit link ties an implicit
// bar to a stretch of an explicit one; and an implicit bar inside a triangle runs along a side of it wherever
// two neighbouring tips of the bar both lie on that side.

#include "QORPolyOverlayTriangulatorContactOperators.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <utility>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyMap.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayTipBarMap.h"
#include "PolyOverlayTipPoints.h"
#include "PolyOverlayTrackers.h"
#include "PolyOverlayTriangleChart.h"
#include "PolySmallVector.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangulatorN.h"
#include "QORPolyOverlayTriangulatorTransferElement.h"

using namespace PolyOverlay;
using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;
using ContactOperators = QORPolyOverlayTriangulatorN::ContactOperators;
using TransferElement = QORPolyOverlayTriangulatorN::TransferElement;

namespace {

/// A bar is walked again whenever it gets a tip. This many walks for each point of the overlay never end.
constexpr std::size_t MaxWalksPerPoint = 16;

/// The tips of a pending bar that have still to be passed on. Most bars wait with one or two.
struct TipsOfInterest {
  /// Expects that the tips are sorted.
  bool Contains(QORPolyOverlayTip* tip) const { return areAll || std::ranges::binary_search(tips, tip); }

  bool areAll = false;
  Poly::SmallVector<QORPolyOverlayTip*, 2> tips;
};

/// How far along a bar a tip lies, from 0 to 1; -1 when it is not on it.
double GetPlace(QORPolyOverlayTip* tip, QORPolyOverlayBar* bar) {
  double weights[2];
  return SUCCEEDED(GetTipParametersOnBar(tip, bar, weights)) ? weights[1] : -1;
}

bool IsInsideTriangle(const QORPolyOverlayBar* bar) {
  const QORPolyOverlayElement* host = GetExplicitElement(bar);
  return host && host->IsTriangle();
}

/// Works through the pending bars. It listens to the overlay: each bar that gets a tip becomes pending.
class BarCompletion : private ScopedObserver {
 public:
  BarCompletion(QORPolyBodyOverlay& overlay, const QORPolyOverlayOperand* operand, bool linksCollapsedBars,
                TransferElement& transfer, ContactOperators::BarSet& bars)
      : ScopedObserver(overlay),
        _operand(operand),
        _linksCollapsedBars(linksCollapsedBars),
        _transfer(transfer),
        _bars(bars) {
    for (QORPolyOverlayBar* bar : bars) _pending.Insert(bar, {true, {}});
  }

  void Run(unsigned newTipLimit, std::int64_t pointLimit) {
    for (std::size_t walksLeft = MaxWalksPerPoint * _overlay.GetNbPoints() + _pending.Size();
         !_pending.IsEmpty(); --walksLeft) {
      if (walksLeft == 0 || _overlay.GetNbImplicitTips() > newTipLimit || _overlay.GetNbPoints() > pointLimit)
        ThrowExceptionHR(E_FAIL);
      QORPolyOverlayBar* bar = _pending.GetKey(0);
      TipsOfInterest tips = _pending.GetValue(0);
      std::ranges::sort(tips.tips);
      _pending.Remove(bar);
      if (!bar->points) continue;
      if (IsInsideTriangle(bar)) WalkSpans(bar, tips);
      PassTipsOn(bar, tips);
    }
  }

 private:
  void AddPoint(QORPolyOverlayPoint* point) override {
    QORPolyOverlayTip* tip = GetTipOfSide(&point->side[0]);
    QORPolyOverlayBar* bar = GetBarOfSide(&point->side[1]);
    if (!tip || !bar) return;
    EnqueueBarTip(bar, tip);
    if (point->IsExplicitLink()) PropagateLinkPoint(tip, &point->side[1]);
  }

  void EnqueueBarTip(QORPolyOverlayBar* bar, QORPolyOverlayTip* tip) {
    _pending.Insert(bar, {});
    _pending.Find(bar)->tips.push_back(tip);
    AddBarToSplit(bar);
  }

  /// The tips that a newcomer has already are news to the bars that coincide with it.
  void AddBarToSplit(QORPolyOverlayBar* bar) {
    if (_bars.Insert(bar) == S_OK) _pending.Update(bar, {true, {}});
  }

  // ---- Across segments

  void PassTipsOn(QORPolyOverlayBar* bar, const TipsOfInterest& interest) {
    std::vector<QORPolyOverlayTip*> tips;
    for (const QORPolyCopoint* place : bar->Points())
      if (QORPolyOverlayTip* tip = GetTipOfSide(place->GetMate()); tip && interest.Contains(tip))
        tips.push_back(tip);

    std::vector<std::pair<QORPolyOverlayTip*, QORPolyCosegment*>> transfers;
    for (QORPolyCosegment* side : bar->Segments()) {
      const QORPolyOverlaySegment* segment = side->GetSegment();
      QORPolyOverlayElement* mate = side->GetMate()->support;
      if (segment->IsExplicitLink()) {
        if (bar->IsImplicit() || !mate->IsBar()) continue;
        for (QORPolyOverlayTip* tip : GetTipsBetween(bar, FindTip(mate, 0), FindTip(mate, 1)))
          if (interest.Contains(tip)) transfers.emplace_back(tip, side);
      } else if (segment->IsBetweenTips() && mate != bar && (!_operand || mate->GetOperand() == _operand)) {
        for (QORPolyOverlayTip* tip : tips) transfers.emplace_back(tip, side);
      }
    }
    for (const auto& [tip, side] : transfers) {
      _transfer.TransferToTip(tip, side, _images, false);
      if (QORPolyOverlayBar* mate = GetBarOfSide(side->GetMate()); mate && mate->points) AddBarToSplit(mate);
    }
    if (_linksCollapsedBars) LinkTipsOfCollapsedBar(bar, tips);
  }

  /// The tips on a bar whose ends are one vertex belong to that vertex too.
  void LinkTipsOfCollapsedBar(QORPolyOverlayBar* bar, std::vector<QORPolyOverlayTip*> tips) {
    QORPolyOverlayTip* previous = bar->GetTip(0);
    if (tips.empty() || !_overlay.FindPoint(previous, bar->GetTip(1))) return;
    if (tips.back() == GetTipOfSide(bar->lastSide[0]->GetMate())) tips.push_back(bar->GetTip(1));
    for (QORPolyOverlayTip* tip : tips) {
      QORPolyOverlayPoint* point = nullptr;
      ThrowIfFailed(_overlay.AddPointOnElements(tip, previous, point));
      previous = tip;
    }
  }

  // ---- Between the sides of a triangle and the bars inside that run along them

  /// Puts a tip that lies between p and q on `source` at the same share of the way from p to q on `target`.
  void InterpolateTipOntoBar(QORPolyOverlayTip* tip, QORPolyOverlayTip* p, QORPolyOverlayTip* q,
                             QORPolyOverlayBar* source, QORPolyOverlayBar* target) {
    const double start = GetPlace(p, source), length = GetPlace(q, source) - start;
    if (length == 0 || GetPlace(tip, target) >= 0) return;
    const double share = (GetPlace(tip, source) - start) / length;
    const double place = GetPlace(p, target) + (GetPlace(q, target) - GetPlace(p, target)) * share;
    const double weights[3] = {1 - place, place, 0};
    QORPolyOverlayPoint* point = nullptr;
    AddPointOnElement(_overlay, tip, target, false, weights, point);
  }

  /// Where a bar inside a triangle runs along a side, it takes the tips that the side has there.
  void WalkSpans(QORPolyOverlayBar* bar, const TipsOfInterest& interest) {
    const QORPolyOverlayTriangle* triangle = GetExplicitElement(bar)->AsTriangle();
    std::vector<QORPolyOverlayTip*> tips = GetTipsBetween(bar, bar->GetTip(0), bar->GetTip(1));
    tips.insert(tips.begin(), bar->GetTip(0));
    tips.push_back(bar->GetTip(1));
    for (std::size_t i = 1; i < tips.size(); ++i) {
      QORPolyOverlayTip *p = tips[i - 1], *q = tips[i];
      QORPolyOverlayBar* side =
          interest.Contains(p) || interest.Contains(q) ? FindCommonSide(triangle, p, q) : nullptr;
      if (!side) continue;
      for (QORPolyOverlayTip* tip : GetTipsBetween(side, p, q)) InterpolateTipOntoBar(tip, p, q, side, bar);
    }
  }

  /// The bars inside triangles that carry the tip or end at it.
  std::vector<QORPolyOverlayBar*> GetInnerBarsAt(const QORPolyOverlayTip* tip) const {
    std::vector<QORPolyOverlayBar*> bars;
    for (const QORPolyCopoint* place : tip->Points())
      if (QORPolyOverlayBar* bar = GetBarOfSide(place->GetMate()); bar && IsInsideTriangle(bar))
        bars.push_back(bar);
    if (const TipBarMap* map = _overlay.GetTipBarMap())
      for (QORPolyOverlayBar* bar : map->GetBars(tip))
        if (IsInsideTriangle(bar)) bars.push_back(bar);
    return bars;
  }

  /// A new tip on an explicit bar goes to the bars inside triangles that run from the tip before it to the
  /// next.
  void PropagateLinkPoint(QORPolyOverlayTip* tip, const QORPolyCopoint* place) {
    QORPolyOverlayBar* side = GetBarOfSide(place);
    QORPolyOverlayTip* p =
        place->GetPrevious() ? GetTipOfSide(place->GetPrevious()->GetMate()) : side->GetTip(0);
    QORPolyOverlayTip* q = place->GetNext() ? GetTipOfSide(place->GetNext()->GetMate()) : side->GetTip(1);
    if (!p || !q) return;
    for (QORPolyOverlayBar* bar : GetInnerBarsAt(p->IsImplicit() ? p : q))
      if (GetPlace(p, bar) >= 0 && GetPlace(q, bar) >= 0 && GetTipsBetween(bar, p, q).empty())
        InterpolateTipOntoBar(tip, p, q, side, bar);
  }

  const QORPolyOverlayOperand* _operand;
  bool _linksCollapsedBars;
  TransferElement& _transfer;
  ContactOperators::BarSet& _bars;
  Poly::Map<QORPolyOverlayBar*, TipsOfInterest> _pending;
  TransferElement::TipSet _images;
};

}  // namespace

void ContactOperators::CompleteSetOfBarsToSplit(BarSet& bars) {
  const bool isLimited = _options.newTipLimit != std::numeric_limits<unsigned>::max();
  BarCompletion(_overlay, _operand, !_options.clusterManagerFlag, _transferElement, bars)
      .Run(_options.newTipLimit, isLimited ? _pointLimit : std::numeric_limits<std::int64_t>::max());
}
