#include "Sewing.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <stdexcept>
#include <utility>
#include <vector>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORBVHTree.h"
#include "QORPolyBodyJoinDecimateBuilder.h"
#include "QORPolyBodyStitcher.h"
#include "QORPolyBodyWithHealingBuilder.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "TurnedTriangles.h"

namespace {

using Body = zul::SharedPtr<QORPolyBody>;

/// Borders that lie on each other but for rounding are nearer than this share of the tolerance.
constexpr double RoundingShare = 1e-3;

/// Makes a face of each piece that hangs together, and closes the cracks between these. With `insideFaces`
/// also those within a piece, where border bars that are shorter than the tolerance collapse.
Body Join(const Mesh& mesh, double tolerance, bool insideFaces = false) {
  const Body body = QORPolyBody::New();
  body->MakeFace(ToPolyMesh(mesh).get());
  QORPolyBodyJoinDecimateBuilder builder;
  builder.DoStitching(true, tolerance);
  builder.DoStitchingInsideFaces(insideFaces, tolerance);
  builder.DoFlipBadlyOrientedFaces(true);
  Check(builder.AddPolyBody(*body), "reading the body");
  QORPolyBody* joined = nullptr;
  Check(builder.Run(joined), "joining the pieces");
  return Body::Attach(joined);
}

/// Closes the cracks within a piece too, and keeps short bars.
Body Stitch(const Mesh& mesh, double tolerance) {
  QORPolyBodyStitcher stitcher;
  stitcher.SetStitchingTolerance(tolerance);
  Check(stitcher.AddPolyBody(*Join(mesh, 0)), "reading the pieces");
  QORPolyBody* sewn;
  Check(stitcher.Run(sewn), "stitching");
  return Body::Attach(sewn);
}

/// Puts the points of each border into the ones that lie close. This closes most of a crack that is as wide
/// as the triangles beside it, but leaves small holes.
Mesh Zip(const Mesh& mesh, double tolerance) {
  const Body body = QORPolyBody::New();
  body->MakeFace(ToPolyMesh(mesh).get());
  QORPolyBodyWithHealingBuilder builder;
  Check(builder.SetTolerance(static_cast<float>(tolerance)), "setting the tolerance");
  Check(builder.Concatenate(*body), "reading the body");
  Body zipped;
  Check(builder.BuildPolyBody(zipped), "joining the borders");
  return GetMesh(*Join(GetMesh(*zipped), 0));
}

/// Returns true if the mesh is as a whole thinner than the tolerance, like two sheets that were sewn at their
/// borders.
bool IsThin(const Mesh& mesh, double tolerance) {
  return std::abs(GetVolume(mesh)) <= tolerance * GetArea(mesh) / 2;
}

using Sides = std::vector<std::pair<int, int>>;

/// Returns how far the middle of each free side lies from the nearest other one, in ascending order. Those
/// with none within the limit are left out.
std::vector<double> GetGaps(const Mesh& mesh, const Sides& sides, double limit) {
  if (sides.empty()) return {};
  std::vector<QORBVHItem> items;
  for (const auto& [a, b] : sides) {
    QORMathBox box;
    box.AddInside(mesh.points[a]);
    box.AddInside(mesh.points[b]);
    items.push_back({QORPolyBoxf(box), static_cast<int>(items.size())});
  }
  const auto tree = zul::SharedPtr<QORBVHTree>::Attach(
      QORBVHTree::New(std::move(items), /*leafSize=*/4, 0.0, Poly::CallingThread));

  const auto findGap = [&](int side) {
    const QORMathPoint &start = mesh.points[sides[side].first], &end = mesh.points[sides[side].second];
    const QORMathPoint middle = start + (end - start) / 2;
    double gap = INFINITY;
    for (std::vector left{tree->GetRoot()}; !left.empty();) {
      const QORBVHNodeConst& node = *left.back();
      left.pop_back();
      QORPolyBoxf reach(QORMathBox(middle, middle));
      reach.Inflate(std::min(gap, limit));
      if (!reach.IsIntersecting(node.GetBox())) continue;
      for (const QORBVHNodeConst& child : node.GetChildren()) left.push_back(&child);
      if (!node.IsLeaf()) continue;
      for (const QORBVHItem& item : tree->GetItems(node)) {
        if (item.number == side) continue;
        const auto& [a, b] = sides[item.number];
        gap = std::min(gap, std::sqrt(QORPolyMathGeoDistanceUtil::SqDistanceMin_PointSegment(
                                middle, {mesh.points[a], mesh.points[b]})));
      }
    }
    return gap;
  };
  std::vector<double> gaps;
  for (int side = 0; side < static_cast<int>(sides.size()); ++side)
    if (const double gap = findGap(side); gap <= limit) gaps.push_back(gap);
  std::sort(gaps.begin(), gaps.end());
  return gaps;
}

/// Returns true if each of the sides, which are sorted, comes twice: triangles are turned over there, and no
/// gap is open.
bool AreOnlyTurned(const Sides& sides) {
  for (std::size_t i = 0; i < sides.size(); i += 2)
    if (i + 1 == sides.size() || sides[i] != sides[i + 1]) return false;
  return true;
}

/// Where the sides of a border are shorter than the tolerance, it may shrink to a point and take much along.
bool LosesArea(const Mesh& sewn, const Mesh& mesh) {
  constexpr double LeastArea = 0.95;
  return GetArea(sewn) < LeastArea * GetArea(mesh);
}

/// Within a piece, a thin triangle at the border looks like a crack. So the safer steps go first, and leave
/// as little border as they can to the later ones.
Mesh SewTogether(const Mesh& mesh, double tolerance) {
  Mesh sewn = GetMesh(*Join(mesh, tolerance));
  if (tolerance == 0) return sewn;
  for (const double share : {RoundingShare, 1.0})
    if (!IsClosed(sewn)) sewn = GetMesh(*Stitch(sewn, share * tolerance));
  if (IsClosed(sewn)) return sewn;
  const Mesh collapsed = GetMesh(*Join(sewn, tolerance, true));
  return !collapsed.triangles.empty() && IsClosed(collapsed) ? collapsed : sewn;
}

/// Returns nothing unless the part closes by itself.
std::optional<Mesh> Close(const Mesh& part, double tolerance) try {
  if (IsClosed(part)) return part;
  if (CountFreeSides(part) >= part.triangles.size()) return {};  // mostly border
  Mesh sewn = SewTogether(part, tolerance);
  if (!IsClosed(sewn) || LosesArea(sewn, part) || IsThin(sewn, tolerance)) return {};
  return sewn;
} catch (const std::runtime_error&) {
  return {};  // The tolerance is too large for its triangles.
}

void Append(Mesh& mesh, const Mesh& other) {
  const int first = static_cast<int>(mesh.points.size());
  mesh.points.insert(mesh.points.end(), other.points.begin(), other.points.end());
  for (const auto& [a, b, c] : other.triangles) mesh.triangles.push_back({first + a, first + b, first + c});
}

}  // namespace

Mesh Sew(const Mesh& mesh, double tolerance) {
  if (Mesh turned = mesh; AreOnlyTurned(GetFreeSides(mesh)) && TurnUntilClosed(turned)) return turned;
  if (CountFreeSides(mesh) >= mesh.triangles.size()) {
    Mesh joined = mesh;
    JoinEqualPoints(joined);
    return TurnUntilClosed(joined) ? joined : SewTogether(mesh, tolerance);
  }
  // Solids that touch have borders at the same places, which would get mixed up. So each is closed by itself
  // if the file keeps them apart.
  const std::vector<Mesh> parts = SplitByPoints(mesh);
  if (parts.size() == 1) return SewTogether(mesh, tolerance);
  Mesh closed, open;
  for (const Mesh& part : parts) {
    const std::optional<Mesh> sewn = Close(part, tolerance);
    Append(sewn ? closed : open, sewn ? *sewn : part);
  }
  if (!open.triangles.empty()) Append(closed, SewTogether(open, tolerance));
  return closed;
}

Mesh SewGaps(const Mesh& mesh, double tolerance, double* needed) {
  if (needed) *needed = 0;
  const Sides given = GetFreeSides(mesh);
  if (AreOnlyTurned(given)) return mesh;
  Mesh best = mesh;
  std::size_t nbFree = given.size();
  // Sewing moves borders a little, and so reaches farther than its tolerance.
  constexpr double Reach = 1.5;
  const std::vector<double> gaps = GetGaps(mesh, given, Reach * tolerance);
  for (const double share : {1.0 / 64, 1.0 / 16, 1.0 / 4, 1.0}) {
    const auto nbNear = std::upper_bound(gaps.begin(), gaps.end(), Reach * share * tolerance) - gaps.begin();
    if (given.size() - nbNear > nbFree / 2) continue;  // Too many sides have nothing to be sewn to.
    const std::size_t nbBefore = nbFree;
    for (const auto sew : {Sew, Zip}) {
      if (nbFree == 0) break;
      Mesh sewn;
      try {
        sewn = sew(mesh, share * tolerance);
      } catch (const std::runtime_error&) {
        continue;  // The tolerance is too large for the triangles.
      }
      // Gaps vanish with nearly all of their sides. A few that go are mostly corners of holes.
      const std::size_t nbLeft = CountFreeSides(sewn);
      if (nbLeft > nbBefore / 2 || nbLeft >= nbFree || LosesArea(sewn, mesh) ||
          (nbLeft == 0 && IsThin(sewn, share * tolerance)))
        continue;
      best = std::move(sewn);
      nbFree = nbLeft;
      if (needed) *needed = share * tolerance;
    }
  }
  if (nbFree < given.size()) ChooseSides(best, mesh);
  return best;
}

Mesh SewWiderGaps(const Mesh& mesh, double tolerance, double& needed) {
  for (const double widestGap : {0.005, 0.02}) {  // as a share of the size
    Mesh sewn = SewGaps(mesh, std::max(tolerance, widestGap * GetSize(mesh)), &needed);
    if (needed <= tolerance) continue;
    // The sewing quarters its tolerance from step to step.
    double half = 0;
    Mesh finer = SewGaps(mesh, needed / 2, &half);
    if (half <= tolerance || CountFreeSides(finer) > CountFreeSides(sewn)) return sewn;
    needed = half;
    return finer;
  }
  needed = 0;
  return mesh;
}
