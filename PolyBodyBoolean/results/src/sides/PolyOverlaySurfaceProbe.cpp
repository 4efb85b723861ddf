#include "PolyOverlaySurfaceProbe.h"

#include <algorithm>
#include <cmath>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

QORMathVector Turn(const QORMathVector& vector) {
  static const QORMathVector up = QORMathVector(0.3713, 0.2174, 0.9026).Normalized(),
                             right = (up ^ QORMathVector(0.4391, 0.8315, 0.3402)).Normalized(),
                             ahead = up ^ right;
  return {vector * right, vector * ahead, vector * up};
}

QORMathPoint Turn(const QORMathPoint& point) {
  const QORMathPoint origin(0, 0, 0);
  return origin + Turn(point - origin);
}

}  // namespace

void SurfaceProbe::Add(const QORPolyOverlayFace* face, int triangle, bool isReversed) {
  Facet& facet = _facets.emplace_back();
  QORMathPoint(&corners)[3] = facet.corners;
  face->mesh->GetTrianglePoints(triangle, corners[0], corners[isReversed ? 2 : 1],
                                corners[isReversed ? 1 : 2]);
  for (QORMathPoint& corner : corners) corner = Turn(corner);
  for (int axis = 0; axis < 3; ++axis) {
    const auto [low, high] = std::minmax({corners[0][axis], corners[1][axis], corners[2][axis]});
    facet.low[axis] = low;
    facet.high[axis] = high;
  }
}

void SurfaceProbe::Add(const QORPolyOverlayOperand* operand) {
  for (const QORPolyOverlayFace* face : operand->faces)
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) Add(face, triangle);
}

bool SurfaceProbe::Facet::IsNear(const QORMathPoint& point, double distance) const {
  for (int axis = 0; axis < 3; ++axis)
    if (point[axis] < low[axis] - distance || point[axis] > high[axis] + distance) return false;
  return QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(point, corners) <= distance * distance;
}

std::optional<int> SurfaceProbe::GetDepth(const QORMathPoint& point, double clearance) const {
  const QORMathPoint start = Turn(point);
  int depth = 0;
  for (const Facet& facet : _facets) {
    if (facet.IsNear(start, clearance)) return std::nullopt;
    if (start.x < facet.low.x || start.x > facet.high.x || start.y < facet.low.y || start.y > facet.high.y ||
        start.z > facet.high.z)
      continue;
    // Twice the areas that the start, seen from above, spans with the sides.
    double areas[3];
    for (int k = 0; k < 3; ++k) {
      const QORMathVector a = facet.corners[k] - start, b = facet.corners[(k + 1) % 3] - start;
      areas[k] = a.x * b.y - a.y * b.x;
    }
    const auto [least, most] = std::minmax({areas[0], areas[1], areas[2]});
    if (least < 0 && most > 0) continue;
    constexpr double Hair = 1e-9;
    const double whole = areas[0] + areas[1] + areas[2];
    if (std::min(std::fabs(least), std::fabs(most)) <= Hair * std::fabs(whole)) return std::nullopt;
    double height = 0;
    for (int k = 0; k < 3; ++k) height += areas[(k + 1) % 3] / whole * (facet.corners[k].z - start.z);
    if (height > 0) depth += whole > 0 ? 1 : -1;
  }
  return depth;
}

int SurfaceProbe::FindParallel(const QORMathPoint& point, const QORMathVector& normal,
                               double distance) const {
  constexpr double LeastCosine = 0.9;
  const QORMathPoint place = Turn(point);
  const QORMathVector direction = Turn(normal).Normalized();
  for (const Facet& facet : _facets) {
    if (!facet.IsNear(place, distance)) continue;
    const double cosine =
        direction *
        ((facet.corners[1] - facet.corners[0]) ^ (facet.corners[2] - facet.corners[0])).Normalized();
    if (std::fabs(cosine) > LeastCosine) return cosine > 0 ? 1 : -1;
  }
  return 0;
}

}  // namespace PolyOverlay
