/*
 * Makes contact points between elements of two cells that come within the overlaying tolerance of
 * each other, even where they do not meet exactly. The makers compare squared distances, set a
 * support on each side and pass the point through Finish, which may settle it on another element.
 * For a bar against a bar or a triangle, the results gather in TolerantPoints, where the slot just
 * past the count holds the candidate. Raising the count accepts it; otherwise the next candidate
 * overwrites it.
 */
#include "PolyOverlayTolerantPoints.h"

#include <algorithm>
#include <utility>

#include "PolyExceptionHR.h"
#include "PolyOverlayCoordinates.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayOrderings.h"
#include "PolyOverlayTriangleContacts.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayReclassifier.h"
#include "QORPolyOverlayVertex.h"
#include "QORPolySqDistanceMin.h"
#include "QORPolyTriangleSegmentIntersector.h"

namespace PolyOverlay {

namespace {

using Distances = QORPolyMathGeoDistanceUtil;

void RefreshCurveParameters(QORPolyOverlayPoint& point) {
  for (QORPolyCopoint& side : point.side)
    if (QORPolyOverlayEdge* const edge = side.support->cell->AsEdge()) SetCopointCurveParameter(edge, &side);
}

void Finish(const MergeSettings& settings, QORPolyOverlayPoint& point) {
  point.SetPosition(point.side[0].GetPosition());
  // Reclassifying may change a side's support, so the curve parameters are refreshed after it.
  QORPolyOverlayReclassifier(settings.options).ReclassifyTipContact(point);
  RefreshCurveParameters(point);
}

/// `own` gets the given side, at the first of the two positions.
void MakePoint(const MergeSettings& settings, int side, QORPolyOverlayElement* own,
               QORPolyOverlayElement* other, const Distances::Points& at, QORPolyOverlayPoint& point) {
  // The slot may still hold a rejected candidate, so it is cleared first.
  point = QORPolyOverlayPoint();
  point.side[side].SetSupport(own);
  point.side[side].ProjectOnSupport(at.first);
  point.side[1 - side].SetSupport(other);
  point.side[1 - side].ProjectOnSupport(at.second);
  Finish(settings, point);
}

/// A bar of a cell, which need not have a record.
struct CellBar {
  // Reads just the end positions. The record of the bar is added by GetOrAdd, so a failed distance
  // test before that call leaves none behind.
  CellBar(QORPolyOverlayCell* cell_, int a, int b)
      : cell(cell_), vertex{a, b}, end{GetCellVertexPosition(cell, a), GetCellVertexPosition(cell, b)} {}

  Distances::Segment GetSegment() const { return {end[0], end[1]}; }
  QORPolyOverlayBar* GetOrAdd() const { return cell->GetOrAddBar(vertex[0], vertex[1]); }

  QORPolyOverlayCell* cell;
  int vertex[2];
  QORMathPoint end[2];
};

bool MakeCrossing(const MergeSettings& settings, int side, const CellBar& own, const CellBar& other,
                  QORPolyOverlayPoint& point) {
  Distances::Points at;
  if (Distances::SqDistanceMin_SegmentSegment(own.GetSegment(), other.GetSegment(), &at) >
      settings.squareTolerance)
    return false;
  // C++ leaves the order of evaluating arguments open. Fetching this bar beforehand fixes the
  // order in which the two records are added.
  QORPolyOverlayBar* const ownBar = own.GetOrAdd();
  MakePoint(settings, side, ownBar, other.GetOrAdd(), at, point);
  return true;
}

}  // namespace

MergeSettings::MergeSettings(const QORPolyBodyOverlayOptions& options_)
    : options(options_),
      squareTolerance(options.GetOverlayingTolerance() * options.GetOverlayingTolerance()),
      precisePointTriangle(options.IsOverlayChangeActive(OverlayLevel::OverlayingPrecisePtTri)) {}

int GetSideIndex(const QORPolyOverlayCell* cell) { return cell->operand->index > 0 ? 1 : 0; }

// In a triangle, weight[2] belongs to the third corner and is no length along a curve, so
// triangles answer 0.
double GetCurveParameter(const QORPolyCopoint& copoint) {
  return copoint.support && !copoint.support->IsTriangle() ? copoint.weight[2] : 0;
}

bool MakeVertexTrianglePoint(const MergeSettings& settings, QORPolyOverlayFace* face, int triangle,
                             QORPolyOverlayVertex* vertex, QORPolyOverlayPoint& point) {
  int vertices[3];
  QORMathPoint corners[3];
  Poly::ThrowIfFailed(GetTriangleVerticesAndPositions(face, triangle, vertices, corners));
  Distances::Points at;
  if (Distances::SqDistanceMin_PointTriangle(vertex->position, corners, &at) > settings.squareTolerance)
    return false;
  QORPolyOverlayTip* const tip = vertex->GetOrAddTip(0);
  MakePoint(settings, GetSideIndex(vertex), tip, face->GetOrAddTriangle(triangle), at, point);
  return true;
}

HRESULT MakeTipElementPoint(const MergeSettings& settings, QORPolyOverlayTip* tip,
                            QORPolyOverlayElement* element, QORPolyOverlayPoint& point) {
  Distances::Points at;
  double square = 0;
  GetElementsSquareDistance(tip, element, at.first, at.second, square);
  if (square > settings.squareTolerance) return S_FALSE;
  MakePoint(settings, GetSideIndex(tip->cell), tip, element, at, point);
  return S_OK;
}

bool MakeTipTrianglePoint(const MergeSettings& settings, int side, QORPolyOverlayTip* tip,
                          QORPolyOverlayTriangle* triangle, QORPolyOverlayPoint& point) {
  const QORMathPoint* const corner = triangle->corner;
  if (!settings.precisePointTriangle) {
    Distances::Points at;
    if (Distances::SqDistanceMin_PointTriangle(tip->position, corner, &at) > settings.squareTolerance)
      return false;
    MakePoint(settings, side, tip, triangle, at, point);
    return true;
  }
  // Here the tip side keeps the exact tip position and the triangle side takes the weights of the
  // distance computation directly, where the branch above projects both positions on their
  // supports.
  double square = 0, weights[3] = {};
  if (!Poly::SqDistanceMin::PointTriangle(tip->position, corner[0], corner[1], corner[2], square, weights[0],
                                          weights[1], weights[2], settings.squareTolerance))
    return false;
  point = QORPolyOverlayPoint();
  point.side[side].SetSupport(tip);
  point.side[side].SetPosition(tip->position);
  point.side[1 - side].SetSupportAndCoordinates(triangle, weights, true);
  Finish(settings, point);
  return true;
}

// Tests the four ends against the opposite bar first and tries the crossing when none of them is
// near. Parallel bars that overlap thus get a point at each end of the common stretch, while bars
// that cross midway get one.
void MakeBarBarPoints(const MergeSettings& settings, QORPolyOverlayCell* cellA, int a0, int a1,
                      QORPolyOverlayCell* cellB, int b0, int b1, TolerantPoints& found) {
  const CellBar bars[2] = {{cellA, a0, a1}, {cellB, b0, b1}};
  const int sideOfA = GetSideIndex(cellA);
  found.count = 0;
  for (const int k : {0, 1})
    for (const int i : {0, 1}) {
      // k = 0 takes the ends of A, k = 1 those of B. With A on side 1, `sideOfA ^ k` puts an end
      // of B on side 0.
      const CellBar &own = bars[k], &other = bars[1 - k];
      Distances::Points at;
      if (Distances::SqDistanceMin_PointSegment(own.end[i], other.GetSegment(), &at) >
          settings.squareTolerance)
        continue;
      QORPolyOverlayPoint& point = found.points[found.count];
      QORPolyOverlayTip* const tip = own.cell->GetOrAddTip(own.vertex[i]);
      MakePoint(settings, sideOfA ^ k, tip, other.GetOrAdd(), at, point);
      const auto isEqual = [&](const QORPolyOverlayPoint& earlier) {
        return HaveSameSupports(&earlier, &point);
      };
      // Two ends that meet can give the same pair of supports twice, once from each bar. The
      // second stays uncounted.
      if (k == 0 || std::none_of(found.begin(), found.end(), isEqual)) ++found.count;
    }
  if (found.count == 0 && MakeCrossing(settings, sideOfA, bars[0], bars[1], found.points[0])) found.count = 1;
}

// Collects the points of the bar with the triangle in ascending curve length, from its two ends
// and its crossings with the triangle's three sides. Without a triangle record or a length layer
// the result is empty.
void MakeTriangleBarPoints(const MergeSettings& settings, QORPolyOverlayFace* face, int number,
                           QORPolyOverlayEdge* edge, int a, int b, TolerantPoints& found,
                           bool distanceFirst) {
  found.count = 0;
  QORPolyOverlayTriangle* const triangle = face->GetOrAddTriangle(number);
  const QORIPolyCurveVertexWLayer* const lengths = edge->GetCurveParameterLayer();
  if (!triangle || !lengths) return;
  double low = 0, high = 0;
  Poly::ThrowIfFailed(lengths->Get(a, low));
  Poly::ThrowIfFailed(lengths->Get(b, high));
  // The first vertex of a closed curve holds the whole length, but begins the first bar.
  const int first = edge->curve->IsClosed() ? edge->curve->GetFirstVertex() : 0;
  // With a closed curve of length 10 and further vertices at 4 and 7, the first bar reads 10 and
  // 4, which becomes 0 and 4. The last bar keeps 7 and 10.
  if (a == first && edge->curve->GetNextVertex(a) == b) low = 0;
  if (b == first && edge->curve->GetNextVertex(b) == a) high = 0;
  // From here on `a` is the end with the smaller length, whichever way the caller named the bar.
  if (low > high) {
    std::swap(low, high);
    std::swap(a, b);
  }
  const CellBar bar(edge, a, b);
  if (distanceFirst &&
      Distances::SqDistanceMin_SegmentTriangle(bar.GetSegment(), triangle->corner) > settings.squareTolerance)
    return;

  const int side = GetSideIndex(edge);
  const auto candidate = [&]() -> QORPolyOverlayPoint& { return found.points[found.count]; };
  const auto tryEnd = [&](int vertex, double length) {
    if (!MakeTipTrianglePoint(settings, side, edge->GetOrAddTip(vertex), triangle, candidate())) return;
    // At the first vertex of a closed curve the vertex alone cannot tell 0 from the whole length,
    // so the length within this bar is entered.
    candidate().side[side].weight[2] = length;
    InsertPointByParameter(side, found);
  };
  const auto keepIfBetweenEnds = [&] {
    QORPolyCopoint& onEdge = candidate().side[side];
    // Where the bar leaves the triangle near its end, the point has settled there, although the end may lie
    // just beyond the tolerance.
    for (const auto& [vertex, length] : {std::pair(a, low), std::pair(b, high)})
      if (onEdge.support == edge->GetTip(vertex)) {
        onEdge.weight[2] = length;
        return InsertPointByParameter(side, found);
      }
    // The limits are strict, as the ends are handled by tryEnd and the loop above.
    if (onEdge.support->IsBar() && low < GetCurveParameter(onEdge) && GetCurveParameter(onEdge) < high)
      InsertPointByParameter(side, found);
  };
  tryEnd(a, low);
  for (int k = 0; k < 3; ++k)
    if (MakeCrossing(settings, side, bar, {face, triangle->vertex[k], triangle->vertex[(k + 1) % 3]},
                     candidate()))
      keepIfBetweenEnds();
  tryEnd(b, high);

  // A bar can pierce the inside of the triangle while its ends and the triangle's sides are out of
  // reach of each other. The intersector then supplies the point, which must pass the same test as
  // a crossing.
  if (found.count < 2) {
    QORPolyTriangleSegmentIntersector intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
    const QORMathPoint* const corner = triangle->corner;
    std::array<QORPolyOverlayPoint, 2> pierced;
    if (intersector.Intersect(corner[0], corner[1], corner[2], bar.end[0], bar.end[1]) == 1 &&
        !GetTriangleSegmentIntersectionPoints(intersector, face, number, triangle->vertex, edge, bar.vertex,
                                              pierced)
             .empty()) {
      candidate() = pierced[0];
      Finish(settings, candidate());
      keepIfBetweenEnds();
    }
  }
}

// Sorts the candidate in by curve parameter. With 1 and 5 accepted and 3 as candidate, `place` is
// at 5 and the rotation gives 1, 3, 5. A candidate with the same parameter and supports as the
// point at `place` is dropped by leaving the count alone.
void InsertPointByParameter(int side, TolerantPoints& found) {
  const auto parameterOf = [side](const QORPolyOverlayPoint& point) {
    return GetCurveParameter(point.side[side]);
  };
  QORPolyOverlayPoint* const last = &found.points[found.count];
  QORPolyOverlayPoint* const place = std::find_if(
      found.points.data(), last,
      [&](const QORPolyOverlayPoint& point) { return parameterOf(point) >= parameterOf(*last); });
  if (place != last && parameterOf(*place) == parameterOf(*last) && HaveSameSupports(place, last)) return;
  std::rotate(place, last, last + 1);
  ++found.count;
}

}  // namespace PolyOverlay
