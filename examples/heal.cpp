// heal IN.obj RESULT.obj TOLERANCE
//
// Makes a closed solid of a mesh with holes, gaps, crossings and turned triangles, and writes it; the files
// are OBJ or OFF. Gaps up to the tolerance are sewn; 0 closes none. Then holes get lids, crossings are
// resolved and inner walls go. A closed mesh has no gaps, so its detail is safe from any tolerance. Cavities
// stay if the mesh is closed and turns one way, and are filled otherwise. If the solid would lack more than a
// tenth of its volume because of wider gaps, or lids at these would close its bores, the program fails and
// names a tolerance that closes the gaps.

#include <algorithm>
#include <array>
#include <cstdio>
#include <iomanip>
#include <set>
#include <sstream>
#include <stdexcept>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodySelfClearance.h"
#include "QORSoftwareConfiguration.h"
#include "Sewing.h"

namespace {

using Options = QORPolyBodyHealingWithOverlayOptions;

struct Solid {
  zul::SharedPtr<QORPolyBody> body;  ///< null if there is none
  Mesh mesh;                         ///< its triangles
  bool isComplete = false;           ///< no loose sheet is missing, and no lid touches the solid
  bool crossesItself = false;
};

/// How far the mesh reaches from the origin, which decides how coarsely its points are rounded.
double GetReach(const Mesh& mesh) {
  double reach = 0;
  for (const QORMathPoint& point : mesh.points) reach = std::max(reach, point.DistanceTo(QORMathPoint()));
  return reach;
}

/// Healing believes the turn of those faces only that bound a volume.
zul::SharedPtr<QORPolyBody> MakeInput(const Mesh& mesh) {
  const auto body = QORPolyBody::New(/*withVolumes=*/true);
  QORPolyFace* const face = body->MakeFace(ToPolyMesh(mesh).get());
  if (IsClosed(mesh))
    Check(body->VolumeAddFace(body->MakeVolume(), face, GetVolume(mesh) < 0 ? -1 : 1), "making a body");
  return body;
}

/// There is a solid only if the healing ends with a closed body that encloses something.
Solid Attempt(const Mesh& mesh, Options::ContactMode mode, double tolerance = 0) {
  Options options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  options.SetContactMode(mode);
  options.SetDoTolerant(tolerance > 0);
  options.SetOverlayingTolerance(tolerance);
  options.SetFillTheHoles(true);
  options.GetFillHoleOptions().SetActifMethod(QORPolyOverlayFillHoleOptions::Robust);
  options.SetBuildExternalHullVolumes(true);
  options.SetTouchingVolumesMode(Options::KeepAllTouchingVolumes);
  options.SetSpacePartitionNoSolidRemoval(true);

  QORPolyBodyHealingWithOverlay healing(&options);
  const HRESULT code = healing.Run(*MakeInput(mesh), nullptr, 0);
  if (code == E_OUTOFMEMORY) throw std::runtime_error("the triangles cross each other too often");
  const auto body = SUCCEEDED(code) ? healing.GetResult(nullptr) : nullptr;
  if (!body || QORPolyBodyIsClosed::IsBodyClosed(*body) != S_OK) return {};
  const Solid solid{body, GetMesh(*body), code == S_OK};
  constexpr double Rounding = 1e-12;  // A sheet with two sides is no thicker.
  return GetVolume(solid.mesh) > Rounding * GetReach(mesh) * GetArea(solid.mesh) ? solid : Solid();
}

/// Returns true if triangles cross, or are closer than the clearance although they share no corner.
bool MeetsItself(QORPolyBody& body, double clearance = 0) {
  QORPolyBodySelfClearance check(body);
  if (clearance > 0) check.ComputeCurvesAndTriangles();
  unsigned char findings = 0;
  Check(check.Check(clearance, findings), "the check of the surface");
  return findings != 0;
}

/// Puts lids on all holes and gaps, and resolves the crossings.
Solid HealExactly(const Mesh& mesh) {
  // Where triangles cross, rounding often defeats the basic way, but never the exact one.
  const bool crosses = MeetsItself(*MakeInput(mesh));
  const Solid solid = crosses ? Solid() : Attempt(mesh, Options::ContactBasic);
  return solid.body ? solid : Attempt(mesh, Options::ContactExactConformity);
}

constexpr double ClearlyMore = 1.1;

/// Returns true if the volumes differ by no more than a surface that moves by a few tolerances explains.
bool HasSameVolume(const Mesh& solid, const Mesh& other, double tolerance) {
  constexpr double MostTolerances = 10;
  return std::abs(GetVolume(solid) - GetVolume(other)) <= MostTolerances * tolerance * GetArea(other);
}

/// Returns the solid if it is sound, and else another one of the same volume that is.
Solid MakeSound(const Mesh& mesh, const Solid& solid) {
  constexpr double Rounding = 1e-13, Tolerances[] = {1e-7, 1e-6};  // as shares of the reach and of the size
  const double rounding = Rounding * GetReach(mesh), size = GetSize(mesh);
  if (solid.body && !MeetsItself(*solid.body, rounding)) return solid;
  // Sheets that lie on each other but for rounding, as in slanted planes, have to be joined.
  for (const double share : Tolerances) {
    const Solid joined = Attempt(mesh, Options::ContactIterativeConvergence, share * size);
    const bool isWanted =
        joined.body && (!solid.body || HasSameVolume(joined.mesh, solid.mesh, share * size));
    if (isWanted && !MeetsItself(*joined.body, rounding)) return joined;
  }
  if (!solid.body) return {};
  // The exact result is rounded in the end, and may cross itself only then.
  Solid again = Attempt(solid.mesh, Options::ContactBasic);
  if (!HasSameVolume(again.mesh, solid.mesh, Tolerances[0] * size)) again = solid;
  again.isComplete = solid.isComplete;
  again.crossesItself = MeetsItself(*again.body);
  return again;
}

/// The triangles of the solid that are at the border of a hole of the mesh, but not in the mesh.
Mesh GetBordersOfLids(const Mesh& solid, const Mesh& mesh) {
  using Point = std::array<double, 3>;
  const auto getCorners = [](const Mesh& owner, const std::array<int, 3>& triangle) {
    std::array<Point, 3> corners;
    std::ranges::transform(triangle, corners.begin(), [&](int corner) {
      return Point{owner.points[corner].x, owner.points[corner].y, owner.points[corner].z};
    });
    std::ranges::sort(corners);
    return corners;
  };
  std::set<std::array<Point, 3>> known;
  for (const auto& triangle : mesh.triangles) known.insert(getCorners(mesh, triangle));
  std::set<Point> atHoles;
  for (const auto& [start, end] : GetFreeSides(mesh))
    for (const Point& point : getCorners(mesh, {start, end, end})) atHoles.insert(point);
  Mesh lids{solid.points, solid.triangles};
  std::erase_if(lids.triangles, [&](const auto& triangle) {
    const auto corners = getCorners(solid, triangle);
    return known.contains(corners) ||
           std::ranges::none_of(corners, [&](const Point& corner) { return atHoles.contains(corner); });
  });
  return lids;
}

/// Each hole of a flat face gets a lid of its own. Where a bore ends in a face that is missing, two lids lie
/// on each other but for the rounding of the file, and the film between them would close the bore.
Solid RemoveFilms(const Mesh& mesh, const Solid& solid) {
  constexpr double Rounding = 1e-5, ClearlyLess = 0.999;  // Many files give six digits.
  const double thickness = Rounding * GetSize(mesh);
  if (!solid.body || IsClosed(mesh)) return solid;
  if (!MeetsItself(*MakeInput(GetBordersOfLids(solid.mesh, mesh)), thickness)) return solid;
  const Solid joined = Attempt(mesh, Options::ContactIterativeConvergence, thickness);
  const bool hasNoFilm = GetArea(joined.mesh) < ClearlyLess * GetArea(solid.mesh);
  return hasNoFilm && HasSameVolume(joined.mesh, solid.mesh, thickness) ? joined : solid;
}

/// The pieces of a mesh with cracks enclose too little when each has lids of its own, or too much where these
/// close a bore. Throws if they do, and names the tolerance that mends it.
void CheckVolume(const Mesh& mesh, double tolerance, const Mesh& solid) {
  double needed = 0;
  const Mesh sewn = SewWiderGaps(mesh, tolerance, needed);
  if (needed == 0) return;
  // Thin solids beside each other lack nothing but the space between their lids.
  const double lids = std::max(0.0, GetArea(solid) - GetArea(mesh)), volume = GetVolume(solid);
  const double expected = GetVolume(HealExactly(sewn).mesh);
  constexpr double MoreThanSewing = 1.02;  // Sewing hardly changes the volume, and bores may be small.
  const bool hasTooMuch = IsClosed(sewn) && expected > 0 && volume > MoreThanSewing * expected;
  if (!hasTooMuch && expected <= std::max(ClearlyMore * volume, volume + lids / 2 * needed)) return;
  constexpr double RoundingOfText = 1.05;
  std::ostringstream text;
  text << "gaps are wider than the tolerance: " << std::setprecision(2) << RoundingOfText * needed
       << " would close them";
  throw std::runtime_error(text.str());
}

Solid Heal(const Mesh& given, double tolerance) {
  // With more points than triangles, the triangles are loose, and their corners may differ by rounding.
  constexpr double Rounding = 1e-6;
  const bool isLoose = given.points.size() > given.triangles.size();
  const double gap = std::max(tolerance, isLoose ? Rounding * GetReach(given) : 0);
  const Mesh mesh = gap > 0 ? SewGaps(given, gap) : given;
  Solid solid = HealExactly(mesh);
  if (HasOpenParts(mesh)) {
    // A part may also end at the inside of another one, where there is no border to sew it to. A gap that is
    // left there has surface on both sides.
    constexpr double AboutAsMuch = 0.99, ClearlyLess = 0.97;
    const Solid joined =
        tolerance > 0 ? Attempt(mesh, Options::ContactIterativeOffsetFilter, tolerance) : Solid();
    if (GetVolume(joined.mesh) > AboutAsMuch * GetVolume(solid.mesh) &&
        GetArea(joined.mesh) < ClearlyLess * GetArea(solid.mesh))
      solid = joined;
    CheckVolume(given, tolerance, solid.mesh);
  }
  return MakeSound(mesh, RemoveFilms(mesh, solid));
}

void Run(Arguments& arguments) {
  arguments.Expect(3, 3);
  const double tolerance = arguments.Number(2);
  if (tolerance < 0) throw std::runtime_error("the tolerance must not be negative");
  const Mesh mesh = ReadMesh(arguments[0]);

  Stopwatch watch;
  const Solid solid = watch.Time([&] { return Heal(mesh, tolerance); });
  if (!solid.body) throw std::runtime_error("no closed solid could be made of " + arguments[0]);
  WriteMesh(arguments[1], solid.mesh);
  std::printf("%d volumes and %d faces\n", solid.body->GetNbVolumes(), solid.body->GetNbFaces());
  if (!solid.isComplete) std::puts("loose sheets were left out, or lids touch the solid");
  if (solid.crossesItself) std::puts("the solid still crosses itself in some places");
  watch.Report(solid.mesh);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, "heal IN.obj RESULT.obj TOLERANCE", Run); }
