/*
 * Cuts a polygon into triangles by clipping ears: corners that turn left and have no other corner
 * in their triangle. The polygon is first seen along one axis, which makes the tests flat and the
 * turns counter-clockwise. The lists describe one polygon at a time and are filled anew for the
 * next.
 */
#include "PolygonCutter.h"

#include <algorithm>
#include <cmath>

void PolygonCutter::Add(std::vector<int>& corners) {
  // Repeated neighbours go, also across the end: 4 4 7 9 4 becomes 4 7 9. Fewer than three corners
  // add nothing.
  corners.erase(std::unique(corners.begin(), corners.end()), corners.end());
  while (corners.size() > 1 && corners.front() == corners.back()) corners.pop_back();
  if (corners.size() == 3) AddTriangle(corners[0], corners[1], corners[2]);
  if (corners.size() > 3) CutEars(corners);
}

void PolygonCutter::AddTriangle(int a, int b, int c) {
  if (a != b && b != c && c != a) _mesh.triangles.push_back({a, b, c});
}

void PolygonCutter::CutEars(const std::vector<int>& corners) {
  ChooseProjection(corners);
  const std::size_t count = corners.size();
  _dents.clear(), _next.clear();
  for (std::size_t i = 0; i < count; ++i) {
    _next.push_back((i + 1) % count);
    if (Turn(corners[(i + count - 1) % count], corners[i], corners[_next[i]]) <= 0)
      _dents.push_back(corners[i]);
  }
  // When no corner is an ear, the polygon crosses itself, and from then on any cut is as good as another.
  bool isCrossed = false;
  // After a cut the walk moves on to the next corner, so that the cuts do not all fan out from
  // one. A square gives 3 0 1, then 1 2 3. A full round without a cut means that no ear is left.
  for (std::size_t left = count, at = count - 1, tried = 0; left > 2; at = _next[at]) {
    const std::size_t tip = _next[at], after = _next[tip];
    if (left == 3 || isCrossed || IsEar(corners[at], corners[tip], corners[after])) {
      AddTriangle(corners[at], corners[tip], corners[after]);
      _next[at] = after;
      --left, tried = 0;
    } else {
      isCrossed = ++tried == left;
    }
  }
}

/// Looks along the axis from which the polygon appears largest, so that it turns counter-clockwise.
void PolygonCutter::ChooseProjection(const std::vector<int>& corners) {
  QORMathVector normal;
  const QORMathPoint& first = _mesh.points[corners[0]];
  for (std::size_t i = 2; i < corners.size(); ++i)
    normal += (_mesh.points[corners[i - 1]] - first) ^ (_mesh.points[corners[i]] - first);
  const double x = std::abs(normal.x), y = std::abs(normal.y), z = std::abs(normal.z);
  const int axis = x >= y && x >= z ? 0 : y >= z ? 1 : 2;
  _u = (axis + 1) % 3, _v = (axis + 2) % 3;
  // A normal of (0, 0, -2) sees y and x instead of x and y, which mirrors a clockwise polygon.
  if (normal[axis] < 0) std::swap(_u, _v);
}

double PolygonCutter::Turn(int a, int b, int c) const {
  const QORMathPoint &p = _mesh.points[a], &q = _mesh.points[b], &r = _mesh.points[c];
  // Twice the signed area as seen, positive for a left turn.
  return (q[_u] - p[_u]) * (r[_v] - p[_v]) - (q[_v] - p[_v]) * (r[_u] - p[_u]);
}

bool PolygonCutter::IsEar(int a, int b, int c) const {
  const std::vector<QORMathPoint>& points = _mesh.points;
  const auto isInTheWay = [&](int p) {
    // A polygon that runs to a hole and back passes two places twice.
    const bool isCorner = points[p] == points[a] || points[p] == points[b] || points[p] == points[c];
    // Points on a side count as in the way too.
    return !isCorner && Turn(c, a, p) >= 0 && Turn(a, b, p) >= 0 && Turn(b, c, p) >= 0;
  };
  return Turn(a, b, c) > 0 && std::none_of(_dents.begin(), _dents.end(), isInTheWay);
}
