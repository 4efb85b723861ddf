#pragma once

#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayWalk.h"

namespace PolyOverlay {

/// The triangles around a bar and around every bar that coincides with it, each once. Bars coincide when a
/// segment joins them whose two ends are points between tips.
///
/// `vertex[0]` of every triangle lies at the same end of the bar: its first one, or the vertex `a` that was
/// given, or the beginning of the segment.
class EdgeOrbit : public Walk<OrientedTriangle, 8> {
 public:
  EdgeOrbit() = default;
  explicit EdgeOrbit(QORPolyOverlayBar* bar);
  EdgeOrbit(QORPolyOverlayCell* cell, int a, int b) { Init(cell, a, b); }
  EdgeOrbit(const QORPolyBodyOverlay& overlay, const Bar& key);
  /// Around the first bar on which a side of the segment lies.
  explicit EdgeOrbit(QORPolyOverlaySegment* segment);

  /// The pair need not have a record, and the cell need not be the one that owns it.
  void Init(QORPolyOverlayCell* cell, int a, int b);

  /// Returns the record of the triangle under the cursor, or null.
  QORPolyOverlayTriangle* GetCurrentTriangle() const { return IsDone() ? nullptr : Get().GetTriangle(); }

 private:
  void AddAround(QORPolyOverlayCell* cell, int a, int b);
  void AddAroundMates(QORPolyOverlayBar* bar, const QORPolyOverlayElement* startTip);
};

}  // namespace PolyOverlay
