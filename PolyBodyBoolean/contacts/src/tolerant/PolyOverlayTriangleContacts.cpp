/*
 * Turns the intersection of two face triangles into points, segments and patches of the overlay.
 * Intersection points first become prototypes with a support on each side. Triangles in one plane
 * then go through AddOverlap, which stores corners, border segments and a patch, while crossing
 * triangles get up to two points and a segment between them. Elements shared by neighbouring
 * triangles can turn up in several pairs, so ownership tests or a registry of known points can
 * decide what a pair adds. A pair must be loaded first, as its vertices and positions are read
 * here.
 */
#include "PolyOverlayTriangleContacts.h"

#include <algorithm>

#include "PolyExceptionHR.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayContactRecord.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayNearbyPointFinder.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayReclassifier.h"
#include "QORPolyTriangleIntersector.h"
#include "QORPolyTriangleSegmentIntersector.h"

namespace PolyOverlay {

using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;

namespace {

/// The side of a point that belongs to the first of two cells.
int GetSideOfFirst(const QORPolyOverlayCell* first, const QORPolyOverlayCell* second) {
  // 1 if the first cell's operand has the higher index, so the operand with the lower index is on
  // side 0.
  return first->operand->index > second->operand->index;
}

/// The side of a point, which may have been stored by another pair, that lies on the pair's triangle k.
const QORPolyCopoint& GetSideOn(const QORPolyOverlayPoint& point, const FaceTrianglePair& pair, int k) {
  // `^ k` flips the side for the second triangle: if the first is on side 1, the second is on 0.
  // If the support found there is not on the face, the opposite side is taken.
  const int side = GetSideOfFirst(pair.faces[0], pair.faces[1]) ^ k;
  return point.side[IsElementOnFace(pair.faces[k], point.side[side].support) ? side : 1 - side];
}

/// Returns the points that it has written; none if one of them has no position.
std::span<QORPolyOverlayPoint> MakePrototypes(std::span<const QORPolyIntersectionPoint> found,
                                              QORPolyOverlayCell* const cells[2], const ContactSide sides[2],
                                              std::span<QORPolyOverlayPoint> points) {
  for (std::size_t i = 0; i < found.size(); ++i) {
    points[i] = QORPolyOverlayPoint();
    for (const int k : {0, 1})
      points[i].side[GetSideOfFirst(cells[0], cells[1]) ^ k].SetSupport(
          GetOrAddSupport(cells[k]->GetOverlay(), sides[k], found[i].GetEdges(k)));
    points[i].flags |= QORPolyOverlayPoint::FollowsSupports;
    if (SUCCEEDED(points[i].UpdatePosition())) continue;
    // Elements that cross at a tiny angle can look parallel in doubles. Their nearest points are as good.
    points[i].flags &= ~QORPolyOverlayPoint::FollowsSupports;
    if (FAILED(points[i].UpdatePosition())) return {};
  }
  return points.first(found.size());
}

bool IsInsideFaces(const QORPolyOverlayPoint& point) {
  return point.GetSupport(0)->cell->AsFace() && point.GetSupport(1)->cell->AsFace();
}

bool IsOnSomeOperandBoundary(const QORPolyOverlayPoint& point) {
  return IsOnOperandBoundary(point.GetSupport(0)) || IsOnOperandBoundary(point.GetSupport(1));
}

/// Returns true if two points lie on one bar of the border of one of the faces.
bool AreOnFaceBorder(const QORPolyOverlayPoint& p, const QORPolyOverlayPoint& q,
                     const FaceTrianglePair& pair) {
  for (const int k : {0, 1}) {
    const QORPolyOverlayFace* const face = pair.faces[k];
    int a = 0, b = 0, edgeA = 0, edgeB = 0;
    if (!GetBarOfSides(face, GetSideOn(p, pair, k), GetSideOn(q, pair, k), a, b)) continue;
    if (FindEdgeOfBar(face, a, b, edgeA, edgeB)) return true;
    // Without an edge, a bar still counts as border if a single triangle uses it, except in
    // solids.
    if (face->operand->dimensions != QORPolyOverlayOperand::Solids &&
        EdgeTriangles(pair.faces[k], a, b).size() == 1)
      return true;
  }
  return false;
}

/// Returns true if another triangle of face k at the vertex a, or at the bar (a, b), lies in one plane with
/// the other triangle of the pair and touches it.
bool HasCoplanarNeighbour(const FaceTrianglePair& pair, int k, int a, int b) {
  QORPolyTriangleIntersector intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
  // The triangles come with `a` at vertex 0, so `b` is sought at the other two. With b = 0 just a
  // vertex was given, and the other triangles around it are tested whatever their vertices.
  for (const OrientedTriangle& around : TipTriangleIterator(pair.faces[k], a)) {
    if (around.triangle == pair.triangles[k] || (b != 0 && around.vertex[1] != b && around.vertex[2] != b))
      continue;
    const QORMathPoint corners[3] = {around.GetPosition(0), around.GetPosition(1), around.GetPosition(2)};
    if (intersector.Intersect(corners, pair.positions[1 - k]) > 0 &&
        intersector.GetKind() == QORPolyTriangleIntersector::InOnePlane)
      return true;
  }
  return false;
}

QORPolyOverlaySegment* AddSegmentOfPair(QORPolyOverlayPoint* p, QORPolyOverlayPoint* q,
                                        const FaceTrianglePair& pair, bool anySupports) {
  QORPolyBodyOverlay& overlay = pair.faces[0]->GetOverlay();
  // Indexed by side like the supports of a point, not by the order of the pair.
  QORPolyOverlayElement* within[2];
  for (const int k : {0, 1})
    within[GetSideOfFirst(pair.faces[0], pair.faces[1]) ^ k] =
        pair.faces[k]->GetOrAddTriangle(pair.triangles[k]);
  QORPolyOverlaySegment* segment = nullptr;
  // With `anySupports` a failure leads to a second attempt that names no triangles; otherwise it
  // is thrown.
  HRESULT code = overlay.AddSegmentBetweenPoints(p, q, within[0], within[1], false, segment);
  if (FAILED(code) && anySupports)
    code = overlay.AddSegmentBetweenPoints(p, q, nullptr, nullptr, false, segment);
  ThrowIfFailed(code);
  if (segment) segment->flags |= QORPolyOverlaySegment::Detected;
  return segment;
}

void AddOverlap(std::span<QORPolyOverlayPoint> corners, const FaceTrianglePair& pair,
                const TriangleContactOptions& options, bool bordersOnly) {
  QORPolyBodyOverlay& overlay = pair.faces[0]->GetOverlay();
  Poly::SmallVector<QORPolyOverlayPoint*, 6> points;  // null for a corner that was left out
  for (QORPolyOverlayPoint& corner : corners) {
    if (options.reclassifier) ThrowIfFailed(options.reclassifier->ReclassifyTipContact(corner));
    QORPolyOverlayPoint* point = nullptr;
    if (!bordersOnly || !IsInsideFaces(corner) || IsOnSomeOperandBoundary(corner))
      ThrowIfFailed(overlay.AddPoint(corner, point));
    // A null keeps its place in the ring, so that the corners on either side of it are not joined.
    // A corner that ended in a point already listed is dropped, or it could give a segment from a
    // point to itself.
    if (!point || !points.Contains(point)) points.push_back(point);
  }

  Poly::SmallVector<QORPolyOverlaySegment*, 6> border;
  // Three or more points close a ring with as many segments. Two points give 2 / 2 = 1 segment,
  // one gives 1 / 2 = 0.
  const std::size_t nbEdges = points.size() > 2 ? points.size() : points.size() / 2;
  for (std::size_t i = 0; i < nbEdges; ++i) {
    QORPolyOverlayPoint *const p = points[i], *const q = points[(i + 1) % points.size()];
    if (!p || !q || (bordersOnly && !AreOnFaceBorder(*p, *q, pair))) continue;
    border.push_back(AddSegmentOfPair(p, q, pair, false));
  }
  if (points.size() < 3) return;

  // The main directions of two triangles in a slanted plane may differ by rounding, so their normals decide.
  const auto normalOf = [&](int k) {
    // `^` is the cross product here and `*` below the dot product: normals (0, 0, 1) and (0, 0,
    // -1) give -1, so the orientation is -1.
    return (pair.positions[k][1] - pair.positions[k][0]) ^ (pair.positions[k][2] - pair.positions[k][0]);
  };
  // `border` holds just the segments added above, so with `bordersOnly` it may be empty or leave
  // gaps.
  QORPolyOverlayPatch* patch = nullptr;
  ThrowIfFailed(overlay.AddPatchBetweenFaces(pair.faces[0], pair.triangles[0], pair.faces[1],
                                             pair.triangles[1], normalOf(0) * normalOf(1) < 0 ? -1 : 1,
                                             border, patch));
}

/// Returns null for a point that a neighbour is responsible for.
QORPolyOverlayPoint* AddCrossingPoint(QORPolyOverlayPoint& prototype, const FaceTrianglePair& pair,
                                      const TriangleContactOptions& options) {
  QORPolyBodyOverlay& overlay = pair.faces[0]->GetOverlay();
  // Comes first, since the lookups below depend on the supports that it may change.
  if (options.reclassifier) ThrowIfFailed(options.reclassifier->ReclassifyTipContact(prototype));
  if (options.registry) return AddOrMergeContactPoint(overlay, *options.registry, prototype);
  QORPolyOverlayPoint* point = nullptr;
  if (!options.testsOwnership || IsContactPointOwned(prototype, pair))
    ThrowIfFailed(overlay.AddPoint(prototype, point));
  return point;
}

}  // namespace

HRESULT FaceTrianglePair::Load() {
  for (const int k : {0, 1})
    if (const HRESULT code =
            GetTriangleVerticesAndPositions(faces[k], triangles[k], vertices[k], positions[k]);
        FAILED(code))
      return code;
  return S_OK;
}

std::span<QORPolyOverlayPoint> GetTriangleIntersectionPoints(const QORPolyTriangleIntersector& intersector,
                                                             const FaceTrianglePair& pair,
                                                             std::span<QORPolyOverlayPoint, 6> points) {
  const auto sideOf = [&](int k) {
    const int* const v = pair.vertices[k];
    return ContactSide{pair.faces[k]->id, 3, pair.triangles[k], {v[0], v[1], v[2]}};
  };
  const ContactSide sides[2] = {sideOf(0), sideOf(1)};
  QORPolyOverlayCell* const cells[2] = {pair.faces[0], pair.faces[1]};
  int count = 0;
  const QORPolyIntersectionPoint* const found = intersector.GetIntersectionPoints(count);
  const std::span<QORPolyOverlayPoint> made = MakePrototypes({found, found + count}, cells, sides, points);
  // An empty result although points were found means that one of them has no position. The
  // function for a segment below returns the empty span in that case instead of throwing.
  if (made.empty() && count > 0) ThrowExceptionHR(E_FAIL);
  return made;
}

std::span<QORPolyOverlayPoint> GetTriangleSegmentIntersectionPoints(
    const QORPolyTriangleSegmentIntersector& intersector, QORPolyOverlayFace* face, int triangle,
    const int vertices[3], QORPolyOverlayCell* barCell, const int barVertices[2],
    std::span<QORPolyOverlayPoint, 2> points) {
  const ContactSide sides[2] = {{face->id, 3, triangle, {vertices[0], vertices[1], vertices[2]}},
                                {barCell->id, 2, 0, {barVertices[0], barVertices[1], 0}}};
  QORPolyOverlayCell* const cells[2] = {face, barCell};
  int count = 0;
  const QORPolyIntersectionPoint* const found = intersector.GetIntersectionPoints(count);
  return MakePrototypes({found, found + count}, cells, sides, points);
}

// Stores the outline in full, whereas AddContactsFromPoints limits the segments of coplanar pairs
// to the borders of the faces.
void AddCoplanarTriangleContacts(const QORPolyTriangleIntersector& intersector, const FaceTrianglePair& pair,
                                 const TriangleContactOptions& options) {
  std::array<QORPolyOverlayPoint, 6> points;
  AddOverlap(GetTriangleIntersectionPoints(intersector, pair, points), pair, options, /*bordersOnly=*/false);
}

void AddTriangleContacts(const QORPolyTriangleIntersector& intersector, const FaceTrianglePair& pair,
                         const TriangleContactOptions& options) {
  std::array<QORPolyOverlayPoint, 6> points;
  AddContactsFromPoints(GetTriangleIntersectionPoints(intersector, pair, points),
                        intersector.GetKind() == QORPolyTriangleIntersector::InOnePlane, pair, options);
}

void AddContactsFromPoints(std::span<QORPolyOverlayPoint> points, bool coplanar, const FaceTrianglePair& pair,
                           const TriangleContactOptions& options) {
  if (coplanar) return AddOverlap(points, pair, options, /*bordersOnly=*/true);
  // Two triangles in different planes meet in one point or one stretch at most.
  if (points.size() > 2) ThrowExceptionHR(E_FAIL);
  QORPolyOverlayPoint* ends[2] = {};
  for (std::size_t i = 0; i < points.size(); ++i) ends[i] = AddCrossingPoint(points[i], pair, options);
  // Merging the second point may take the first out of the overlay, so the first is checked again
  // before use.
  if (!ends[0] || !ends[1] || ends[0] == ends[1] || !ends[0]->IsStored()) return;
  if (options.testsOwnership && !IsContactSegmentOwned(*ends[0], *ends[1], pair)) return;
  // A point of the registry may lie on a neighbour of one of the two triangles.
  AddSegmentOfPair(ends[0], ends[1], pair, options.registry != nullptr);
}

QORPolyOverlayPoint* AddOrMergeContactPoint(QORPolyBodyOverlay& overlay, const NearbyPointFinder& registry,
                                            const QORPolyOverlayPoint& prototype) {
  if (QORPolyOverlayPoint* const known = FindLinkingPoint(prototype.GetSupport(0), prototype.GetSupport(1)))
    return known;
  double square = 0;
  QORPolyOverlayPoint* const near = registry.FindNearest(prototype, square);
  // Being near is not enough: on each side one support must be the other or part of it. Otherwise
  // the prototype is added as a point of its own.
  const auto isOneWithin = [&](int side) {
    const QORPolyOverlayElement *const own = prototype.GetSupport(side), *const other =
                                                                             near->GetSupport(side);
    return IsSameOrSubElement(own, other) || IsSameOrSubElement(other, own);
  };
  QORPolyOverlayPoint* point = nullptr;
  if (!near || !isOneWithin(0) || !isOneWithin(1)) {
    ThrowIfFailed(overlay.AddPoint(prototype, point));
    return point;
  }
  // Only the lower of two supports lies in all triangles that either point lies in.
  point = near;
  for (const int side : {0, 1})
    if (IsSubElementOf(prototype.GetSupport(side), point->GetSupport(side))) {
      // If the near point lies on a triangle and the prototype on one of its bars, that side moves
      // to the bar. MoveSide may answer with another point, so its result replaces `point`.
      point = overlay.MoveSide(&point->side[side], prototype.GetSupport(side))->AsPoint();
      point->flags &= ~QORPolyOverlayPoint::FollowsSupports;
      point->UpdatePosition();
    }
  return point;
}

// A point inside a triangle or on an edge or vertex cell belongs to this pair. A point between
// inner bars or tips is left out if a neighbour lies in one plane with the other triangle and
// touches it, because AddOverlap decides about it for that pair. On an operand boundary it is
// stored all the same.
bool IsContactPointOwned(const QORPolyOverlayPoint& point, const FaceTrianglePair& pair) {
  if (point.GetSupport(0)->IsTriangle() || point.GetSupport(1)->IsTriangle() || !IsInsideFaces(point))
    return true;
  for (const int k : {0, 1}) {
    int a = 0, b = 0;
    GetSupportVertexNumbers(pair.faces[k], GetSideOn(point, pair, k), a, b);
    if (a != 0 && HasCoplanarNeighbour(pair, k, a, b)) return IsOnSomeOperandBoundary(point);
  }
  return true;
}

// Gives up a segment if it runs between tips along an inner bar of both faces and a neighbour at
// either bar is coplanar with the opposite triangle. Segments on a face border stay owned, as
// AddOverlap keeps those with `bordersOnly`, too.
bool IsContactSegmentOwned(const QORPolyOverlayPoint& p, const QORPolyOverlayPoint& q,
                           const FaceTrianglePair& pair) {
  if (!p.IsBetweenTips() || !q.IsBetweenTips()) return true;
  int ends[2][2] = {};
  for (const int k : {0, 1}) {
    int edgeA = 0, edgeB = 0;
    if (!GetBarOfSides(pair.faces[k], GetSideOn(p, pair, k), GetSideOn(q, pair, k), ends[k][0], ends[k][1]) ||
        FindEdgeOfBar(pair.faces[k], ends[k][0], ends[k][1], edgeA, edgeB))
      return true;
  }
  return AreOnFaceBorder(p, q, pair) || (!HasCoplanarNeighbour(pair, 0, ends[0][0], ends[0][1]) &&
                                         !HasCoplanarNeighbour(pair, 1, ends[1][0], ends[1][1]));
}

// A tip gives one number and a bar two, in the vertex numbering of the face; for a triangle both
// stay 0. The conversion is needed as a tip or bar may belong to a cell other than the face.
void GetSupportVertexNumbers(const QORPolyOverlayFace* face, const QORPolyCopoint& side, int& first,
                             int& second) {
  first = second = 0;
  if (const QORPolyOverlayTip* tip = GetTipOfSide(&side)) first = face->GetVertexIndexOfElement(tip);
  if (const QORPolyOverlayBar* bar = GetBarOfSide(&side)) {
    first = face->GetVertexIndex(bar->cell, bar->vertex[0]);
    second = face->GetVertexIndex(bar->cell, bar->vertex[1]);
  }
}

// Finds the bar that carries both sides. Tip 4 and bar (4, 7) give the numbers 4, 0, 4, 7, of
// which 4 and 7 are distinct, so the bar is (4, 7). Tip 4 with bar (7, 9) gives three and fails,
// as do two sides on one tip or a side within a triangle. Two different tips pass without a check
// that a bar joins them.
bool GetBarOfSides(const QORPolyOverlayFace* face, const QORPolyCopoint& p, const QORPolyCopoint& q, int& a,
                   int& b) {
  int numbers[4];
  GetSupportVertexNumbers(face, p, numbers[0], numbers[1]);
  GetSupportVertexNumbers(face, q, numbers[2], numbers[3]);
  Poly::SmallVector<int, 4> distinct;
  for (const int number : numbers)
    if (number != 0) distinct.AppendIfNew(number);
  if (numbers[0] == 0 || numbers[2] == 0 || distinct.size() != 2) return false;
  a = distinct[0];
  b = distinct[1];
  return true;
}

}  // namespace PolyOverlay
