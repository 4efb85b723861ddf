// First values for a shell that nothing has reached: from the triangle below one of its vertices, the seed,
// or from resolved triangles that meet it there.
//
// A seed can be useless where an operand touches itself without the records knowing. That is no failure:
// these functions then resolve nothing, and another way or another triangle is tried.

#include <algorithm>
#include <cmath>

#include "PolyExactShiftedZPoint.h"
#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayPredicates.h"
#include "PolyOverlaySeeding.h"
#include "PolyOverlayTipGeometry.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "QORBVHTree.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayWNPropagator.h"

using namespace PolyOverlay;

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
    const int jump = GetTriangleFirstWNOrSign(t.face, t.triangle, t.face->operand->index);
    return std::pair(-t.orientation * jump, Triangle(t.face, t.triangle));
  };
  return rank(a) < rank(b);
}

/// The same order along one vertical line, for triangles on plain positions. It also holds for two that cross
/// elsewhere, as the neighbours of a folded sliver do.
bool IsBelowAt(const QORMathPoint& point, const ProjectedTriangle& a, const ProjectedTriangle& b) {
  QORMathPoint p[3], q[3];
  a.face->mesh->GetTrianglePoints(a.triangle, p[0], p[1], p[2]);
  b.face->mesh->GetTrianglePoints(b.triangle, q[0], q[1], q[2]);
  const int heightOfB =
      QORPolyExactArithmetic(QORPolyExactArithmetic::Floating).CompareTrianglesAlongVerticalRay(point, p, q);
  return heightOfB != 0 ? heightOfB > 0 : IsBelow(a, b);
}

/// Returns true if the triangle is so thin that rounding decides which way it looks. It may be folded under
/// its neighbours, which then cross each other.
bool IsSliver(const OrientedTriangle& triangle) {
  constexpr double RoundingsOfACoordinate = 0x1p-42;  // a thousand units in the last place
  const QORMathPoint a = triangle.GetPosition(0), b = triangle.GetPosition(1), c = triangle.GetPosition(2);
  double largest = 0;
  for (const QORMathPoint& corner : {a, b, c})
    largest = std::max({largest, std::abs(corner.x), std::abs(corner.y), std::abs(corner.z)});
  const double longest = std::max({a.DistanceTo(b), b.DistanceTo(c), c.DistanceTo(a)});
  return ((b - a) ^ (c - a)).Norm() <= RoundingsOfACoordinate * largest * longest;
}

}  // namespace

std::vector<OrientedTriangle> QORPolyOverlayWNPropagator::CollectFan(Face* face, int seedVertex) const {
  std::vector<OrientedTriangle> fan;
  for (const OrientedTriangle& around : CoTipIterator(face, seedVertex))
    if (Accepts(around.face, around.triangle)) fan.push_back(around);
  return fan;
}

/// Resolves the triangles on the stack, each after the one below it. Gives up, with S_FALSE, at one that it
/// cannot.
HRESULT QORPolyOverlayWNPropagator::ProcessStack(std::vector<Triangle>& stack) {
  while (!stack.empty()) {
    const Triangle start = stack.back();
    Face* const startFace = _overlay.GetFace(start.cellId);
    if (IsResolved(startFace, start.triangle)) {
      stack.pop_back();
      continue;
    }

    Face* face = startFace;
    Face* faceBelow = nullptr;
    int triangle = start.triangle, seedVertex = 0, triangleBelow = 0, orientationBelow = 0;
    const HRESULT found =
        _triangleTree
            ? _finder.FindSeedVertexAndTriangleBelow(*_triangleTree, face, triangle, seedVertex, faceBelow,
                                                     triangleBelow, orientationBelow)
            : _finder.Run(*_faceTree, face, triangle, seedVertex, faceBelow, triangleBelow, orientationBelow);
    if (faceBelow && !IsResolved(faceBelow, triangleBelow)) {
      stack.emplace_back(faceBelow, triangleBelow);  // its seed is lower, so this ends
      continue;
    }

    const std::size_t nbResolvedBefore = _nbResolved;
    HRESULT code = S_OK;
    const bool isSeedDoubtful =
        _avoidsSlivers && SUCCEEDED(found) && std::ranges::any_of(CollectFan(face, seedVertex), IsSliver);
    if (isSeedDoubtful) {
      if (IsSliver(OrientedTriangle(startFace, start.triangle, 0))) return S_FALSE;
    } else if (found == S_OK)
      code =
          PropagateFromTriangleBelow(face, triangle, seedVertex, faceBelow, triangleBelow, orientationBelow);
    else if (found == S_FALSE)
      code = PropagateAroundSeedVertex(face, seedVertex);
    if (SUCCEEDED(code) && _nbResolved == nbResolvedBefore)
      code = PropagateAlongRay(startFace, start.triangle);
    if (FAILED(code)) return code;
    if (_nbResolved == nbResolvedBefore) return S_FALSE;
  }
  return S_OK;
}

HRESULT QORPolyOverlayWNPropagator::PropagateFromTriangleBelow(Face* face, int triangle, int seedVertex,
                                                               Face* faceBelow, int triangleBelow,
                                                               int orientationBelow) {
  Region region = GetUnboundedRegion();
  if (faceBelow) ReadRegion(faceBelow, triangleBelow, orientationBelow > 0 ? Back : Front, region);

  // A point in the direction of that region. Only the direction counts, but rounding must not undo the step.
  const Point seed = GetVertexHandle(face, seedVertex);
  const QORMathPoint position = GetCellVertexPosition(face, seedVertex);
  const double step = std::max({GetTriangleVertexSpread(face, triangle, seedVertex), std::abs(position.z),
                                std::numeric_limits<double>::min()});
  const zul::SharedPtr<Poly::Exact::Point> lowered =
      seed.tag ? Poly::Exact::CreateShiftedZPoint(seed, step) : nullptr;
  const Point down = lowered ? Point(lowered.get()) : Point(position - QORMathVector(0, 0, step));

  const std::vector<OrientedTriangle> fan = CollectFan(face, seedVertex);
  Intersector view(seed);
  for (std::size_t i = 0; i < 2 * fan.size(); ++i) {
    const SeedEdgeRecord bar = BarOfFan(fan[i / 2], 1 + i % 2);
    if (view.ArePointsAndOriginColinear(down, bar.otherEnd)) continue;
    const HRESULT hidden = IsCoTipEdgeHidden(fan, view, down, bar);
    if (FAILED(hidden)) return S_FALSE;
    if (hidden) continue;
    HRESULT code = ProcessBar(bar, seed, down, region);
    if (SUCCEEDED(code)) code = ProcessPendingElements();
    return FAILED(code) ? code : PropagateAroundSeedVertex(face, seedVertex);
  }
  return S_FALSE;
}

/// Carries the numbers from the resolved triangles at a vertex to the shells that meet them only there.
HRESULT QORPolyOverlayWNPropagator::PropagateAroundSeedVertex(Face* face, int seedVertex) {
  const std::vector<OrientedTriangle> fan = CollectFan(face, seedVertex);
  const auto isResolved = [&](const SeedEdgeRecord& bar) { return IsResolved(bar.face, bar.triangle); };
  std::vector<SeedEdgeRecord> known, pending;
  KeySet<Bar> seen;
  for (std::size_t i = 0; i < 2 * fan.size(); ++i) {
    const SeedEdgeRecord bar = BarOfFan(fan[i / 2], 1 + i % 2);
    if (seen.Insert(Bar(bar.face, bar.seedVertex, bar.otherVertex)) == S_OK)
      (isResolved(bar) ? known : pending).push_back(bar);
  }

  const Point seed = GetVertexHandle(face, seedVertex);
  Intersector view(seed);
  for (std::size_t i = 0; i < known.size() && !pending.empty(); ++i) {
    for (const SeedEdgeRecord& unknown : pending) {
      if (isResolved(unknown) || !AreInSight(fan, view, known[i], unknown)) continue;
      if (const HRESULT code = CarryAcrossFan(seed, known[i], unknown); FAILED(code)) return code;
    }
    std::copy_if(pending.begin(), pending.end(), std::back_inserter(known), isResolved);
    std::erase_if(pending, isResolved);
  }
  return S_OK;
}

/// The two bars border on one region, in which each is seen from the other.
HRESULT QORPolyOverlayWNPropagator::CarryAcrossFan(const Point& seed, const SeedEdgeRecord& known,
                                                   const SeedEdgeRecord& unknown) {
  Region region;
  HRESULT code = GetWindingNumbersAroundBar(known, seed, unknown.otherEnd, region);
  if (code == S_OK) code = ProcessBar(unknown, seed, known.otherEnd, region);
  return FAILED(code) ? code : ProcessPendingElements();
}

/// Reads the region beside a resolved bar that holds the reference point.
HRESULT QORPolyOverlayWNPropagator::GetWindingNumbersAroundBar(const SeedEdgeRecord& bar, const Point& seed,
                                                               const Point& reference, Region& region) {
  CollectBarList(bar.face, bar.seedVertex, bar.otherVertex, 0);
  if (_barList.empty()) return S_FALSE;
  const OrientedTriangle first = TrianglesAroundBarOrder(_barList, seed, bar.otherEnd, reference)[0];
  ReadRegion(first.face, first.triangle, first.IsReversed() ? Back : Front, region);
  return S_OK;
}

/// The last resort, which needs no vertex: climbs the vertical line through the middle of the triangle, from
/// below everything up to the triangle, and resolves what it meets.
HRESULT QORPolyOverlayWNPropagator::PropagateAlongRay(Face* face, int triangle) {
  QORMathPoint a, b, c;
  face->mesh->GetTrianglePoints(triangle, a, b, c);
  QORMathPoint top = a + ((b - a) + (c - a)) * (1.0 / 3);
  top.z = std::max({a.z, b.z, c.z});
  const VerticalLine line = {Point(top)};
  const ProjectedTriangle target(face, triangle);
  if (!target.IsMetBy(line)) return S_FALSE;

  std::vector<ProjectedTriangle> candidates;
  constexpr double noFloor = FindTriangleBelow::NoFloor;
  const HRESULT searched = _triangleTree ? _finder.FindCandidates(*_triangleTree, top, noFloor, candidates)
                                         : _finder.FindCandidates(*_faceTree, top, noFloor, candidates);
  if (FAILED(searched)) return searched;
  const auto isBelow = [&](const ProjectedTriangle* p, const ProjectedTriangle* q) {
    return _overlay.IsExactArithmetic() ? IsBelow(*p, *q) : IsBelowAt(top, *p, *q);
  };
  std::vector<const ProjectedTriangle*> met;
  for (const ProjectedTriangle& other : candidates)
    if (other.IsMetBy(line) && isBelow(&other, &target)) met.push_back(&other);
  // This sort stays within its bounds also where crossing triangles have no true order.
  std::stable_sort(met.begin(), met.end(), isBelow);
  met.push_back(&target);

  Region region = GetUnboundedRegion();
  for (const ProjectedTriangle* crossed : met) {
    const Side underside = crossed->orientation > 0 ? Front : Back;
    if (!IsResolved(crossed->face, crossed->triangle)) {
      if (_numbersVolumes) SetVolumeIndex(crossed->face, crossed->triangle, underside, region.volume);
      HRESULT code = SetTriangleWindingNumbers(crossed->face, crossed->triangle, underside, region);
      if (SUCCEEDED(code)) code = ProcessPendingElements();
      if (FAILED(code)) return code;
    }
    ReadRegion(crossed->face, crossed->triangle, Opposite(underside), region);
  }
  return S_OK;
}
