/*
 * Groups the hole cycles that lie in one plane and meet or surround each other, so that they can
 * be filled as one face, and turns a cycle to suit the triangles beside it. The search drops
 * cycles that are not flat, lays a fan of triangles over each of the others, and asks a tree which
 * fans lie at each cycle's first point. Cycles that meet so in one plane are united in disjoint
 * sets, and come back as indices into the caller's list.
 */
#include "PolyOverlayFlatCycles.h"

#include <algorithm>
#include <cmath>

#include "PolyDisjointSets.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPieceTree.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

namespace {

struct FlatCycle {
  bool LiesInPlaneOf(const FlatCycle& other, double rounding) const {
    return std::ranges::all_of(points, [&](const QORMathPoint& point) {
      return std::abs((point - other.points[0]) * other.normal) <= rounding;
    });
  }

  // The index in the caller's list, not among the flat cycles: if cycle 0 is bent and cycle 1
  // flat, the first entry has number 1.
  int number;
  std::vector<QORMathPoint> points;
  QORMathVector normal;
};

/// The cycles that are flat.
std::vector<FlatCycle> FindFlatCycles(const QORPolyBodyOverlay& overlay, const std::vector<HoleCycle>& cycles,
                                      double rounding) {
  std::vector<FlatCycle> flat;
  for (int i = 0; i < std::ssize(cycles); ++i) {
    FlatCycle cycle{i, {}, {}};
    for (const Tip& tip : cycles[i]) cycle.points.push_back(GetTipHandlePosition(overlay, tip));
    const std::vector<QORMathPoint>& points = cycle.points;
    // The cross products of the fan add up to twice the enclosed area: a unit square gives 1 + 1 =
    // 2. Where the outline is concave, the parts outside it cancel.
    QORMathVector area;
    for (std::size_t k = 2; k < points.size(); ++k)
      area = area + ((points[k - 1] - points[0]) ^ (points[k] - points[0]));
    cycle.normal = area.Normalized();
    // Points on one line, or fewer than three, leave no area and so no normal to test against.
    if (area.Norm() > 0 && cycle.LiesInPlaneOf(cycle, rounding)) flat.push_back(std::move(cycle));
  }
  return flat;
}

}  // namespace

std::vector<std::vector<int>> FindCyclesInOnePlane(const QORPolyBodyOverlay& overlay,
                                                   const std::vector<HoleCycle>& cycles, double rounding) {
  if (cycles.size() < 2) return {};
  const std::vector<FlatCycle> flat = FindFlatCycles(overlay, cycles, rounding);

  // The triangles between the first point of a cycle and its bars cover at least what the cycle encloses.
  struct Cover {
    int cycle;
    std::size_t bar;
  };
  std::vector<Cover> covers;
  for (int i = 0; i < std::ssize(flat); ++i)
    for (std::size_t bar = 1; bar + 1 < flat[i].points.size(); ++bar) covers.push_back({i, bar});
  PieceTree tree([&](int item, QORMathPoint corners[3]) {
    const auto& [cycle, bar] = covers[item];
    const std::vector<QORMathPoint>& points = flat[cycle].points;
    corners[0] = points[0];
    corners[1] = points[bar];
    corners[2] = points[bar + 1];
    return 0;
  });
  if (FAILED(tree.Build(static_cast<int>(covers.size()), overlay.GetThreadMode()))) return {};

  Poly::DisjointSets planes(static_cast<int>(flat.size()));
  PieceTree::Found found;
  // One point for each cycle will do, as an inner outline starts within the fan of the outer one.
  // Two inner outlines come together through the outer one that both have found.
  for (int i = 0; i < std::ssize(flat); ++i) {
    const QORMathPoint& point = flat[i].points[0];
    const QORMathPoint corners[] = {point, point, point};
    tree.FindNear(corners, rounding, AllGroups, found);
    for (const int item : found.items)
      if (const int other = covers[item].cycle;
          planes.Find(other) != planes.Find(i) && flat[i].LiesInPlaneOf(flat[other], rounding))
        planes.Unite(i, other);
  }
  std::vector<std::vector<int>> groups(flat.size());
  for (int i = 0; i < std::ssize(flat); ++i) groups[planes.Find(i)].push_back(flat[i].number);
  // A cycle alone in its plane is left to be filled on its own.
  std::erase_if(groups, [](const std::vector<int>& group) { return group.size() < 2; });
  return groups;
}

HoleCycle TurnAgainstSheet(const QORPolyBodyOverlay& overlay, const HoleCycle& cycle) {
  double along = 0;  // the length of the bars along which triangles run, less that of the others
  for (std::size_t i = 0; i < cycle.size(); ++i) {
    const Tip &from = cycle[i], &to = cycle[(i + 1) % cycle.size()];
    Triangle triangle;
    Tip corners[3];
    if (!GetUniqueTriangle(overlay, from, to, triangle) ||
        FAILED(GetTrianglePermanentRefKeys(overlay.GetFace(triangle.cellId), triangle.triangle, corners)))
      continue;
    const auto start = std::ranges::find(corners, GetPermanentRefKey(overlay, from)) - corners;
    const double length = GetTipHandlePosition(overlay, from).DistanceTo(GetTipHandlePosition(overlay, to));
    // With corners A, B, C, the way from A to B counts as along the triangle, and that from B to A
    // as against it, since C follows B.
    along += corners[(start + 1) % 3] == GetPermanentRefKey(overlay, to) ? length : -length;
  }
  // A tie, or a cycle with no bar that has just one triangle, leaves the direction as it was.
  return along > 0 ? HoleCycle(cycle.rbegin(), cycle.rend()) : cycle;
}

}  // namespace PolyOverlay
