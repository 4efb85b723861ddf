/*
 * Carries each new point or segment that is an explicit link over to permanent mates, by way of
 * its two sides, and keeps the first failure in _result. While that runs, _isBusy makes further
 * notifications return at once, so propagation does not start itself again.
 */
#include "PolyOverlayPermanentPropagationObserver.h"

#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayMatePropagation.h"
#include "PolyOverlayRecords.h"

namespace PolyOverlay {

void PermanentPropagationObserver::AddPoint(QORPolyOverlayPoint* point) {
  if (_isBusy || !point->IsExplicitLink()) return;
  _isBusy = true;
  _result =
      FirstFailure(_result, PropagatePointOnPermanentMates(GetTipOfSide(&point->side[0]), &point->side[1]));
  _isBusy = false;
}

void PermanentPropagationObserver::AddSegment(QORPolyOverlaySegment* segment) {
  if (_isBusy || !segment->IsExplicitLink()) return;
  _isBusy = true;
  _result = FirstFailure(
      _result, PropagateSegmentOnPermanentMates(GetBarOfSide(&segment->side[0]), &segment->side[1]));
  _isBusy = false;
}

}  // namespace PolyOverlay
