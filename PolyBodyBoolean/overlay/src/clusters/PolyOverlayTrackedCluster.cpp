/*
 * Tests whether an element belongs to a cluster of tips, and picks the tip that represents it.
 */
#include "PolyOverlayTrackedCluster.h"

#include "PolyOverlayContactQueries.h"
#include "PolyOverlayRecords.h"

namespace PolyOverlay {

bool TrackedTips::Contains(const QORPolyOverlayElement* element) const {
  if (!element || !element->IsTip() || empty()) return false;
  if (GetTips().Contains(const_cast<QORPolyOverlayTip*>(element->AsTip()))) return true;
  // An untracked set may hold the queried tip alone, so its mate is recognised by the point
  // between them.
  const QORPolyOverlayPoint* const point = IsTracked() ? nullptr : FindLinkingPoint(_alone[0], element);
  return point && !point->IsExplicitLink();
}

void TrackedTips::FillSet(KeySet<QORPolyOverlayTip*>& tips) const { tips = GetTips(); }

QORPolyOverlayTip* GetSmallerOfTwo(const TrackedTips& tips) {
  // Compares the first two tips, not all: ids 7, 3, 1 give 3.
  if (tips.empty()) return nullptr;
  return tips.size() > 1 && tips[1]->id < tips[0]->id ? tips[1] : tips[0];
}

}  // namespace PolyOverlay
