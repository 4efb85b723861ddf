#pragma once

#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayWalk.h"

namespace PolyOverlay {

/// The triangles of one operand around a tip, face after face. Each is turned so that the tip's vertex comes
/// first, and none is reversed. `CoTipIterator` goes on to the tips that coincide with this one.
class TipTriangleIterator : public Walk<OrientedTriangle, 16> {
 public:
  TipTriangleIterator() = default;
  TipTriangleIterator(const QORPolyBodyOverlay& overlay, const Tip& key);
  explicit TipTriangleIterator(const QORPolyOverlayTip* tip) { Begin(tip); }
  /// The cell is taken as it is: a face gives only its own triangles, also for a vertex on its border.
  TipTriangleIterator(QORPolyOverlayCell* cell, int vertex) { Append(cell, vertex); }

  void Begin(const QORPolyOverlayTip* tip);

 protected:
  void Append(QORPolyOverlayCell* cell, int vertex);
};

}  // namespace PolyOverlay
