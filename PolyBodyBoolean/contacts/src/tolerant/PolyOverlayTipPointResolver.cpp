/*
 * Picks among points that compete for the same tips, moves each chosen point to an anchor tip and
 * removes the others. Tips carry a count of their open candidates, and anchors are served through
 * a map ordered by that count. Settling one point withdraws the candidates at the chosen tip,
 * which lowers the counts of the tips opposite and so brings the loop to its end.
 */
#include "PolyOverlayTipPointResolver.h"

#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

HRESULT TipPointResolver::Run() {
  for (QORPolyOverlayPoint* point : _points)
    if (point->IsStored() && _candidates.Set(point))
      for (const QORPolyCopoint& side : point->side)
        if (!point->IsSingleSided()) SetCount(side.support, GetCount(side.support) + 1);

  // Settling a point lowers counts by one, so the search goes on just below the count that was served last.
  for (int count = 1; !_anchors.empty(); count = std::max(count - 1, 1)) {
    auto next = _anchors.lower_bound({count, 0});
    // Without an anchor of exactly this count the lowest one is taken: after 3 the search asks for
    // 2, and with counts 1 and 5 left it serves 1.
    if (next == _anchors.end() || next->first.first != count) next = _anchors.begin();
    count = next->first.first;
    if (const HRESULT code = Settle(next->second); FAILED(code)) return code;
  }

  HRESULT code = S_FALSE;
  for (QORPolyOverlayPoint* point : _points)
    if (point->IsStored() && !_settled.Has(point) && FAILED(code = _overlay.RemovePoint(point))) break;
  return code;
}

int TipPointResolver::GetCount(const QORPolyOverlayElement* tip) const {
  const auto found = tip->IsTip() ? _counts.find(tip->id) : _counts.end();
  return found == _counts.end() ? 0 : found->second;
}

void TipPointResolver::SetCount(QORPolyOverlayElement* element, int count) {
  QORPolyOverlayTip* const tip = element->AsTip();
  if (!tip) return;
  // The key holds the old count, so the entry must go before the count changes.
  _anchors.erase({GetCount(tip), tip->id});
  _counts[tip->id] = count;
  if (count > 0 && _anchorTips.Contains(Tip(tip))) _anchors[{count, tip->id}] = tip;
}

HRESULT TipPointResolver::Settle(QORPolyOverlayTip* anchor) {
  const QORPolyCopoint* best = nullptr;
  // Takes the opposite element with the highest count; of equals, the first.
  for (const QORPolyCopoint* side : anchor->Points())
    if (_candidates.Has(side->GetPoint()) && !side->owner->IsSingleSided() &&
        (!best || GetCount(side->GetMate()->support) > GetCount(best->support)))
      best = side->GetMate();
  if (!best || !best->support->IsTip()) return E_FAIL;

  SetCount(best->support, 0);
  for (const QORPolyCopoint* side : best->support->Points()) {
    if (!_candidates.Has(side->GetPoint())) continue;
    _candidates.Reset(side->GetPoint());
    QORPolyOverlayElement* const mate = side->GetMate()->support;
    if (mate != best->support) SetCount(mate, GetCount(mate) - 1);
  }
  QORPolyOverlayPoint* const point = best->GetPoint();
  _settled.Set(point);
  point->flags &= ~QORPolyOverlayPoint::Pinch;
  point->SetPosition(anchor->position);
  return S_OK;
}

}  // namespace PolyOverlay
