#pragma once

#include "PolyOverlayConformalQueries.h"

namespace PolyOverlay {

/// Removes the contacts between tips and between whole bars that say nothing about the accepted triangles:
/// those that do not have such triangles on both sides, and those of an element with itself around which the
/// triangles are manifold. With `selfContactsOnly` all contacts between two different elements stay.
HRESULT RemoveNotUsefulConformalContacts(QORPolyBodyOverlay& overlay, FaceTriangleFilter filter,
                                         bool selfContactsOnly);

/// These two return true for a contact that has to stay.
bool IsConformalSegmentUseful(FaceTriangleFilter filter, const QORPolyOverlaySegment* segment,
                              bool selfContactsOnly);
bool IsConformalPointUseful(FaceTriangleFilter filter, const QORPolyOverlayPoint* point,
                            bool selfContactsOnly);

/// Returns true if the accepted triangles around a tip and those that coincide with it make more than one
/// fan, or if more than two of them lie on one bar at the tip.
bool IsTipFanSplit(FaceTriangleFilter filter, QORPolyOverlayTip* tip);

}  // namespace PolyOverlay
