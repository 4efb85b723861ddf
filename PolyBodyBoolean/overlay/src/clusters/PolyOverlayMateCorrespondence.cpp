/*
 * Carries a place on one element over to the mate element that a segment or patch ties to it, and
 * returns the tip there, creating it if needed. Bars are matched by a sign that says whether both
 * run alike, triangles by a mapping from each mate corner to its own corner; both serve to reorder
 * the barycentric weights of the place. Permanent mates are looked up from the existing contacts
 * instead.
 */
#include "PolyOverlayMateCorrespondence.h"

#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayMateSides.h"
#include "PolyOverlayPermanentMates.h"
#include "PolyOverlayTipPoints.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

namespace {

/// Returns the corner at which the element stands, or 3.
int FindCorner(QORPolyOverlayTip* const corners[3], const QORPolyOverlayElement* element) {
  // The index 3, one past the last corner, also stands for a null element, which must not match an
  // empty corner slot.
  return element ? static_cast<int>(std::find(corners, corners + 3, element) - corners) : 3;
}

/// Returns the tip that lies on `host` with exactly these weights. When there is none, an implicit tip is put
/// there, at the position of the tip across `place`.
QORPolyOverlayTip* GetOrCreateTipAt(QORPolyBodyOverlay& overlay, QORPolyOverlayElement* host,
                                    const double weights[3], const QORPolyCopoint* place) {
  // Compares dimension + 1 weights, two on a bar and three on a triangle, without a tolerance, so
  // weights that differ in the last bit lead to a new tip.
  for (const QORPolyCopoint* const side : host->Points())
    if (std::equal(weights, weights + host->GetDimension() + 1, side->weight))
      if (QORPolyOverlayTip* const tip = GetTipOfSide(side->GetMate())) return tip;

  const QORPolyOverlayTip* const source = GetTipOfSide(place->GetMate());
  QORPolyOverlayTip* tip = nullptr;
  if (source) overlay.AddTip(QORPolyOverlayTip(host->cell, source->position), tip);
  QORPolyOverlayPoint* link = nullptr;
  // Without its point on the host the new tip would be tied to nothing, so a failure here takes it
  // out again.
  if (tip && FAILED(AddPointOnElement(overlay, tip, host, true, weights, link))) {
    overlay.RemoveTip(tip);
    return nullptr;
  }
  return tip;
}

QORPolyOverlayTip* GetOrCreateTipInside(QORPolyBodyOverlay& overlay, const QORPolyCopoint* place,
                                        QORPolyOverlayTriangle* mate, const int mapping[3]) {
  double own[3];
  place->GetBarycentricCoordinates(own[0], own[1], own[2]);
  // With mapping {1, 2, 0} the weights 0.5, 0.3, 0.2 become 0.3, 0.2, 0.5 on the mate.
  const double weights[3] = {own[mapping[0]], own[mapping[1]], own[mapping[2]]};
  return GetOrCreateTipAt(overlay, mate, weights, place);
}

/// +1 if the bar on a side of a triangle runs as that side does, else -1.
int GetDirectionOfSide(const QORPolyOverlayTriangle* triangle, int side) {
  int orientation = 0;
  FindTriangleBarAndOrientation(triangle, side, orientation);
  return orientation;
}

}  // namespace

// Fills mapping so that mapping[j] is the own corner that meets corner j of the mate. Needs a
// patch between two triangles whose border has three different points, each joining a corner to a
// corner; on failure mapping stays as it was.
HRESULT GetPatchVertexMapping(const QORPolyCopatch* side, int mapping[3]) {
  const QORPolyOverlayTriangle* const own = GetTriangleOfSide(side);
  const QORPolyOverlayTriangle* const mate = own ? GetTriangleOfSide(side->GetMate()) : nullptr;
  if (!mate) return E_FAIL;
  Poly::SmallVector<const QORPolyOverlayPoint*, 6> points;
  for (const QORPolyOverlaySegment* const segment : side->GetPatch()->border) {
    points.AppendIfNew(segment->begin);
    points.AppendIfNew(segment->end);
  }
  if (points.size() != 3) return E_FAIL;

  QORPolyOverlayTip *ownCorners[3] = {}, *mateCorners[3] = {};
  FindTriangleTips(own, ownCorners);
  FindTriangleTips(mate, mateCorners);
  int found[3] = {3, 3, 3};
  for (const QORPolyOverlayPoint* const point : points)
    for (const QORPolyCopoint& copoint : point->side) {
      const int i = FindCorner(ownCorners, copoint.support);
      const int j = FindCorner(mateCorners, copoint.GetMate()->support);
      if (i == 3 || j == 3) continue;
      found[j] = i;
      break;
    }
  constexpr int allCorners[3] = {0, 1, 2};
  // Turns down a corner that was not found, still 3, and two points that claim one corner, as in
  // {0, 0, 2}.
  if (!std::is_permutation(found, found + 3, allCorners)) return E_FAIL;
  std::copy_n(found, 3, mapping);
  return S_OK;
}

int GetPatchOrientation(const QORPolyOverlayPatch* patch) {
  if (!patch || !patch->IsPermanent()) return 0;
  int mapping[3] = {0, 0, 0};
  GetPatchVertexMapping(&patch->side[0], mapping);
  // Checks whether the corners follow in the same cyclic order: {1, 2, 0} gives 1, as 2 follows 1,
  // while {0, 2, 1} gives -1.
  return (mapping[0] + 1) % 3 == mapping[1] ? 1 : -1;
}

int GetSegmentOrientation(const QORPolyOverlaySegment* segment) {
  if (!segment || !segment->IsPermanent()) return 0;
  const QORPolyOverlayBar *const a = GetBarOfSide(&segment->side[0]), *const b =
                                                                          GetBarOfSide(&segment->side[1]);
  if (!a || !b) return 0;
  // The tips decide where they can: the ends of a very short bar may be rounded to one position.
  if (const int byTips = GetSegmentOrientationOnBars(segment)) return byTips;
  const QORMathPoint& begin = segment->begin->GetPosition();
  return (begin == a->end[0]) == (begin == b->end[0]) ? 1 : -1;
}

HRESULT GetBarMateOrientation(const QORPolyCosegment* side, int& sign) {
  sign = GetSegmentOrientationOnBars(side->GetSegment());
  return sign != 0 ? S_OK : E_FAIL;
}

QORPolyCopoint* GetPermanentMateCopoint(QORPolyOverlayTip* tip, QORPolyOverlayElement* element) {
  if (!tip || !element) return nullptr;
  if (tip == element)
    if (QORPolyOverlayPoint* const own = GetTipPoint(tip)) return &own->side[0];
  const QORPolyOverlayElement* const host = GetExplicitElement(element);
  if (!host || !(tip->flags & QORPolyOverlayElement::PermanentGroupOrder)) return nullptr;

  QORPolyCopoint* last = nullptr;
  // The callback returns S_OK throughout, so a match does not end the walk and the last fitting
  // side is returned.
  IterateOnPermanentMateCopoints(tip, [&](QORPolyCopoint* side) {
    const QORPolyOverlayTip* const mate = GetTipOfSide(side);
    if (mate && IsSameOrSubElement(GetExplicitTip(mate), host)) last = side;
    return S_OK;
  });
  return last;
}

QORPolyOverlayTip* GetPermanentMateTip(QORPolyOverlayTip* tip, QORPolyOverlayElement* element) {
  return GetTipOfSide(GetPermanentMateCopoint(tip, element));
}

// A tip that is itself a corner is answered with its own point, which becomes permanent; otherwise
// the result is the side on the corner in permanent contact with it.
QORPolyCopoint* GetPermanentCopointMateAtTips(QORPolyOverlayTip* tip, QORPolyOverlayTriangle* triangle) {
  if (!tip || !triangle) return nullptr;
  QORPolyOverlayTip* corners[3] = {};
  GetOrCreateTriangleTips(triangle, corners);
  if (FindCorner(corners, tip) != 3) {
    QORPolyOverlayPoint* const own = GetTipPoint(tip);
    if (!own) return nullptr;
    own->SetPermanent();
    return &own->side[0];
  }
  for (QORPolyOverlayCoelement* side = GetPermanentContacts(tip); side; side = side->next)
    if (side->IsPermanent() && FindCorner(corners, side->GetMate()->support) != 3)
      return static_cast<QORPolyCopoint*>(side)->GetMate();
  return nullptr;
}

QORPolyOverlayTip* GetMateTipAcrossSegment(QORPolyBodyOverlay& overlay, QORPolyCosegment* side,
                                           QORPolyCopoint* place) {
  if (place->owner->IsExplicitLink()) return GetOrCreateMateTipOnSegmentMate(overlay, side, place);
  // A place that is no explicit link is taken to be at an end of the segment: the begin if it has
  // the same support, else the end.
  const QORPolyCopoint* end = side->GetBeginCopoint();
  if (!end || end->support != place->support) end = side->GetEndCopoint();
  return end ? GetTipOfSide(end->GetMate()) : nullptr;
}

QORPolyOverlayTip* GetOrCreateMateTipOnBar(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* bar,
                                           QORPolyCopoint* place, QORPolyOverlayBar* mate, int sign) {
  if (!bar || !mate || (sign != 1 && sign != -1)) return nullptr;
  double weights[3];
  place->GetBarycentricCoordinates(weights[0], weights[1], weights[2]);
  // On a bar that runs the other way, 0.25 and 0.75 become 0.75 and 0.25.
  if (sign < 0) std::swap(weights[0], weights[1]);
  return GetOrCreateTipAt(overlay, mate, weights, place);
}

QORPolyOverlayTip* GetOrCreateMateTipOnSegmentMate(QORPolyBodyOverlay& overlay, QORPolyCosegment* side,
                                                   QORPolyCopoint* place) {
  return GetOrCreateMateTipOnBar(overlay, GetBarOfSide(side), place, GetBarOfSide(side->GetMate()),
                                 GetSegmentOrientation(side->GetSegment()));
}

QORPolyOverlayTip* GetOrCreateMateTipOnTriangle(QORPolyBodyOverlay& overlay, QORPolyCopatch* side,
                                                QORPolyCopoint* place) {
  // A place on a bar is carried over along the border segment on that bar, so the tip comes to lie
  // on the mate's bar instead of in its triangle.
  if (const QORPolyOverlayBar* const bar = GetBarOfSide(place)) {
    QORPolyCosegment* onBar = nullptr;
    for (QORPolyOverlaySegment* const segment : side->GetPatch()->border)
      for (QORPolyCosegment& candidate : segment->side)
        if (candidate.support == bar) onBar = &candidate;
    return onBar ? GetOrCreateMateTipOnSegmentMate(overlay, onBar, place) : nullptr;
  }
  int mapping[3];
  if (FAILED(GetPatchVertexMapping(side, mapping))) return nullptr;
  return GetOrCreateTipInside(overlay, place, GetTriangleOfSide(side->GetMate()), mapping);
}

QORPolyOverlayTip* GetOrCreateMateTipOnMappedTriangle(QORPolyBodyOverlay& overlay,
                                                      QORPolyOverlayTriangle* triangle, QORPolyCopoint* place,
                                                      QORPolyOverlayTriangle* mate, const int mapping[3]) {
  constexpr int allCorners[3] = {0, 1, 2};
  if (!std::is_permutation(mapping, mapping + 3, allCorners)) return nullptr;
  QORPolyOverlayBar* const bar = GetBarOfSide(place);
  if (!bar) return GetOrCreateTipInside(overlay, place, mate, mapping);

  int side = 0;
  while (side < 3 && GetOrCreateTriangleBar(triangle, side) != bar) ++side;
  if (side == 3) return nullptr;
  // Side s runs from corner s to s + 1, modulo 3. With mapping {0, 2, 1} and side 0, corner is 0
  // and mapping[1] is 2, not 1, so the triangles turn opposite ways and mate side 2, from corner 2
  // to 0, is the one.
  const int corner = static_cast<int>(std::find(mapping, mapping + 3, side) - mapping);
  const bool turnsAlike = mapping[(corner + 1) % 3] == (side + 1) % 3;
  const int mateSide = turnsAlike ? corner : (corner + 2) % 3;
  QORPolyOverlayBar* const mateBar = GetOrCreateTriangleBar(mate, mateSide);
  // Each bar has a direction of its own, which need not be that of the side.
  const int sign =
      (turnsAlike ? 1 : -1) * GetDirectionOfSide(triangle, side) * GetDirectionOfSide(mate, mateSide);
  // The factors of the sign can cancel out: opposite turning and one bar that runs against its
  // side give 1.
  return GetOrCreateMateTipOnBar(overlay, bar, place, mateBar, sign);
}

}  // namespace PolyOverlay
