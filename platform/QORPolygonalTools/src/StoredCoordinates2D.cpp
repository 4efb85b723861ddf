/*
 * Finds where two neighbouring sweep bars cross and turns the rounded crossing into a new vertex,
 * or reuses an end vertex that it falls on. Rounding can bend the bars, so the vertex becomes a
 * magnet, which makes bars and vertices within a small reach attract each other, and a flag asks
 * for another pass. StartPass clears that flag but keeps the magnets.
 */
#include "StoredCoordinates2D.h"

#include <algorithm>
#include <cmath>

#include "QORExpFloatRingExtension.h"

namespace {

/// Crossing of the lines ab and cd, rounded once.
QORMathPoint2D Intersect(const QORMathPoint2D& a, const QORMathPoint2D& b, const QORMathPoint2D& c,
                         const QORMathPoint2D& d) {
  using Number = QORExpFloatRingExtension;
  const Number ax(a.x), ay(a.y), cx(c.x), cy(c.y);
  const Number ux = Number(b.x) - ax, uy = Number(b.y) - ay, vx = Number(d.x) - cx, vy = Number(d.y) - cy;
  // `along / scale` is the share of ab at the crossing; parallel lines would give scale 0. For
  // (0,0)-(2,2) and (0,2)-(2,0) scale is -8 and along -4, hence (1,1).
  const Number scale = ux * vy - uy * vx, along = (cx - ax) * vy - (cy - ay) * vx;
  return {Number::Quotient(ax * scale + ux * along, scale), Number::Quotient(ay * scale + uy * along, scale)};
}

}  // namespace

StoredCoordinates2D::StoredCoordinates2D(PolygonGraph2D& graph) : _graph(graph) {
  double largest = 0;
  for (int vertex = 1; vertex <= graph.VertexLimit(); ++vertex)
    if (graph.Vertex(vertex).index)
      largest = std::max({largest, std::fabs(At(vertex).x), std::fabs(At(vertex).y)});
  // A largest coordinate of 1 gives a reach of 2^-48.
  _reach = 32 * 0x1p-53 * largest;
}

void StoredCoordinates2D::StartPass() {
  _mustRepeat = false;
  // From a count of 11 on each pass widens the reach: 4 times at 11, 16 times at 12.
  if (++_passes > 10) _reach *= 4;
}

void StoredCoordinates2D::SetMagnet(int vertex) {
  if (vertex >= static_cast<int>(_magnets.size())) _magnets.resize(_graph.VertexLimit() + 1);
  _magnets[vertex] = true;
  _mustRepeat = true;
}

bool StoredCoordinates2D::IsNear(const QORMathPoint2D& point, int vertex) {
  return std::fabs(point.x - At(vertex).x) <= _reach && std::fabs(point.y - At(vertex).y) <= _reach;
}

bool StoredCoordinates2D::IsAttracted(int start, int end, int vertex) {
  if (!IsMagnet(vertex) && !IsMagnet(start) && !IsMagnet(end)) return false;
  const QORMathVector2D along = At(end) - At(start), toVertex = At(vertex) - At(start);
  const double length = along.SquareNorm();
  // Clamping measures to the nearer end beyond the bar; a bar of length 0 counts as its start.
  const double share = length > 0 ? std::clamp(toVertex * along / length, 0.0, 1.0) : 0.0;
  return (toVertex - along * share).SquareNorm() < _reach * _reach;
}

int StoredCoordinates2D::Cross(const SweptBar2D& lower, const SweptBar2D& upper, int place) {
  // Both right ends must lie strictly beyond the other line: touching is no crossing.
  if (Orientation(upper.lineStart, upper.lineEnd, lower.right) <= 0 ||
      Orientation(lower.lineStart, lower.lineEnd, upper.right) >= 0)
    return 0;
  // Thrown before the flag, the magnets or the graph change.
  if (_graph.IsFrozen()) throw PolygonGraph2D::NeedsEdit();
  _mustRepeat = true;
  // Bars that lie the wrong way round already are left to the next pass.
  const bool isUpperLater = Compare(lower.lineStart, upper.lineStart) < 0;
  if (isUpperLater ? Orientation(lower.lineStart, lower.lineEnd, upper.lineStart) < 0
                   : Orientation(upper.lineStart, upper.lineEnd, lower.lineStart) > 0)
    return 0;

  const int right = Compare(lower.right, upper.right) < 0 ? lower.right : upper.right;
  const QORMathPoint2D &first = At(place), &last = At(right);
  const auto isBefore = [](const QORMathPoint2D& a, const QORMathPoint2D& b) {
    return a.x != b.x ? a.x < b.x : a.y < b.y;
  };
  QORMathPoint2D crossing =
      Intersect(At(lower.lineStart), At(lower.lineEnd), At(upper.lineStart), At(upper.lineEnd));
  // On a steep bar rounding may pass an end that is far away: step back in x alone.
  if (!isBefore(first, crossing) && !IsNear(crossing, place)) crossing.x = std::nextafter(first.x, INFINITY);
  if (!isBefore(crossing, last) && !IsNear(crossing, right)) crossing.x = std::nextafter(last.x, -INFINITY);
  // A reused end also returns 0; only its magnet and the flag tell of the crossing.
  const int old = !isBefore(first, crossing) ? place : !isBefore(crossing, last) ? right : 0;
  const int vertex = old ? 0 : _graph.AddVertex(crossing);
  SetMagnet(old ? old : vertex);
  return vertex;
}
