/*
 * Tells whether two triangles lie on each other within a tolerance. The second one is cut by the
 * three planes upright on the first one's edges, and what is left must be near the first one's
 * plane. The sides of that polygon are matched with the edges of both triangles, and its area and
 * perimeter give its width. The result is written only together with S_OK.
 */
#include "PolyTriangleOverlap.h"

#include <algorithm>
#include <cmath>

#include "PolySmallVector.h"

namespace Poly {

namespace {

constexpr double LeastCosine = 0.9;
constexpr double RoundingShare = 1e-14;  ///< of the triangles' size
constexpr double ShortSide = 4;          ///< in tolerances

using Polygon = SmallVector<QORMathPoint, 8>;

/// A triangle as its plane and the three planes that stand upright on its edges.
struct Prism {
  explicit Prism(const QORMathPoint corners_[3])
      : corners(corners_), normal(((corners[1] - corners[0]) ^ (corners[2] - corners[0])).Normalized()) {}

  QORMathVector GetInwards(int edge) const {
    return (normal ^ (corners[(edge + 1) % 3] - corners[edge])).Normalized();
  }

  bool IsNearPlane(const QORMathPoint* begin, const QORMathPoint* end, double tolerance) const {
    return std::all_of(
        begin, end, [&](const QORMathPoint& p) { return std::fabs((p - corners[0]) * normal) <= tolerance; });
  }

  Polygon Clip(Polygon polygon) const {
    for (int edge = 0; edge < 3; ++edge) {
      const QORMathVector inwards = GetInwards(edge);
      Polygon rest;
      for (std::size_t i = 0; i < polygon.size(); ++i) {
        const QORMathPoint &p = polygon[i], &q = polygon[(i + 1) % polygon.size()];
        const double atP = (p - corners[edge]) * inwards, atQ = (q - corners[edge]) * inwards;
        if (atP >= 0) rest.push_back(p);
        // The signs differ, so the divisor is not 0. With atP = 3 and atQ = -1, the crossing lies
        // 3/4 of the way to q.
        if ((atP < 0) != (atQ < 0)) rest.push_back(p + (q - p) * (atP / (atP - atQ)));
      }
      polygon = rest;
    }
    return polygon;
  }

  /// Returns the nearest edge along which the side from p to q runs within the tolerance, or -1.
  int FindEdgeAlong(const QORMathPoint& p, const QORMathPoint& q, double tolerance) const {
    int found = -1;
    for (int edge = 0; edge < 3; ++edge) {
      const QORMathVector inwards = GetInwards(edge);
      const double distance =
          std::max(std::fabs((p - corners[edge]) * inwards), std::fabs((q - corners[edge]) * inwards));
      if (distance > tolerance) continue;
      found = edge;
      tolerance = distance;
    }
    return found;
  }

  // Borrowed, so the array must outlive the prism; it stands before the normal, whose initializer
  // reads it.
  const QORMathPoint* corners;
  QORMathVector normal;
};

}  // namespace

HRESULT AreTrianglesOverlapping(const QORMathPoint first[3], const QORMathPoint second[3], double tolerance,
                                double leastWidth, TriangleOverlap& overlap) {
  const Prism a(first), b(second);
  const double cosine = a.normal * b.normal;
  // At most about 26 degrees between the planes, whichever way the triangles face. Written so that
  // NaN is refused too.
  if (!(std::fabs(cosine) >= LeastCosine)) return S_FALSE;
  Polygon polygon;
  double size = 0;
  for (int k = 0; k < 3; ++k) {
    polygon.push_back(second[k]);
    size = std::max({size, first[k].DistanceTo(first[0]), second[k].DistanceTo(first[0])});
  }
  polygon = a.Clip(polygon);
  tolerance += RoundingShare * size;
  if (polygon.size() < 3 || !a.IsNearPlane(polygon.begin(), polygon.end(), tolerance)) return S_FALSE;

  double twiceArea = 0, perimeter = 0;
  unsigned border = 0;
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    const QORMathPoint &p = polygon[i], &q = polygon[(i + 1) % polygon.size()];
    twiceArea += ((p - polygon[0]) ^ (q - polygon[0])) * b.normal;
    perimeter += p.DistanceTo(q);
    // A side of 4 tolerances with both ends within 1 of an edge is at most 30 degrees off it.
    // Shorter ones could stand askew and still match.
    if (p.DistanceTo(q) < ShortSide * tolerance) continue;
    const int ofFirst = a.FindEdgeAlong(p, q, tolerance), ofSecond = b.FindEdgeAlong(p, q, tolerance);
    if (ofFirst >= 0 && ofSecond >= 0)
      border |= TriangleOverlap::OnBothEdges(ofFirst, ofSecond);
    else if (ofFirst >= 0 || ofSecond >= 0)
      border |= ofFirst >= 0 ? TriangleOverlap::OnEdge(0, ofFirst) : TriangleOverlap::OnEdge(1, ofSecond);
  }
  if (twiceArea <= RoundingShare * size * perimeter) return S_FALSE;
  // A strip of 100 by 1 gives 200 / 202, so the quotient is about its width. A narrow overlap
  // counts only if one triangle lies wholly near the other's plane.
  if (twiceArea <= std::max(leastWidth, tolerance) * perimeter &&
      !a.IsNearPlane(second, second + 3, tolerance) && !b.IsNearPlane(first, first + 3, tolerance))
    return S_FALSE;
  overlap = {cosine > 0 ? 1 : -1, border, twiceArea / perimeter};
  return S_OK;
}

}  // namespace Poly
