#pragma once

#include <span>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"
#include "QORResult.h"

namespace PolyOverlay {

// Joining permanent clusters (see PolyOverlayPermanentClusters.h). Tips are joined before bars, and bars
// before triangles, since a contact stands on those of the dimension below. S_FALSE means that the last
// contact was there already.

/// Ties every member of a's cluster to every member of b's. E_FAIL unless they are at exactly one place.
HRESULT MergePermanentCluster(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* a, QORPolyOverlayTip* b);
/// The same for bars. Bars without length are removed from the overlay instead.
HRESULT MergePermanentCluster(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* a, QORPolyOverlayBar* b);
/// Ties two triangles whose corners are tied pairwise by a permanent patch, and joins their sides.
HRESULT MergePermanentTriangles(QORPolyOverlayTriangle* a, QORPolyOverlayTriangle* b);

/// Ties every two of the bars. From the first bar without length on they are removed instead.
HRESULT ConnectBarsPermanently(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayBar* const> bars);
HRESULT ConnectBarKeysPermanently(QORPolyBodyOverlay& overlay, std::span<const Bar> keys);
/// Ties just these two bars. E_FAIL unless their ends are tied.
HRESULT AddPermanentSegment(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* a, QORPolyOverlayBar* b,
                            QORPolyOverlaySegment*& segment);
/// Ties just these two tips.
HRESULT AddPermanentPoint(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* a, QORPolyOverlayTip* b,
                          QORPolyOverlayPoint*& point);

/// Returns true if a contact joins two whole elements that coincide exactly, so that it may be made
/// permanent. A patch never may on implicit elements.
bool IsPermanentCandidate(const QORPolyOverlayContact* contact, bool allowImplicit);

/// Remove the segments (patches) of those members of a cluster that have no length (no area).
HRESULT RemoveContactsOnDegenerateBarCluster(QORPolyOverlayBar* bar);
HRESULT RemoveContactsOnDegenerateTriangleCluster(QORPolyOverlayTriangle* triangle);

}  // namespace PolyOverlay
