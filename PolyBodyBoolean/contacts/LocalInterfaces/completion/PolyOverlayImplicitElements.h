#pragma once

#include <span>

#include "PolyOverlayForward.h"
#include "QORResult.h"

namespace PolyOverlay {

// Bars whose ends lie in the same two permanent clusters of tips are one line, and triangles whose corners
// lie in the same three are one triangle. These passes add the permanent contacts that are implied in this
// way around the given tips, and remove the records of bars and triangles that have collapsed. They may
// return S_FALSE, which is no failure. The result does not depend on the number of threads.

HRESULT AddImplicitSegmentsOnTips(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayTip* const> tips);
HRESULT AddImplicitPatchesOnTips(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayTip* const> tips);
/// The patches around one tip.
HRESULT AddImplicitPermanentPatchAndUpgrade(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* tip);

/// Runs the transitivity of tips, then the pass of segments, then that of patches, up to the first failure.
HRESULT AddImplicitElementsOnTips(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayTip* const> tips);
/// The same on the tips under the points.
HRESULT AddImplicitElements(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayPoint* const> points);

}  // namespace PolyOverlay
