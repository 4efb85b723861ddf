#include "PolyOverlayVerticalOrder.h"

#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayPredicates.h"

namespace PolyOverlay {
namespace {

using Point = QORPolyOverlayExactPoint;

constexpr int Next(int corner) { return (corner + 1) % 3; }

/// Returns the height of the corner over the other triangle, as a sign; 0 also when it is not over that one.
int GetHeightOfCorner(const Point& corner, const ProjectedTriangle& other) {
  const int place = ImplicitLocateInTriangle2D(other.corner[0], other.corner[1], other.corner[2], corner);
  return place == OutsideTriangle ? 0 : other.GetHeightSign(corner);
}

/// Returns the height of the edge (a0, a1) over the edge (b0, b1) where they cross when seen from above, as a
/// sign; 0 also when they do not cross properly.
int GetHeightAtCrossing(const Point& a0, const Point& a1, const Point& b0, const Point& b1) {
  const int sideOfB0 = ImplicitOrientationXY(a0, a1, b0);
  if (sideOfB0 * ImplicitOrientationXY(a0, a1, b1) >= 0) return 0;
  if (ImplicitOrientationXY(b0, b1, a0) * ImplicitOrientationXY(b0, b1, a1) >= 0) return 0;
  return -sideOfB0 * ImplicitOrientation3D(a0, a1, b0, b1);
}

}  // namespace

ProjectedTriangle::ProjectedTriangle(QORPolyOverlayFace* face_, int triangle_)
    : face(face_), triangle(triangle_) {
  const OrientedTriangle corners(face, triangle, 0);
  for (int i = 0; i < 3; ++i) corner[i] = corners.GetExactPosition(i);
  orientation = ImplicitOrientationXY(corner[0], corner[1], corner[2]);
}

bool ProjectedTriangle::IsMetBy(const VerticalLine& line) const {
  if (orientation == 0) return false;
  for (int i = 0; i < 3; ++i) {
    int side = ImplicitOrientationXY(corner[i], corner[Next(i)], line.point);
    if (side == 0) side = line.senseOfY * ImplicitCompareX(corner[Next(i)], corner[i]);
    if (side == 0) side = -line.senseOfX * ImplicitCompareY(corner[Next(i)], corner[i]);
    if (side != orientation) return false;
  }
  return true;
}

int ProjectedTriangle::GetHeightSign(const Point& point) const {
  return orientation * ImplicitOrientation3D(corner[0], corner[1], corner[2], point);
}

bool ProjectedTriangle::Contains(const Point& point) const {
  if (ImplicitOrientation3D(corner[0], corner[1], corner[2], point) != 0) return false;
  int sense = 0;
  const unsigned plane = ImplicitFindProjectionOrientation(corner[0], corner[1], corner[2], &sense);
  for (int i = 0; i < 3; ++i)
    if (ImplicitProjectedOrientation(corner[i], corner[Next(i)], point, plane) == -sense) return false;
  return true;
}

// The difference of the heights is linear over the polygon in which the two overlap, and does not change its
// sign there. So any vertex of the polygon decides at which it is not 0: a corner of one triangle over the
// other, or a crossing of two edges.
int CompareHeights(const ProjectedTriangle& a, const ProjectedTriangle& b) {
  for (int i = 0; i < 3; ++i) {
    if (const int height = GetHeightOfCorner(a.corner[i], b)) return height;
    if (const int height = GetHeightOfCorner(b.corner[i], a)) return -height;
  }
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j)
      if (const int height =
              GetHeightAtCrossing(a.corner[i], a.corner[Next(i)], b.corner[j], b.corner[Next(j)]))
        return height;
  return 0;
}

}  // namespace PolyOverlay
