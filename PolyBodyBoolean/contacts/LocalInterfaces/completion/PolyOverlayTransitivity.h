#pragma once

#include <span>

#include "PolyOverlayForward.h"
#include "QORResult.h"

namespace PolyOverlay {

// Touching is an equivalence: if tip A is at B and B at C, all three are one vertex. These passes make the
// contacts of each connected group permanent, and tie every two members that are not tied yet. They may
// return S_FALSE, which is no failure. The result does not depend on the number of threads.

HRESULT AddTransitivityContactsOnTips(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayTip* const> tips);
inline HRESULT AddTransitivityContacts(QORPolyBodyOverlay& overlay,
                                       std::span<QORPolyOverlayTip* const> tips) {
  return AddTransitivityContactsOnTips(overlay, tips);
}
/// E_FAIL unless the ends of the bars are tied, so the pass on tips comes first.
HRESULT AddTransitivityContactsOnBars(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayBar* const> bars);
/// Runs on the bars that end at the tips.
HRESULT AddTransitivityContactsOnBarsOfTips(QORPolyBodyOverlay& overlay,
                                            std::span<QORPolyOverlayTip* const> tips);  // spare

}  // namespace PolyOverlay
