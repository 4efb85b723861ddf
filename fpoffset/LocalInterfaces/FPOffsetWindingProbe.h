#pragma once

#include "FPOffsetBlockMesh.h"
#include "PolyLineDepths.h"

namespace Poly::FPOffset {

/// Tells the winding pairs on both sides of pieces of the blocks' triangles, by what a line meets there.
class WindingProbe {
 public:
  using Triangle = std::array<QORMathPoint, 3>;
  struct Answer {
    WindingPair front, back;
    /// False when other triangles lie so near that rounding may decide on which side they are.
    bool isClear;
    /// Whether the solid or a block holds both sides, however these lie.
    bool isInner;
  };

  /// Keeps a copy of the triangles. `outside` is the pair far away from everything.
  WindingProbe(const BlockMesh& mesh, WindingPair outside, ThreadMode mode);

  static QORMathPoint GetMiddle(const Triangle& t) { return t[0] + ((t[1] - t[0]) + (t[2] - t[0])) / 3; }
  /// The pairs on both sides of a piece of the blocks' triangles, in its middle.
  Answer Ask(const Triangle& piece, WindingPair label) const;

 private:
  const WindingPair _outside;
  LineDepths<WindingPair> _depths;
};

}  // namespace Poly::FPOffset
