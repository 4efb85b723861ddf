/*
 * Turns the decision which regions are inside into the triangles that bound the result. Regions
 * that no deciding patch separates become one part, and the patches between two parts form the
 * shell of that pair. Pieces of the other patches are dropped, and the kept ones are turned to
 * face outside. Corners are point numbers of the arrangement until `AddVerticesWithCoords`
 * replaces them by numbers of welded points, so that step may run only once for a boundary. Shells
 * can be joined afterwards, which renumbers them and searches the outer shells again.
 */
#include "PolyBoolean3DBoundary.h"

#include <atomic>
#include <cmath>
#include <map>

#include "PolyBoolean3DPropagator.h"
#include "PolyDisjointSets.h"
#include "PolyIndexLoops.h"
#include "PolyWeldPoints.h"
#include "QORPolyMeshArrangement.h"

namespace Poly::Boolean3D {

namespace {

/// What becomes of the pieces of a patch.
struct Verdict {
  int shell = -1;  ///< -1: they are dropped
  bool isTurned = false;
};

/// Returns the part of each region.
std::vector<int> MakeParts(const Propagator& propagator, const std::vector<bool>& isInside,
                           Boundary& boundary) {
  DisjointSets joined(propagator.GetNbRegions());
  for (int patch = 0; patch < propagator.GetNbPatches(); ++patch) {
    const int front = propagator.InFrontOf(patch), behind = propagator.Behind(patch);
    // A patch with the same answer on both sides bounds nothing, so its regions flow together.
    if (isInside[front] == isInside[behind]) joined.Unite(front, behind);
  }
  std::vector<int> parts(propagator.GetNbRegions());
  for (int region = 0; region < propagator.GetNbRegions(); ++region) {
    const int first = joined.Find(region);
    // `Find` has to return the lowest region of a set, so that its part is known before the others
    // ask for it. Regions 0 and 2 joined, with 1 apart, give the parts 0, 1, 0.
    parts[region] = first == region ? static_cast<int>(boundary.parts.size()) : parts[first];
    if (first == region) boundary.parts.push_back({isInside[region], -1});
  }
  return parts;
}

using ShellNumbers = std::map<std::pair<int, int>, int>;

int FindOrAddShell(int inside, int outside, ShellNumbers& numbers, Boundary& boundary) {
  // The map and `boundary.shells` grow together, so the size before the insertion is also the
  // index of the new shell. Both have to be empty at the start.
  const auto [shell, isNew] = numbers.try_emplace({inside, outside}, static_cast<int>(numbers.size()));
  if (isNew) boundary.shells.push_back({inside, outside});
  return shell->second;
}

std::vector<Verdict> ClassifyPatches(const Propagator& propagator, const std::vector<int>& parts,
                                     Boundary& boundary) {
  std::vector<Verdict> verdicts(propagator.GetNbPatches());
  ShellNumbers shells;
  for (int patch = 0; patch < propagator.GetNbPatches(); ++patch) {
    int inside = parts[propagator.Behind(patch)], outside = parts[propagator.InFrontOf(patch)];
    // The verdict keeps its shell -1, which drops the pieces.
    if (inside == outside) continue;
    // Different parts on the two sides of a patch differ in `isInside`, otherwise `MakeParts`
    // would have joined them. If the front is the inside one, the pieces face the wrong way.
    const bool isTurned = boundary.parts[outside].isInside;
    if (isTurned) std::swap(inside, outside);
    verdicts[patch] = {FindOrAddShell(inside, outside, shells, boundary), isTurned};
  }
  return verdicts;
}

/// Walks from part 0 inwards: the shell by which a part is entered is its outer one.
void FindOuterShells(Boundary& boundary) {
  // Results of an earlier run have to go, since `JoinShells` calls this again with other shell
  // numbers.
  for (Boundary::Part& part : boundary.parts) part.outerShell = -1;
  std::vector<std::vector<int>> shellsOf(boundary.parts.size());
  for (std::size_t shell = 0; shell < boundary.shells.size(); ++shell) {
    shellsOf[boundary.shells[shell].inside].push_back(static_cast<int>(shell));
    shellsOf[boundary.shells[shell].outside].push_back(static_cast<int>(shell));
  }
  std::vector<int> left{0};
  while (!left.empty()) {
    const int part = left.back();
    left.pop_back();
    for (int shell : shellsOf[part]) {
      const auto [inside, outside] = boundary.shells[shell];
      const int beyond = inside == part ? outside : inside;
      // Part 0 is the start and keeps -1. A part entered before keeps its first shell, which also
      // ends the walk where shells form a cycle.
      if (beyond == 0 || boundary.parts[beyond].outerShell >= 0) continue;
      boundary.parts[beyond].outerShell = shell;
      left.push_back(beyond);
    }
  }
}

}  // namespace

Boundary ApplyClassification(const QORPolyMeshArrangement& arrangement, const Propagator& propagator,
                             const std::vector<bool>& isInside, ThreadMode mode) {
  Boundary boundary;
  const std::vector<int> parts = MakeParts(propagator, isInside, boundary);
  const std::vector<Verdict> verdicts = ClassifyPatches(propagator, parts, boundary);
  FindOuterShells(boundary);

  const std::vector<int> kept = Select(arrangement.GetNbPieces(), mode, [&](int piece) {
    return verdicts[propagator.GetPatch(piece)].shell >= 0;
  });
  boundary.triangles = LargeArray<Boundary::Triangle>(kept.size(), mode);
  ForEachIndex(kept.size(), mode, [&](int i) {
    const auto [shell, isTurned] = verdicts[propagator.GetPatch(kept[i])];
    Boundary::Triangle& triangle = boundary.triangles[i];
    triangle = {arrangement.GetPiece(kept[i]).corners, shell, kept[i], isTurned};
    // Swapping two corners reverses the winding and so the side that the triangle faces.
    if (isTurned) std::swap(triangle.corners[1], triangle.corners[2]);
  });
  return boundary;
}

// Keeps each piece as it is, with no parts and no shells; the shell -1 here does not mean dropped.
Boundary TakeEverything(const QORPolyMeshArrangement& arrangement) {
  Boundary boundary;
  boundary.triangles.reserve(arrangement.GetNbPieces());
  for (int piece = 0; piece < arrangement.GetNbPieces(); ++piece)
    boundary.triangles.push_back({arrangement.GetPiece(piece).corners, -1, piece, false});
  return boundary;
}

// Each pair names two shells to become one. If shells {1, 0} and {2, 0} are paired, parts 1 and 2
// unite, both shells turn into {1, 0} and get the same number. Other shells may fall together too
// when their parts do.
void JoinShells(Boundary& boundary, const std::vector<std::pair<int, int>>& pairs) {
  if (pairs.empty()) return;
  const std::vector<Boundary::Shell> before = std::exchange(boundary.shells, {});
  // `boundary.parts` keeps its size, so part numbers stay valid; a part that was absorbed just has
  // no shell any more.
  DisjointSets parts(static_cast<int>(boundary.parts.size()));
  for (const auto& [a, b] : pairs) {
    parts.Unite(before[a].inside, before[b].inside);
    parts.Unite(before[a].outside, before[b].outside);
  }
  ShellNumbers shells;
  std::vector<int> numbers;
  for (const auto& [inside, outside] : before)
    numbers.push_back(FindOrAddShell(parts.Find(inside), parts.Find(outside), shells, boundary));
  // Needs a real shell in every triangle, as -1 would read in front of the array.
  for (Boundary::Triangle& triangle : boundary.triangles) triangle.shell = numbers[triangle.shell];
  FindOuterShells(boundary);
}

void AddVerticesWithCoords(Boundary& boundary, const QORPolyMeshArrangement& arrangement, double snap,
                           ThreadMode mode) {
  // -1 marks a point that no triangle uses and 0 a used one; later the entries of used points
  // become their places in `boundary.points`.
  std::vector<int> places = LargeArray(arrangement.GetNbPoints(), mode, -1);
  ForEachIndex(boundary.triangles.size(), mode, [&](int t) {
    // Several threads may mark the same point. They all store the same value, so atomicity is
    // enough and no order is needed.
    for (int corner : boundary.triangles[t].corners)
      std::atomic_ref(places[corner]).store(0, std::memory_order_relaxed);
  });
  boundary.origins = Select(places.size(), mode, [&](int point) { return places[point] == 0; });
  boundary.points = LargeArray<QORMathPoint>(boundary.origins.size(), mode);
  ForEachIndex(boundary.points.size(), mode, [&](int i) {
    QORMathPoint& position = boundary.points[i] = arrangement.GetPosition(boundary.origins[i]);
    // Done before the welding, so that points which become equal by it are welded too. The
    // comparison is strict, so a `snap` of 0 changes nothing.
    for (int axis = 0; axis < 3; ++axis)
      if (std::fabs(position[axis]) < snap) position[axis] = 0.0;
    places[boundary.origins[i]] = i;
  });

  const std::vector<int> welded = WeldPoints(boundary.points, mode);
  FollowWelding(welded, boundary.origins);
  ForEachIndex(boundary.triangles.size(), mode, [&](int t) {
    // Two steps: from the point of the arrangement to its place, then to the point that is left
    // after welding. A triangle may get two equal corners by this and still stays in the list.
    for (int& corner : boundary.triangles[t].corners) corner = welded[places[corner]];
  });
}

}  // namespace Poly::Boolean3D
