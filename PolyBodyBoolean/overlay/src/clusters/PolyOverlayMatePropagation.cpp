/*
 * Repeats a tip or bar that lies on a host bar or triangle onto the mates that the host's
 * two-sided permanent contacts lead to, then ties the copies to one another. Points have to come
 * before segments: the segment function creates no tips and fails when a mate has none for an end
 * of the bar.
 */
#include "PolyOverlayMatePropagation.h"

#include <vector>

#include "PolyOverlayElementQueries.h"
#include "PolyOverlayMateCorrespondence.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentMerge.h"
#include "PolyOverlayTipPoints.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {
namespace {

/// The sides on an element of the permanent contacts that tie it to its mates.
std::vector<QORPolyOverlayCoelement*> GetSidesToMates(const QORPolyOverlayElement* element) {
  // The sides go into a vector, so the callers walk a fixed list while they add contacts to the
  // overlay.
  std::vector<QORPolyOverlayCoelement*> sides;
  for (QORPolyOverlayCoelement* side = GetPermanentContacts(element); side; side = side->next)
    if (side->IsPermanent() && !side->owner->IsSingleSided()) sides.push_back(side);
  return sides;
}

}  // namespace

HRESULT PropagatePointOnPermanentMates(QORPolyOverlayTip* tip, QORPolyCopoint* place) {
  const QORPolyOverlayElement* host = place->support;
  // A tip has no inside on which something else could lie, so a host has to be a bar or a
  // triangle.
  if (!tip || host->IsTip()) return E_FAIL;
  QORPolyBodyOverlay& overlay = *tip->GetOverlay();
  // Being a set, it takes a copy that is the given tip itself just once, which keeps the loop
  // below from tying a tip to itself.
  KeySet<QORPolyOverlayTip*> copies;
  copies.Insert(tip);
  for (QORPolyOverlayCoelement* side : GetSidesToMates(host)) {
    QORPolyOverlayTip* copy =
        host->IsBar() ? GetOrCreateMateTipOnSegmentMate(overlay, static_cast<QORPolyCosegment*>(side), place)
                      : GetOrCreateMateTipOnTriangle(overlay, static_cast<QORPolyCopatch*>(side), place);
    if (!copy) return E_FAIL;
    copies.Insert(copy);
  }
  // Each pair is joined, not just the original with its copies: three tips get the points 0-1, 0-2
  // and 1-2.
  for (unsigned i = 0; i < copies.Size(); ++i)
    for (unsigned j = 0; j < i; ++j) {
      QORPolyOverlayPoint* point = nullptr;
      if (const HRESULT code = overlay.AddPointOnElements(copies[j], copies[i], point); FAILED(code))
        return code;
      point->SetPermanent();
    }
  return S_OK;
}

HRESULT PropagateSegmentOnPermanentMates(QORPolyOverlayBar* bar, QORPolyCosegment* stretch) {
  const QORPolyOverlayElement* host = stretch->support;
  if (!bar || host->IsTip()) return E_FAIL;
  QORPolyBodyOverlay& overlay = *bar->GetOverlay();
  KeySet<QORPolyOverlayBar*> copies;
  copies.Insert(bar);
  for (const QORPolyOverlayCoelement* side : GetSidesToMates(host)) {
    QORPolyOverlayElement* mate = side->GetMate()->support;
    // Finds the end itself if it already lies on the mate, otherwise a member of its permanent
    // cluster that does.
    QORPolyOverlayTip* start = GetPermanentTipOnElement(bar->GetTip(0), mate);
    QORPolyOverlayTip* end = GetPermanentTipOnElement(bar->GetTip(1), mate);
    QORPolyOverlayBar* copy = nullptr;
    const HRESULT code =
        start && end ? AddSegmentBetweenTips(overlay, start, end, copy, mate->cell, true) : E_FAIL;
    // No copy means failure even if the call reported success, since the pairs below need a bar on
    // each mate.
    if (!copy) return FirstFailure(code, E_FAIL);
    copies.Insert(copy);
  }
  for (unsigned i = 0; i < copies.Size(); ++i)
    for (unsigned j = 0; j < i; ++j) {
      QORPolyOverlaySegment* segment = nullptr;
      if (const HRESULT code = AddPermanentSegment(overlay, copies[j], copies[i], segment); FAILED(code))
        return code;
    }
  return S_OK;
}

}  // namespace PolyOverlay
