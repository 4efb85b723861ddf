#pragma once

#include "PolyOverlayElementsList.h"
#include "PolyOverlayForward.h"

class QORPolyOverlayDebug;
class QORProgressCallback;

// The cuts of the basic contact mode. Each is one run of the triangulator, and nothing here looks for the
// contacts that its rounding may cause. Callbacks and debug contexts may be null.
namespace Poly::HWO {

/// Cuts along all contacts and merges the tips that have met. With `completeFromBars`, and from the level
/// that allows it, triangles that then coincide absorb each other.
HRESULT MakeHWOOverlayConformal(QORPolyBodyOverlay& overlay, bool completeFromBars,
                                QORProgressCallback* progress, QORPolyOverlayDebug* debug);
/// The same for an overlay that was conformal before the points which the list has recorded came. It also
/// cleans the meshes, and completes the contacts around these points.
HRESULT MakeBasicConformal(QORPolyBodyOverlay& overlay, Poly::Overlay::ElementsList& elements,
                           QORProgressCallback* progress, QORPolyOverlayDebug* debug);

/// Puts triangles back into play that were flat when they left it, have got an area since, because the
/// tolerant passes have moved their corners, and would leave a hole.
void RestoreFlatTriangles(QORPolyBodyOverlay& overlay);

/// Returns true if one of the triangles meets another one elsewhere than in tips, or if the search fails. The
/// contacts that it finds stay in the overlay.
bool HasConformityIssue(QORPolyBodyOverlay& overlay,
                        const PolyOverlay::KeySet<PolyOverlay::Triangle>& triangles);

/// Ties all bars and triangles whose tips coincide, and lets one of coinciding triangles absorb the others.
HRESULT AbsorbCoincidentTriangles(QORPolyBodyOverlay& overlay);
/// Removes the contacts that tie no triangles, and then the elements without contacts.
HRESULT RemoveUselessRecords(QORPolyBodyOverlay& overlay);

}  // namespace Poly::HWO
