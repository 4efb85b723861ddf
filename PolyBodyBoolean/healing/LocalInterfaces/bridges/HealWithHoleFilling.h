#pragma once

#include <vector>

#include "PolyOverlayGapCurves.h"
#include "QORPolyHoleFilling.h"

class QORProgressCallback;

/// Bridges the gaps that closed curves enclose: the triangles that face each other across a gap are forced
/// out of play, and a new face of the first operand takes their place. The new faces have no contacts yet.
class HealWithHoleFilling {
 public:
  /// The curves are replaced by those of their loops that part a sheet. A loop beside which the sheets lie no
  /// nearer than the tolerance is dropped. At the end the overlay has no points. Observer and callback may be
  /// null. Returns S_FALSE if there was no gap.
  HRESULT Run(std::vector<PolyOverlay::GapCurve>& curves, QORPolyBodyOverlay& overlay,
              double overlayingTolerance, QORPolyHoleFilling::Observer* observer,
              QORProgressCallback* progress);
};
