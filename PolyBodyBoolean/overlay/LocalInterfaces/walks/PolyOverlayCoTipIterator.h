#pragma once

#include "PolyOverlayTipTriangleIterator.h"

namespace PolyOverlay {

/// The triangles around a tip, then those around every tip that a point joins to it. Each is turned so that
/// the vertex at the tip comes first.
class CoTipIterator : public TipTriangleIterator {
 public:
  explicit CoTipIterator(QORPolyOverlayTip* tip);
  /// The vertex need not have a tip, and the cell need not be the one that owns it.
  CoTipIterator(const QORPolyBodyOverlay& overlay, const Tip& key);
  CoTipIterator(QORPolyOverlayCell* cell, int vertex);

  /// Gathers the triangles anew.
  void Reset();

 private:
  QORPolyOverlayTip* _tip = nullptr;
  QORPolyOverlayCell* _cell = nullptr;  ///< the owner of the vertex, when that has no tip
  int _vertex = 0;
};

}  // namespace PolyOverlay
