#pragma once

#include <span>

#include "PolyOverlayForward.h"

namespace Poly::HWO {

/// What a result of solids leaves out although it stands outside them, and what lies over their lids. A wall
/// whose two sides have become one does not count.
struct LooseSheets {
  double all = 0;  ///< the area without lids, which were not there before
  /// Of those that are no fins: flat or narrow ones that hang on a solid, but do not stand over one of its
  /// lids. The others may have been solids, or their sides.
  double withoutFins = 0;
  /// The area of the lids that close one side of a crack: a loose sheet, or another lid, is within the
  /// distance.
  double lidsInCracks = 0;
  /// The volume between lids and what stands farther over them. The solids may lack that.
  double overLids = 0;
  double surface = 0, volume = 0;  ///< of the solids
};

/// The volumes of the overlay must be known. Borders within the distance of each other are but a crack. The
/// lids are the ids of the faces that fill holes.
///
/// Only areas are told if that of the solids is no more than this share of that of the sheets. All else would
/// take much memory for an open scan.
LooseSheets FindLooseSheets(const QORPolyBodyOverlay& overlay, std::span<const unsigned> lids,
                            double distance, double leastShare);

}  // namespace Poly::HWO
