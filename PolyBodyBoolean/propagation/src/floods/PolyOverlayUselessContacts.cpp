/*
 * Removes conformal contacts that tell nothing about the triangles the filter accepts. A contact
 * is useful if it joins accepted triangles from both of its sides or, when both sides are the same
 * bar or tip, if the accepted triangles there form more than a plain sheet. The two IsConformal
 * functions make this judgement, and IsTipFanSplit settles points that lie on one tip. A null
 * filter accepts every triangle.
 */
#include "PolyOverlayUselessContacts.h"

#include <algorithm>
#include <vector>

#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayContactClusters.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayRecords.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

bool Accepts(FaceTriangleFilter filter, const OrientedTriangle& triangle) {
  return !filter || filter(triangle.face, triangle.triangle);
}

template <class Triangles>
bool HasAccepted(FaceTriangleFilter filter, const Triangles& triangles) {
  return std::any_of(triangles.begin(), triangles.end(),
                     [&](const OrientedTriangle& one) { return Accepts(filter, one); });
}

}  // namespace

HRESULT RemoveNotUsefulConformalContacts(QORPolyBodyOverlay& overlay, FaceTriangleFilter filter,
                                         bool selfContactsOnly) {
  // Segments go first, so that a point is judged without those of its segments that go.
  HRESULT code = S_OK;
  // Collected first and removed afterwards, so that the overlay isn't changed while its segments
  // are iterated.
  std::vector<QORPolyOverlaySegment*> segments;
  for (QORPolyOverlaySegment* segment : overlay.Segments())
    if (!IsConformalSegmentUseful(filter, segment, selfContactsOnly)) segments.push_back(segment);
  for (QORPolyOverlaySegment* segment : segments) code = FirstFailure(code, overlay.RemoveSegment(segment));

  std::vector<QORPolyOverlayPoint*> points;
  for (QORPolyOverlayPoint* point : overlay.Points())
    if (!IsConformalPointUseful(filter, point, selfContactsOnly)) points.push_back(point);
  for (QORPolyOverlayPoint* point : points) code = FirstFailure(code, overlay.RemovePoint(point));
  return code;
}

bool IsConformalSegmentUseful(FaceTriangleFilter filter, const QORPolyOverlaySegment* segment,
                              bool selfContactsOnly) {
  const bool isOnOneBar = segment->IsSingleSided();
  // With selfContactsOnly, contacts between two different bars are not judged and stay.
  if ((!isOnOneBar && selfContactsOnly) || !segment->IsBetweenTips()) return true;
  // Two triangles of one operand that are folded onto each other have a common bar; their patch would go with
  // it.
  if (isOnOneBar && segment->firstPatch) return true;
  // Each bar is judged by itself: those that coincide with it would always lend it their triangles.
  const auto around = [segment](int side) { return EdgeTriangles(segment->GetSupport(side)->AsBar()); };
  if (!isOnOneBar) return HasAccepted(filter, around(0)) && HasAccepted(filter, around(1));

  int nbAccepted = 0;
  for (const OrientedTriangle& triangle : around(0)) {
    if (!Accepts(filter, triangle)) continue;
    const QORPolyOverlayTriangle* const record = triangle.GetTriangle();
    // Two accepted triangles are an ordinary bar and the segment can go; a third one, or an
    // accepted triangle that has segments recorded, keeps it.
    if (++nbAccepted > 2 || (record && record->segments)) return true;
  }
  return false;
}

bool IsConformalPointUseful(FaceTriangleFilter filter, const QORPolyOverlayPoint* point,
                            bool selfContactsOnly) {
  if (point->ring || !point->IsBetweenTips()) return true;
  QORPolyOverlayTip *const first = point->GetSupport(0)->AsTip(), *const second =
                                                                      point->GetSupport(1)->AsTip();
  if (first == second) return IsTipFanSplit(filter, GetMinTip(first));
  return selfContactsOnly || (HasAccepted(filter, TipTriangleIterator(first)) &&
                              HasAccepted(filter, TipTriangleIterator(second)));
}

bool IsTipFanSplit(FaceTriangleFilter filter, QORPolyOverlayTip* tip) {
  KeySet<Triangle> inFan;
  std::vector<OrientedTriangle> fan;  // each begins with the corner at the tip
  for (const OrientedTriangle& seed : CoTipIterator(tip)) {
    // A seed already in the set was reached from an earlier one. A new one after a fan has been
    // completed lies in a second fan: six triangles closed around a tip give false, two groups of
    // three without a common bar give true.
    if (!Accepts(filter, seed) || inFan.Insert(seed.GetKey()) != S_OK) continue;
    if (!fan.empty()) return true;
    fan.push_back(seed);
    // The fan grows while it is walked, so it is read by index.
    for (std::size_t i = 0; i < fan.size(); ++i)
      for (const int corner : {1, 2}) {
        int nbAccepted = 0;
        for (const OrientedTriangle& next : EdgeOrbit(fan[i].face, fan[i].vertex[0], fan[i].vertex[corner])) {
          if (!Accepts(filter, next)) continue;
          // The count includes the triangle itself, so three accepted triangles at one bar already
          // split the fan.
          if (++nbAccepted > 2) return true;
          if (inFan.Insert(next.GetKey()) == S_OK) fan.push_back(next);
        }
      }
  }
  return false;
}

}  // namespace PolyOverlay
