#pragma once

#include "PolyOverlayRecords.h"

class QORPolyGeodesicIntersector;

namespace PolyOverlay {

/// Finds, by exact signs, a triangle around an element that the target sees without another one of these in
/// the way. The orientation is +1 when the target lies on the side of its normal, else -1. S_FALSE, with
/// zeros, when there is none; E_FAIL when the target lies in a direction in which the signs cannot tell.
HRESULT FindTriangleTowardPoint(QORPolyOverlayElement* element, const QORMathPoint& target,
                                QORPolyOverlayFace*& face, int& triangle, int& orientation);

/// Returns S_FALSE if, seen from the tip, the way from the target to a neighbour of the tip crosses a
/// triangle around it, and S_OK if it is free.
HRESULT FindCrossingAroundTip(const QORPolyOverlayTip* tip, QORPolyGeodesicIntersector& intersector,
                              const QORMathPoint& target, const QORPolyOverlayFace* face, int neighbour);

}  // namespace PolyOverlay
