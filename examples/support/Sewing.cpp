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
#include "QORPolyBodyJoinDecimateBuilder.h"
#include "QORPolyBodyStitcher.h"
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

/// Returns true if the mesh is as a whole thinner than the tolerance, like two sheets that were sewn at their
/// borders.
bool IsThin(const Mesh& mesh, double tolerance) {
  return std::abs(GetVolume(mesh)) <= tolerance * GetArea(mesh) / 2;
}

using Sides = std::vector<std::pair<int, int>>;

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
