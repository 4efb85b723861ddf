/*
 * Gives points of a Boolean's boundary the rounding step of the file they stem from, where a cut
 * met a face that this rounding has left slightly uneven. FindCutCorners collects the steps at the
 * corners of cut triangles, FindSides sorts the sides at those corners by how far the two
 * triangles beside them are from flat, and HasBrokenSide looks for an outline with a tiny kink.
 * FindUnevenPoints returns an empty vector as soon as one of these rules the case out; otherwise
 * points without a step get 0.
 */
#include "PolyBoolean3DUnevenFaces.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "PolyBoolean3DBoundary.h"
#include "PolyIndexLoops.h"
#include "QORPolyMeshArrangement.h"

namespace Poly::Boolean3D {

namespace {

using MeshArrangement::MeshAccess;
using MeshArrangement::VertexKey;

/// The corners of the triangles that were cut.
struct CutCorners {
  int ofFiles = Both;         ///< the operands of which every such corner has a step
  std::vector<double> steps;  ///< by input point; 0: none, or not such a corner
};

/// Stops when too few operands come from files.
CutCorners FindCutCorners(const QORPolyMeshArrangement& arrangement,
                          const std::array<FileCoordinates, 2>& files, bool isOneEnough) {
  const MeshAccess& mesh = arrangement.GetTriangles();
  CutCorners corners;
  corners.steps.resize(mesh.points.size());
  // Backwards, since tools, which come second, are small and seldom from files.
  for (int i = arrangement.GetNbPieces() - 1; i >= 0; --i) {
    const QORPolyMeshArrangement::Piece& piece = arrangement.GetPiece(i);
    const int owners = OwnersOf(mesh.multiplicities[piece.origin]);
    // An operand that has already dropped out needs no further corners.
    if (arrangement.IsWhole(piece) || (owners & corners.ofFiles) == 0) continue;
    for (int corner : mesh.corners[piece.origin]) {
      double& step = corners.steps[corner];
      if (step == 0) step = files[owners == Second].GetStep(mesh.points[corner]);
      // One corner without a step drops the owners of its triangle for good, and both of them if
      // they share it. Steps stored before stay, so later code has to test `ofFiles` as well.
      if (step == 0) corners.ofFiles &= ~owners;
    }
    if (corners.ofFiles == Nobody || (corners.ofFiles != Both && !isOneEnough)) return {Nobody, {}};
  }
  return corners;
}

/// Returns how far a point lies from the plane of a triangle.
double HeightOver(const MeshAccess& mesh, int triangle, int point) {
  const QORMathPoint& corner = mesh.Corner(triangle, 0);
  // The height is |n * d| / |n|, which needs a triangle with an area. For (0,0,0), (2,0,0),
  // (0,2,0) the normal is (0,0,4), so the point (1,1,3) gives 12 / 4 = 3.
  const QORMathVector normal = (mesh.Corner(triangle, 1) - corner) ^ (mesh.Corner(triangle, 2) - corner);
  return std::fabs(normal * (mesh.points[point] - corner)) / normal.Norm();
}

struct Side {
  std::array<int, 2> ends;  ///< ascending
  int owners;
  auto operator<=>(const Side&) const = default;
};

/// The sides of triangles that run between flat faces, and those inside one that a file has made uneven.
struct Sides {
  std::vector<Side> bent, uneven;  ///< sorted
};

Sides FindSides(const MeshAccess& mesh, const CutCorners& corners) {
  struct Use {
    Side side;
    int triangle, apex;  ///< `apex` is a point
    auto operator<=>(const Use&) const = default;
  };
  std::vector<Use> uses;
  for (int t = 0; t < mesh.Size(); ++t) {
    const int owners = OwnersOf(mesh.multiplicities[t]);
    const auto& c = mesh.corners[t];
    // Uncut triangles are taken too, since a side at a cut corner may have one as its neighbour.
    for (int k = 0; k < 3 && (owners & corners.ofFiles) != 0; ++k)
      if (const auto [a, b] = std::minmax(c[k], c[(k + 1) % 3]); corners.steps[a] > 0 || corners.steps[b] > 0)
        uses.push_back({{{a, b}, owners}, t, c[(k + 2) % 3]});
  }
  // Sorting brings the uses of a side together and also makes both result lists come out sorted,
  // which the binary search in FindUnevenPoints needs.
  std::ranges::sort(uses);

  Sides sides;
  for (auto use = uses.begin(); use != uses.end();) {
    const Side& side = use->side;
    const auto next = std::find_if(use, uses.end(), [&](const Use& other) { return other.side != side; });
    const double step = std::max(corners.steps[side.ends[0]], corners.steps[side.ends[1]]);
    // A side without exactly two uses by the same owners has no single neighbour to compare, so
    // HUGE_VAL makes it bent. A height of exactly 0 puts a side in neither list, because the face
    // is flat there.
    const double height = next - use == 2 ? HeightOver(mesh, use[0].triangle, use[1].apex) : HUGE_VAL;
    if (height > FileCoordinates::MostSteps * step)
      sides.bent.push_back(side);
    else if (height > 0)
      sides.uneven.push_back(side);
    use = next;
  }
  return sides;
}

/// Returns true if two bent sides and no more meet in a corner, in one line but for the file's rounding.
bool HasBrokenSide(const std::vector<Side>& bent, const MeshAccess& mesh, const CutCorners& corners) {
  struct End {
    int corner, owners, other;
    auto operator<=>(const End&) const = default;
  };
  std::vector<End> ends;
  for (const auto& [points, owners] : bent)
    for (int k = 0; k < 2; ++k)
      if (corners.steps[points[k]] > 0) ends.push_back({points[k], owners, points[1 - k]});
  std::ranges::sort(ends);
  for (auto end = ends.begin(); end != ends.end();) {
    const auto next = std::find_if(end, ends.end(), [&](const End& other) {
      return other.corner != end->corner || other.owners != end->owners;
    });
    if (next - end == 2) {
      const QORMathPoint& corner = mesh.points[end->corner];
      const QORMathVector u = mesh.points[end[0].other] - corner, v = mesh.points[end[1].other] - corner;
      // This is the distance of the corner from the line through the two other ends. With u =
      // (-4,1,0) and v = (4,1,0) it is 8 / 8 = 1, and u * v = -15 shows that the corner lies
      // between them. A height of 0 is a straight outline and does not count.
      const double height = (u ^ v).Norm() / (u - v).Norm();
      if (u * v < 0 && height > 0 && height <= FileCoordinates::MostSteps * corners.steps[end->corner])
        return true;
    }
    end = next;
  }
  return false;
}

}  // namespace

std::vector<double> FindUnevenPoints(const Boundary& boundary, const QORPolyMeshArrangement& arrangement,
                                     const std::array<FileCoordinates, 2>& files, bool hasFolds,
                                     ThreadMode mode) {
  const CutCorners corners = FindCutCorners(arrangement, files, hasFolds);
  if (corners.ofFiles == Nobody) return {};
  const MeshAccess& mesh = arrangement.GetTriangles();
  const Sides sides = FindSides(mesh, corners);
  // With folds, one operand from a file and one uneven side are enough; without them, both
  // operands must come from files and a broken side must exist as well.
  if (sides.uneven.empty() || !(hasFolds || HasBrokenSide(sides.bent, mesh, corners))) return {};

  const auto stepInFace = [&](int a, int b) {
    // Nobody sorts before real owners, so the search lands on the first entry with these ends,
    // whoever owns it.
    const Side side{{std::min(a, b), std::max(a, b)}, Nobody};
    const auto found = std::ranges::lower_bound(sides.uneven, side);
    const bool isUneven = found != sides.uneven.end() && found->ends == side.ends;
    return isUneven ? std::max(corners.steps[a], corners.steps[b]) : 0;
  };
  const auto stepWhereFlush = [&](int a, int b, int triangle) {
    double step = std::max(corners.steps[a], corners.steps[b]);
    for (int corner : mesh.corners[triangle]) step = std::max(step, corners.steps[corner]);
    // The nearer end decides: an edge that only starts in the plane, but for rounding, counts as
    // flush.
    const double height = std::min(HeightOver(mesh, triangle, a), HeightOver(mesh, triangle, b));
    return height <= FileCoordinates::MostSteps * step ? step : 0;
  };
  std::vector<double> steps(boundary.points.size());
  ForEachIndex(steps.size(), GeometryGrain, mode, [&](int i) {
    // Input points keep 0, as do points where three triangles meet. An iteration writes its own
    // element alone, so the threads need no lock.
    if (arrangement.IsInputPoint(boundary.origins[i])) return;
    const auto& [kind, e] = arrangement.GetKey(boundary.origins[i]);
    if (kind != VertexKey::ThreeTriangles) steps[i] = stepInFace(e[0], e[1]);
    if (kind == VertexKey::TwoEdges) steps[i] = std::max(steps[i], stepInFace(e[2], e[3]));
    if (kind == VertexKey::EdgeAndTriangle) steps[i] = std::max(steps[i], stepWhereFlush(e[0], e[1], e[2]));
  });
  return steps;
}

}  // namespace Poly::Boolean3D
