#pragma once

#include <array>
#include <vector>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "QORMathPoint.h"

namespace PolyOverlay {

/// Remembers where the surfaces of the solids were before the passes, to find out which walls have closed.
/// Where an edge of the other operand runs along a thin wall, the tolerance can join both sides of the wall
/// to that edge, and the result has a hole there.
class SolidWalls {
 public:
  explicit SolidWalls(const QORPolyBodyOverlay& overlay);

  /// Looks for places where both sides of a solid have met or changed places, and adds to `closed` the
  /// triangles that were there before the passes. Returns false if there is none. Left out are
  /// - places less than two tolerances wide,
  /// - walls thinner than half the tolerance, and gaps narrower than the tolerance,
  /// - places that another solid has closed, too, if the wall was thinner than the tolerance or if
  ///   `countsCommon` is false,
  /// - walls that stand as before, but on the wrong side of a face of another solid.
  ///
  /// Without winding numbers, sides that have changed places are not seen.
  bool FindClosed(const QORPolyBodyOverlay& overlay, double tolerance, bool countsCommon,
                  KeySet<Triangle>& closed) const;

 private:
  struct Side {
    std::array<QORMathPoint, 3> corners;
    Triangle triangle;
    int solid;
  };
  std::vector<Side> _sides;
};

}  // namespace PolyOverlay
