/*
 * Supplies the geometry for giving a shell its first winding numbers and for carrying them around
 * a vertex. Around a seed, directions are compared as arcs seen from it: SeedView finds a bar that
 * can be seen from straight below, and CarryThroughFan passes results from bar to bar wherever no
 * triangle comes between. ClimbToTriangle works along a vertical line instead and lists the
 * triangles under a target in order from the bottom up. Heights that tie are ordered by winding
 * jump and key.
 */
#include "PolyOverlaySeeding.h"

#include <algorithm>
#include <limits>

#include "PolyExactShiftedZPoint.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayExactVertexCache.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayTipGeometry.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

using Intersector = QORPolyGeodesicIntersector;

/// The bar from the seed, at which the triangle begins, to its corner 1 or 2.
SeedEdgeRecord BarOfFan(const OrientedTriangle& around, int corner) {
  return {around.face, around.vertex[0], around.vertex[corner], around.triangle,
          around.GetExactPosition(corner)};
}

/// Returns true if no triangle of the fan comes between two of its bars.
bool AreInSight(std::span<const OrientedTriangle> fan, Intersector& view, const SeedEdgeRecord& a,
                const SeedEdgeRecord& b) {
  return std::all_of(fan.begin(), fan.end(), [&](const OrientedTriangle& around) {
    const int meeting =
        view.Intersect(a.otherEnd, b.otherEnd, around.GetExactPosition(1), around.GetExactPosition(2));
    return meeting == Intersector::Apart ||
           (meeting == Intersector::Touching && view.GetTouch().IsEndToEnd());
  });
}

/// The order from the bottom up. Of two triangles that lie on each other, one that closes a solid upwards
/// comes first: two shells that touch face to face have a gap of no width between them, and do not overlap.
bool IsBelow(const ProjectedTriangle& a, const ProjectedTriangle& b) {
  if (const int height = CompareHeights(a, b)) return height < 0;
  const auto rank = [](const ProjectedTriangle& t) {
    // With a jump of 1, orientation 1 gives the rank -1 and comes before orientation -1 with the
    // rank 1. The key decides between equal ranks, so two different triangles never tie.
    const int jump = GetTriangleFirstWNOrSign(t.face, t.triangle, t.face->operand->index);
    return std::pair(-t.orientation * jump, Triangle(t.face, t.triangle));
  };
  return rank(a) < rank(b);
}

}  // namespace

QORPolyOverlayExactPoint GetVertexHandle(QORPolyOverlayFace* face, int vertex) {
  // Only the face and vertex 0 are filled in, so no other corner of this triangle may be asked
  // for.
  OrientedTriangle corner;
  corner.face = face;
  corner.vertex[0] = vertex;
  return corner.GetExactPosition(0);
}

bool AreTipsCoinciding(const QORPolyOverlayFace* faceA, int a, const QORPolyOverlayFace* faceB, int b) {
  if (MakeTipKey(faceA, a) == MakeTipKey(faceB, b)) return true;
  const QORPolyOverlayTip* const tipA = faceA->GetTip(a);
  const QORPolyOverlayTip* const tipB = faceB->GetTip(b);
  // Two vertices with different keys can coincide only if both have tips and the overlay knows a
  // point that links them.
  return tipA && tipB && faceA->GetOverlay().FindPoint(tipA, tipB);
}

// The result is 0 for visible, 1 for hidden or a failure. Since 1 is no failure code, callers must
// check FAILED first and then the value.
HRESULT IsCoTipEdgeHidden(std::span<const OrientedTriangle> fan, QORPolyGeodesicIntersector& view,
                          const QORPolyOverlayExactPoint& from, const SeedEdgeRecord& bar) {
  constexpr HRESULT visible = 0, hidden = 1;
  for (const OrientedTriangle& around : fan) {
    const int meeting =
        view.Intersect(from, bar.otherEnd, around.GetExactPosition(1), around.GetExactPosition(2));
    if (meeting < 0) return E_FAIL;
    if (meeting == Intersector::Crossing) return hidden;
    if (meeting == Intersector::Apart) continue;
    const Intersector::Touch& touch = view.GetTouch();
    // The arc is touched somewhere between its ends, so the triangle reaches into the view.
    if (touch.endOfFirst == Intersector::Touch::NoEnd) return hidden;
    // Here the far end of the arc meets a corner of the triangle. Ends 0 and 1 of the second arc
    // are corners 1 and 2, hence the + 1. If that corner is another tip than the bar's, two bars
    // leave the seed in one direction and cannot be told apart.
    if (touch.endOfFirst == 1 && touch.IsEndToEnd() &&
        !AreTipsCoinciding(around.face, around.vertex[touch.endOfSecond + 1], bar.face, bar.otherVertex))
      return E_FAIL;
  }
  return visible;
}

SeedView::SeedView(QORPolyOverlayFace* face, int triangle, int seedVertex)
    : seed(GetVertexHandle(face, seedVertex)) {
  // Only the direction counts, but rounding must not undo the step.
  const QORMathPoint position = GetCellVertexPosition(face, seedVertex);
  // With z = 1e20 and a spread of 1, taking off 1 would round back to 1e20, while a step of 1e20
  // gives 0. The smallest normal number covers the case where both are 0.
  const double step = std::max({GetTriangleVertexSpread(face, triangle, seedVertex), std::abs(position.z),
                                std::numeric_limits<double>::min()});
  if (seed.tag) _lowered = Poly::Exact::CreateShiftedZPoint(seed, step);
  // The point below refers to the shifted point that _lowered owns, so _lowered has to be set
  // first and must live as long.
  down = _lowered ? QORPolyOverlayExactPoint(_lowered.get())
                  : QORPolyOverlayExactPoint(position - QORMathVector(0, 0, step));
}

std::optional<SeedEdgeRecord> SeedView::FindBarSeenFromBelow(std::span<const OrientedTriangle> fan) const {
  Intersector view(seed);
  for (std::size_t i = 0; i < 2 * fan.size(); ++i) {
    const SeedEdgeRecord bar = BarOfFan(fan[i / 2], 1 + i % 2);
    // A bar that runs straight up or down spans no proper arc with the direction down.
    if (view.ArePointsAndOriginColinear(down, bar.otherEnd)) continue;
    const HRESULT hidden = IsCoTipEdgeHidden(fan, view, down, bar);
    // A failure ends the search, and the caller gets no bar, just as when all of them are hidden.
    if (FAILED(hidden)) break;
    if (!hidden) return bar;
  }
  return std::nullopt;
}

HRESULT CarryThroughFan(std::span<const OrientedTriangle> fan, const QORPolyOverlayExactPoint& seed,
                        Poly::FunctionRef<bool(const SeedEdgeRecord&)> isResolved,
                        Poly::FunctionRef<HRESULT(const SeedEdgeRecord&, const SeedEdgeRecord&)> carry) {
  std::vector<SeedEdgeRecord> known, pending;
  KeySet<Bar> seen;
  // Each triangle gives two bars: i = 5 is corner 2 of triangle 2. Neighbours share bars, so the
  // key set lets each one in once.
  for (std::size_t i = 0; i < 2 * fan.size(); ++i) {
    const SeedEdgeRecord bar = BarOfFan(fan[i / 2], 1 + i % 2);
    if (seen.Insert(Bar(bar.face, bar.seedVertex, bar.otherVertex)) == S_OK)
      (isResolved(bar) ? known : pending).push_back(bar);
  }

  Intersector view(seed);
  // The list of known bars grows during the loop, so results spread outwards step by step. Bars
  // that are in sight of no known bar stay unresolved, and the result is still S_OK.
  for (std::size_t i = 0; i < known.size() && !pending.empty(); ++i) {
    for (const SeedEdgeRecord& unknown : pending) {
      if (isResolved(unknown) || !AreInSight(fan, view, known[i], unknown)) continue;
      if (const HRESULT code = carry(known[i], unknown); FAILED(code)) return code;
    }
    // Copying must come before erasing, and both wait until the inner loop no longer refers to
    // elements of the two lists.
    std::copy_if(pending.begin(), pending.end(), std::back_inserter(known), isResolved);
    std::erase_if(pending, isResolved);
  }
  return S_OK;
}

// This order also holds for two triangles that cross elsewhere, as the neighbours of a folded sliver do.
bool IsBelowOnLine(const QORMathPoint& point, const ProjectedTriangle& a, const ProjectedTriangle& b) {
  QORMathPoint p[3], q[3];
  a.face->mesh->GetTrianglePoints(a.triangle, p[0], p[1], p[2]);
  b.face->mesh->GetTrianglePoints(b.triangle, q[0], q[1], q[2]);
  // A positive value means that b is higher. Only a tie goes on to the rank.
  const int heightOfB =
      QORPolyExactArithmetic(QORPolyExactArithmetic::Floating).CompareTrianglesAlongVerticalRay(point, p, q);
  return heightOfB != 0 ? heightOfB > 0 : IsBelow(a, b);
}

HRESULT ClimbToTriangle(QORPolyOverlayFace* face, int triangle, VerticalSearch search,
                        std::vector<ProjectedTriangle>& met, double slack) {
  QORMathPoint a, b, c;
  face->mesh->GetTrianglePoints(triangle, a, b, c);
  // The line goes through the centroid: corners (0,0,0), (3,0,0) and (0,3,6) give x = y = 1. It
  // starts at the highest corner, 6, raised by twice the slack to take in triangles slightly above
  // the target.
  QORMathPoint top = a + ((b - a) + (c - a)) * (1.0 / 3);
  top.z = std::max({a.z, b.z, c.z}) + 2 * slack;
  const VerticalLine line = {QORPolyOverlayExactPoint(top)};
  const ProjectedTriangle target(face, triangle);
  // A target that the line misses, such as an upright one, has no place in the order.
  if (!target.IsMetBy(line)) return S_FALSE;

  met.clear();
  if (const HRESULT code = search(top, met); FAILED(code)) return code;
  const bool isExact = face->GetOverlay().IsExactArithmetic();
  const auto isBelow = [&](const ProjectedTriangle& p, const ProjectedTriangle& q) {
    return isExact ? IsBelow(p, q) : IsBelowOnLine(top, p, q);
  };
  const auto isTarget = [&](const ProjectedTriangle& other) {
    return other.face == face && other.triangle == triangle;
  };
  // The target is taken out here and put back once at the end, whether or not the search has found
  // it. Triangles above it stay only if there is a slack and their gap is within it.
  std::erase_if(met, [&](const ProjectedTriangle& other) {
    if (isTarget(other) || !other.IsMetBy(line)) return true;
    return !isBelow(other, target) && !(slack > 0 && GetGapOnLine(top, target, other) <= slack);
  });
  // This sort stays within its bounds also where crossing triangles have no true order.
  const auto above = std::stable_partition(
      met.begin(), met.end(), [&](const ProjectedTriangle& other) { return isBelow(other, target); });
  std::stable_sort(met.begin(), above, isBelow);
  std::stable_sort(above, met.end(), isBelow);
  // Sorting moves elements but keeps the iterator valid, so the target lands between those below
  // and those above.
  met.insert(above, target);
  return S_OK;
}

// Both triangles must not be upright, as their planes are divided by normal.z. ClimbToTriangle
// ensures this by dropping what the line misses before it asks for a gap.
double GetGapOnLine(const QORMathPoint& point, const ProjectedTriangle& a, const ProjectedTriangle& b) {
  double height[2], flatness = 0;
  for (const int i : {0, 1}) {
    const ProjectedTriangle& triangle = i == 0 ? a : b;
    QORMathPoint p, q, r;
    triangle.face->mesh->GetTrianglePoints(triangle.triangle, p, q, r);
    const QORMathVector normal = (q - p) ^ (r - p);
    height[i] = p.z - ((point.x - p.x) * normal.x + (point.y - p.y) * normal.y) / normal.z;
    flatness = std::max(flatness, std::abs(normal.z) / normal.Norm());
  }
  // The vertical gap is scaled by the flatter of the two planes. Two parallel planes at 45 degrees
  // with a vertical gap of 2 are 1.41 apart; if one is level, the factor is 1.
  return std::abs(height[0] - height[1]) * flatness;
}

}  // namespace PolyOverlay
