#pragma once

#include "QORMathPoint.h"
#include "QORResult.h"

namespace Poly {

/// How two triangles lie on each other. Edge k runs from corner k to the next one.
struct TriangleOverlap {
  /// The bit of `border` for a side of the overlap that runs along an edge of one triangle only.
  static constexpr unsigned OnEdge(int triangle, int edge) { return 1u << (3 * triangle + edge); }
  /// The bit for one that runs along an edge of each.
  static constexpr unsigned OnBothEdges(int ofFirst, int ofSecond) {
    return 0x40u << (3 * ofFirst + ofSecond);
  }

  int orientation = 0;  ///< +1 when the normals agree, -1 when they are opposite
  unsigned border = 0;  ///< sides that are not much longer than the tolerance have no bit
  double width = 0;     ///< twice the area by the perimeter: the width of a long strip
};

/// Returns S_OK if the triangles are nearly parallel, cover each other over an area, and are nowhere in that
/// area more than `tolerance` apart; else S_FALSE. An area that is narrower than `leastWidth` or the
/// tolerance counts only where a whole triangle lies within the tolerance of the other one's plane.
QOR_EXPORT HRESULT AreTrianglesOverlapping(const QORMathPoint first[3], const QORMathPoint second[3],
                                           double tolerance, double leastWidth, TriangleOverlap& overlap);

}  // namespace Poly
