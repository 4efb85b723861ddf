/*
 * Lists the tips along a bar: tip 0, the tip across each point on the bar, then tip 1.
 */
#include "PolyOverlayBarSideIterator.h"

#include "PolyOverlayContactQueries.h"
#include "PolyOverlayRecords.h"

namespace PolyOverlay {

BarSideIterator::BarSideIterator(QORPolyOverlayBar* bar) {
  _items.push_back(bar->GetTip(0));
  for (const QORPolyCopoint* const side : bar->Points()) _items.push_back(GetTipOfSide(side->GetMate()));
  _items.push_back(bar->GetTip(1));
}

}  // namespace PolyOverlay
