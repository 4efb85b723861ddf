/*
 * Builds a polygon from bars with multiplicities and keeps the faces that a winding rule selects.
 * Vertices and bars must be added before the run, which sweeps them into faces, asks the rule
 * about each bounded face and removes the refused ones. If that made bars needless, they go too
 * and a second sweep puts the rest in order.
 */
#include "QORPolyPolygonWNBuilder2D.h"

#include "PlaneSweep2D.h"
#include "PolygonGraph2D.h"

using namespace Poly::Planar;

HRESULT QORPolyPolygonWNBuilder2D::AddVertex(const QORMathPoint2D& position, QORPolyVertex2D*& vertex) {
  return _polygon.AddVertex(position, vertex);
}

HRESULT QORPolyPolygonWNBuilder2D::AddBar(QORPolyVertex2D* start, QORPolyVertex2D* end, int multiplicity,
                                          QORPolyBar2D*& bar) {
  const HRESULT code = _polygon.AddBar(start, end, bar);
  // The polygon leaves `bar` null when it refuses the vertices.
  if (bar) bar->multiplicity[0] = multiplicity;
  return code;
}

HRESULT QORPolyPolygonWNBuilder2D::Run(const WindingRule& rule) {
  HRESULT code = SweepPlane(_polygon, _options);
  PolygonGraph2D graph(_polygon);
  // Without an order there are no faces to judge, so the polygon stays as the sweep left it.
  if (!graph.IsOrdered()) return code;

  std::vector<char> isKept(graph.FaceLimit() + 1);
  for (int number = 1; number <= graph.FaceLimit(); ++number) {
    QORPolyFace2D& face = graph.Face(number);
    // The rule is not asked about the unbounded face, which is never kept.
    isKept[number] = !face.isUnbounded && rule.Keep(&face, face.winding[0]);
    face.isHole = false;
  }

  std::vector<int> refused;  // bars
  for (int bar = 1; bar <= graph.BarLimit(); ++bar) {
    if (!graph.Bar(bar).index) continue;
    const int left = graph.FaceOnLeft(2 * bar), right = graph.FaceOnLeft(2 * bar + 1);
    // A bar with the unbounded face on both sides bounds nothing, but it is no part of a refused
    // face either, so it stays.
    const bool isOutside = graph.Face(left).isUnbounded && graph.Face(right).isUnbounded;
    if (!isKept[left] && !isKept[right] && !isOutside) refused.push_back(bar);
    // Both faces were looked up before either loop is cleared, and the faces themselves are
    // removed only after this pass, because the lookup goes through the loops.
    if (!isKept[left]) graph.End(2 * bar).loop = 0;
    if (!isKept[right]) graph.End(2 * bar + 1).loop = 0;
  }
  for (int number = 1; number <= graph.FaceLimit(); ++number)
    if (!isKept[number]) graph.RemoveFace(number);
  if (refused.empty()) return code;
  for (const int bar : refused) graph.RemoveBarAndVertices(bar);
  code = FirstFailure(code, graph.code);
  // The removed bars had separated refused faces, so the remaining ones need new order round them.
  return FirstFailure(code, SweepPlane(_polygon, _options, SweepMode2D::KeepFaces));
}
