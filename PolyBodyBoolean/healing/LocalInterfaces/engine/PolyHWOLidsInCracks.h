#pragma once

#include <span>

#include "PolyOverlayForward.h"

// A lid that closes one side of a crack, not a hole. Its border runs along other borders.
namespace Poly::HWO {

/// Returns true if much of the border of some lid runs within the distance of other lids or of free borders.
/// The faces hold nothing but lids.
bool HasLidsInCrack(const QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayFace* const> lids,
                    double distance);

/// Tells, once the volumes are known, whether the lids of the two sides of a crack do not fit together. Then
/// the solid reaches too far there, or not far enough. Cracks count that are narrow for the size of the body.
bool HasMisfitLidsInCrack(const QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayFace* const> lids);

}  // namespace Poly::HWO
