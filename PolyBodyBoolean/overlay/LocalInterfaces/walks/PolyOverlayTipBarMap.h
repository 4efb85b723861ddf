#pragma once

#include <span>

#include "PolyMap.h"
#include "PolyOverlayForward.h"
#include "PolySmallVector.h"

namespace PolyOverlay {

/// For each tip the implicit bars that end at it. Such a bar is in no mesh, so this is the only way to find
/// it from its ends. The overlay makes the map when it first needs it and tells it of every bar and tip.
class TipBarMap {
 public:
  /// Lists all implicit bars that the overlay has.
  explicit TipBarMap(QORPolyBodyOverlay& overlay);

  /// These two ignore explicit bars. A bar is taken out before it is made explicit.
  void AddBar(QORPolyOverlayBar* bar);
  void RemoveBar(QORPolyOverlayBar* bar);
  /// The tip's bars stay listed under their other ends.
  void RemoveTip(const QORPolyOverlayTip* tip);

  /// Returns the bars at a tip in the order of their adding. Any change of the map invalidates the list.
  std::span<QORPolyOverlayBar* const> GetBars(const QORPolyOverlayTip* tip) const;
  /// Returns the first bar between two tips that belongs to the cell (to any, when it is null), or null.
  QORPolyOverlayBar* FindBar(const QORPolyOverlayTip* a, const QORPolyOverlayTip* b,
                             const QORPolyOverlayCell* cell) const;

 private:
  using BarList = Poly::SmallVector<QORPolyOverlayBar*, 4>;
  Poly::Map<const QORPolyOverlayTip*, BarList> _bars;
};

}  // namespace PolyOverlay
