/*
 * Keeps a list of the implicit bars at each tip, so that they can be found without a search
 * through the whole overlay. The constructor takes in the bars that exist then; later changes must
 * be reported through AddBar, RemoveBar and RemoveTip.
 */
#include "PolyOverlayTipBarMap.h"

#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

TipBarMap::TipBarMap(QORPolyBodyOverlay& overlay) {
  for (QORPolyOverlayBar* const bar : overlay.Bars()) AddBar(bar);
}

void TipBarMap::AddBar(QORPolyOverlayBar* bar) {
  if (!bar->IsImplicit()) return;
  for (const QORPolyOverlayTip* const tip : bar->tip) {
    if (!tip) continue;
    // This makes sure that the tip has a list before Find is dereferenced.
    _bars.Insert(tip, {});
    _bars.Find(tip)->AppendIfNew(bar);
  }
}

void TipBarMap::RemoveBar(QORPolyOverlayBar* bar) {
  if (!bar->IsImplicit()) return;
  for (const QORPolyOverlayTip* const tip : bar->tip) {
    BarList* const bars = _bars.Find(tip);
    // AddBar enters a bar at most once per tip, so dropping one item is enough.
    if (bars && std::remove(bars->begin(), bars->end(), bar) != bars->end()) bars->pop_back();
  }
}

// The tip's bars stay listed at their other ends.
void TipBarMap::RemoveTip(const QORPolyOverlayTip* tip) { _bars.Remove(tip); }

std::span<QORPolyOverlayBar* const> TipBarMap::GetBars(const QORPolyOverlayTip* tip) const {
  const BarList* const bars = _bars.Find(tip);
  // The span looks into the map's own list, so do not hold it across changes.
  return bars ? std::span<QORPolyOverlayBar* const>(*bars) : std::span<QORPolyOverlayBar* const>();
}

QORPolyOverlayBar* TipBarMap::FindBar(const QORPolyOverlayTip* a, const QORPolyOverlayTip* b,
                                      const QORPolyOverlayCell* cell) const {
  // A null cell accepts a bar of any cell.
  for (QORPolyOverlayBar* const bar : GetBars(a))
    if ((!cell || bar->cell == cell) && (bar->FindTip(0) == b || bar->FindTip(1) == b)) return bar;
  return nullptr;
}

}  // namespace PolyOverlay
