/*
 * Keeps a way free of detours while it is built, snapped to vertices or turned round. Append
 * compares each new step with the last one only, so steps have to come in order from the start,
 * and Close must follow to tidy up at the end point. Points count from the start, so element i is
 * point i + 1.
 */
#include "GeodesicPath.h"

#include <algorithm>
#include <utility>

#include "QORTolerance.h"

void GeodesicPath::Append(const GeodesicPathElement& element) {
  if (element.vertex) {
    while (!elements.empty() && !elements.back().vertex &&
           graph.Touches(elements.back().side, element.vertex))
      elements.pop_back();
    if (elements.empty() ? start.IsAtVertex(element.vertex) : elements.back().vertex == element.vertex)
      return;
  } else if (elements.empty()) {
    if (graph.IsOnSide(start, element.side)) return;
  } else if (GeodesicPathElement& last = elements.back(); last.vertex) {
    if (graph.Touches(element.side, last.vertex)) return;
  } else if (last.entered == element.side) {
    // Both crossings are on one bar, so they become one: 4 to 9, then 9 to 14 is 4 to 14. Back to
    // 4, nothing is left.
    last.entered = element.entered;
    if (last.entered == last.side) elements.pop_back();
    return;
  }
  elements.push_back(element);
}

void GeodesicPath::Close() {
  while (!elements.empty() && (elements.back().vertex ? end.IsAtVertex(elements.back().vertex)
                                                      : graph.IsOnSide(end, elements.back().side)))
    elements.pop_back();
}

void GeodesicPath::ReplaceEdgesExtremitiesByVertices(double snappingLength) {
  // The steps are added anew, because a crossing that becomes a vertex can make its neighbours
  // needless.
  for (GeodesicPathElement element : std::exchange(elements, {})) {
    if (!element.vertex) {
      const int from = graph.From(element.side), to = graph.To(element.side);
      const double length = graph.GetLength(element.side);
      // Even with a snapping length of 0, crossings within rounding of an end are moved there.
      const double least = std::max(snappingLength, length * QORGetDefaultTolerance().GetNumericEpsilon());
      if (std::min(element.t, 1 - element.t) * length <= least) element = {element.t < 0.5 ? from : to};
    }
    Append(element);
  }
  Close();
}

void GeodesicPath::Reverse() {
  std::swap(start, end);
  std::reverse(elements.begin(), elements.end());
  // The side left and the side entered change roles. If they run opposite ways, a crossing at 0.3
  // is now at 0.7.
  for (GeodesicPathElement& element : elements)
    if (const auto [vertex, side, entered, t] = element; !vertex)
      element = {.side = entered, .entered = side, .t = graph.GetPlace(t, side, entered)};
}

GeodesicPathPoint GeodesicPath::GetPoint(int index) const {
  if (index == 0) return start;
  if (index == GetNbPoints() - 1) return end;
  return GetPoint(elements[index - 1]);
}
GeodesicPathPoint GeodesicPath::GetPoint(const GeodesicPathElement& element) const {
  const auto& [vertex, side, entered, t] = element;
  if (vertex) return {{vertex, 0, 0}, {1, 0, 0}, graph.Position(vertex)};
  return {{graph.From(side), graph.To(side), 0}, {1 - t, t, 0}, graph.GetPoint(side, t)};
}

int GeodesicPath::GetCommonTriangle(int index) const {
  if (index > 0 && !elements[index - 1].vertex) return elements[index - 1].entered / 3;
  if (index + 2 < GetNbPoints() && !elements[index].vertex) return elements[index].side / 3;
  const GeodesicPathPoint from = GetPoint(index), to = GetPoint(index + 1);
  int triangle = -1;
  // No crossing tells the triangle here. Sides are listed in ascending order, so the lowest
  // triangle wins from either end.
  graph.VisitTriangles(from, [&](int side) {
    if (graph.IsOnTriangle(to, side / 3)) triangle = side / 3;
    return triangle >= 0;
  });
  return triangle;
}
