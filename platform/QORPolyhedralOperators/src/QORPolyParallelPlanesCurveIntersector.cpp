/*
 * Cuts a curve with a plane. The walk along the curve adds a polygon vertex for each curve vertex
 * in the plane and for each crossing between two neighbours on opposite sides, and joins
 * neighbours that both lie in the plane with a bar.
 */
#include "QORPolyParallelPlanesCurveIntersector.h"

#include "QORPolyPlaneSides.h"

HRESULT QORPolyParallelPlanesCurveIntersector::Intersect(
    const QORMathPlane& plane, QORPolyPolygon2D& polygon,
    QORPolyPolygonVertex3DPositionLayer& positions) const {
  const QORPolyPlaneSides sides(plane, _transformation, 0.0);
  HRESULT result = S_OK;
  const auto addVertex = [&](const QORMathPoint& point) {
    QORMathPoint2D flat;
    plane.Project(point, flat.x, flat.y);
    QORPolyVertex2D* vertex;
    result = FirstFailure(result, polygon.AddVertex(flat, vertex));
    if (vertex) positions.Set(vertex, point);
    return vertex;
  };

  const int nbVertices = polygon.GetNbVertices();
  // Side 0 makes the product with the first vertex 0, so no crossing is looked for before it.
  QORPolyPlaneSides::Placed last{{}, 0.0, 0};
  QORPolyVertex2D *onPlane = nullptr, *first = nullptr;  // of the last and of the first curve vertex
  const auto goTo = [&](int vertex, bool isBack) {
    QORMathPoint source;
    result = FirstFailure(result, _curve.GetVertexPosition(vertex, source));
    const QORPolyPlaneSides::Placed next = sides(source);
    // Coming back to the start reuses its vertex instead of adding a second one.
    QORPolyVertex2D* const reached = next.side ? nullptr : isBack ? first : addVertex(next.point);
    QORPolyBar2D* bar;
    if (next.side * last.side < 0) addVertex(CrossPlane(last, next));
    if (onPlane && reached && onPlane != reached)
      result = FirstFailure(result, polygon.AddBar(onPlane, reached, bar));
    last = next, onPlane = reached;
  };
  for (const int vertex : QORPolyCurveVertexIterator(_curve)) {
    goTo(vertex, false);
    if (vertex == _curve.GetFirstVertex()) first = onPlane;
  }
  if (_curve.IsClosed()) goTo(_curve.GetFirstVertex(), true);
  // The comparison becomes S_FALSE (1) if vertices were added and S_OK (0) if not.
  return FAILED(result) ? result : polygon.GetNbVertices() > nbVertices;
}
