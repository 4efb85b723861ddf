/*
 * Measures the length, ends, middle and centroid of edges by the bars of their curves. Each bar
 * adds its midpoint, weighted by its length, to a mean whose total weight is the length. The
 * middle takes a second walk, since it needs that total first. For a body, the means of the edges
 * are combined in the same way.
 */
#include "QORPolyBodyLength.h"

#include "ForEachBar.h"
#include "QORPolyBody.h"
#include "QORPolyCellQueries.h"
#include "WeightedMean.h"

using namespace Poly::Measures;

namespace {

HRESULT ComputeCurveLengthAndPoints(const QORIPolyCurve& curve, double& length, QORMathPoint& start,
                                    QORMathPoint& end, QORMathPoint& middle, QORMathPoint& centroid) {
  WeightedMean mean;
  const HRESULT result = ForEachBar(curve, [&](int, const QORMathPoint& from, const QORMathPoint& to) {
    mean.Add(from + (to - from) / 2, from.DistanceTo(to));
  });
  if (FAILED(result)) return result;
  length = mean.GetWeight();
  centroid = mean.Get();
  // Without vertices, start, end and middle stay as they were passed in.
  if (curve.GetNbVertices() == 0) return S_OK;
  curve.GetVertexPosition(curve.GetFirstVertex(), start);
  curve.GetVertexPosition(curve.IsClosed() ? curve.GetFirstVertex() : curve.GetLastVertex(), end);

  // The way still to go to the halfway point. With bars of 1 and 3 it starts at 2; the first bar
  // moves middle to its end and leaves 1, the second puts it a third of the way along and leaves
  // -2, so later bars change nothing.
  double left = length / 2;
  return ForEachBar(curve, [&](int, const QORMathPoint& from, const QORMathPoint& to) {
    const double bar = from.DistanceTo(to);
    // A bar of length 0 never gets to the division, as left is not negative here.
    if (left >= 0) middle = bar > left ? from + (to - from) * (left / bar) : to;
    left -= bar;
  });
}

}  // namespace

HRESULT QORPolyBodyLength::ComputeEdgeLength(const QORPolyEdge& edge, double& length, QORMathPoint& start,
                                             QORMathPoint& end, QORMathPoint& middle,
                                             QORMathPoint& centroid) const {
  length = 0;
  const QORIPolyCurve* const curve = Poly::GetCurve(&edge);
  // An edge without a curve succeeds with length 0 and untouched points.
  return curve ? ComputeCurveLengthAndPoints(*curve, length, start, end, middle, centroid) : S_OK;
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

    // The ends of the first edge stand in until free ends replace them, so a closed loop keeps
    // them.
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
