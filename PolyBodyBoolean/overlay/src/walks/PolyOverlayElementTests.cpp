/*
 * Answers yes-or-no questions about the tips, bars and triangles of an overlay, given either as
 * records or as keys. Containment goes through IsSubElementOf, which picks a helper by whether the
 * larger element is implicit and then by its kind. Questions about borders and sides are settled
 * by counting the triangles around a bar, after a common face has been found where only two tips
 * are given. Questions about place compare the rounded positions first and turn to exact points
 * only when those agree.
 */
#include "PolyOverlayElementTests.h"

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCellWalks.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayEdgeOrbitFaceIterator.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayMeshRings.h"
#include "PolyOverlayPredicates.h"
#include "PolyOverlayTipFaceCellIterator.h"
#include "PolyOverlayTipGeometry.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTriangleState.h"
#include "QORIPolySurfaceVertexFacetNeighborhood.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

namespace {

/// Returns true if the explicit tip is one of these vertices of a cell.
bool IsAmongVertices(const QORPolyOverlayElement* tip, const QORPolyOverlayCell* cell,
                     std::span<const int> vertices) {
  // Vertex numbers can be compared directly only within one cell, as each cell has its own
  // numbering.
  if (tip->cell == cell) return std::find(vertices.begin(), vertices.end(), tip->index) != vertices.end();
  // A tip of another cell can match only if that cell has a lower dimension and the same operand.
  // The larger cell is then asked for its tip at each vertex, and the records are compared instead
  // of the numbers.
  if (tip->cell->operand != cell->operand || tip->cell->GetDimension() >= cell->GetDimension()) return false;
  return std::any_of(vertices.begin(), vertices.end(),
                     [&](int vertex) { return cell->GetTip(vertex) == tip; });
}

bool IsSideOf(const QORPolyOverlayBar* bar, const QORPolyOverlayTriangle* triangle) {
  const int* const corners = triangle->vertex;
  // Two different corners of a triangle are joined by a side, so finding both ends among the
  // corners is enough.
  if (bar->cell == triangle->cell)
    return std::count(corners, corners + 3, bar->vertex[0]) &&
           std::count(corners, corners + 3, bar->vertex[1]);
  // A bar of another cell can be a side only where the triangle touches an edge. The loop asks for
  // the bars between corners 0-1, 1-2 and 2-0.
  if (bar->cell->operand != triangle->cell->operand || !bar->cell->AsEdge()) return false;
  for (int i = 0; i < 3; ++i)
    if (triangle->cell->GetBar(corners[i], corners[(i + 1) % 3]) == bar) return true;
  return false;
}

// An implicit bar or triangle holds its tips itself, so no vertex numbers are needed. A bar is
// part of it when both its ends are among those tips.
bool IsPartOfImplicit(const QORPolyOverlayElement* part, const QORPolyOverlayElement* whole) {
  const std::span<QORPolyOverlayTip* const> tips =
      whole->IsBar() ? std::span<QORPolyOverlayTip* const>(whole->AsBar()->tip) : whole->AsTriangle()->tip;
  const auto isCorner = [&](const QORPolyOverlayElement* tip) {
    // The null test matters because a place in `tips` can be empty too, and a missing end would
    // match it.
    return tip && std::find(tips.begin(), tips.end(), tip) != tips.end();
  };
  const QORPolyOverlayBar* const bar = part->AsBar();
  return bar ? isCorner(bar->FindTip(0)) && isCorner(bar->FindTip(1)) : isCorner(part);
}

/// Returns the place of a bar that joins two tips: a face, and both numbers there.
bool FindFaceBar(const QORPolyOverlayTip* a, const QORPolyOverlayTip* b, FaceVertex& first, int& second) {
  const TipFaceCellIterator aroundB(b);
  for (const FaceVertex& atA : TipFaceCellIterator(a))
    for (const FaceVertex& atB : aroundB)
      if (atA.face == atB.face && AreAdjacentVertices(atA.face, atA.vertex, atB.vertex)) {
        // `first` gets the number of `a` and `second` that of `b`, both in the common face. They
        // are left alone when no pair is adjacent.
        first = atA;
        second = atB.vertex;
        return true;
      }
  return false;
}

/// Tests the edge's bar that leaves the vertex, or the one that arrives there when none leaves.
bool IsOnFreeEdge(QORPolyOverlayEdge* edge, int vertex) {
  // A neighbour of 0 means that the curve has none on that side.
  int previous = 0, next = 0;
  edge->GetCurveNeighbours(vertex, previous, next);
  // An odd count means a free edge: one triangle is a border and two are not, while three count as
  // free again.
  return EdgeTriangles(edge, vertex, next ? next : previous).size() % 2 == 1;
}

/// Returns true if two vertices have exact points that differ, although they may be rounded alike.
bool AreExactlyApart(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b) {
  // Whenever exact points cannot be had, the answer is false, so that the callers fall back on the
  // rounded positions.
  if (!overlay.IsExactArithmetic()) return false;
  HRESULT statusA = S_OK, statusB = S_OK;
  const QORPolyOverlayExactPoint atA = GetExactPosition(overlay, a, &statusA);
  const QORPolyOverlayExactPoint atB = GetExactPosition(overlay, b, &statusB);
  return SUCCEEDED(statusA) && SUCCEEDED(statusB) && !ImplicitArePointsEqual3D(atA, atB);
}

bool IsEdgeCell(const QORPolyOverlayCell* cell) { return cell && cell->AsEdge(); }

}  // namespace

// The relation is strict: an element is not part of itself or of another of the same dimension.
// This first test also lets the later lines take `a` for a tip when `b` is a bar, and for a tip or
// a bar when `b` is a triangle.
bool IsSubElementOf(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b) {
  if (!a || !b || a->GetDimension() >= b->GetDimension() || !a->cell || !b->cell) return false;
  if (b->IsImplicit()) return IsPartOfImplicit(a, b);
  if (a->IsImplicit()) return false;
  if (b->IsBar()) return IsAmongVertices(a, b->cell, b->AsBar()->vertex);
  return a->IsTip() ? IsAmongVertices(a, b->cell, b->AsTriangle()->vertex)
                    : IsSideOf(a->AsBar(), b->AsTriangle());
}

// A null `b` sets no limit, so every element passes; a null `a` fails.
bool IsSameOrSubElement(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b) {
  return a && (!b || a == b || IsSubElementOf(a, b));
}

bool AreTipsJoinedInCommonFace(const QORPolyOverlayTip* a, const QORPolyOverlayTip* b) {
  FaceVertex first{};
  int second = 0;
  return FindFaceBar(a, b, first, second);
}

bool HasFewerThanTwoFaceSides(const QORPolyOverlayTip* a, const QORPolyOverlayTip* b) {
  FaceVertex first{};
  int second = 0;
  // Tips without a common bar in a face have no triangles between them, which is fewer than two.
  if (!FindFaceBar(a, b, first, second)) return true;
  // The bar may belong to an edge rather than to the face where it was found, so the triangles are
  // counted for its owner.
  QORPolyOverlayCell* const owner = GetOverlayCellOfBar(first.face, first.vertex, second);
  return EdgeTriangles(owner, first.vertex, second).size() < 2;
}

bool HasFewerThanTwoUnkeptTrianglesAround(const QORPolyBodyOverlay& overlay, const Bar& key) {
  int nbInPlay = 0;
  // Each triangle in play adds one. With three around the bar and one of them out of play the
  // count is 2 and the answer false; an empty orbit gives true.
  for (const OrientedTriangle& around : EdgeOrbit(overlay, key))
    nbInPlay += IsInPlay(around.face, around.triangle);
  return nbInPlay < 2;
}

bool HasMoreThanTwoTrianglesAround(const QORPolyOverlayBar* bar) {
  if (!bar || !bar->cell) return false;
  int nbFaces = 0;
  for (EdgeOrbitFaceIterator walk(bar->cell->AsEdge()); !walk.End(); ++walk) ++nbFaces;
  // Either count is enough, so an edge with three faces passes even if fewer triangles are found
  // around the bar.
  return nbFaces > 2 || EdgeTriangles(bar).size() > 2;
}

bool IsZeroLengthBarOnOneSidedTriangle(const QORPolyBodyOverlay& overlay, const Bar& key) {
  // Hardly any bar has no length, and finding the triangles around it is dear.
  QORMathPoint start, end;
  // Only positions that are known and differ end the test here. If they could not be read, the
  // triangle's own corners decide below.
  if (SUCCEEDED(GetBarPositions(overlay, key, start, end)) && start != end) return false;
  const EdgeOrbit orbit(overlay, key);
  // The orbit turns its triangles so that corners 0 and 1 are the ends of the bar. Only the first
  // triangle is looked at.
  return !orbit.empty() && IsTriangleOneSided(orbit[0].face, orbit[0].triangle) &&
         orbit[0].GetPosition(0) == orbit[0].GetPosition(1);
}

bool AreTipsAtOnePlace(const QORPolyOverlayTip* a, const QORPolyOverlayTip* b) {
  if (a->position != b->position) return false;
  // For an implicit tip equal rounded positions suffice; exact points are compared only between
  // two explicit ones.
  return a == b || a->IsImplicit() || b->IsImplicit() || !AreExactlyApart(*a->GetOverlay(), Tip(a), Tip(b));
}

bool IsBarDegenerated(const QORPolyOverlayBar* bar) {
  if (!bar || !bar->cell) return false;
  // An implicit bar that lacks a tip does not count as degenerated.
  if (bar->IsImplicit()) return bar->tip[0] && bar->tip[1] && AreTipsAtOnePlace(bar->tip[0], bar->tip[1]);
  return AreVerticesAtOnePlace(*bar->GetOverlay(), Tip(bar->cell, bar->vertex[0]),
                               Tip(bar->cell, bar->vertex[1]));
}

bool AreVerticesAtOnePlace(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b) {
  // With exact arithmetic, x values of 1 and 1 + 1e-20 have the same rounded position, yet the
  // vertices are held to be at different places.
  return a == b || (GetTipHandlePosition(overlay, a) == GetTipHandlePosition(overlay, b) &&
                    !AreExactlyApart(overlay, a, b));
}

bool AreAllTrianglesAroundTipForced(const QORPolyBodyOverlay& overlay, const Tip& key) {
  // A tip without triangles gives true, since none of them contradicts.
  for (const OrientedTriangle& around : TipTriangleIterator(overlay, key))
    if (!IsTriangleForced(around.face, around.triangle)) return false;
  return true;
}

bool IsOnOperandBoundary(const QORPolyOverlayElement* element) {
  // An operand of solids has no boundary in this sense, whatever the element.
  if (!element || !element->cell || element->cell->operand->dimensions == QORPolyOverlayOperand::Solids)
    return false;
  if (element->IsBar()) return EdgeTriangles(element->AsBar()).size() % 2 == 1;
  if (!element->IsTip() || element->IsImplicit()) return false;

  QORPolyOverlayCell* const cell = element->cell;
  // How a tip is tested depends on its cell: a face asks its mesh neighbourhood, an edge looks at
  // one bar beside the vertex, and a vertex needs just one free edge among those that meet there.
  if (const QORPolyOverlayFace* const face = cell->AsFace())
    return face->neighborhood->IsBoundaryVertex(element->index);
  if (QORPolyOverlayEdge* const edge = cell->AsEdge()) return IsOnFreeEdge(edge, element->index);
  for (QORPolyOverlayEdge* const edge : VertexEdgeCellIterator(cell->AsVertex()))
    if (IsOnFreeEdge(edge, edge->GetEndVertexIndex(cell->AsVertex()))) return true;
  return false;
}

bool IsOnEdgeCell(const QORPolyBodyOverlay& overlay, const Tip& key) {
  return IsEdgeCell(overlay.GetCell(key.cellId));
}

bool IsOnEdgeCell(const QORPolyBodyOverlay& overlay, const Bar& key) {
  return IsEdgeCell(overlay.GetCell(key.cellId));
}

bool IsElementOnFace(const QORPolyOverlayFace* face, const QORPolyOverlayElement* element) {
  // Only the cells are compared; the element's own vertex numbers play no part.
  return element && IsSubCellOf(element->cell, face);
}

bool IsInitialFaceTriangle(const QORPolyOverlayFace* face, int triangle) {
  // Triangles added later have higher numbers: with 12 initial triangles, number 12 passes and 13
  // does not.
  return face->IsEditable() && triangle <= face->mesh->GetNbInitialTriangles();
}

}  // namespace PolyOverlay
