/*
 * Stores connector segments in two lists, horizontal and vertical, and finds where a stretch of
 * one connector meets the others. Add the connectors first, then call Close, and only then
 * CrossingsOf, whose binary search relies on the sorting done by Close.
 */
#include "RoutedDrawing.h"

#include <algorithm>

using namespace Poly::Routing;

void RoutedDrawing::Add(unsigned connector, const std::vector<QORMathPoint2D>& points) {
  for (std::size_t k = 1; k < points.size(); ++k) {
    const int axis = points[k - 1].y == points[k].y ? 0 : 1;
    const auto [from, to] = std::minmax({points[k - 1][axis], points[k][axis]});
    // A segment from (8, 5) to (2, 5) is stored on axis 0 with position 5 and range 2 to 8.
    _segments[axis].push_back({points[k][1 - axis], from, to, connector});
  }
}

void RoutedDrawing::Close() {
  for (auto& segments : _segments)
    std::stable_sort(
        segments.begin(), segments.end(),
        [](const ConnectorSegment& a, const ConnectorSegment& b) { return a.position < b.position; });
}

std::vector<RoutedDrawing::Crossing> RoutedDrawing::CrossingsOf(unsigned connector, QORMathPoint2D a,
                                                                QORMathPoint2D b) const {
  const int axis = a.y == b.y ? 0 : 1;
  const double position = a[1 - axis];
  const auto [from, to] = std::minmax({a[axis], b[axis]});
  const auto& others = _segments[1 - axis];
  auto other = std::lower_bound(
      others.begin(), others.end(), from,
      [](const ConnectorSegment& segment, double value) { return segment.position < value; });
  std::vector<Crossing> crossings;
  for (; other != others.end() && other->position <= to; ++other) {
    // The comparisons are strict, so a segment that merely touches with its end still counts.
    if (other->connector == connector || other->from > position || other->to < position) continue;
    crossings.push_back({{}, other->connector});
    crossings.back().point[axis] = other->position;
    crossings.back().point[1 - axis] = position;
  }
  // Hits come in rising position; reversing them gives the order of travel from a to b.
  if (b[axis] < a[axis]) std::reverse(crossings.begin(), crossings.end());
  return crossings;
}
