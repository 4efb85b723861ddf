/*
 * Stands before a triangle pair operation and holds back pairs that cross too faintly to count. A
 * pair is suspect when a corner of one triangle belongs to something the other is already tied to
 * by a patch. A suspect pair goes on only if each triangle clearly reaches through the plane of
 * the other, and all other pairs are passed on unchanged.
 */
#include "PolyOverlayFaintCrossings.h"

#include <algorithm>
#include <unordered_map>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayKeyQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

// The cross product is the longest side times the height over it, so this tests whether that
// height is at most the width. It needs no division and also holds for three equal points.
bool IsSliver(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c, double width) {
  const double longest = std::max({a.DistanceTo(b), b.DistanceTo(c), c.DistanceTo(a)});
  return ((b - a) ^ (c - a)).Norm() <= width * longest;
}

/// Returns true if triangle k reaches farther than the tolerance to both sides of the other one's plane, or
/// if it does so together with what lies beyond its sides in that plane. Slivers are passed over: they lie
/// near the plane only because they are small.
bool Straddles(const FaceTrianglePair& pair, int k, double tolerance) {
  const QORMathPoint* const plane = pair.positions[1 - k];
  const QORMathVector normal = ((plane[1] - plane[0]) ^ (plane[2] - plane[0])).Normalized();
  // Gives 1 above the plane, -1 below it and 0 within the tolerance.
  const auto getSide = [&](const QORMathPoint& position) {
    const double height = (position - plane[0]) * normal;
    return (height > tolerance) - (height < -tolerance);
  };
  struct Crossing {
    QORPolyOverlayFace* face;
    int a, b;
  };
  // Limits how many bars are crossed, so that a long strip of slivers cannot make the search run
  // far from the pair.
  constexpr std::size_t MostCrossings = 40;
  const QORMathPoint* const corners = pair.positions[k];
  int sides[3];
  for (int i = 0; i < 3; ++i) sides[i] = getSide(corners[i]);
  // Corners on both sides settle the matter with true. Three corners near the plane mean false,
  // unless the triangle is a sliver. In the remaining cases the neighbours have to be asked.
  bool isAbove = std::count(sides, sides + 3, 1) > 0, isBelow = std::count(sides, sides + 3, -1) > 0;
  if (isAbove == isBelow && (isAbove || !IsSliver(corners[0], corners[1], corners[2], 2 * tolerance)))
    return isAbove;

  // The search can only leave through bars that lie in the plane. With sides 1, 0, 0 that is the
  // bar between the last two corners, and a neighbour behind it with its third corner at -1 makes
  // the result true.
  std::vector<Crossing> front;
  for (int i = 0; i < 3; ++i)
    if (sides[i] == 0 && sides[(i + 1) % 3] == 0)
      front.push_back({pair.faces[k], pair.vertices[k][i], pair.vertices[k][(i + 1) % 3]});
  std::vector<Triangle> seen{Triangle(pair.faces[k], pair.triangles[k])};
  for (std::size_t i = 0; i < front.size() && i < MostCrossings && !(isAbove && isBelow); ++i) {
    int a = front[i].a, b = front[i].b;
    QORPolyOverlayCell* const owner = GetOverlayCellOfBar(front[i].face, a, b);
    for (const OrientedTriangle& around : EdgeTriangles(owner, a, b)) {
      // Both triangles at a bar come up here, including the one the search came from, so those
      // already seen are skipped.
      if (std::count(seen.begin(), seen.end(), around.GetKey())) continue;
      seen.push_back(around.GetKey());
      const int side = getSide(around.GetPosition(2));
      isAbove |= side > 0;
      isBelow |= side < 0;
      // Only slivers near the plane are crossed, through their two other bars. A wider triangle
      // that lies in the plane ends the search in its direction.
      if (side == 0 &&
          IsSliver(around.GetPosition(0), around.GetPosition(1), around.GetPosition(2), 2 * tolerance))
        for (const int end : {0, 1}) front.push_back({around.face, around.vertex[end], around.vertex[2]});
    }
  }
  return isAbove && isBelow;
}

}  // namespace

// A segment counts as telling only if it is longer than four tolerances, so with 0.01 its ends
// must be more than 0.04 apart.
bool IsTelling(const QORPolyOverlaySegment& segment, double tolerance) {
  constexpr double TellingLength = 4;
  return segment.begin->GetPosition().DistanceTo(segment.end->GetPosition()) > TellingLength * tolerance;
}

FaintCrossings::FaintCrossings(const QORPolyBodyOverlay& overlay, TrianglePairOperator& operation)
    : _overlay(overlay), _operation(operation), _tolerance(overlay.GetOptions().GetOverlayingTolerance()) {}

HRESULT FaintCrossings::Process(const FaceTrianglePair& pair) {
  const bool mayBeFaint = _overlay.GetOptions().DoTolerant() && !_operation.HandlesCoplanarPairs() &&
                          (IsTiedNear(pair, 0) || IsTiedNear(pair, 1));
  // A pair held back reports success, so the caller goes on as if it had been processed. The
  // costlier geometric test runs only for suspect pairs, and both triangles must pass it.
  if (mayBeFaint && !(Straddles(pair, 0, _tolerance) && Straddles(pair, 1, _tolerance))) return S_OK;
  return _operation.Process(pair);
}

// True if a corner of the other triangle is among the tied corners of triangle k. A triangle
// without a record or without patches is tied to nothing.
bool FaintCrossings::IsTiedNear(const FaceTrianglePair& pair, int k) {
  const QORPolyOverlayTriangle* const own = pair.faces[k]->GetTriangle(pair.triangles[k]);
  if (!own || !own->patches) return false;
  const std::vector<Tip>& tied = GetTiedCorners(*own);
  Tip corners[3];
  GetTriangleTipHandles(pair.faces[1 - k], pair.triangles[1 - k], corners);
  return std::ranges::any_of(corners, [&](const Tip& tip) { return std::ranges::binary_search(tied, tip); });
}

const std::vector<Tip>& FaintCrossings::GetTiedCorners(const QORPolyOverlayTriangle& triangle) {
  // The corners are collected at the first request and kept by the address of the triangle, so
  // they hold as long as its patches stay the same.
  std::vector<Tip>& corners = _tiedCorners[&triangle];
  if (!corners.empty()) return corners;
  for (const QORPolyCopatch* side : triangle.Patches())
    for (int i = 0; i <= side->GetMate()->support->GetDimension(); ++i)
      corners.push_back(GetVertexKey(side->GetMate()->support, i));
  // The binary search in IsTiedNear needs the order, and removing duplicates needs it as well,
  // because neighbouring supports share corners.
  std::ranges::sort(corners);
  corners.erase(std::unique(corners.begin(), corners.end()), corners.end());
  return corners;
}

}  // namespace PolyOverlay
