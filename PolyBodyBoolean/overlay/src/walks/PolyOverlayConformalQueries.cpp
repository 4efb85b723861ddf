/*
 * Treats tips, bars and segments that coincide as one, and picks a single representative for such
 * a group. The choice has two stages: GetMinTip or GetMinBar gives the least member, and then a
 * contact on that member is chosen by its id. The iterators walk the segments at the points of a
 * whole cluster of tips and turn them into least bars or representative segments. Other functions
 * here compare contact cells and collect the triangles around a bar or tip.
 */
#include "PolyOverlayConformalQueries.h"

#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayVertex.h"

namespace PolyOverlay {

namespace {

/// Calls `visit(segment)` for the segments that end at a point on a member of the tip's cluster.
template <class Visitor>
void ForEachSegmentAtCluster(QORPolyOverlayTip* tip, ElementFilter filter, const Visitor& visit) {
  // Two members in contact share a point, and the set keeps it from being walked twice. A segment
  // whose two end points both belong to the cluster is still visited from each of them.
  KeySet<const QORPolyOverlayPoint*> points;
  for (const QORPolyOverlayTip* const member : TipClusterIterator(tip, filter))
    for (const QORPolyCopoint* const side : member->Points()) points.Insert(side->GetPoint());
  for (const QORPolyOverlayPoint* const point : points)
    for (QORPolyOverlaySegment* const segment : SegmentsAround(point)) visit(segment);
}

/// Returns the first tip under a point that the filter accepts, or null.
QORPolyOverlayTip* GetAcceptedTip(const QORPolyOverlayPoint* point, ElementFilter filter) {
  for (QORPolyOverlayTip* const tip : GetTipsOfPoint(point))
    if (tip && (!filter || filter(tip))) return tip;
  return nullptr;
}

/// Returns true if the cells on both sides of all contacts in a list are among `cells`.
bool CollectCellsWithin(const QORPolyOverlayCoelement* first, const KeySet<QORPolyOverlayCell*>& cells,
                        KeySet<QORPolyOverlayCell*>& touched) {
  for (const QORPolyOverlayCoelement* side = first; side; side = side->next) {
    const QORPolyOverlayElement* const mate = side->GetMate()->support;
    if (!mate) continue;
    // Inserted before the test, so `touched` also holds the foreign cell that ended the walk.
    touched.Insert(mate->cell);
    if (!cells.Contains(mate->cell)) return false;
  }
  return true;
}

HRESULT CollectAccepted(const EdgeOrbit& orbit, FaceTriangleFilter filter,
                        std::vector<OrientedTriangle>& triangles) {
  triangles.clear();
  for (const OrientedTriangle& around : orbit)
    if (!filter || filter(around.face, around.triangle)) triangles.push_back(around);
  return S_OK;
}

bool HasMemberAt(QORPolyOverlayTip* tip, const QORPolyOverlayVertex* vertex) {
  for (const QORPolyOverlayTip* const member : TipClusterIterator(tip))
    if (vertex && member->cell == vertex) return true;
  return false;
}

}  // namespace

ConnectedElementIterator::ConnectedElementIterator(QORPolyOverlayTip* tip, ElementFilter memberFilter,
                                                   Poly::FunctionRef<bool(QORPolyOverlayBar*)> barFilter) {
  // Each two of the bars that coincide have a segment, so most segments lead to what is known already.
  KeySet<const QORPolyOverlayBar*> known, tested;
  // Returns true if the side settles the segment, so that the second side is tried just when the
  // first has no accepted bar.
  const auto takeBarOf = [&](const QORPolyCosegment& side) {
    QORPolyOverlayBar* const bar = GetBarOfSide(&side);
    if (known.Contains(bar)) return true;
    QORPolyOverlayBar* const least = GetMinBar(bar, memberFilter);
    if (!least) return false;
    known.Insert(bar);
    // `tested` makes the filter run once per least bar. If bars 4 and 2 coincide and 2 is the
    // least, meeting 4 tests 2, and meeting 2 later merely adds it to `known`.
    if (tested.Insert(least) == S_OK && (!barFilter || barFilter(least))) _items.Insert(least);
    return true;
  };
  ForEachSegmentAtCluster(GetMinTip(tip, memberFilter), memberFilter, [&](QORPolyOverlaySegment* segment) {
    takeBarOf(segment->side[0]) || takeBarOf(segment->side[1]);
  });
}

ConformalSegmentIterator::ConformalSegmentIterator(QORPolyOverlayElement* element, ElementFilter tipFilter) {
  const QORPolyOverlayPoint* start = nullptr;
  // Takes the first point of the element that has a representative; if there is none, the result
  // stays empty.
  for (const QORPolyCopoint* side = element ? element->points : nullptr; side && !start;
       side = side->GetNext())
    start = GetRepresentativePoint(side->GetPoint(), tipFilter);
  if (!start) return;
  ForEachSegmentAtCluster(GetAcceptedTip(start, tipFilter), tipFilter,
                          [this](QORPolyOverlaySegment* segment) {
                            if (QORPolyOverlaySegment* const representative = GetConformalSegment(segment))
                              _items.Insert(representative);
                          });
}

// Points that lead to the same least tip get the same answer.
QORPolyOverlayPoint* GetRepresentativePoint(QORPolyOverlayPoint* point, ElementFilter tipFilter) {
  const QORPolyOverlayTip* const tip =
      point ? GetMinTip(GetAcceptedTip(point, tipFilter), tipFilter) : nullptr;
  if (!tip) return nullptr;
  QORPolyOverlayPoint* best = nullptr;
  // The first point is taken as it comes; a later one needs a smaller id and a mate on another
  // support. With ids 9, 4 and 6, where 4 joins the tip to itself, the result is 6.
  for (const QORPolyCopoint* const side : tip->Points())
    if (!best || (side->GetMate()->support != tip && side->owner->id < best->id)) best = side->GetPoint();
  return best;
}

QORPolyOverlaySegment* GetConformalSegment(QORPolyOverlaySegment* segment) {
  QORPolyOverlayBar* bar = nullptr;
  for (int i = 0; segment && i < 2 && !bar; ++i)
    if (IsTipToTipCosegment(&segment->side[i])) bar = GetMinBar(GetBarOfSide(&segment->side[i]));
  if (!bar) return nullptr;

  QORPolyOverlaySegment* best = nullptr;
  for (const QORPolyCosegment* const side : bar->Segments()) {
    // The same rule as for points, but even the first segment is not taken unless it runs from tip
    // to tip.
    const bool isBetter = !best || (side->GetMate()->support != bar && side->owner->id < best->id);
    if (isBetter && IsTipToTipCosegment(side)) best = side->GetSegment();
  }
  return best;
}

// May add a segment to the overlay for a bar that has none. If no segment results, the three
// outputs are null; otherwise `begin` and `end` are representatives too, so they can differ from
// the segment's own points.
void GetConformalSegmentOfBar(QORPolyOverlayCell* cell, int a, int b, QORPolyOverlaySegment*& segment,
                              QORPolyOverlayPoint*& begin, QORPolyOverlayPoint*& end) {
  segment = nullptr;
  if (QORPolyOverlayBar* const bar = cell ? cell->GetBar(a, b) : nullptr)
    cell->GetOverlay().GetOrAddSegmentOfBar(bar, segment);
  segment = GetConformalSegment(segment);
  begin = segment ? GetRepresentativePoint(segment->begin) : nullptr;
  end = segment ? GetRepresentativePoint(segment->end) : nullptr;
}

bool AreTipsCoincident(const QORPolyOverlayTip* a, const QORPolyOverlayElement* b) {
  return a == b || (b && b->IsTip() && FindLinkingPoint(a, b));
}

// The tip must lie at one end of the bar: if the first end does not match, that end is returned
// without a look at the second.
QORPolyOverlayTip* GetOtherTip(QORPolyOverlayTip* tip, QORPolyOverlayBar* bar, ElementFilter tipFilter) {
  QORPolyOverlayTip* const first = bar->GetTip(0);
  return GetMinTip(AreTipsCoincident(first, tip) ? bar->GetTip(1) : first, tipFilter);
}

QORPolyOverlayBar* GetOtherBarAtTip(QORPolyOverlayTip* tip, QORPolyOverlayBar* bar,
                                    ElementFilter memberFilter,
                                    Poly::FunctionRef<bool(QORPolyOverlayBar*)> barFilter) {
  const ConnectedElementIterator bars(tip, memberFilter, barFilter);
  // A tip where three bars meet, or where a chain ends, has no single other bar. `bar` must be the
  // least of those it coincides with, since the items are least bars and are compared by address.
  if (bars.size() != 2) return nullptr;
  return bars[0] == bar ? bars[1] : bars[0];
}

HRESULT GetMinContactTriangleKey(const QORPolyBodyOverlay& overlay, const Triangle& key, Triangle& smallest) {
  QORPolyOverlayFace* face = overlay.GetFace(key.cellId);
  int triangle = key.triangle;
  // The inputs are passed by value, so the same variables can serve as outputs.
  GetMinContactTriangle(face, triangle, face, triangle);
  smallest = face ? Triangle(face, triangle) : key;
  return S_OK;
}

HRESULT GetMinContactTriangle(QORPolyOverlayFace* face, int triangle, QORPolyOverlayFace*& smallestFace,
                              int& smallestTriangle) {
  smallestFace = face;
  smallestTriangle = triangle;
  const QORPolyOverlayTriangle* const record = face ? face->GetTriangle(triangle) : nullptr;
  if (!record) return S_OK;
  // Looks at direct contacts of the triangle alone, not at contacts of its mates.
  for (const QORPolyCopatch* const side : record->Patches()) {
    const QORPolyOverlayTriangle* const mate = GetTriangleOfSide(side->GetMate());
    if (!mate || Triangle(mate) >= Triangle(smallestFace, smallestTriangle)) continue;
    smallestFace = mate->GetFace();
    smallestTriangle = mate->index;
  }
  return S_OK;
}

int GetCopointVertexInFace(const QORPolyCopoint* copoint, QORPolyOverlayFace* face) {
  const QORPolyOverlayTip* const tip = GetTipOfSide(copoint);
  return tip && !tip->IsImplicit() ? face->GetVertexIndexOfElement(tip) : 0;
}

// The tip must be the least of its cluster; a coincident tip that is not gives false.
bool IsTriangleCornerTip(const QORPolyOverlayTip* tip, QORPolyOverlayTriangle* triangle) {
  for (int corner = 0; tip && triangle && corner < 3; ++corner)
    if (GetMinTip(FindTriangleTip(triangle, corner)) == tip) return true;
  return false;
}

bool IsTipAtEdgeStart(QORPolyOverlayEdge* edge, QORPolyOverlayTip* tip) {
  return HasMemberAt(tip, edge->GetStartVertexCell());
}

bool IsTipAtEdgeEnd(QORPolyOverlayEdge* edge, QORPolyOverlayTip* tip) {
  return HasMemberAt(tip, edge->GetEndVertexCell());
}

bool HasExactContactCells(const QORPolyOverlayElement* element, const KeySet<QORPolyOverlayCell*>& cells,
                          KeySet<QORPolyOverlayCell*>& touched) {
  touched.RemoveAll();
  touched.Insert(element->cell);
  // Once both walks pass, `touched` holds only members of `cells`, so equal sizes mean equal sets.
  // With three cells given and mates in just one other, two are touched and the result is false.
  return cells.Contains(element->cell) && CollectCellsWithin(element->points, cells, touched) &&
         CollectCellsWithin(element->segments, cells, touched) && touched.Size() == cells.Size();
}

HRESULT CollectTrianglesAroundBar(QORPolyOverlayBar* bar, FaceTriangleFilter filter,
                                  std::vector<OrientedTriangle>& triangles) {
  return CollectAccepted(EdgeOrbit(bar), filter, triangles);
}

HRESULT CollectTrianglesAroundFaceBar(QORPolyOverlayFace* face, int a, int b, FaceTriangleFilter filter,
                                      std::vector<OrientedTriangle>& triangles) {
  return CollectAccepted(EdgeOrbit(face, a, b), filter, triangles);
}

HRESULT CollectTrianglesAroundTip(QORPolyOverlayTip* tip, FaceTriangleFilter filter,
                                  std::vector<QORPolyOverlayTriangle*>& triangles) {
  triangles.clear();
  // The filter runs before GetOrAddTriangle, so rejected triangles get no record.
  for (const OrientedTriangle& around : CoTipIterator(tip))
    if (!filter || filter(around.face, around.triangle)) triangles.push_back(around.GetOrAddTriangle());
  return S_OK;
}

}  // namespace PolyOverlay
