#pragma once

#include <array>
#include <vector>

#include "PolyOverlayForward.h"
#include "PolyThreadMode.h"
#include "QORMathBox.h"
#include "QORMathPoint.h"

namespace PolyOverlay {

/// A surface that was cut on exact points and is then rounded. Tells whether it crosses itself since.
///
/// Only triangles that have a rounded corner can have moved into others. All other pairs are as they were, so
/// nobody searches them.
class RoundedSurface {
 public:
  /// A triangle that the face does not have adds nothing.
  void Add(const QORPolyOverlayFace& face, int triangle);
  /// Returns true if a triangle with a rounded corner meets another one elsewhere than in corners and edges
  /// that they share, or has lost its area.
  bool DoesCrossItself(Poly::ThreadMode mode) const;

 private:
  using Corners = std::array<QORMathPoint, 3>;

  std::vector<Corners> _rounded, _exact;
  QORMathBox _boxOfRounded;
};

}  // namespace PolyOverlay
