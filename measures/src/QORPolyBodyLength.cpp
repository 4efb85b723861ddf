#include "QORPolyBodyLength.h"

#include "QORPolyBody.h"
#include "QORPolyCellQueries.h"
#include "WeightedMean.h"

namespace {

/// Calls `visit(from, to)` for every bar until it answers false.
template <class Visit>
HRESULT ForEachBar(const QORIPolyCurve& curve, const Visit& visit) {
  QORMathPoint first, from, to;
  HRESULT result = curve.GetVertexPosition(curve.GetFirstVertex(), first);
  from = first;
  for (int vertex = curve.GetNextVertex(curve.GetFirstVertex()); vertex && SUCCEEDED(result);
       vertex = curve.GetNextVertex(vertex)) {
    result = curve.GetVertexPosition(vertex, to);
    if (SUCCEEDED(result) && !visit(from, to)) return S_OK;
    from = to;
  }
  if (SUCCEEDED(result) && curve.IsClosed()) visit(from, first);
  return result;
}

}  // namespace

HRESULT QORPolyBodyLength::ComputeEdgeLength(const QORPolyEdge& edge, double& length, QORMathPoint& start,
                                             QORMathPoint& end, QORMathPoint& middle,
                                             QORMathPoint& centroid) const {
  length = 0;
  const QORIPolyCurve* const curve = Poly::GetCurve(&edge);
  if (!curve) return S_OK;
  centroid = {};
  if (curve->GetNbVertices() == 0) return S_OK;

  WeightedMean mean;
  HRESULT result = ForEachBar(*curve, [&](const QORMathPoint& from, const QORMathPoint& to) {
    mean.Add(from + (to - from) / 2, from.DistanceTo(to));
    return true;
  });
  if (FAILED(result)) return result;
  length = mean.GetWeight();
  centroid = mean.Get();
  curve->GetVertexPosition(curve->GetFirstVertex(), start);
  if (curve->IsClosed())
    end = start;
  else
    curve->GetVertexPosition(curve->GetLastVertex(), end);

  double left = length / 2;
  return ForEachBar(*curve, [&](const QORMathPoint& from, const QORMathPoint& to) {
    const double bar = from.DistanceTo(to);
    middle = bar > left ? from + (to - from) * (left / bar) : to;
    left -= bar;
    return left > 0;
  });
}

HRESULT QORPolyBodyLength::ComputeEdgesLength(const QORPolyBody& body, double& length, QORMathPoint& first,
                                              QORMathPoint& second, QORMathPoint& middle,
                                              QORMathPoint& centroid) const {
  length = 0;
  centroid = {};
  WeightedMean mean;
  bool hasEnds = false, hasFreeEnd = false;
  for (const QORPolyEdge* const edge : body.GetEdges()) {
    if (!Poly::GetCurve(edge)) continue;
    double edgeLength = 0;
    QORMathPoint start, end, edgeCentroid;
    const HRESULT result = ComputeEdgeLength(*edge, edgeLength, start, end, middle, edgeCentroid);
    if (FAILED(result)) return result;
    mean.Add(edgeCentroid, edgeLength);

    if (!hasEnds) first = start, second = end, hasEnds = true;
    const auto addFreeEnd = [&](const QORPolyVertex* vertex, const QORMathPoint& position) {
      if (!vertex || Poly::GetValence(vertex) != 1) return;
      (hasFreeEnd ? second : first) = position;
      hasFreeEnd = true;
    };
    addFreeEnd(edge->GetStartVertex(), start);
    addFreeEnd(edge->GetEndVertex(), end);
  }
  length = mean.GetWeight();
  centroid = mean.Get();
  return S_OK;
}
