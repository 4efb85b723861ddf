/*
 * Ties bars and triangles that lie on each other, so that the members of a coinciding group get
 * contacts among themselves. Two bars are joined end to end by a segment; the group is then
 * gathered by walking from segment to segment, and larger groups get the pairs they lack.
 * Triangles are grouped by a walk around one edge and intersected pair by pair. The void functions
 * report a failure by throwing, which the HRESULT functions that call them turn into a code.
 */
#include "PolyOverlayCoincidentElements.h"

#include <algorithm>

#include "PolyExceptionHR.h"
#include "PolyOverlayConformalQueries.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayElementPass.h"
#include "PolyOverlayImplicitSegments.h"
#include "PolyOverlayOrderings.h"
#include "PolyOverlayTrianglePairOperators.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

void CompleteCluster(QORPolyBodyOverlay& overlay, const BarCluster& cluster) {
  QORPolyOverlaySegment* segment = nullptr;
  for (QORPolyOverlayBar* const bar : cluster.bars) {
    // Comparing ids takes each pair once and never a bar with itself: three bars give three
    // segments.
    for (QORPolyOverlayBar* const other : cluster.bars)
      if (bar->id < other->id) Poly::ThrowIfFailed(AddConformalSegment(overlay, bar, other, segment));
    for (const QORPolyCosegment* const side : cluster.alongside) AddSegmentAlongCosegment(overlay, bar, side);
  }
}

/// Returns the triangles with the same corners as this one, itself included, in the order of their keys.
std::vector<Triangle> FindCoincidentTriangles(const QORPolyOverlayTriangle* triangle) {
  std::vector<Triangle> found;
  QORPolyOverlayFace* const face = triangle->GetFace();
  const QORPolyOverlayTip* const apex = face->GetTip(triangle->vertex[2]);
  if (!apex) return found;
  // A triangle with the same three corners also lies around this edge, so only the third corner is
  // left to compare.
  for (const OrientedTriangle& around : EdgeOrbit(face, triangle->vertex[0], triangle->vertex[1])) {
    const QORPolyOverlayTip* const other = around.face->GetTip(around.vertex[2]);
    if (other && AreTipsCoincident(apex, other)) found.push_back(around.GetKey());
  }
  SortUnique(found);
  return found;
}

}  // namespace

BarCluster CollectBarCluster(QORPolyOverlayBar* start) {
  BarCluster cluster;
  cluster.bars.Insert(start);
  // The set grows while it is walked, so the size is read anew each time. The walk ends when no
  // segment leads to a new bar.
  for (unsigned i = 0; i < cluster.bars.Size(); ++i)
    for (const QORPolyCosegment* side : cluster.bars[i]->Segments()) {
      const QORPolyCosegment* const mate = side->GetMate();
      // A segment that is conformal on both sides leads to another bar of the cluster. If only
      // this side is conformal, the mate is kept in `alongside`, and its support does not join.
      if (!side->IsConformal() || !mate->support) continue;
      if (mate->IsConformal())
        cluster.bars.Insert(mate->support->AsBar());
      else if (std::none_of(
                   cluster.alongside.begin(), cluster.alongside.end(),
                   [mate](const QORPolyCosegment* known) { return CosegmentComparator::Equal(known, mate); }))
        cluster.alongside.push_back(mate);
    }
  return cluster;
}

HRESULT AddConformalSegment(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* a, QORPolyOverlayBar* b,
                            QORPolyOverlaySegment*& segment) {
  segment = nullptr;
  if (!a || !b) return E_FAIL;
  const auto gap = [&](int i, int j) { return a->end[i].SquareDistanceTo(b->end[j]); };
  // The pairing with the smaller sum of squared gaps wins, and a tie keeps the direction. If a
  // runs from 0 to 10 and b from 10 to 0, the sums are 200 and 0, so tip 0 of a meets tip 1 of b.
  const bool isReversed = gap(0, 0) + gap(1, 1) > gap(0, 1) + gap(1, 0);
  QORPolyOverlayPoint* const begin = FindOrCreateTipTipPoint(overlay, a->GetTip(0), b->GetTip(isReversed));
  QORPolyOverlayPoint* const end = FindOrCreateTipTipPoint(overlay, a->GetTip(1), b->GetTip(!isReversed));
  return begin && end ? overlay.AddSegmentOnElements(a, b, begin, end, segment) : E_FAIL;
}

HRESULT MakeBarsCoincident(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* a, QORPolyOverlayBar* b,
                           QORPolyOverlaySegment*& segment, std::vector<QORPolyOverlayBar*>* cluster) {
  if (cluster) cluster->clear();
  return Poly::CodeOf([&] {
    Poly::ThrowIfFailed(AddConformalSegment(overlay, a, b, segment));
    const BarCluster found = CollectBarCluster(a);
    // Handed out before the cluster is completed, so the caller has the bars even if that fails.
    if (cluster) cluster->assign(found.bars.begin(), found.bars.end());
    if (found.bars.Size() > 2) CompleteCluster(overlay, found);
  });
}

void IntersectCoincidentTriangles(QORPolyBodyOverlay& overlay,
                                  std::span<QORPolyOverlayTriangle* const> triangles) {
  OverlayTriangleIntersector intersector(
      overlay, OverlayTriangleIntersector::CoplanarBorders | OverlayTriangleIntersector::CoplanarPolygons);
  KeySet<Triangle> visited;
  for (const QORPolyOverlayTriangle* const triangle : triangles) {
    // A group is finished when its first triangle comes up, so its other members are skipped.
    if (visited.Contains(Triangle(triangle)) || IsTriangleOneSided(triangle->GetFace(), triangle->index))
      continue;
    const std::vector<Triangle> coincident = FindCoincidentTriangles(triangle);
    for (std::size_t i = 0; i < coincident.size(); ++i) {
      visited.Insert(coincident[i]);
      for (std::size_t j = i + 1; j < coincident.size(); ++j) {
        QORPolyOverlayFace* const faces[2] = {overlay.GetFace(coincident[i].cellId),
                                              overlay.GetFace(coincident[j].cellId)};
        const int numbers[2] = {coincident[i].triangle, coincident[j].triangle};
        Poly::ThrowIfFailed(IntersectFaceTriangles(intersector, faces, numbers));
      }
    }
  }
}

HRESULT CompleteTriangleFromClusterOfBars(QORPolyBodyOverlay& overlay, bool addImplicitSegments) {
  HRESULT code = S_OK;
  if (addImplicitSegments) code = AddImplicitSegments(overlay, FromTipPoints, /*allPoints=*/true);
  const auto isInContact = [](const QORPolyOverlayBar* bar) { return bar->segments != nullptr; };
  // This looks for bars that have segments, so the implicit ones must be there already. It runs
  // even if adding them failed.
  code = FirstFailure(code, AddTrianglesIncidentToBars(overlay, isInContact));
  // The list is copied after the step above and so includes the triangles which that step added.
  const HRESULT intersected =
      Poly::CodeOf([&] { IntersectCoincidentTriangles(overlay, overlay.Triangles().ToVector()); });
  return FirstFailure(code, intersected);
}

}  // namespace PolyOverlay
