#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

class QORPolyBody;

namespace PolyOverlay {

class VolumePairObserver {
 public:
  virtual ~VolumePairObserver() = default;
  /// The pairs are the winding numbers of operands 0 and 1. Who keeps the body takes a reference of his own.
  virtual void AddVolumePairBody(QORPolyBody& body, const int front[2], const int back[2]) = 0;
};

/// Shows what a propagation has found: one body of bare faces for each combination of winding numbers on the
/// two sides of a triangle. What hangs together in a face and lies on the same face of the other operand, or
/// on none, becomes one face. Triangles that lack the number of operand 0 or 1 are left out. S_FALSE when
/// that leaves none.
HRESULT BuildVolumePairBodies(QORPolyBodyOverlay& overlay, VolumePairObserver& observer);

}  // namespace PolyOverlay
