/*
 * Improves the shape of triangles by flipping bars between them. The caller offers candidate bars;
 * those that lie between two plain triangles of equal kind become free, and the flips work on
 * these alone. An unordered polygon is swept first, since the tests depend on valid rings and
 * loops.
 */
#include "QORPolyRegularizeOper2D.h"

#include "DelaunayFlips2D.h"
#include "ExactCoordinates2D.h"
#include "PlaneSweep2D.h"
#include "StoredCoordinates2D.h"

using namespace Poly::Planar;

namespace {

/// Whether this bar end has a triangle on its left, without anything in it.
bool IsTriangle(PolygonGraph2D& graph, int end) {
  // Taking `prev` at the far end of a side leads to the next side of the face on the left, and
  // `end ^ 1` is the other end of the same bar. After three sides the walk must be back at `end`.
  const int second = graph.End(end ^ 1).prev, third = graph.End(second ^ 1).prev;
  if (!graph.FaceOnLeft(end) || graph.End(third ^ 1).prev != end) return false;
  const QORPolyLoop2D& loop = graph.Loop(graph.End(end).loop);
  const QORPolyFace2D& face = graph.Face(loop.face);
  // A triangular outline also has three sides when seen from outside, so the side count alone is
  // not enough. The loop must also be the only one of its face, or a flip could cut through what
  // lies within.
  return !face.isUnbounded && face.firstLoop == loop.index && !loop.nextInFace;
}

/// Whether a flip of the bar changes nothing but the shape of two triangles.
bool IsInside(PolygonGraph2D& graph, int bar) {
  if (!IsTriangle(graph, 2 * bar) || !IsTriangle(graph, 2 * bar + 1)) return false;
  const QORPolyFace2D& left = graph.Face(graph.FaceOnLeft(2 * bar));
  const QORPolyFace2D& right = graph.Face(graph.FaceOnLeft(2 * bar + 1));
  // Where hole flag or winding differ, the bar is a border between areas, and a flip would move
  // that border.
  return left.isHole == right.isHole && std::ranges::equal(left.winding, right.winding);
}

}  // namespace

HRESULT QORPolyRegularizeOper2D::Regularize(QORPolyPolygon2D& polygon,
                                            const std::vector<QORPolyBar2D*>& bars) {
  PolygonGraph2D graph(polygon);
  // Any code other than S_OK ends the run here, S_FALSE included.
  if (!graph.IsOrdered())
    if (const HRESULT code = SweepPlane(polygon, _options, SweepMode2D::Frozen)) return code;
  graph.StartOperator();

  // Indexed by bar number, which starts at 1. It also serves to drop bars that the caller names
  // twice. Null and bars of another polygon are skipped, but a pointer is read for its index
  // first, so it must not dangle.
  std::vector<char> isFree(graph.BarLimit() + 1);
  std::vector<int> flipping;
  for (const QORPolyBar2D* bar : bars)
    if (bar && polygon.GetBar(bar->index) == bar && !isFree[bar->index] && IsInside(graph, bar->index)) {
      isFree[bar->index] = true;
      flipping.push_back(bar->index);
    }
  // Generic because exact and stored coordinates are different types, of which the options choose
  // one below.
  const auto flip = [&](auto coordinates) {
    // Without estimated places no flip is tried, and S_FALSE reports that.
    if (!EstimatePlaces(graph, coordinates, this)) return S_FALSE;
    const auto mayFlip = [&](int bar) { return isFree[bar] != 0; };
    DelaunayFlips2D(graph, coordinates, mayFlip, this, true).Run(flipping);
    graph.SetRingsStartLow(false);
    return graph.GetOperatorCode();
  };
  return _options.GetBentleyOttmann() ? flip(ExactCoordinates2D(graph, *_options.GetBentleyOttmann()))
                                      : flip(StoredCoordinates2D(graph));
}
