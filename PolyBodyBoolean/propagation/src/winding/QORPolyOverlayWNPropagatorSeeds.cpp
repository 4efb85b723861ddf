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

    if (const HRESULT code = PrepareRay(); FAILED(code)) return code;
    Face* face = startFace;
    Face* faceBelow = nullptr;
    int triangle = start.triangle, seedVertex = 0, triangleBelow = 0, orientationBelow = 0;
    const HRESULT found =
        _triangleTree ? _finder.FindSeedVertexAndTriangleBelow(*_triangleTree, face, triangle, seedVertex,
                                                               faceBelow, triangleBelow, orientationBelow)
        : _faceTree
            ? _finder.Run(*_faceTree, face, triangle, seedVertex, faceBelow, triangleBelow, orientationBelow)
            : _finder.Run(_overlay, face, triangle, seedVertex, faceBelow, triangleBelow, orientationBelow);
    if (faceBelow && !IsResolved(faceBelow, triangleBelow)) {
      stack.emplace_back(faceBelow, triangleBelow);  // its seed is lower, so this ends
      continue;
    }

    const std::size_t nbResolvedBefore = _nbResolved;
    HRESULT code = S_OK;
    const bool isSeedDoubtful =
        _avoidsDoubts && SUCCEEDED(found) && std::ranges::any_of(CollectFan(face, seedVertex), IsSliver);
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

  const SeedView view(face, triangle, seedVertex);
  const std::optional<SeedEdgeRecord> bar = view.FindBarSeenFromBelow(CollectFan(face, seedVertex));
  if (!bar || (_avoidsDoubts && _shellTolerance > 0 && EntersOverlap(*bar, view.seed, view.down, region)))
    return S_FALSE;
  HRESULT code = ProcessBar(*bar, view.seed, view.down, region);
  if (SUCCEEDED(code)) code = ProcessPendingElements();
  return FAILED(code) ? code : PropagateAroundSeedVertex(face, seedVertex);
}

/// Returns true if the shell at the seed would lie in another shell of its operand, or turned over outside
/// all of them.
bool QORPolyOverlayWNPropagator::EntersOverlap(const SeedEdgeRecord& bar, const Point& seed,
                                               const Point& reference, const Region& region) {
  CollectBarList(bar.face, bar.seedVertex, bar.otherVertex, 0);
  if (_barList.empty()) return false;
  const OrientedTriangle first = TrianglesAroundBarOrder(_barList, seed, bar.otherEnd, reference)[0];
  return EntersOverlap(first.face, first.triangle, first.IsReversed() ? Back : Front, region);
}

bool QORPolyOverlayWNPropagator::EntersOverlap(Face* face, int triangle, Side side,
                                               const Region& region) const {
  return std::ranges::any_of(GetOperandsAt(face, triangle, region), [&](int operand) {
    const int jump = GetTriangleFirstWN(face, triangle, operand);
    const int beyond = region.Get(operand) + (side == Back ? jump : -jump);
    return jump != 0 && beyond != 0 && beyond != 1;
  });
}

/// Carries the numbers from the resolved triangles at a vertex to the shells that meet them only there.
HRESULT QORPolyOverlayWNPropagator::PropagateAroundSeedVertex(Face* face, int seedVertex) {
  const Point seed = GetVertexHandle(face, seedVertex);
  return CarryThroughFan(
      CollectFan(face, seedVertex), seed,
      [&](const SeedEdgeRecord& bar) { return IsResolved(bar.face, bar.triangle); },
      [&](const SeedEdgeRecord& known, const SeedEdgeRecord& unknown) {
        return CarryAcrossFan(seed, known, unknown);
      });
}

/// The two bars border on one region, in which each is seen from the other.
HRESULT QORPolyOverlayWNPropagator::CarryAcrossFan(const Point& seed, const SeedEdgeRecord& known,
                                                   const SeedEdgeRecord& unknown) {
  Region region;
  HRESULT code = GetWindingNumbersAroundBar(known, seed, unknown.otherEnd, region);
  if (_parting != Nowhere && _avoidsDoubts && code == S_OK &&
      EntersOverlap(unknown, seed, known.otherEnd, region))
    return S_FALSE;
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
/// below everything up to the triangle, and resolves what it meets. Shells of one operand that overlap by no
/// more than the tolerance are taken as if they only touched. That is wrong where a single shell has folded
/// over, so such lines come last.
HRESULT QORPolyOverlayWNPropagator::PropagateAlongRay(Face* face, int triangle) {
  if (const HRESULT code = PrepareRay(); FAILED(code)) return code;
  const auto search = [&](const QORMathPoint& top, std::vector<ProjectedTriangle>& candidates) {
    constexpr double noFloor = FindTriangleBelow::NoFloor;
    return _triangleTree ? _finder.FindCandidates(*_triangleTree, top, noFloor, candidates)
           : _faceTree   ? _finder.FindCandidates(*_faceTree, top, noFloor, candidates)
                         : _finder.FindCandidates(_overlay, top, noFloor, candidates);
  };
  std::vector<ProjectedTriangle> met;
  if (const HRESULT code = ClimbToTriangle(face, triangle, search, met, _shellTolerance); code != S_OK)
    return code;

  QORMathPoint corners[3];
  face->mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
  const QORMathPoint middle =
      corners[0] + ((corners[1] - corners[0]) + (corners[2] - corners[0])) * (1.0 / 3);
  const auto getUnderside = [](const ProjectedTriangle& crossed) {
    return crossed.orientation > 0 ? Front : Back;
  };
  Region region = GetUnboundedRegion();
  for (auto next = met.begin(); next != met.end() && !IsResolved(face, triangle); ++next) {
    const auto entersOverlap = [&](const ProjectedTriangle& crossed) {
      return EntersOverlap(crossed.face, crossed.triangle, getUnderside(crossed), region);
    };
    if (_shellTolerance > 0 && entersOverlap(*next)) {
      if (_avoidsOverlaps) return S_FALSE;
      const auto other = std::find_if(next + 1, met.end(), [&](const ProjectedTriangle& above) {
        return GetGapOnLine(middle, *next, above) <= _shellTolerance && !entersOverlap(above);
      });
      if (other != met.end()) std::rotate(next, other, other + 1);
    }
    const ProjectedTriangle& crossed = *next;
    const Side underside = getUnderside(crossed);
    if (!IsResolved(crossed.face, crossed.triangle)) {
      if (_numbersVolumes) SetVolumeIndex(crossed.face, crossed.triangle, underside, region.volume);
      HRESULT code = SetTriangleWindingNumbers(crossed.face, crossed.triangle, underside, region);
      if (SUCCEEDED(code)) code = ProcessPendingElements();
      if (FAILED(code)) return code;
    }
    ReadRegion(crossed.face, crossed.triangle, Opposite(underside), region);
  }
  return S_OK;
}
