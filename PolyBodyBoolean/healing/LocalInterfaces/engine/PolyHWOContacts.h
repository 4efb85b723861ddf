#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"

class QORPolyOverlayContactDetector;
class QORPolyOverlayDebug;
class QORProgressCallback;

namespace Poly::Overlay {
struct NonTolerantContactInfo;
}

// The exact searches of the basic contact mode. They leave out the triangles that are out of play, and enter
// what they find in the order of the keys. Callbacks and debug contexts may be null.
namespace Poly::HWO {

/// Enters where two triangles meet. A flat one gets the contacts within itself instead.
HRESULT AddTriangleContact(QORPolyBodyOverlay& overlay, QORPolyOverlayContactDetector& detector,
                           const PolyOverlay::Triangle& a, const PolyOverlay::Triangle& b);
HRESULT AddTriangleContacts(QORPolyBodyOverlay& overlay,
                            std::span<const std::pair<PolyOverlay::Triangle, PolyOverlay::Triangle>> pairs);

/// Finds all triangles that cross or touch, without tolerance. The overlay does not hear of them.
HRESULT FindExactContacts(QORPolyBodyOverlay& overlay,
                          std::vector<Poly::Overlay::NonTolerantContactInfo>& contacts);

/// `mode` holds bits of `SelfIntersectionObserver::Mode`. With `Intersections` it searches all triangles of
/// all operands against each other. With `Clearances` it looks in each face for triangles that cover each
/// other within the overlaying tolerance, and for folds.
HRESULT AddContactsFromSelfIntersectionChecker(QORPolyBodyOverlay& overlay, int mode,
                                               QORProgressCallback* progress, QORPolyOverlayDebug* debug);
/// Searches these triangles against all. Fails, and adds nothing, when there are more new contacts than told.
HRESULT AddContactsIntersection(QORPolyBodyOverlay& overlay,
                                const PolyOverlay::KeySet<PolyOverlay::Triangle>& triangles,
                                QORProgressCallback* progress, std::size_t mostContacts = SIZE_MAX);

/// Returns E_ABORT if the callback, which may be null, refuses; otherwise the code. After a failure it is not
/// asked.
HRESULT ReportDone(QORProgressCallback* progress, HRESULT code = S_OK);

}  // namespace Poly::HWO
