/*
 * Handles curves whose nodes hold one tip on each of two sheets, together with the sets of
 * triangles beside them. Curves are read from a linked list, measured, split at the middle of a
 * segment or taken apart into loops without repeated nodes. buildSideRegions seeds a region on
 * either side of the curve on both sheets and floods it up to a barrier or a count; other
 * functions then test regions for closure, area, distance and overlap. Bars are keyed by their two
 * tips in sorted order, so the direction of travel does not matter.
 */
#include "PolyOverlayGapCurves.h"

#include <algorithm>
#include <deque>

#include "PolyOverlayContactTriangleRefiner.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMeshImpl.h"

namespace PolyOverlay {

namespace {

std::array<Tip, 3> GetCorners(const QORPolyBodyOverlay& overlay, const Triangle& triangle) {
  std::array<Tip, 3> corners;
  GetTriangleTipHandles(overlay, triangle, corners.data());
  return corners;
}

struct Side {
  Tip from, to;
  EdgeTriangles triangles;  ///< on this side, the given one among them
};

std::array<Side, 3> GetSides(const QORPolyBodyOverlay& overlay, const Triangle& triangle) {
  Bar bars[3];
  Tip tips[3];
  std::array<Side, 3> sides;
  if (FAILED(GetTriangleTipAndBarHandles(overlay, triangle, bars, tips))) return sides;
  for (int i = 0; i < 3; ++i) sides[i] = {tips[i], tips[(i + 1) % 3], EdgeTriangles(overlay, bars[i])};
  return sides;
}

std::array<QORMathPoint, 3> GetPositions(const QORPolyBodyOverlay& overlay, const Triangle& triangle) {
  std::array<QORMathPoint, 3> positions;
  GetTrianglePositions(overlay, triangle, positions.data());
  return positions;
}

// Measures from the centre of each triangle only, so the result is an estimate. It is capped at
// the radius, which also stands for a centre without a closest point, and the search stops once
// the cap is reached. An empty `from` gives 0.
double triangleSetDirectedDistance(const QORPolyBodyOverlay& overlay, const Region& from, const Region& to,
                                   double radius) {
  const MeshDistanceQuery surface(overlay, to, radius);
  double farthest = 0;
  for (const Triangle& triangle : from) {
    const auto corners = GetPositions(overlay, triangle);
    const QORMathPoint middle = corners[0] + ((corners[1] - corners[0]) + (corners[2] - corners[0])) / 3;
    const auto closest = surface.ClosestPoint(middle);
    farthest = std::max(farthest, closest ? middle.DistanceTo(*closest) : radius);
    if (farthest >= radius) return radius;
  }
  return farthest;
}

}  // namespace

GapCurve MakeGapCurve(const QORPolyIndexLinkedList& curve) {
  GapCurve nodes;
  for (int node = curve.GetHead(); node != 0; node = curve.GetNext(node)) {
    const QORPolyCopoint* const side = curve.Get(node);
    nodes.push_back({Tip(side->support->AsTip()), Tip(side->GetMate()->support->AsTip())});
  }
  return nodes;
}

std::vector<Triangle> GetTrianglesOnBar(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b) {
  std::vector<Triangle> triangles;
  // Without this test every triangle around the tip would count, as each has the tip for a corner.
  // A sheet on which a segment stands still thus has no triangles on it.
  if (a == b) return triangles;
  for (const OrientedTriangle& around : TipTriangleIterator(overlay, a))
    if (const auto corners = GetCorners(overlay, around.GetKey());
        std::count(corners.begin(), corners.end(), b) > 0)
      triangles.push_back(around.GetKey());
  return triangles;
}

// Asking with a and b swapped gives the triangle on the other side of the bar, as neighbours that
// turn alike run along it in opposite directions.
std::optional<Triangle> GetTriangleOnBar(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b) {
  for (const Triangle& triangle : GetTrianglesOnBar(overlay, a, b)) {
    const auto corners = GetCorners(overlay, triangle);
    for (int i = 0; i < 3; ++i)
      if (corners[i] == a && corners[(i + 1) % 3] == b) return triangle;
  }
  return std::nullopt;
}

bool HasFreeBar(const QORPolyBodyOverlay& overlay, const Triangle& triangle) {
  return std::ranges::any_of(GetSides(overlay, triangle),
                             [](const Side& side) { return side.triangles.GetCount() < 2; });
}

double segmentLength(const QORPolyBodyOverlay& overlay, const GapCurve& curve, std::size_t node) {
  const auto length = [&](int sheet) {
    return GetTipHandlePosition(overlay, curve[node][sheet])
        .DistanceTo(GetTipHandlePosition(overlay, GetSuccessor(curve, node)[sheet]));
  };
  return std::max(length(0), length(1));
}

double meanSegmentLength(const QORPolyBodyOverlay& overlay, const GapCurve& curve) {
  double mean = 0;
  // Dividing inside the loop lets an empty curve yield 0 rather than a division by zero.
  for (std::size_t node = 0; node < curve.size(); ++node)
    mean += segmentLength(overlay, curve, node) / static_cast<double>(curve.size());
  return mean;
}

bool isSegmentSplit(const SplitBars& splits, const GapCurve& curve, std::size_t node) {
  const GapNode &from = curve[node], &to = GetSuccessor(curve, node);
  return splits.contains(std::minmax(from[0], to[0])) || splits.contains(std::minmax(from[1], to[1]));
}

// Puts a node between this one and its successor, so later nodes move up by one index. A curve may
// use a bar twice, say from A to B and later from B to A. The first time splits the bar and
// records its midpoint; the second finds that under the same sorted key, when no bar from A to B
// is left to split.
HRESULT splitSegment(QORPolyBodyOverlay& overlay, GapCurve& curve, std::size_t node, SplitBars& splits) {
  GapNode middle = curve[node];
  for (const int sheet : {0, 1}) {
    const Tip& next = GetSuccessor(curve, node)[sheet];
    if (middle[sheet] == next) continue;
    const auto [split, isNew] = splits.try_emplace(std::minmax(middle[sheet], next));
    if (isNew) {
      QORPolyOverlayBar* const bar =
          FindBarBetweenTips(GetOrCreateTip(overlay, middle[sheet]), GetOrCreateTip(overlay, next));
      QORPolyOverlayTip* tip = nullptr;
      if (const HRESULT code = bar ? SplitBarAtMidpoint(bar, tip) : E_FAIL; FAILED(code) || !tip)
        return FirstFailure(code, E_FAIL);
      split->second = Tip(tip->cell, tip->index);
    }
    middle[sheet] = split->second;
  }
  // The insertion comes last, so the curve keeps its nodes if a split fails.
  curve.insert(curve.begin() + static_cast<std::ptrdiff_t>(node) + 1, middle);
  return S_OK;
}

// The path is a stack of distinct nodes. When a node comes back, those above it are popped into a
// loop, while the node itself stays for the rest of the curve: A B C D B E gives B D C and then E
// B A. Loops therefore run against the curve. What remains is added at the end, so an empty curve
// yields one empty loop.
void splitIntoSimpleLoops(const GapCurve& curve, std::vector<GapCurve>& loops) {
  GapCurve path;
  std::set<GapNode> seen;
  for (const GapNode& node : curve) {
    if (seen.insert(node).second) {
      path.push_back(node);
      continue;
    }
    GapCurve& loop = loops.emplace_back(1, node);
    for (; path.back() != node; path.pop_back()) {
      loop.push_back(path.back());
      // A popped node may occur again later. Were it still marked as seen, the search would empty
      // the path without finding it.
      seen.erase(path.back());
    }
  }
  loops.emplace_back(path.rbegin(), path.rend());
}

Barrier collectCurveBars(const QORPolyBodyOverlay& overlay, const GapCurve& curve) {
  Barrier bars;
  for (std::size_t node = 0; node < curve.size(); ++node)
    for (const int sheet : {0, 1}) {
      const Tip &a = curve[node][sheet], &b = GetSuccessor(curve, node)[sheet];
      if (!GetTrianglesOnBar(overlay, a, b).empty()) bars.insert(std::minmax(a, b));
    }
  return bars;
}

SideRegions collectSideTriangles(const QORPolyBodyOverlay& overlay, const GapCurve& curve) {
  SideRegions regions;
  for (std::size_t node = 0; node < curve.size(); ++node)
    for (const int sheet : {0, 1}) {
      const Tip ends[2] = {curve[node][sheet], GetSuccessor(curve, node)[sheet]};
      // Way 0 takes the triangle that runs along the curve, way 1 the one that runs against it,
      // which keeps the two sides of the curve apart.
      for (const int way : {0, 1})
        if (const auto triangle = GetTriangleOnBar(overlay, ends[way], ends[1 - way]))
          regions[sheet][way].insert(*triangle);
    }
  return regions;
}

void growRegion(const QORPolyBodyOverlay& overlay, Region& region, const Barrier& barrier,
                std::size_t count) {
  // Spreads outwards from the seeds, nearest triangles first. It ends as soon as a new triangle
  // brings the region to `count`, so a region of that size may have stopped short of the barrier.
  for (std::deque<Triangle> queue(region.begin(), region.end()); !queue.empty(); queue.pop_front()) {
    for (const auto& [a, b, triangles] : GetSides(overlay, queue.front())) {
      if (barrier.contains(std::minmax(a, b))) continue;
      for (const OrientedTriangle& neighbour : triangles) {
        if (!region.insert(neighbour.GetKey()).second) continue;
        if (region.size() >= count) return;
        queue.push_back(neighbour.GetKey());
      }
    }
  }
}

HRESULT buildSideRegions(const QORPolyBodyOverlay& overlay, const GapCurve& curve, const Barrier& barrier,
                         SideRegions& regions, std::size_t count) {
  // Bars of both sheets count together: three segments with separate bars on each sheet just reach
  // six. With fewer, `regions` is left as it was.
  constexpr std::size_t LeastBars = 6;
  if (collectCurveBars(overlay, curve).size() < LeastBars) return E_FAIL;
  regions = collectSideTriangles(overlay, curve);
  for (auto& sheet : regions)
    for (Region& region : sheet) growRegion(overlay, region, barrier, count);
  return S_OK;
}

// A side with a single triangle passes, since that triangle is in the region, and an empty region
// passes too. A flood that its count cut short fails if a triangle across an open side was left
// out.
bool isEnclosed(const QORPolyBodyOverlay& overlay, const Region& region, const Barrier& barrier) {
  return std::ranges::all_of(region, [&](const Triangle& triangle) {
    return std::ranges::all_of(GetSides(overlay, triangle), [&](const Side& side) {
      return barrier.contains(std::minmax(side.from, side.to)) ||
             std::ranges::all_of(side.triangles, [&](const OrientedTriangle& other) {
               return region.contains(other.GetKey());
             });
    });
  });
}

double triangleSetArea(const QORPolyBodyOverlay& overlay, const Region& region) {
  double area = 0;
  for (const Triangle& triangle : region) {
    const auto corners = GetPositions(overlay, triangle);
    area += ((corners[1] - corners[0]) ^ (corners[2] - corners[0])).Norm() / 2;
  }
  return area;
}

// Both directions are needed: a small region lying on a large one is at distance 0 from it, while
// the far parts of the large one are not near the small one.
double triangleSetHausdorffDistance(const QORPolyBodyOverlay& overlay, const Region& a, const Region& b,
                                    double radius) {
  return std::max(triangleSetDirectedDistance(overlay, a, b, radius),
                  triangleSetDirectedDistance(overlay, b, a, radius));
}

bool haveCommonElement(const Region& a, const Region& b) {
  if (b.size() < a.size()) return haveCommonElement(b, a);
  return std::any_of(a.begin(), a.end(), [&](const Triangle& triangle) { return b.contains(triangle); });
}

MeshDistanceQuery::MeshDistanceQuery(const QORPolyBodyOverlay& overlay, const Region& region,
                                     double fillTolerance)
    : _distance(fillTolerance, fillTolerance) {
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  for (const Triangle& triangle : region) {
    const auto corners = GetPositions(overlay, triangle);
    int vertices[3], number = 0;
    // Each triangle gets three vertices of its own; corners that triangles share in the overlay
    // are not joined here.
    for (int i = 0; i < 3; ++i) mesh->AddVertex(corners[i], vertices[i]);
    mesh->AddTriangle(vertices[0], vertices[1], vertices[2], number);
  }
  _accelerator = QORPolyPointMeshDistanceAccelerator::New(*mesh);
}

// The number written to `triangle` belongs to the mesh built in the constructor and is no key of
// the overlay. It is left untouched when there is no result.
std::optional<QORMathPoint> MeshDistanceQuery::ClosestPoint(const QORMathPoint& point, int* triangle) const {
  QORPolyPointMeshDistance::Result result;
  if (!_accelerator || FAILED(_distance.Run(point, *_accelerator, result))) return std::nullopt;
  if (triangle) *triangle = result.triangle;
  return result.point;
}

}  // namespace PolyOverlay
