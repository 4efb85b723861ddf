/*
 * A point is kept as a vertex number and a parameter along the bar to the next vertex, and its
 * position is worked out on each request, so it follows the curve when that changes.
 */
#include "QORPolyCurvePoint.h"

QORPolyCurvePoint* QORPolyCurvePoint::New(QORIPolyCurve* curve, int vertex, double parameter) {
  if (!curve) return nullptr;
  auto* const point = new QORPolyCurvePoint;
  point->_curve = curve;
  point->SetCurvePoint(vertex, parameter);
  return point;
}

void QORPolyCurvePoint::SetCurvePoint(int vertex, double parameter) {
  _vertex = vertex;
  _parameter = parameter;
}

HRESULT QORPolyCurvePoint::ReadPosition(QORMathPoint& position) const {
  QORMathPoint from, to;
  HRESULT result = _curve->GetVertexPosition(_vertex, from);
  // With parameter 0 no next vertex is looked up, so the last vertex of an open curve has a
  // position, too.
  if (SUCCEEDED(result) && _parameter != 0) {
    int next = _curve->GetNextVertex(_vertex);
    // The closing bar runs from the last vertex back to the first.
    if (!next && _curve->IsClosed()) next = _curve->GetFirstVertex();
    result = _curve->GetVertexPosition(next, to);
    from = from * (1 - _parameter) + to * _parameter;
  }
  if (SUCCEEDED(result)) position = from;
  return result;
}
