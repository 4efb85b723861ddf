#pragma once

#include <vector>

#include "PolyOverlayForward.h"

namespace PolyOverlay {

/// The neighbours of a face's triangles across its *plain* bars. A bar is plain when it lies inside the face,
/// has exactly two triangles that turn the same way, and nothing else touches it along its length. Nearly all
/// bars are, and whatever holds on one side of a triangle holds on the same side of such a neighbour.
///
/// It is a flat array that is filled once, and does not follow edits.
class PlainBars {
 public:
  /// Edge `edge` of `triangle`; the triangle is 0 for none.
  struct Side {
    int triangle;
    int edge;
  };

  bool IsBuilt() const { return !_across.empty(); }
  void Build(const QORPolyOverlayFace& face);

  /// The same bar as its other triangle has it; none when the bar is not plain.
  Side GetAcross(int triangle, int edge) const {
    const int side = _across[3 * triangle + edge];
    return {side / 3, side % 3};
  }
  /// Returns true if some bar has one triangle only, and lies on no edge.
  bool HasBorderWithoutEdge() const { return _hasBorderWithoutEdge; }

 private:
  std::vector<int> _across;  ///< by 3 * triangle + edge, and in the same form
  bool _hasBorderWithoutEdge = false;
};

}  // namespace PolyOverlay
