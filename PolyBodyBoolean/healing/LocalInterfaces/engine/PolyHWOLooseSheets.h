#pragma once

#include <span>

#include "PolyOverlayForward.h"

namespace Poly::HWO {

/// The areas of what a result of solids leaves out although it stands outside them. A wall whose two sides
/// have become one does not count.
struct LooseSheets {
  double all = 0;  ///< without lids, which were not there before
  /// Of those that are no fins: flat or narrow ones that hang on a solid, but do not stand over one of its
  /// lids. The others may have been solids, or their sides.
  double withoutFins = 0;
  /// Of the fins that were sides of a solid, before a lid that slants against them cut a part off it.
  double cutOff = 0;
  /// The surface of the solids.
  double ofSolids = 0;
};

/// The volumes of the overlay must be known. Borders within the distance of each other are but a crack. The
/// lids are the ids of the faces that fill holes.
LooseSheets FindLooseSheets(const QORPolyBodyOverlay& overlay, std::span<const unsigned> lids,
                            double distance);

}  // namespace Poly::HWO
