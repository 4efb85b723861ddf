/*
 * Classifies points against the border between solid and other area. The constructor walks the
 * bars once and collects the end positions of those with a solid face on exactly one side, lower
 * end first; the query then works on that list alone, so later changes to the polygon do not show
 * in it.
 */
#include "QORPolyPointInPolygonOper2D.h"

#include <algorithm>

#include "QORPolyPolygon2D.h"

QORPolyPointInPolygonOper2D::QORPolyPointInPolygonOper2D(const QORPolyExactArithmetic& arithmetic,
                                                         const QORPolyPolygon2D& polygon)
    : _arithmetic(arithmetic) {
  const auto isSolid = [&](const QORPolyBar2D::End& end) {
    // An end without a loop or face counts as not solid, just like a hole.
    const QORPolyLoop2D* const loop = polygon.GetLoop(end.loop);
    const QORPolyFace2D* const face = loop ? polygon.GetFace(loop->face) : nullptr;
    return face && !face->isHole;
  };
  for (int number = 1; number <= polygon.GetMaxBarIndex(); ++number) {
    const QORPolyBar2D* const bar = polygon.GetBar(number);
    // A bar with the same kind of area on both sides, such as one that dangles inside a face, is
    // no border.
    if (!bar || isSolid(bar->ends[0]) == isSolid(bar->ends[1])) continue;
    const QORMathPoint2D a = Poly::StartVertex(bar)->position, b = Poly::EndVertex(bar)->position;
    _border.push_back(a.y <= b.y ? std::pair(a, b) : std::pair(b, a));
  }
}

int QORPolyPointInPolygonOper2D::IsInsidePolygon(const QORMathPoint2D& point) const {
  // Counts the bars that a ray to the right crosses; a bar has its lower end and not its upper one.
  bool isInside = false;
  for (const auto& [low, high] : _border) {
    if (point.y < low.y || point.y > high.y) continue;
    const int side = _arithmetic.Orientation2D(low, high, point);
    // The x range matters for a horizontal bar, whose line also holds points beyond its ends.
    if (side == 0 && point.x >= std::min(low.x, high.x) && point.x <= std::max(low.x, high.x))
      return OnBorder;
    // A positive side puts the point left of the upward bar, so the ray hits it. With bars from y
    // 0 to 1 and from 1 to 3, a ray at y 1 flips only at the second. A horizontal bar never flips.
    if (side > 0 && point.y < high.y) isInside = !isInside;
  }
  return isInside ? Inside : Outside;
}
