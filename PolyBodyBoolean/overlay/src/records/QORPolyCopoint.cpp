/*
 * Keeps where one side of a contact point lies on its support, as weights of the support's
 * vertices and as a position, with bits in `known` telling which of the two is valid. A new
 * support makes the old weights void; they are then either given by the caller or found by
 * projection. Computing a position goes the other way and stores nothing. On a bar the second
 * weight also decides the place in the bar's list of sides, so a projection may have to file the
 * side again.
 */
#include <algorithm>
#include <limits>

#include "PolyOverlayCoordinates.h"
#include "PolyOverlaySideLists.h"
#include "QORPolySqDistanceMin.h"

namespace {

/// Returns where the point of the bar that is nearest to `target` lies, from 0 to 1.
double NearestParameter(const QORPolyOverlayBar& bar, const QORMathPoint& target) {
  const QORMathVector along = bar.end[1] - bar.end[0];
  const double squareLength = along.SquareNorm();
  // On a bar from x = 0 to x = 4, a target at x = 5 gives 5 * 4 / 16 = 1.25, clamped to 1. A bar
  // without length gives 0 instead of a division by zero.
  return squareLength > 0 ? std::clamp((target - bar.end[0]) * along / squareLength, 0.0, 1.0) : 0;
}

/// Files a side anew in the list of its bar when its new weights have put it out of order there.
void RestoreOrderOnBar(QORPolyCopoint* side) {
  const QORPolyCopoint* const before = side->GetPrevious();
  const QORPolyCopoint* const after = side->GetNext();
  // The list rises with `weight[1]`, and equal weights may stand in any order. A side without
  // neighbours is left alone.
  if ((before && before->weight[1] > side->weight[1]) || (after && after->weight[1] < side->weight[1])) {
    PolyOverlay::UnlinkSide(side->support, side);
    PolyOverlay::LinkSide(side->support, side);
  }
}

}  // namespace

const QORMathPoint& QORPolyCopoint::GetBorrowedPosition() const {
  if (support && support->IsTip()) return support->AsTip()->position;
  return GetPoint()->position;
}

void QORPolyCopoint::SetPosition(const QORMathPoint& newPosition) {
  position = newPosition;
  known |= PositionKnown;
  // A position set by hand no longer follows from the supports, so the whole point loses the flag,
  // not just this side.
  owner->flags &= ~QORPolyOverlayPoint::FollowsSupports;
}

void QORPolyCopoint::CopyFrom(const QORPolyCopoint& other) {
  // Owner and list links are left out: the copy describes the same place but does not hang in any
  // list through this.
  support = other.support;
  known = other.known;
  for (int i = 0; i < 3; ++i) weight[i] = other.weight[i];
  position = other.position;
}

HRESULT QORPolyCopoint::GetBarycentricCoordinates(double& c0, double& c1, double& c2) const {
  c0 = c1 = c2 = 0;
  if (!support || !(known & WeightsKnown)) return S_FALSE;
  // The weights of a side on a tip are not read, the answer is 1, 0, 0. On a bar `c2` stays 0.
  c0 = support->IsTip() ? 1 : weight[0];
  if (!support->IsTip()) c1 = weight[1];
  if (support->IsTriangle()) c2 = weight[2];
  return S_OK;
}

void QORPolyCopoint::SetSupportAndCoordinates(QORPolyOverlayElement* element, const double coordinates[3],
                                              bool recomputePosition) {
  // SetSupport declares the weights unknown, except on a tip, so the bit is set again once the new
  // ones are in.
  SetSupport(element);
  if (element && !element->IsTip()) {
    for (int i = 0; i <= element->GetDimension(); ++i) weight[i] = coordinates[i];
    known |= WeightsKnown;
  }
  // Without recomputation, the former position and its bit stay, even if they do not fit the new
  // weights.
  if (!recomputePosition) return;
  if (element) return SetPosition(PolyOverlay::WeightedVertexSum(element, coordinates));
  known &= ~PositionKnown;
  position = QORMathPoint();
}

HRESULT QORPolyCopoint::ProjectOnSupport(const QORMathPoint& target) {
  if (!support) return S_FALSE;
  if (const QORPolyOverlayBar* const bar = support->AsBar()) {
    weight[1] = NearestParameter(*bar, target);
    weight[0] = 1 - weight[1];
    PolyOverlay::ClampBarParameters(weight[0], weight[1]);
    // The side may be linked already, and its weight has just changed.
    RestoreOrderOnBar(this);
  } else if (const QORPolyOverlayTriangle* const triangle = support->AsTriangle()) {
    const QORMathPoint* const corner = triangle->corner;
    double squareDistance = 0;
    Poly::SqDistanceMin::PointTriangle(target, corner[0], corner[1], corner[2], squareDistance, weight[0],
                                       weight[1], weight[2], std::numeric_limits<double>::max());
    PolyOverlay::ClampTriangleParameters(weight[0], weight[1], weight[2]);
  }
  known |= WeightsKnown;
  // The target itself is stored, not its nearest point on the support. ComputePosition returns the
  // latter, from the weights.
  SetPosition(target);
  return S_OK;
}

HRESULT QORPolyCopoint::ComputePosition(QORMathPoint& result) const {
  if (!support || !(known & WeightsKnown)) return S_FALSE;
  if (const QORPolyOverlayBar* const bar = support->AsBar())
    return PolyOverlay::InterpolateOnSegment(weight[0], weight[1], bar->end[0], bar->end[1], result);
  if (const QORPolyOverlayTriangle* const triangle = support->AsTriangle()) {
    const QORMathPoint* const corner = triangle->corner;
    return PolyOverlay::InterpolateOnTriangle(weight[0], weight[1], weight[2], corner[0], corner[1],
                                              corner[2], result);
  }
  result = support->AsTip()->position;
  return S_OK;
}
