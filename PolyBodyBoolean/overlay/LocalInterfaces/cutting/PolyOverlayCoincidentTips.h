#pragma once

#include "PolyOverlayKeySet.h"
#include "QORResult.h"

class QORPolySpatialPartition2D;

/// Finds the tips that lie at one place of a bar or a triangle. Places are compared by their weights, never
/// in space.
namespace PolyOverlay {

/// Two places on an element are the same when their weights are no farther apart than the root of this.
double GetSquareWeightTolerance(const QORPolyBodyOverlay& overlay);

/// Joins each two neighbouring tips on a bar that are at the same place, and fills the set with these points.
/// With an operand, only its bars are looked at. Fails when a point on a bar does not lead to a tip.
HRESULT LinkCoincidentTipPointsOnBars(QORPolyBodyOverlay& overlay, const QORPolyOverlayOperand* operand,
                                      KeySet<QORPolyOverlayPoint*>& points);
/// The same inside triangles. The grid covers the unit square.
HRESULT LinkCoincidentTipPointsOnTriangles(QORPolyBodyOverlay& overlay, const QORPolyOverlayOperand* operand,
                                           const QORPolySpatialPartition2D& grid,
                                           KeySet<QORPolyOverlayPoint*>& points);

/// Writes the first tip that the element carries near a place; writes nothing when there is none.
HRESULT FindCoincidentMateTip(const QORPolyOverlayElement* element, const double place[3],
                              QORPolyOverlayTip*& tip, double squareTolerance);
/// Inserts all of them.
HRESULT CollectCoincidentMateTips(const QORPolyOverlayElement* element, const double place[3],
                                  KeySet<QORPolyOverlayTip*>& tips, double squareTolerance);

}  // namespace PolyOverlay
