/*
 * Finds what two bars have in common: nothing, a point with its weights on both bars, or an
 * overlap. Intersect discards bars whose boxes are apart, then decides by the sides on which the
 * ends of each bar lie of the other; determinants only serve for weights and position. If both
 * ends of the second bar are on the line of the first, IntersectOnOneLine takes over. Bars that
 * merely touch at a common vertex of one polygon do not count as meeting.
 */
#include "QORPolyBarDefaultIntersector2D.h"

#include <algorithm>
#include <cmath>

#include "QORPolyPolygon2D.h"

namespace {

const QORMathPoint2D& EndOf(const QORPolyBar2D* bar, int end) {
  return bar->owner->GetVertex(bar->ends[end].vertex)->position;
}

bool IsSamePlace(const QORMathPoint2D& p, const QORMathPoint2D& q) { return p.x == q.x && p.y == q.y; }

bool ShareVertex(const QORPolyBar2D* first, const QORPolyBar2D* second) {
  // Vertex numbers can only be compared within one polygon.
  if (first->owner != second->owner) return false;
  for (const QORPolyBar2D::End& end : first->ends)
    if (end.vertex == second->ends[0].vertex || end.vertex == second->ends[1].vertex) return true;
  return false;
}

bool AreBoxesApart(const QORMathPoint2D& a, const QORMathPoint2D& b, const QORMathPoint2D& c,
                   const QORMathPoint2D& d) {
  // The comparisons are strict, so boxes that just touch are not apart and bars meeting at an end
  // go on to the exact tests.
  return std::max(a.x, b.x) < std::min(c.x, d.x) || std::max(c.x, d.x) < std::min(a.x, b.x) ||
         std::max(a.y, b.y) < std::min(c.y, d.y) || std::max(c.y, d.y) < std::min(a.y, b.y);
}

/// The weights of a bar's ends for the point at which a signed distance, given at both ends, is 0.
void WeighByDistances(double atStart, double atEnd, double weights[2]) {
  // Distances 1 and -3 give the weights 0.75 and 0.25: the point is a quarter of the way from the
  // start. The signs are dropped, so the point must lie between the ends. If both distances are 0,
  // the start gets all the weight, which avoids a division by 0.
  const double sum = std::fabs(atStart) + std::fabs(atEnd);
  weights[0] = sum > 0 ? std::fabs(atEnd) / sum : 1;
  weights[1] = sum > 0 ? std::fabs(atStart) / sum : 0;
}

}  // namespace

QORPolyIntersection QORPolyBarDefaultIntersector2D::Intersect(const QORPolyBar2D* first,
                                                              const QORPolyBar2D* second) const {
  const QORMathPoint2D& a = EndOf(first, 0);
  const QORMathPoint2D& b = EndOf(first, 1);
  const QORMathPoint2D& c = EndOf(second, 0);
  const QORMathPoint2D& d = EndOf(second, 1);
  if (AreBoxesApart(a, b, c, d)) return {};
  const auto side = [&](const QORMathPoint2D& from, const QORMathPoint2D& to, const QORMathPoint2D& point) {
    // A point at the place of an end is on the line by definition, without asking the arithmetic.
    return IsSamePlace(point, from) || IsSamePlace(point, to) ? 0
                                                              : _arithmetic.Orientation2D(from, to, point);
  };
  const int sideC = side(a, b, c), sideD = side(a, b, d);
  if (sideC * sideD > 0) return {};
  // Two bars that share a vertex and are not on one line can meet nowhere else.
  if ((sideC || sideD) && ShareVertex(first, second)) return {};
  const int sideA = side(c, d, a), sideB = side(c, d, b);
  if (sideA * sideB > 0) return {};
  if (!sideC && !sideD) return IntersectOnOneLine(first, second);

  QORPolyIntersection meeting;
  meeting.type = QORPolyIntersection::Point;
  WeighByDistances(_arithmetic.Determinant2D(c, d, a), _arithmetic.Determinant2D(c, d, b),
                   meeting.weights[0]);
  WeighByDistances(_arithmetic.Determinant2D(a, b, c), _arithmetic.Determinant2D(a, b, d),
                   meeting.weights[1]);
  // If an end lies on the other bar, its own position is taken unchanged, so that no rounding
  // moves it. Only a crossing inside both bars is computed, from the share of the way along the
  // first.
  meeting.position = !sideA ? a : !sideB ? b : !sideC ? c : !sideD ? d : a + (b - a) * meeting.weights[0][1];
  return meeting;
}

/// The bars have in common what lies between those of the four ends that lie on both.
QORPolyIntersection QORPolyBarDefaultIntersector2D::IntersectOnOneLine(const QORPolyBar2D* first,
                                                                       const QORPolyBar2D* second) const {
  // On a line, bars 0 to 2 and 1 to 3 have the ends 2 and 1 in common: two places, hence an
  // overlap. For 0 to 2 and 2 to 3, the place 2 is found twice and remains a point.
  QORPolyIntersection meeting;
  for (const QORPolyBar2D* bar : {first, second})
    for (const int end : {0, 1}) {
      const QORMathPoint2D& point = EndOf(bar, end);
      double weights[2][2];
      if (!IsPointOnBar(point, first, weights[0]) || !IsPointOnBar(point, second, weights[1])) continue;
      if (meeting.type == QORPolyIntersection::Point && !IsSamePlace(point, meeting.position))
        return {QORPolyIntersection::Overlap, {}, {}};
      meeting = {QORPolyIntersection::Point,
                 point,
                 {{weights[0][0], weights[0][1]}, {weights[1][0], weights[1][1]}}};
    }
  return ShareVertex(first, second) ? QORPolyIntersection() : meeting;
}

bool QORPolyBarDefaultIntersector2D::IsPointOnBar(const QORMathPoint2D& point, const QORPolyBar2D* bar,
                                                  double weights[2]) const {
  const QORMathPoint2D &start = EndOf(bar, 0), &end = EndOf(bar, 1);
  if (AreBoxesApart(start, end, point, point) || _arithmetic.Orientation2D(start, end, point)) return false;
  // Measured along the longer extent, as the other difference may be 0 at both ends, for example
  // on a vertical bar.
  if (std::fabs(end.x - start.x) >= std::fabs(end.y - start.y))
    WeighByDistances(start.x - point.x, end.x - point.x, weights);
  else
    WeighByDistances(start.y - point.y, end.y - point.y, weights);
  return true;
}
