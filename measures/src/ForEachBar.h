#pragma once

#include "QORIPolyCurve.h"

/// Calls `visit(start, from, to)` with the first vertex and the two ends of every bar of a curve. The first
/// failure to read one ends the walk and is the result.
template <class Visit>
HRESULT ForEachBar(const QORIPolyCurve& curve, const Visit& visit) {
  QORMathPoint from, to;
  for (int start = curve.GetFirstVertex(), next; start; start = next) {
    next = curve.GetNextVertex(start);
    if (!next && !curve.IsClosed()) break;
    const HRESULT result = FirstFailure(curve.GetVertexPosition(start, from),
                                        curve.GetVertexPosition(next ? next : curve.GetFirstVertex(), to));
    if (FAILED(result)) return result;
    visit(start, from, to);
  }
  return S_OK;
}
