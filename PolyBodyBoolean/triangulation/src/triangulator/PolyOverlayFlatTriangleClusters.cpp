/*
 * Turns triangles without area into lasting ties between their corners and sides. The number of
 * sides whose squared length is exactly zero decides the way. With none, the longest side gets a
 * tip where the opposite corner projects onto it, or that corner is merged with an end. Otherwise
 * the ends of each zero side are tied, contacts inside the flat parts are removed, and the
 * triangle is marked last. The work runs on one triangle, or on a pending set that a tracker
 * shares.
 */
#include "PolyOverlayFlatTriangleClusters.h"

#include <algorithm>

#include "PolyExceptionHR.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayPermanentMerge.h"
#include "PolyOverlayTipClusters.h"
#include "PolyOverlayTipInsertion.h"
#include "PolyOverlayTrackers.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;

namespace {

/// Ties the ends of a side without length, and takes the contacts off that side.
void TieEnds(QORPolyBodyOverlay& overlay, QORPolyOverlayTriangle* triangle, int side) {
  ThrowIfFailed(MergePermanentCluster(overlay, GetTip(triangle, side), GetTip(triangle, (side + 1) % 3)));
  if (QORPolyOverlayBar* const bar = FindTriangleBar(triangle, side))
    ThrowIfFailed(RemoveContactsOnDegenerateBarCluster(bar));
}

/// Gives the long side a vertex at the corner opposite. The two are tied when the pieces have their turn.
void SplitLongSide(QORPolyBodyOverlay& overlay, QORPolyOverlayTriangle* triangle, int side) {
  const int next = (side + 1) % 3;
  QORPolyOverlayTip* middle = GetTip(triangle, (side + 2) % 3);
  const QORMathPoint position = middle->position;
  const QORMathVector along = triangle->corner[next] - triangle->corner[side];
  const double share = (position - triangle->corner[side]) * along / along.SquareNorm();
  // A projection on or beyond an end leaves no inner point to insert, so the corner is merged with
  // that end instead.
  if (!(0 < share && share < 1))
    return ReconcileAndTryToMerge(overlay, middle, GetTip(triangle, share <= 0 ? side : next));

  int orientation = 0;
  const Bar key = MakeBarKey(triangle->cell, triangle->vertex[side], triangle->vertex[next], &orientation);
  // The key may run against the side, so the weights follow its orientation. With a share of 0.3
  // they are 0.7 and 0.3 if it is positive, and 0.3 and 0.7 if not.
  const double weights[2] = {orientation > 0 ? 1 - share : share, orientation > 0 ? share : 1 - share};
  InsertTipOnBar(overlay, key, weights, &position);
}

}  // namespace

void MakeDegenerateTrianglePermanent(QORPolyBodyOverlay& overlay, QORPolyOverlayFace* face, int number) {
  if (face->GetTriangleStateTable()->GetSideCount(number) != 0 || !IsTriangleDegenerated(face, number))
    return;
  QORPolyOverlayTriangle* triangle = face->GetOrAddTriangle(number);
  if (!triangle) ThrowExceptionHR(E_FAIL);
  double lengths[3];
  for (int side = 0; side < 3; ++side)
    lengths[side] = triangle->corner[side].SquareDistanceTo(triangle->corner[(side + 1) % 3]);
  const auto nbCollapsed = std::count(lengths, lengths + 3, 0.0);
  // A cap is not marked as flat: its pieces would inherit the mark, and then nobody would tie their corners.
  if (nbCollapsed == 0)
    return SplitLongSide(overlay, triangle,
                         static_cast<int>(std::max_element(lengths, lengths + 3) - lengths));

  for (int side = 0; side < 3; ++side) {
    if (lengths[side] != 0) continue;
    TieEnds(overlay, triangle, side);
    // If only side 0 has no length, corners 0 and 1 coincide, so sides 1 and 2 span the same
    // stretch and are tied. With three such sides, the corner ties are enough.
    if (nbCollapsed == 1)
      ThrowIfFailed(
          MergePermanentCluster(overlay, GetBar(triangle, (side + 1) % 3), GetBar(triangle, (side + 2) % 3)));
  }
  ThrowIfFailed(RemoveContactsOnDegenerateTriangleCluster(triangle));
  SetTriangleSided(face, number);
}

void MakeDegenerateTrianglesPermanent(QORPolyBodyOverlay& overlay, const Triangle& first, bool follow) {
  if (!overlay.GetFace(first.cellId)) return;
  if (!follow) return MakeDegenerateTrianglePermanent(overlay, overlay.GetFace(first.cellId), first.triangle);
  KeySet<Triangle> pending;
  pending.Insert(first);
  const TriangleKeyTracker tracker(overlay, pending, true);
  for (Triangle key; pending.GetOneElement(key) == S_OK;) {
    // The key goes before its triangle is handled, so that a key inserted again during that work
    // stays pending.
    pending.Remove(key);
    MakeDegenerateTrianglePermanent(overlay, overlay.GetFace(key.cellId), key.triangle);
  }
}

}  // namespace PolyOverlay
