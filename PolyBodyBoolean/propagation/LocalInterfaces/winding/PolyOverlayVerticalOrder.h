#pragma once

#include "PolyOverlayForward.h"
#include "QORPolyOverlayExactPoint.h"

// Which triangles a vertical line meets, and in which order, by exact signs.

namespace PolyOverlay {

/// A vertical line that counts as moved aside by less than any length, so that it meets no edge, no corner
/// and no upright triangle. It moves along y, and by much less along x, each in the given sense (+1 or -1).
struct VerticalLine {
  QORPolyOverlayExactPoint point;
  int senseOfX = 1;
  int senseOfY = 1;
};

/// A triangle of a face, as seen from above.
struct ProjectedTriangle {
  using Point = QORPolyOverlayExactPoint;

  ProjectedTriangle(QORPolyOverlayFace* face, int triangle);

  bool IsMetBy(const VerticalLine& line) const;
  /// Returns +1 if the point is above the triangle's plane, -1 below it, and 0 in it or for an upright
  /// triangle.
  int GetHeightSign(const Point& point) const;
  /// Returns true if the point lies in the triangle or on its border.
  bool Contains(const Point& point) const;

  QORPolyOverlayFace* face;
  int triangle;
  Point corner[3];
  int orientation;  ///< +1 when the normal points upwards, -1 downwards, 0 when the triangle stands upright
};

/// For two triangles that overlap when seen from above, and do not cross: returns +1 if a lies above b, -1 if
/// it lies below, and 0 if they lie in one plane.
int CompareHeights(const ProjectedTriangle& a, const ProjectedTriangle& b);

}  // namespace PolyOverlay
