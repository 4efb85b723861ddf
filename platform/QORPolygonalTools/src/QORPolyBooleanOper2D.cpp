/*
 * Runs overlay and union on one polygon, whose bars carry a multiplicity for each of the operands
 * 0 and 1. Set has to come first, since adding and running need its polygon. An overlay is a
 * single sweep. A union sweeps, makes the faces that are no holes the solid area of operand 0,
 * removes the bars that no longer separate anything, and sweeps again.
 */
#include "QORPolyBooleanOper2D.h"

#include "PlaneSweep2D.h"
#include "PolygonGraph2D.h"
#include "QORPolyPolygon2D.h"

using namespace Poly::Planar;

namespace {

bool IsOperand(int operand) { return operand == 0 || operand == 1; }

/// Gives each bar the multiplicity that its faces ask for, when those that are no holes are solid.
void TakeSolid(PolygonGraph2D& graph, int operand) {
  // An end without a loop has no face on its left and counts as not solid. Solid only on the left
  // of the bar gives 1, only on its right -1, and on both sides or neither 0.
  const auto isSolid = [&](int end) {
    const int face = graph.FaceOnLeft(end);
    return face && !graph.Face(face).isHole;
  };
  for (int bar = 1; bar <= graph.BarLimit(); ++bar)
    graph.Bar(bar).multiplicity[operand] = isSolid(2 * bar) - isSolid(2 * bar + 1);
}

}  // namespace

HRESULT QORPolyBooleanOper2D::Set(QORPolyPolygon2D& polygon, int operand) {
  if (!IsOperand(operand)) return E_INVALIDARG;
  _polygon = &polygon;
  PolygonGraph2D graph(polygon);
  // Without an order there are no current faces to read, and the bars keep the multiplicities they
  // have.
  if (graph.IsOrdered()) TakeSolid(graph, operand);
  return S_OK;
}

HRESULT QORPolyBooleanOper2D::AddVertex(int /*operand*/, const QORMathPoint2D& position,
                                        QORPolyVertex2D*& vertex) {
  vertex = nullptr;
  return _polygon ? _polygon->AddVertex(position, vertex) : E_FAIL;
}

HRESULT QORPolyBooleanOper2D::AddBar(int operand, QORPolyVertex2D* start, QORPolyVertex2D* end,
                                     QORPolyBar2D*& bar, int multiplicity) {
  bar = nullptr;
  if (!_polygon) return E_FAIL;
  if (!IsOperand(operand)) return E_INVALIDARG;
  const HRESULT code = _polygon->AddBar(start, end, bar);
  if (bar) bar->multiplicity[operand] = multiplicity;
  return code;
}

HRESULT QORPolyBooleanOper2D::AddBar(int operand, QORPolyBar2D* bar, int multiplicity) {
  if (!bar || !IsOperand(operand)) return E_INVALIDARG;
  // Adds to what the bar has, whereas the overload that makes a bar sets the value.
  bar->multiplicity[operand] += multiplicity;
  return S_OK;
}

int QORPolyBooleanOper2D::GetMultiplicity(int operand, const QORPolyBar2D* bar) const {
  return IsOperand(operand) ? bar->multiplicity[operand] : 0;
}

int QORPolyBooleanOper2D::GetWindingNumber(int operand, const QORPolyFace2D* face) const {
  return IsOperand(operand) ? face->winding[operand] : 0;
}

HRESULT QORPolyBooleanOper2D::Run(int operation) {
  if (!_polygon) return E_FAIL;
  if (operation != Overlay && operation != Union) return E_NOTIMPL;
  PolygonGraph2D graph(*_polygon);
  const HRESULT code = SweepPlane(*_polygon, _options);
  // A union needs the faces of the first sweep; if that left no order, nothing is removed.
  if (operation == Overlay || !graph.IsOrdered()) return code;

  TakeSolid(graph, 0);
  // Only vertices that had no bars from the start; those that lose their last bar go together with
  // it below.
  for (int vertex = 1; vertex <= graph.VertexLimit(); ++vertex)
    if (graph.Vertex(vertex).index && !graph.Vertex(vertex).end) graph.RemoveVertex(vertex);
  for (int bar = 1; bar <= graph.BarLimit(); ++bar) {
    graph.Bar(bar).multiplicity[1] = 0;
    if (graph.Bar(bar).index && graph.Bar(bar).multiplicity[0] == 0) graph.RemoveBarAndVertices(bar);
  }
  // The removals have cleared the order, so a second sweep has to restore it. It runs even if an
  // earlier step reported a failure.
  return FirstFailure(FirstFailure(code, graph.code), SweepPlane(*_polygon, _options));
}

HRESULT QORPolyBooleanOper2D::RunMerge() {
  return _polygon ? MergeEqualElements(*_polygon, _options) : E_FAIL;
}
