/*
 * Adds up the distances between consecutive vertices of an edge's curve, and the closing stretch
 * of a closed one. Without a curve or vertices the length is 0 and the call succeeds.
 */
#include "PolyGetLength.h"

#include "QORPolyCellQueries.h"

HRESULT Poly::GetLength(const QORPolyEdge& edge, double& length) {
  length = 0;
  const QORIPolyCurve* const curve = GetCurve(&edge);
  if (!curve || curve->GetNbVertices() == 0) return S_OK;
  QORMathPoint first, previous, point;
  HRESULT result = curve->GetVertexPosition(curve->GetFirstVertex(), first);
  // Makes the loop's first step add 0.
  previous = first;
  for (const int vertex : QORPolyCurveVertexIterator(*curve)) {
    result = FirstFailure(result, curve->GetVertexPosition(vertex, point));
    length += point.DistanceTo(previous);
    previous = point;
  }
  if (curve->IsClosed()) length += first.DistanceTo(previous);
  return result;
}
