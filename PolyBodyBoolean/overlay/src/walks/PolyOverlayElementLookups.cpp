/*
 * Translates between keys, which name a cell and vertex numbers, and the element records of the
 * overlay, and answers queries on elements and their surroundings. Lookups return null where no
 * record exists, while the creating variants add one. Keys made here refer to the cell that owns
 * the vertex or bar, so the same place reached from different cells can be named in one way. Other
 * functions collect neighbouring elements, find bars between touching segments, and compare or
 * count along an edge.
 */
#include "PolyOverlayElementLookups.h"

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementSetWithIterator.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTipFaceCellIterator.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyVertexMarkLayer.h"

namespace PolyOverlay {

namespace {

/// Inserts the records of the triangles around a tip or a bar, or the triangle itself.
template <class Set>
void InsertTrianglesAround(QORPolyOverlayElement* element, Set& set) {
  const auto insertRecords = [&](const auto& triangles) {
    for (const OrientedTriangle& around : triangles)
      if (QORPolyOverlayTriangle* const record = around.GetTriangle()) set.Insert(record);
  };
  if (element->IsTip())
    insertRecords(TipTriangleIterator(element->AsTip()));
  else if (element->IsBar())
    insertRecords(EdgeTriangles(element->AsBar()));
  else
    set.Insert(element->AsTriangle());
}

int CountPoints(const QORPolyOverlayElement* element) {
  int count = 0;
  for (const QORPolyCopoint* side = element ? element->points : nullptr; side; side = side->GetNext())
    ++count;
  return count;
}

/// Returns -1 for an element at the edge's start vertex, +1 at its end vertex, and 0 elsewhere.
int GetEndOfEdge(const QORPolyOverlayEdge* edge, const QORPolyOverlayElement* element) {
  // Elements at the ends of an edge belong to vertex cells, not to the edge's own cell. A vertex
  // that is both start and end counts as the start.
  const QORPolyOverlayVertex* const vertex = element->cell ? element->cell->AsVertex() : nullptr;
  if (!vertex) return 0;
  return edge->IsStartVertex(vertex) ? -1 : edge->IsEndVertex(vertex) ? 1 : 0;
}

}  // namespace

QORPolyOverlayTip* FindTip(const QORPolyBodyOverlay& overlay, const Tip& key) {
  const QORPolyOverlayCell* const cell = overlay.GetCell(key.cellId);
  return cell ? cell->GetTip(key.vertex) : nullptr;
}

QORPolyOverlayTip* GetOrCreateTip(const QORPolyBodyOverlay& overlay, const Tip& key) {
  QORPolyOverlayCell* const cell = overlay.GetCell(key.cellId);
  return cell ? cell->GetOrAddTip(key.vertex) : nullptr;
}

QORPolyOverlayBar* FindBar(const QORPolyBodyOverlay& overlay, const Bar& key) {
  const QORPolyOverlayCell* const cell = overlay.GetCell(key.cellId);
  return cell ? cell->GetBar(key.vertex[0], key.vertex[1]) : nullptr;
}

QORPolyOverlayBar* GetOrCreateBar(const QORPolyBodyOverlay& overlay, const Bar& key) {
  return GetOrCreateBarOfVertexPair(overlay.GetCell(key.cellId), key.vertex[0], key.vertex[1]);
}

QORPolyOverlayTriangle* FindTriangle(const QORPolyBodyOverlay& overlay, const Triangle& key) {
  const QORPolyOverlayFace* const face = overlay.GetFace(key.cellId);
  return face ? face->GetTriangle(key.triangle) : nullptr;
}

QORPolyOverlayBar* FindBarOfVertexPair(QORPolyOverlayCell* cell, int a, int b) {
  // A face finds the bars of its edges under its own numbers.
  return cell ? cell->GetBar(a, b) : nullptr;
}

QORPolyOverlayBar* GetOrCreateBarOfVertexPair(QORPolyOverlayCell* cell, int a, int b) {
  if (QORPolyOverlayBar* const bar = FindBarOfVertexPair(cell, a, b)) return bar;
  // Looking for an existing bar first avoids a needless owner search. A new bar is added to its
  // owner, which need not be the given cell.
  QORPolyOverlayCell* const owner = GetOverlayCellOfBar(cell, a, b);
  return owner ? owner->GetOrAddBar(a, b) : nullptr;
}

Tip MakeTipKey(const QORPolyOverlayCell* cell, int vertex) {
  const QORPolyOverlayCell* const owner = GetOverlayCellOfVertex(cell, vertex);
  // A cell id of 0 marks a key for which no owner was found.
  return Tip(owner ? owner->id : 0u, vertex);
}

Bar MakeBarKey(const QORPolyOverlayCell* cell, int a, int b, int* orientation) {
  const QORPolyOverlayCell* const owner = GetOverlayCellOfBar(cell, a, b);
  // With 7 and 4 at this point the orientation is -1, with 4 and 7 it is 1.
  if (orientation) *orientation = a > b ? -1 : 1;
  return Bar(owner ? owner->id : 0u, a, b);
}

Tip GetCanonicalTip(const QORPolyBodyOverlay& overlay, const Tip& key) {
  const QORPolyOverlayCell* const cell = overlay.GetCell(key.cellId);
  // A key whose cell is not found comes back unchanged.
  return cell ? MakeTipKey(cell, key.vertex) : key;
}

Bar GetCanonicalBar(const QORPolyBodyOverlay& overlay, const Bar& key) {
  const QORPolyOverlayCell* const cell = overlay.GetCell(key.cellId);
  return cell ? MakeBarKey(cell, key.vertex[0], key.vertex[1]) : key;
}

HRESULT GetBarTipHandles(const QORPolyBodyOverlay& overlay, const Bar& key, Tip& first, Tip& second) {
  const QORPolyOverlayCell* const cell = overlay.GetCell(key.cellId);
  // On failure both outputs keep their former values.
  if (!cell) return E_FAIL;
  first = MakeTipKey(cell, key.vertex[0]);
  second = MakeTipKey(cell, key.vertex[1]);
  return S_OK;
}

HRESULT GetBarTipHandlesAndPositions(const QORPolyBodyOverlay& overlay, const Bar& key, Tip& first,
                                     Tip& second, QORMathPoint& firstPosition, QORMathPoint& secondPosition) {
  const HRESULT result = GetBarTipHandles(overlay, key, first, second);
  return FAILED(result) ? result : GetBarPositions(overlay, key, firstPosition, secondPosition);
}

void CollectTipsOfPoints(std::span<QORPolyOverlayPoint* const> points, KeySet<QORPolyOverlayTip*>& tips) {
  // Tips are added to what the set already holds, and sides that do not lie on a tip are skipped.
  for (const QORPolyOverlayPoint* const point : points)
    for (QORPolyOverlayTip* const tip : GetTipsOfPoint(point))
      if (tip) tips.Insert(tip);
}

void CollectIncidentTriangles(QORPolyOverlayElement* element, KeySet<QORPolyOverlayTriangle*>& triangles) {
  if (element) InsertTrianglesAround(element, triangles);
}

void CollectElementsAround(QORPolyOverlayElement* element, KeySet<QORPolyOverlayElement*>& star) {
  // The star is emptied even for a null element, unlike the collecting functions above, which add
  // to their set. For a tip the star holds the bars and triangles around it but not the tip
  // itself; a bar or triangle is part of its own star.
  star.RemoveAll();
  if (!element) return;
  if (element->IsTip())
    for (QORPolyOverlayBar* const bar : ElementSetWithIterator(element->AsTip(), false)) star.Insert(bar);
  else
    star.Insert(element);
  InsertTrianglesAround(element, star);
}

void CollectFirstLinkValues(const QORPolyOverlayElement* element, std::vector<QORPolyOverlayPoint*>& points) {
  // Points are appended, so earlier entries of the vector stay.
  for (const QORPolyCopoint* const side : element->Points()) points.push_back(side->GetPoint());
}

QORPolyCopoint* GetTipContactSide(const QORPolyOverlayTip* tip, const QORPolyOverlayTip* other) {
  QORPolyOverlayPoint* const point = FindLinkingPoint(tip, other);
  // The point links exactly these two tips, so if side 0 is not on `tip`, side 1 is.
  return point ? &point->side[point->side[0].support == tip ? 0 : 1] : nullptr;
}

QORPolyOverlayBar* FindBarBetweenTips(const QORPolyOverlayTip* a, const QORPolyOverlayTip* b) {
  // Built once outside the loops, because it is walked again for each face place of `a`.
  const TipFaceCellIterator aroundB(b);
  for (const FaceVertex& atA : TipFaceCellIterator(a))
    for (const FaceVertex& atB : aroundB)
      if (atA.face == atB.face && AreAdjacentVertices(atA.face, atA.vertex, atB.vertex))
        return GetOrCreateBarOfVertexPair(atA.face, atA.vertex, atB.vertex);
  return nullptr;
}

void FindBarsBetweenSegmentEnds(const QORPolyCosegment* first, const QORPolyCosegment* second,
                                QORPolyOverlayBar*& atBegin, QORPolyOverlayBar*& atEnd) {
  const QORPolyCopoint *const firstBegin = first->GetBeginCopoint(), *const firstEnd = first->GetEndCopoint();
  const QORPolyCopoint *secondBegin = second->GetBeginCopoint(), *secondEnd = second->GetEndCopoint();
  atBegin = atEnd = nullptr;
  if (!firstBegin || !firstEnd || !secondBegin || !secondEnd) return;

  const QORMathVector firstWay = firstEnd->GetPosition() - firstBegin->GetPosition();
  const QORMathVector secondWay = secondEnd->GetPosition() - secondBegin->GetPosition();
  // A negative dot product means that the segments run against each other. With ways (1,0,0) and
  // (-2,0,0) it is -2, so the second one's ends are swapped and each begin is paired with the
  // nearer end in direction. Only the local pointers change, not the segment.
  if (firstWay * secondWay < 0) std::swap(secondBegin, secondEnd);
  atBegin = FindBarBetweenTips(GetTipOfSide(firstBegin), GetTipOfSide(secondBegin));
  atEnd = FindBarBetweenTips(GetTipOfSide(firstEnd), GetTipOfSide(secondEnd));
}

HRESULT SetTipVertexMark(const QORPolyOverlayTip* tip, bool isMarked) {
  HRESULT code = S_OK;
  // The tip has its own vertex number in each face around it, so the mark is set face by face,
  // where a listener is present. The loop goes on after a failure.
  for (const FaceVertex& place : TipFaceCellIterator(tip))
    if (place.face->listener)
      code = FirstFailure(code,
                          QORPolyVertexMarkLayer::SetVertexMark(*place.face->mesh, place.vertex, isMarked));
  return code;
}

int CompareAlongEdge(QORPolyOverlayEdge* edge, const QORPolyOverlayElement* a,
                     const QORPolyOverlayElement* b) {
  // A negative result places `a` before `b`. An element at the start vertex comes before the
  // edge's interior and one at the end vertex after it; for `b` the sign is reversed. If both are
  // at ends, `a` alone decides.
  if (const int end = GetEndOfEdge(edge, a)) return end;
  if (const int end = GetEndOfEdge(edge, b)) return -end;
  // Here 0 means that the two cannot be compared, not that they coincide.
  if (a->cell != edge || b->cell != edge || !edge->curve) return 0;

  int vertexA = a->IsBar() ? a->AsBar()->vertex[0] : a->index;
  int vertexB = b->IsBar() ? b->AsBar()->vertex[0] : b->index;
  // A bar is placed by its first vertex, which can also be the other element's vertex; its second
  // vertex then breaks the tie. For bar (4,5) as `a` and tip 4 as `b`, `a` moves to 5, vertex 4 is
  // found before it, and the result is 1.
  if (vertexA == vertexB && a != b) {
    if (a->IsBar())
      vertexA = a->AsBar()->vertex[1];
    else if (b->IsBar())
      vertexB = b->AsBar()->vertex[1];
  }
  if (vertexA == vertexB) return 0;
  // Both ways at once, so that near elements cost little on a long edge.
  for (int before = vertexA, after = vertexA; before || after;) {
    // A 0 ends the walk on that side; when both sides have ended without a match, the result is 0.
    if (before) before = edge->curve->GetPreviousVertex(before);
    if (after) after = edge->curve->GetNextVertex(after);
    if (before && before == vertexB) return 1;
    if (after && after == vertexB) return -1;
  }
  return 0;
}

int CountCopointsAlongEdge(QORPolyOverlayEdge* edge, int from, int to) {
  // Both end tips are included. From 2 to 4 over vertices 2, 3, 4 the sum covers tips 2, 3, 4 and
  // bars 2-3 and 3-4. Tips and bars without a record add nothing.
  int count = CountPoints(edge->GetTip(from));
  for (int vertex = from; vertex != to;) {
    int previous = 0, next = 0;
    edge->GetCurveNeighbours(vertex, previous, next);
    // The curve has ended, or a closed one has come round to its start, without meeting `to`. The
    // count so far is returned, and without this test a closed edge would loop forever.
    if (next == 0 || next == from) break;
    count += CountPoints(edge->GetBar(vertex, next)) + CountPoints(edge->GetTip(next));
    vertex = next;
  }
  return count;
}

int CountExplicitContacts(const QORPolyOverlayElement* element) {
  int count = 0;
  for (const QORPolyCopoint* const side : element->Points()) count += side->owner->IsExplicitLink();
  return count;
}

double GetBarLength(QORPolyOverlayBar* bar) {
  const QORPolyOverlayTip *const first = bar->GetTip(0), *const second = bar->GetTip(1);
  // The length is the straight distance between the tips. A missing tip also gives 0, so 0 does
  // not prove that the ends coincide.
  return first && second ? first->position.DistanceTo(second->position) : 0;
}

}  // namespace PolyOverlay
