// Gives every patch its winding pair: from what lies below it, across singular bars, and around vertices at
// which patches touch without a common bar.

#include <algorithm>
#include <iostream>

#include "FPOffsetDebug.h"
#include "FPOffsetExtractor.h"
#include "PolyExactShiftedZPoint.h"
#include "PolyExceptionHR.h"
#include "PolyOverlayExactVertexCache.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayFindTriangleBelow.h"
#include "PolyOverlayPredicates.h"
#include "PolyOverlayTipGeometry.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "QORBVHTree.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyGeodesicIntersector.h"
#include "QORPolyOverlayFace.h"

namespace Poly::FPOffset {

using PolyOverlay::OrientedTriangle;

namespace {

using Point = QORPolyOverlayExactPoint;

/// Whether one gets from the direction of one point to that of another, seen from the vertex, without meeting
/// any of its triangles on the way.
bool IsArcFree(const std::vector<OrientedTriangle>& around, const Point& from, const Point& to) {
  // Seen from the vertex, corner 0 of each triangle here, a triangle shrinks to the arc between
  // its corners 1 and 2. Touching end to end is allowed because the callers aim at corners of
  // these very triangles; any other contact blocks the way.
  QORPolyGeodesicIntersector intersector(around.front().GetExactPosition(0));
  return std::all_of(around.begin(), around.end(), [&](const OrientedTriangle& triangle) {
    const auto result =
        intersector.Intersect(from, to, triangle.GetExactPosition(1), triangle.GetExactPosition(2));
    return result == QORPolyGeodesicIntersector::Apart ||
           (result == QORPolyGeodesicIntersector::Touching && intersector.GetTouch().IsEndToEnd());
  });
}

}  // namespace

Point Extractor::GetPoint(int vertex) const { return _face.exact->GetVertexPoint(vertex); }

// Gives each triangle with the vertex as its corner 0, so that callers find the far ends of its
// two bars there in vertex[1] and vertex[2].
std::vector<OrientedTriangle> Extractor::GetTrianglesAround(int vertex) const {
  QORRawCollint numbers;
  ThrowIfFailed(_mesh.GetTriangleNeighborsOfVertex(vertex, numbers));
  std::vector<OrientedTriangle> triangles;
  for (const int triangle : numbers) {
    int corners[3];
    ThrowIfFailed(_mesh.GetTriangle(triangle, corners));
    triangles.emplace_back(&_face, triangle, corners,
                           static_cast<int>(std::find(corners, corners + 3, vertex) - corners));
  }
  return triangles;
}

// Sorts the triangles around the bar, beginning at the point. The first one bounds the sector in
// which the point lies, and the side returned is the one that looks into this sector.
Extractor::Side Extractor::GetSectorSide(int vertex, int other, const Point& point) const {
  const std::vector<OrientedTriangle> triangles = GetTrianglesOnBar(vertex, other);
  const PolyOverlay::TrianglesAroundBarOrder order(triangles, GetPoint(vertex), GetPoint(other), point);
  return {order[0].triangle, order[0].IsReversed()};
}

// Patches are numbered by the height of their lowest corner, so low ones tend to be settled before
// higher ones search down to them. Those already reached by spreading are skipped.
void Extractor::ProcessAllPatches() {
  constexpr int Faces = 2;
  if (!_overlay.IsExactArithmetic()) ThrowExceptionHR(E_FAIL);
  const auto tree = PolyOverlay::BuildOperandBVHTree(_overlay, Faces, PolyOverlay::AllOperands);
  if (!tree) ThrowExceptionHR(E_FAIL);
  for (int patch = 0; patch < std::ssize(_states); ++patch)
    if (!_states[patch]) ProcessPatches(*tree, patch);
}

void Extractor::ProcessPatches(const QORBVHTree& tree, int first) {
  PolyOverlay::FindTriangleBelow finder;
  finder.SetStopCondition([this](QORPolyOverlayFace*, int triangle) { return IsKnown(triangle); });
  finder.SetFilter([](QORPolyOverlayFace*, int) { return true; });
  // A patch stays on the stack until it is known: the search may slide off it and settle another one first.
  for (std::vector<int> stack{first}; !stack.empty();) {
    if (_states[stack.back()]) {
      stack.pop_back();
      continue;
    }
    QORPolyOverlayFace *face = &_face, *faceBelow = nullptr;
    int triangle = _patches.GetPatches()[stack.back()].refTriangle, vertex = 0, below = 0, orientation = 0;
    // The search may end at another triangle than the reference triangle it began with, so the
    // steps below work with the triangle and vertex it hands back.
    const HRESULT result = finder.Run(tree, face, triangle, vertex, faceBelow, below, orientation);
    ThrowIfFailed(result);
    if (faceBelow && !IsKnown(below)) {
      // With three patches, a fourth entry means that one of them waits twice, so the search would
      // go in circles.
      if (stack.size() > _states.size()) ThrowExceptionHR(E_FAIL);
      stack.push_back(_patches.PatchOfTriangle(below));
      continue;
    }
    // Failures have thrown by now. On a success other than S_OK there is no start from below, and
    // the pair has to come from known triangles around the vertex.
    if (result == S_OK) StartFromBelow(triangle, vertex, below);
    PropagateAroundVertex(vertex);
    // If this triangle stayed unknown, the same search would be repeated without end.
    if (!IsKnown(triangle)) ThrowExceptionHR(E_FAIL);
  }
}

// Takes the pair of the space right below the vertex, _outside if below is 0, and gives it to one
// side that looks into this space. One is enough, as Propagate spreads it. If no neighbour has a
// free arc from straight down, nothing is set here.
void Extractor::StartFromBelow(int triangle, int vertex, int below) {
  const Point point = GetPoint(vertex);
  WindingPair pair = _outside;
  if (below) {
    int v[3];
    ThrowIfFailed(_mesh.GetTriangle(below, v));
    const int side =
        PolyOverlay::ImplicitOrientation3D(GetPoint(v[0]), GetPoint(v[1]), GetPoint(v[2]), point);
    // A positive side picks the front of the triangle, as Trace calls it, a negative one the back.
    // A point in its plane tells neither.
    if (side == 0) ThrowExceptionHR(E_FAIL);
    pair = GetPair({below, side > 0});
  }

  // Only the direction counts, so any positive shift would do. A spread of 0 becomes 1, because a
  // point on the vertex itself has no direction.
  const double spread = PolyOverlay::GetTriangleVertexSpread(&_face, triangle, vertex);
  const Exact::ShiftedZPoint lowered(point, spread > 0 ? spread : 1);
  const Point down(&lowered);
  const std::vector<OrientedTriangle> around = GetTrianglesAround(vertex);
  for (const OrientedTriangle& candidate : around)
    for (const int other : {candidate.vertex[1], candidate.vertex[2]})
      if (IsArcFree(around, down, GetPoint(other)))
        return Propagate(GetSectorSide(vertex, other, down), pair);
}

void Extractor::PropagateAroundVertex(int vertex) {
  struct Edge {
    int other, triangle;
  };
  const std::vector<OrientedTriangle> around = GetTrianglesAround(vertex);
  std::vector<Edge> known, unknown;
  QORSetOfInt seen;
  // Insert returns S_OK only for a new number, so each bar is listed once, with the first triangle
  // found on it, whose state stands for the bar.
  for (const OrientedTriangle& triangle : around)
    for (const int other : {triangle.vertex[1], triangle.vertex[2]})
      if (seen.Insert(other) == S_OK)
        (IsKnown(triangle.triangle) ? known : unknown).push_back({other, triangle.triangle});

  // Two sides at the ends of a free arc look into the same space and share its pair. Say the bars
  // to 5 and 6 are known, those to 8 and 9 not: a free arc from 5 to 8 settles the patch at 8, and
  // spreading may settle 9 as well. Both then move to known and serve as sources in turn, which is
  // why known grows during the loop.
  for (std::size_t next = 0; next < known.size() && !unknown.empty(); ++next) {
    const int source = known[next].other;
    const Point from = GetPoint(source);
    for (const Edge& edge : unknown)
      if (const Point to = GetPoint(edge.other); !IsKnown(edge.triangle) && IsArcFree(around, from, to))
        Propagate(GetSectorSide(vertex, edge.other, from), GetPair(GetSectorSide(vertex, source, to)));
    const auto settled = std::stable_partition(unknown.begin(), unknown.end(),
                                               [this](const Edge& edge) { return !IsKnown(edge.triangle); });
    known.insert(known.end(), settled, unknown.end());
    unknown.erase(settled, unknown.end());
  }
}

void Extractor::Propagate(Side side, WindingPair pair) {
  if (SetPair(side, pair)) PropagateFromPatch(_patches.PatchOfTriangle(side.triangle));
}

// The first patch must have its pairs already, since they are read here. A patch joins the work
// only when SetPair returns true for it, which lets the spreading end.
void Extractor::PropagateFromPatch(int first) {
  for (std::vector<int> work{first}; !work.empty();) {
    const int patch = work.back();
    work.pop_back();
    if (IsTraceOn()) std::cout << "---StartFromPatch " << patch << '\n';
    for (const int index : _fansOfPatch[patch]) {
      const std::vector<Side>& fan = _fans[index];
      std::size_t start = 0;
      while (_patches.PatchOfTriangle(fan[start].triangle) != patch) ++start;
      // The last step comes back to the start, and checks that the pairs close up.
      for (std::size_t k = start; k < start + fan.size(); ++k) {
        // The other side of one triangle and the listed side of the next look into the same
        // sector, so they share a pair. In a fan of four with start 2, the steps are 2 to 3, 3 to
        // 0, 0 to 1 and 1 to 2.
        const Side before = fan[k % fan.size()], next = fan[(k + 1) % fan.size()];
        if (IsTraceOn()) Trace(before.triangle);
        if (SetPair(next, GetPair(before.GetOther())))
          work.push_back(_patches.PatchOfTriangle(next.triangle));
      }
    }
  }
}

void Extractor::Trace(int triangle) const {
  // Reads both sides, so the pairs must be set: the caller's triangle belongs to the starting
  // patch or was handled one step before.
  const WindingPair front = GetPair({triangle, true}), back = GetPair({triangle, false});
  std::cout << "Patch_" << _patches.PatchOfTriangle(triangle) << " from T_" << triangle
            << " relPOri= " << RelativeOrientation(triangle) << " [" << front.solid << "," << front.blocks
            << "] [" << back.solid << "," << back.blocks << "] " << '\n';
}

}  // namespace Poly::FPOffset
