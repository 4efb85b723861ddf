#pragma once

#include "FPOffsetBlockMesh.h"

namespace Poly::FPOffset {

/// Tells the winding pairs at any place among the blocks, by counting what a ray crosses. All rays run in one
/// direction, which no surface of a usual part has, and the triangles are filed by the rays that meet them.
///
/// It computes in doubles, and says so when these are not enough.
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
  WindingProbe(const BlockMesh& mesh, WindingPair outside);

  /// Twice the area of the triangle as the rays see it; above 0 when its normal runs with them.
  static double GetSeenArea(const Triangle& triangle);
  static QORMathPoint GetMiddle(const Triangle& t) { return t[0] + ((t[1] - t[0]) + (t[2] - t[0])) / 3; }
  /// The pairs on both sides of a piece of the blocks' triangles, in its middle.
  Answer Ask(const Triangle& piece, WindingPair label) const;

 private:
  /// Along the rays, and across them.
  struct Seen {
    double x, y, depth;
    auto operator<=>(const Seen&) const = default;
  };
  struct SeenTriangle {
    std::array<Seen, 3> corners;
    WindingPair label;
  };

  static Seen See(const QORMathPoint& point);
  /// On which side of the line the place lies. The answer for b, a is the exact opposite.
  static double GetSide(const Seen& a, const Seen& b, const Seen& place);
  int GetCell(double value, double low) const;
  void File();

  const WindingPair _outside;
  std::vector<SeenTriangle> _triangles;
  double _noise = 0;  ///< the rounding of the coordinates
  double _lowX = 0, _lowY = 0, _cellSize = 1;
  std::vector<std::vector<int>> _cells;  ///< the triangles in each square of the plane across the rays
};

}  // namespace Poly::FPOffset
