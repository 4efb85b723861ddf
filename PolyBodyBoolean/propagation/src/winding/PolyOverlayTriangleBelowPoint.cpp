// q is the point from which the ray starts; "seen from above" is the projection on x and y.
#include "PolyOverlayTriangleBelowPoint.h"

#include <algorithm>

#include "PolyComparePoints.h"
#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPredicates.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyGeodesicIntersector.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

using Filter = Poly::FunctionRef<bool(const Triangle&)>;

const QORPolyExactArithmetic Exactly(QORPolyExactArithmetic::Floating);

// Triangles that look like a line from above and those with a corner at q are left out. The factor
// turn makes the test independent of the corner order, since swapping two corners flips both
// signs. A product of 0 passes, so a triangle whose plane holds q counts too.
bool IsBelow(const QORMathPoint p[3], const QORMathPoint& q) {
  const int turn = OrientationXY(p[0], p[1], p[2]);
  return turn != 0 && std::find(p, p + 3, q) == p + 3 &&
         LocateInTriangle2D(p[0], p[1], p[2], q) != OutsideTriangle &&
         Exactly.Orientation3D(p[0], p[1], p[2], q) * turn >= 0;
}

HRESULT FindHighest(const QORPolyOverlayTriangleKDTree& tree, const QORMathPoint& q, Triangle& found,
                    Filter accept) {
  // The calls on a thread share this buffer, and accept runs while its keys are walked, so accept
  // must not lead back here.
  thread_local QORPolyOverlayTriangleKDTree::Candidates candidates;
  if (const HRESULT code = tree.FindCandidatesBelow(q, candidates); FAILED(code)) return code;
  HRESULT result = S_FALSE;
  QORMathPoint best[3], corners[3];
  for (const Triangle& key : candidates.keys) {
    if (const HRESULT code = GetTrianglePositions(tree.GetOverlay(), key, corners); FAILED(code)) return code;
    if (!IsBelow(corners, q) || !accept(key)) continue;
    // Until a first triangle is accepted, best holds nothing to compare with, hence the test of
    // result. On a tie the earlier candidate stays.
    if (result == S_OK && Exactly.CompareTrianglesAlongVerticalRay(q, best, corners) != 1) continue;
    std::copy_n(corners, 3, best);
    found = key;
    result = S_OK;
  }
  return result;
}

bool IsAbsorbed(const QORPolyOverlayFace* face, int triangle) {
  return face->states && face->states->GetActiveFlag(triangle);
}

// Takes the first mate across the triangle's patches that is a triangle and not itself absorbed.
// Without a record or such a mate it fails and leaves found as it was.
HRESULT ReplaceByAbsorber(const QORPolyOverlayFace* face, Triangle& found) {
  if (const QORPolyOverlayTriangle* record = face->GetTriangle(found.triangle))
    for (const QORPolyCopatch* side : record->Patches()) {
      const QORPolyOverlayTriangle* mate = side->GetMate()->support->AsTriangle();
      if (!mate || IsAbsorbed(mate->GetFace(), mate->index)) continue;
      found = Triangle(mate);
      return S_OK;
    }
  return E_FAIL;
}

/// Of the triangles around a bar, takes the uppermost one on its left, or on its right when there is none.
HRESULT ChooseAroundBar(QORPolyOverlayFace* face, int a, int b, Triangle& found, Filter accept) {
  QORMathPoint from, to, bestApex;
  if (FAILED(face->GetVertexPosition(a, from)) || FAILED(face->GetVertexPosition(b, to))) return E_FAIL;
  // Fixes the direction of the bar, so that left and right do not depend on the order in which a
  // and b are given.
  if (CompareXY(from, to) > 0) std::swap(from, to);
  int bestSide = 0;
  for (const OrientedTriangle& around : EdgeOrbit(face, a, b)) {
    const QORMathPoint apex = around.GetPosition(2);
    const int side = OrientationXY(from, to, apex);
    // A triangle seen edge-on has no side and is skipped. Once one on the left is found, those on
    // the right no longer count, whatever their height.
    if (side == 0 || (side < 0 && bestSide > 0) || !accept(around.GetKey())) continue;
    if (side == bestSide) {
      // The orientation changes sign between left and right; the factor side makes a negative
      // height mean lower on both. At equal height the newcomer wins unless it is absorbed.
      const int height = side * Exactly.Orientation3D(from, to, bestApex, apex);
      if (height < 0 || (height == 0 && IsAbsorbed(around.face, around.triangle))) continue;
    }
    bestSide = side;
    bestApex = apex;
    found = around.GetKey();
  }
  return bestSide != 0 ? S_OK : E_FAIL;
}

/// Of the bars at a vertex that no triangle there hides from q, takes the one with the highest far end.
HRESULT ChooseAroundVertex(QORPolyOverlayFace* face, int vertex, const QORMathPoint& q, Triangle& found,
                           Filter accept) {
  std::vector<OrientedTriangle> fan;
  for (const OrientedTriangle& around : CoTipIterator(face, vertex))
    if (accept(around.GetKey()) &&
        OrientationXY(around.GetPosition(0), around.GetPosition(1), around.GetPosition(2)) != 0)
      fan.push_back(around);
  if (fan.empty()) return E_FAIL;

  QORPolyGeodesicIntersector arcs(fan[0].GetPosition(0));
  // Seen from the vertex, directions are points on a sphere: a triangle of the fan is the arc
  // between its two far corners, and it hides an end if it cuts the arc from q to that end.
  const auto isHidden = [&](const QORMathPoint& end) {
    return std::any_of(fan.begin(), fan.end(), [&](const OrientedTriangle& other) {
      using Arcs = QORPolyGeodesicIntersector;
      const int meeting = arcs.Intersect(q, end, other.GetPosition(1), other.GetPosition(2));
      // A bar straight above this one hides it too.
      return meeting == Arcs::Crossing ||
             (meeting == Arcs::Touching && arcs.GetTouch().endOfFirst == Arcs::Touch::NoEnd);
    });
  };
  const OrientedTriangle* best = nullptr;
  int bestCorner = 0;
  for (const OrientedTriangle& around : fan)
    for (const int corner : {1, 2}) {
      const QORMathPoint end = around.GetPosition(corner);
      // An end no higher than the best is dropped before isHidden has to walk the whole fan; of
      // equal ends the first stays.
      if ((best && Poly::CompareBelowAbove(end, best->GetPosition(bestCorner)) <= 0) || isHidden(end))
        continue;
      best = &around;
      bestCorner = corner;
    }
  return best ? ChooseAroundBar(best->face, best->vertex[0], best->vertex[bestCorner], found, accept)
              : E_FAIL;
}

}  // namespace

// Returns S_FALSE if no accepted triangle lies below. An absorbed hit is exchanged before its
// corners are read, because the tests on edge and corner must use the triangle that is handed out.
HRESULT FindTriangleBelowPoint(const QORPolyOverlayTriangleKDTree& tree, const QORMathPoint& q,
                               Triangle& found, Filter accept) {
  const QORPolyBodyOverlay& overlay = tree.GetOverlay();
  if (const HRESULT code = FindHighest(tree, q, found, accept); code != S_OK) return code;
  if (const QORPolyOverlayFace* face = overlay.GetFace(found.cellId); IsAbsorbed(face, found.triangle))
    if (const HRESULT code = ReplaceByAbsorber(face, found); FAILED(code)) return code;

  QORPolyOverlayFace* face = overlay.GetFace(found.cellId);
  int vertices[3], edge = 0;
  QORMathPoint p[3];
  if (const HRESULT code = GetTriangleVerticesAndPositions(face, found.triangle, vertices, p); FAILED(code))
    return code;
  if (LocateInTriangle2D(p[0], p[1], p[2], q, &edge) != OnTriangleEdge) return S_OK;
  // Corners are tested before the edge, since a corner belongs to two edges and the reported one
  // would leave out the triangles at the other.
  for (int k = 0; k < 3; ++k)
    if (ArePointsEqual2D(p[k], q)) return ChooseAroundVertex(face, vertices[k], q, found, accept);
  // Edge k runs from corner k to the next one, so edge 2 joins corners 2 and 0.
  return ChooseAroundBar(face, vertices[edge], vertices[(edge + 1) % 3], found, accept);
}

}  // namespace PolyOverlay
