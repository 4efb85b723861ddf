#pragma once

#include "PolyOverlayForward.h"
#include "QORMathPoint.h"

// What becomes of the triangles around a vertex that collapses onto another one.

namespace PolyOverlay {

/// Returns the length below which triangles count as thin.
double GetCollapseResolution(const QORPolyBodyOverlay& overlay);

/// Returns true if the triangle over the side from b to c turns by more than 60 degrees, or has no area any
/// more, when its apex goes from one place to the other.
bool TurnsTooFar(const QORMathPoint& from, const QORMathPoint& to, const QORMathPoint& b,
                 const QORMathPoint& c);

/// Returns true unless that triangle turns too far, or becomes thinner than both half the resolution and what
/// it was.
bool KeepsShape(const QORMathPoint& from, const QORMathPoint& to, const QORMathPoint& b,
                const QORMathPoint& c, double resolution);

}  // namespace PolyOverlay
