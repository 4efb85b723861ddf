/*
 * Computes with the weights that place a copoint on its tip, bar or triangle, and measures
 * distances between such elements. The clamps bring weights into range, and the interpolations
 * turn them into positions or into vectors from the layers of a cell. Where the data gives no
 * answer, the functions with a result code mostly return S_FALSE, which does not count as a
 * failure, so callers have to tell it from S_OK before they use the output.
 * SetCopointCurveParameter is the one function here that can move a copoint to another support.
 */
#include "PolyOverlayCoordinates.h"

#include <algorithm>
#include <cmath>

#include "PolyOverlayElementQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {
namespace {

using Distances = QORPolyMathGeoDistanceUtil;

/// What is not a number counts as the smallest weight.
double ClampWeight(double weight) {
  // The comparison is written so that it is false for NaN, which std::min alone could let through.
  return weight > SmallestWeight ? std::min(weight, LargestWeight) : SmallestWeight;
}

/// Lowers the larger of two weights (`second` when they are equal) until they sum to less than 1.
void KeepSumBelowOne(double& first, double& second) {
  if (first + second < 1) return;
  const double smaller = std::min(first, second);
  double& larger = first <= second ? second : first;
  // For 0.7 and 0.6 the first becomes LargestWeight - 0.6. If rounding still brings the sum to 1,
  // one step down to the next double corrects it. Two weights of LargestWeight would leave 0 for
  // the lowered one, so the last line lifts it to SmallestWeight.
  larger = LargestWeight - smaller;
  if (larger + smaller >= 1) larger = std::nextafter(larger, 0.0);
  larger = std::max(larger, SmallestWeight);
}

/// Writes the unit vector that the side's weights make of the values at the vertices of its support.
HRESULT InterpolateLayer(const QORPolyCopoint* copoint, const QORPolyOverlayCell* cell,
                         const QORIPolyVertexConstLayer<QORMathVector>* layer, QORMathVector& result) {
  const QORPolyOverlayElement* const support = copoint->support;
  // A support of higher dimension than the cell, such as a triangle of a face for an edge, has no
  // counterpart among the vertices of the cell.
  if (!layer || !support || support->GetDimension() > cell->GetDimension()) return S_FALSE;
  QORMathVector sum;
  for (int i = 0; i <= support->GetDimension(); ++i) {
    int vertex = support->index;
    if (!support->IsTip())
      vertex = support->IsBar() ? support->AsBar()->vertex[i] : support->AsTriangle()->vertex[i];
    // Vertex numbers hold only within their own cell, so those of another cell are translated
    // first. The answer 0 means that this cell does not have the vertex.
    if (support->cell != cell) vertex = cell->GetVertexIndex(support->cell, vertex);
    if (vertex == 0) return S_FALSE;
    QORMathVector value;
    if (const HRESULT code = layer->Get(vertex, value); FAILED(code)) return code;
    // At a tip the stored value is returned as it is, neither weighted nor brought to unit length.
    if (support->IsTip()) {
      result = value;
      return S_OK;
    }
    sum = sum + value * copoint->weight[i];
  }
  const double length = sum.Norm();
  // Opposite vectors can cancel out: (0, 0, 1) and (0, 0, -1) with weights of 0.5 each have no
  // direction to return.
  if (length == 0) return S_FALSE;
  result = sum * (1 / length);
  return S_OK;
}

Distances::Segment SegmentOf(const QORPolyOverlayElement* bar) {
  return {bar->AsBar()->end[0], bar->AsBar()->end[1]};
}
Distances::Triangle TriangleOf(const QORPolyOverlayElement* triangle) {
  return triangle->AsTriangle()->corner;
}

/// `low` is a tip or a bar, and has no higher dimension than `high`.
double MeasureOrdered(const QORPolyOverlayElement* low, const QORPolyOverlayElement* high,
                      Distances::Points& at) {
  // In each case `at.first` lies on `low` and `at.second` on `high`, which the caller relies on
  // when it has swapped the two.
  if (low->IsBar()) {
    if (high->IsBar()) return Distances::SqDistanceMin_SegmentSegment(SegmentOf(low), SegmentOf(high), &at);
    return Distances::SqDistanceMin_SegmentTriangle(SegmentOf(low), TriangleOf(high), &at);
  }
  const QORMathPoint& position = low->AsTip()->position;
  if (high->IsBar()) return Distances::SqDistanceMin_PointSegment(position, SegmentOf(high), &at);
  if (high->IsTriangle()) return Distances::SqDistanceMin_PointTriangle(position, TriangleOf(high), &at);
  at = {position, high->AsTip()->position};
  return position.SquareDistanceTo(at.second);
}

}  // namespace

// ---- Weights

void ClampBarParameters(double& p0, double& p1) {
  p0 = ClampWeight(p0);
  p1 = ClampWeight(p1);
  // The larger weight is kept and the other follows from it: 0.3 and 0.6 become 0.4 and 0.6. Both
  // references are bound before either value changes. The limit matters when both weights are
  // tiny, as 1 minus the larger could then exceed LargestWeight.
  double& larger = p0 >= p1 ? p0 : p1;
  double& smaller = p0 >= p1 ? p1 : p0;
  // The difference from 1 is exact for a number from one half up, so the second line makes the sum exact.
  smaller = std::min(1 - larger, LargestWeight);
  larger = 1 - smaller;
}

void ClampTriangleParameters(double& p0, double& p1, double& p2) {
  p0 = ClampWeight(p0);
  p1 = ClampWeight(p1);
  p2 = ClampWeight(p2);
  // Only the pairs are held below 1, not the sum of all three. Three weights of 0.5 keep p1, while
  // first p0 and then p2 drop to LargestWeight - 0.5. A step never raises a weight, so a pair that
  // is settled stays settled.
  KeepSumBelowOne(p2, p0);
  KeepSumBelowOne(p0, p1);
  KeepSumBelowOne(p1, p2);
}

HRESULT InterpolateOnSegment(double w0, double w1, const QORMathPoint& a, const QORMathPoint& b,
                             QORMathPoint& position) {
  const double sum = w0 + w1;
  // The weights need not sum to 1, as they are divided by their sum: 1 and 3 give the point three
  // quarters of the way from `a` to `b`. The negated test also catches NaN, and `position` then
  // stays unchanged.
  if (!(sum > 0)) return S_FALSE;
  position = a + (b - a) * (w1 / sum);
  return S_OK;
}

HRESULT InterpolateOnTriangle(double w0, double w1, double w2, const QORMathPoint& a, const QORMathPoint& b,
                              const QORMathPoint& c, QORMathPoint& position) {
  const double sum = w0 + w1 + w2;
  if (!(sum > 0)) return S_FALSE;
  // From a corner, so that a coordinate which all three corners share comes out exactly.
  position = a + ((b - a) * (w1 / sum) + (c - a) * (w2 / sum));
  return S_OK;
}

// Unlike the interpolations this does not divide by the sum, so the result lies on the element
// only for weights that sum to 1. A tip reads one weight, a bar two and a triangle three.
QORMathPoint WeightedVertexSum(const QORPolyOverlayElement* element, const double weights[3]) {
  QORMathPoint sum;
  for (int i = 0; element && i <= element->GetDimension(); ++i)
    sum = sum + GetVertexPosition(element, i) * weights[i];
  return sum;
}

// ---- Values of the cells' layers

HRESULT InterpolateFaceLayerVector(const QORPolyCopoint* copoint, const QORPolyOverlayFace* face,
                                   QORMathVector& normal) {
  return InterpolateLayer(copoint, face, face->normals.get(), normal);
}

HRESULT InterpolateEdgeLayerVector(const QORPolyCopoint* copoint, const QORPolyOverlayEdge* edge,
                                   QORMathVector& tangent) {
  return edge->curve ? InterpolateLayer(copoint, edge, edge->curve->GetVertexTangentLayer().get(), tangent)
                     : S_FALSE;
}

HRESULT SetCopointCurveParameter(QORPolyOverlayEdge* edge, QORPolyCopoint* copoint) {
  const QORIPolyCurveVertexWLayer* const lengths = edge->GetCurveParameterLayer();
  if (!lengths || !copoint->support) return S_FALSE;
  // The parameter goes into `weight[2]`, which neither a tip nor a bar needs for its position. At
  // a tip it is read straight from the layer.
  if (copoint->support->IsTip()) {
    const int vertex = edge->GetVertexIndexOfElement(copoint->support);
    return vertex != 0 ? lengths->Get(vertex, copoint->weight[2]) : E_FAIL;
  }
  const QORPolyOverlayBar* const bar = copoint->support->AsBar();
  double atEnd[2] = {};
  if (!bar || bar->cell != edge || FAILED(lengths->Get(bar->vertex[0], atEnd[0])) ||
      FAILED(lengths->Get(bar->vertex[1], atEnd[1])))
    return E_FAIL;

  // The first vertex of a closed curve holds the whole length, which is its value as the end of the last bar.
  if (edge->curve->IsClosed() && bar->vertex[0] == edge->curve->GetFirstVertex()) atEnd[0] = 0;
  const double length = atEnd[0] + (atEnd[0] < atEnd[1] ? bar->end[0].DistanceTo(copoint->GetPosition()) : 0);
  if (atEnd[0] < length && length < atEnd[1]) {
    copoint->weight[2] = length;
    return S_OK;
  }

  // The copoint is at an end of the bar or, through rounding, past it, so it moves to the tip
  // there and takes the tip's parameter. With 2 and 5 at the ends, a distance of 3 from the start
  // gives 5 and selects end 1.
  const int end = length <= atEnd[0] ? 0 : 1;
  QORPolyOverlayTip* const tip = bar->GetTip(end);
  if (!tip) return E_FAIL;
  QORPolyOverlayPoint* point = copoint->GetPoint();
  if (point->IsStored()) {
    // A stored point is moved through the overlay, which may answer with a different point. Both
    // `point` and `copoint` are therefore taken anew, the copoint as the side that now lies on the
    // tip.
    point = edge->GetOverlay().MoveSide(copoint, tip)->AsPoint();
    copoint = &point->side[point->side[0].support != tip];
  } else {
    copoint->SetSupport(tip);
  }
  point->UpdatePosition();
  copoint->weight[2] = atEnd[end];
  return S_OK;
}

// ---- Distances

HRESULT GetElementsSquareDistance(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b,
                                  QORMathPoint& onA, QORMathPoint& onB, double& squareDistance) {
  // Two triangles are not measured, and the outputs stay as they were.
  if (a->IsTriangle() && b->IsTriangle()) return S_FALSE;
  const bool swapped = a->GetDimension() > b->GetDimension();
  Distances::Points nearest;
  squareDistance = swapped ? MeasureOrdered(b, a, nearest) : MeasureOrdered(a, b, nearest);
  // MeasureOrdered wants the lower dimension first. For a triangle `a` and a tip `b` the first
  // nearest point is thus on `b`, and the two are exchanged back here.
  onA = swapped ? nearest.second : nearest.first;
  onB = swapped ? nearest.first : nearest.second;
  return S_OK;
}

double GetCopointDistance(const QORPolyOverlayPoint* point) {
  return std::sqrt(point->GetCopointSquareDistance());
}

double GetCosegmentSquareLength(const QORPolyCosegment* side) {
  if (!side->support) return 0;
  // On a bar the result is the length of the whole bar, whatever the positions of the two
  // copoints.
  if (const QORPolyOverlayBar* const bar = side->support->AsBar())
    return bar->end[0].SquareDistanceTo(bar->end[1]);
  const QORPolyCopoint* const begin = side->GetBeginCopoint();
  const QORPolyCopoint* const end = side->GetEndCopoint();
  return begin && end ? begin->GetPosition().SquareDistanceTo(end->GetPosition()) : 0;
}

int CompareCosegmentAlongBar(const QORPolyCosegment* side) {
  const int direction = side->support && side->support->IsBar() ? side->support->AsBar()->GetDirection() : 0;
  if (direction == 0 || !side->owner->IsAttached()) return 0;
  // The direction holds the axis plus one, with the sign for the sense: -2 means falling along
  // axis 1. A side that goes from 4 to 1 on that axis has the order -1 and returns 1, as it runs
  // with the bar. Equal coordinates give 0.
  const int axis = std::abs(direction) - 1;
  const double from = side->GetBeginCopoint()->GetPosition()[axis];
  const double to = side->GetEndCopoint()->GetPosition()[axis];
  const int order = (to > from) - (to < from);
  return direction > 0 ? order : -order;
}

}  // namespace PolyOverlay
