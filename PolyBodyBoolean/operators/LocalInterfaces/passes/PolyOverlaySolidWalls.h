#pragma once

#include <array>

#include "PolyLineDepths.h"
#include "PolyOverlayForward.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "PolyThreadMode.h"

namespace PolyOverlay {

/// The losses of walls that count for an operation.
struct WallLosses {
  bool common = false;  ///< of walls that both solids had in one place
  /// Of walls of the first and of the second solid that have changed to the other side of a face of the other
  /// one.
  std::array<bool, 2> swept = {};
};

/// A side of a solid, as a line meets it.
struct SolidSide {
  Triangle triangle;
  int solid;
  bool isWayOut;  ///< the line leaves the solid there

  SolidSide operator*(int sign) const { return {triangle, solid, isWayOut == (sign > 0)}; }
};

/// Remembers where the surfaces of the solids were before the passes, to find out which walls have been lost.
/// Where an edge of the other operand runs along a thin wall, the tolerance can join both sides of the wall
/// to that edge, and the result has a hole there. And a face that runs close to one side of the wall can be
/// joined to the other side, so that all of the wall comes to lie on the wrong side of that face.
class SolidWalls {
 public:
  explicit SolidWalls(const QORPolyBodyOverlay& overlay);

  /// Looks for places where both sides of a solid have met, but for a film, or changed places, or where a
  /// face of the other solid has come across a wall, and adds to `lost` the triangles that were there before
  /// the passes. Returns false if there is none. Left out are
  /// - places less than two tolerances wide,
  /// - walls thinner than half the tolerance, and gaps narrower than the tolerance,
  /// - places that another solid has closed, too, if the wall was thinner than the tolerance,
  /// - walls thinner than the tolerance that another, equally thin wall has come across.
  ///
  /// Without winding numbers, sides that have changed places are not seen.
  bool FindLost(const QORPolyBodyOverlay& overlay, double tolerance, const WallLosses& losses,
                KeySet<Triangle>& lost);

  /// The same for two solids and between two passes, when triangles that lie on each other are all still
  /// there. Here only walls count whose sides have met, and none in places that both solids have closed. If
  /// there is one, `lost` also gets the walls near it that a face has come across.
  bool FindLostEarly(const QORPolyBodyOverlay& overlay, double tolerance, KeySet<Triangle>& lost);

 private:
  using Sides = Poly::LineDepths<SolidSide>;

  const Sides& GetSides();

  Sides _sides;
  Poly::ThreadMode _threadMode;
  bool _areSidesReady = false;
};

}  // namespace PolyOverlay
