/*
 * Runs the winding number propagator with volume flagging and border refusal switched on, and
 * reports every failure as E_FAIL.
 */
#include "PolyOverlayWNPatchPropagator.h"

#include "QORPolyOverlayWNPropagator.h"

namespace PolyOverlay {

HRESULT WNPatchPropagator::ComputeSolidWN() {
  QORPolyOverlayWNPropagator propagator(_overlay, nullptr);
  propagator.FlagVolumes = propagator.RefuseBorders = true;
  return FAILED(propagator.Run()) ? E_FAIL : S_OK;
}

}  // namespace PolyOverlay
