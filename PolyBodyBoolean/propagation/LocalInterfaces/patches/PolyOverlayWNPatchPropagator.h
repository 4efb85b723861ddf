#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

namespace PolyOverlay {

/// Gives the triangles of a conformal overlay the winding numbers of all operands and the numbers of the
/// volumes beside them.
class WNPatchPropagator {
 public:
  explicit WNPatchPropagator(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  /// The jumps must be in place; those of a surface must be 0. The volumes are numbered without gaps, from 1
  /// for the unbounded one. E_FAIL, with nothing written, when the numbers contradict each other or the
  /// surface of a solid ends.
  HRESULT ComputeSolidWN();

 private:
  QORPolyBodyOverlay& _overlay;
};

}  // namespace PolyOverlay
