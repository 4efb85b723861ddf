#pragma once

#include "PolyOverlayForward.h"
#include "PolyOverlayWalk.h"

namespace PolyOverlay {

/// The implicit bars that lie on the three sides of a triangle and then those inside it. The sides get their
/// records. An entry is null when the linked element is no bar.
class TriangleContactBarIterator : public Walk<QORPolyOverlayBar*, 16> {  // spare
 public:
  explicit TriangleContactBarIterator(QORPolyOverlayTriangle* triangle);
};

/// The same for the implicit tips.
class TriangleContactTipIterator : public Walk<QORPolyOverlayTip*, 16> {  // spare
 public:
  explicit TriangleContactTipIterator(QORPolyOverlayTriangle* triangle);
};

}  // namespace PolyOverlay
