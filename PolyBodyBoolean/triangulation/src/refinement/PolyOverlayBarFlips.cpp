// Flips bars until they are Delaunay (Lawson's flips), in a conformal overlay of several operands. A mesh can
// flip a bar in place, but here every mesh that coincides has to follow. So a flip is made of two edits that
// know how to do that already: the bar gets a vertex in its middle, and this one is merged into one of the
// two vertices opposite.
//
// A bar is flipped if its two triangles nearly lie in one plane, make a convex quadrilateral, and fail the
// test of the empty circumcircle there. After that the four bars around it may fail the test, too, so they
// are tried again, in the same pass or the next one.

#include "PolyOverlayBarFlips.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentTriangles.h"
#include "PolyOverlayTipClusters.h"
#include "PolyOverlayTipInsertion.h"
#include "PolyOverlayTrackers.h"
#include "QORMathPoint2D.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMathGeoDistanceUtil.h"

namespace PolyOverlay {
namespace {

/// For the bar from p0 to p1, with the vertices q0 and q1 opposite.
bool IsFlipPossible(const QORPolyExactArithmetic& arithmetic, double distance, double angle,
                    const QORMathPoint p[2], const QORMathPoint q[2]) {
  const QORMathVector first = (p[1] - p[0]) ^ (q[0] - p[0]), second = (p[0] - p[1]) ^ (q[1] - p[1]);
  const double product = first * second;
  if (!(product * product > std::cos(angle) * first.SquareNorm() * second.SquareNorm())) return false;

  // Opposite normals of equal length give no plane; then all places are 0 and the signs refuse.
  const QORMathVector normal = (first + second).Normalized();
  const QORMathVector across = (normal ^ (p[1] - p[0])).Normalized();
  const QORMathVector along = across ^ normal;
  const auto project = [&](const QORMathPoint& point) {
    return QORMathPoint2D((point - p[0]) * along, (point - p[0]) * across);
  };
  const QORMathPoint2D p0 = project(p[0]), p1 = project(p[1]), q0 = project(q[0]), q1 = project(q[1]);
  if (arithmetic.Orientation2D(p0, q1, q0) <= 0 || arithmetic.Orientation2D(p1, q0, q1) <= 0) return false;
  if (arithmetic.InCircle(p0, p1, q0, q1) <= 0 && arithmetic.InCircle(p0, q1, p1, q0) <= 0) return false;
  return QORPolyMathGeoDistanceUtil::SqDistanceMin_SegmentSegment({p[0], p[1]}, {q[0], q[1]}) <
         distance * distance;
}

}  // namespace

void TryFlip(QORPolyBodyOverlay& overlay, const KeySet<Triangle>& triangles, double distance, double angle,
             int nbPasses) {
  KeySet<Bar> bars;
  Poly::ThrowIfFailed(CollectTrianglesReferenceBars(
      overlay, triangles, bars, [&](const Bar& bar) { return !IsOnEdgePermanentCluster(overlay, bar); }));
  TryFlip(overlay, bars, distance, angle, nbPasses);
}

void TryFlip(QORPolyBodyOverlay& overlay, KeySet<Bar>& bars, double distance, double angle, int nbPasses) {
  const FreeBarPruner pruner(overlay, bars);
  for (int pass = 0; pass < nbPasses; ++pass)
    for (const Bar& bar : std::vector(bars.begin(), bars.end()))
      if (bars.Remove(bar) == S_OK)
        TryFlip(overlay, bar, distance, angle, [&](const Bar& rim) {
          if (!rim.IsNull()) bars.Insert(rim);
        });
}

void TryFlip(QORPolyBodyOverlay& overlay, const Bar& bar, double distance, double angle,
             Poly::FunctionRef<void(const Bar&)> callback) {
  std::vector<Tip> opposite;
  IterateThroughRefPermanentTriangles(overlay, bar, [&](const Triangle&, const Tip& apex) {
    opposite.push_back(apex);
    return S_OK;
  });
  Tip ends[2];
  QORMathPoint p[2], q[2];
  if (opposite.size() != 2 || IsOnEdgePermanentCluster(overlay, bar) ||
      FAILED(GetBarTipHandlesAndPositions(overlay, bar, ends[0], ends[1], p[0], p[1])) ||
      FAILED(GetTipPosition(overlay, opposite[0], q[0])) ||
      FAILED(GetTipPosition(overlay, opposite[1], q[1])) ||
      !IsFlipPossible(*overlay.GetArithmetic(), distance, angle, p, q))
    return;
  // A second bar between the two vertices would pinch the surface.
  if (!GetPermanentRef(overlay, opposite[0], opposite[1]).IsNull()) return;

  constexpr double Middle[2] = {0.5, 0.5};
  QORPolyOverlayTip* const middle = InsertTipOnBar(overlay, bar, Middle);
  QORPolyOverlayTip* apex = GetOrCreateTip(overlay, std::min(opposite[0], opposite[1]));
  if (!apex || !middle) return;
  ReconcileAndTryToMerge(overlay, apex, middle);
  for (const Tip& end : ends)
    for (const Tip& other : opposite) callback(GetPermanentRef(overlay, end, other));
}

}  // namespace PolyOverlay
