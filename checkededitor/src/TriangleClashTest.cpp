/*
 * Decides whether two triangles meet anywhere but at corners they have in common, so that mere
 * neighbours pass. DoClash runs the intersector through Intersect, which tells it the shared
 * corners, and then reads the points that `_intersector` keeps from that call. If the result is
 * degenerate, a flat triangle is treated as the segment between its outermost corners, and the
 * segment tests take over.
 */
#include "TriangleClashTest.h"

#include "PolyComparePoints.h"
#include "QORPolyTriangleSegmentIntersector.h"

namespace Poly::CheckedEditor {
namespace {

/// Returns 3 when the point is no corner.
int FindPosition(const Positions& corners, const QORMathPoint& point) {
  return static_cast<int>(std::find(corners.begin(), corners.end(), point) - corners.begin());
}

bool IsCorner(const Positions& corners, const QORMathPoint& point) {
  return FindPosition(corners, point) < 3;
}

Positions AlongLine(Positions corners) {
  std::sort(corners.begin(), corners.end(),
            [](const QORMathPoint& p, const QORMathPoint& q) { return CompareLeftRight(p, q) < 0; });
  return corners;
}

}  // namespace

bool TriangleClashTest::DoClash(const Positions& a, const Positions& b) {
  const int result = Intersect(a, b);
  if (result == QORPolyTriangleIntersector::Nothing) return false;
  if (result == QORPolyTriangleIntersector::Degenerate) {
    // When a is not flat, b is taken for the flat one. The segment tests use corners 0 and 2 as
    // ends, so AlongLine has to come first.
    if (!IsFlat(a)) return DoesSegmentClash(AlongLine(b), a);
    return IsFlat(b) ? DoSegmentsClash(AlongLine(a), AlongLine(b)) : DoesSegmentClash(AlongLine(a), b);
  }
  int count;
  const QORPolyIntersectionPoint* const points = _intersector.GetIntersectionPoints(count);
  return std::any_of(points, points + count, [](const QORPolyIntersectionPoint& point) {
    return point.GetKind(0) != QORPolyIntersectionPoint::Corner ||
           point.GetKind(1) != QORPolyIntersectionPoint::Corner;
  });
}

int TriangleClashTest::Intersect(const Positions& a, const Positions& b) {
  // Most pairs are neighbours. Told what they share, the intersector need not prove those signs to be 0.
  const int inB[3] = {FindPosition(b, a[0]), FindPosition(b, a[1]), FindPosition(b, a[2])};
  // Two shared corners: the indices in b sum to 3, so 0 and 2 leave corner 1. Equal indices come
  // from a repeated corner of a; 2 and 2 would give -1.
  for (int i = 0; i < 3; ++i)
    if (const int j = (i + 1) % 3; inB[i] < 3 && inB[j] < 3 && inB[i] != inB[j])
      return _intersector.Intersect(a[i], a[j], a[(i + 2) % 3], b[3 - inB[i] - inB[j]]);
  for (int i = 0; i < 3; ++i)
    if (inB[i] < 3)
      return _intersector.Intersect(a[i], a[(i + 1) % 3], a[(i + 2) % 3], b[(inB[i] + 1) % 3],
                                    b[(inB[i] + 2) % 3]);
  return _intersector.Intersect(a.data(), b.data());
}

bool TriangleClashTest::IsFlat(const Positions& corners) const {
  return _arithmetic.AreColinear(corners[0], corners[1], corners[2]) != 0;
}

bool TriangleClashTest::LiesOn(const QORMathPoint& point, const Positions& flat) const {
  return CompareLeftRight(flat[0], point) <= 0 && CompareLeftRight(point, flat[2]) <= 0 &&
         IsFlat({flat[0], point, flat[2]});
}

bool TriangleClashTest::DoesSegmentClash(const Positions& flat, const Positions& triangle) const {
  QORPolyTriangleSegmentIntersector intersector(_arithmetic);
  if (intersector.Intersect(triangle[0], triangle[1], triangle[2], flat[0], flat[2]) <= 0) return false;
  int count;
  const QORPolyIntersectionPoint* const points = intersector.GetIntersectionPoints(count);
  // The triangle went in unrotated, so GetNumber(0) indexes it directly. Its corner may touch the
  // middle corner of the flat one as well as the ends.
  return std::any_of(points, points + count, [&](const QORPolyIntersectionPoint& point) {
    return point.GetKind(0) != QORPolyIntersectionPoint::Corner ||
           !IsCorner(flat, triangle[point.GetNumber(0)]);
  });
}

bool TriangleClashTest::DoSegmentsClash(const Positions& a, const Positions& b) const {
  for (const int end : {0, 2})
    if ((LiesOn(a[end], b) && !IsCorner(b, a[end])) || (LiesOn(b[end], a) && !IsCorner(a, b[end])))
      return true;
  // Segments on different lines meet in one point at most, so a common middle corner is all they
  // share. Overlaps along one line were caught by the loop above.
  if (a[1] == b[1] || _arithmetic.Orientation3D(a[0], a[2], b[0], b[2]) != 0) return false;

  // Segments of one plane that cross do so in the view along some axis too.
  for (int u = 0; u < 3; ++u) {
    const int v = (u + 1) % 3;
    const auto separates = [&](const Positions& line, const Positions& other) {
      const auto side = [&](const QORMathPoint& p) {
        return _arithmetic.Orientation2D(line[0][u], line[0][v], line[2][u], line[2][v], p[u], p[v]);
      };
      // Strictly below 0: an end on the other line gives 0 and is left to the loop above. A plane
      // seen edge-on gives 0 throughout, hence the three views.
      return side(other[0]) * side(other[2]) < 0;
    };
    if (separates(a, b) && separates(b, a)) return true;
  }
  return false;
}

}  // namespace Poly::CheckedEditor
