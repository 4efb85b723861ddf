// heal IN.obj RESULT.obj TOLERANCE
//
// Makes a closed solid of a mesh with holes, gaps, crossings and turned triangles, and writes it; the files
// are OBJ or OFF. Gaps up to the tolerance are sewn; 0 closes none. Then holes get lids, crossings are
// resolved and inner walls go. A closed mesh has no gaps, so its detail is safe from any tolerance. Cavities
// stay if the mesh is closed and turns one way, and are filled otherwise. If the solid would lack more than a
// tenth of its volume because of wider gaps, the program fails and names a tolerance that closes them.

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdio>
#include <stdexcept>
#include <utility>
#include <vector>

#include "MeshBody.h"
#include "MeshFile.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORMathBox.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodySelfClearance.h"
#include "QORPolyBodySelfIntersector.h"
#include "QORSoftwareConfiguration.h"
#include "Sewing.h"

namespace {

using BodyPtr = zul::SharedPtr<QORPolyBody>;
using Options = QORPolyBodyHealingWithOverlayOptions;

std::uint64_t Scramble(std::uint64_t number) {
  number = (number ^ number >> 30) * 0xbf58476d1ce4e5b9u;
  return number ^ number >> 31;
}

/// Returns +1 for a closed mesh that turns outwards, -1 for one that turns inwards, and 0 for any other.
int GetOrientation(const Mesh& mesh) {
  // In a closed mesh, what the sides add to this sum cancels out. Few open ones go on to the lists.
  std::uint64_t sum = 0;
  for (const auto& corners : mesh.triangles)
    for (int i = 0; i < 3; ++i) {
      const auto [low, high] = std::minmax(corners[i], corners[(i + 1) % 3]);
      const std::uint64_t code =
          Scramble(std::uint64_t{static_cast<unsigned>(low)} << 32 | static_cast<unsigned>(high));
      sum += corners[i] == low ? code : -code;
    }
  if (sum != 0) return 0;

  std::vector<std::pair<int, int>> sides[2];
  double volume = 0;
  for (const auto& corners : mesh.triangles) {
    for (int i = 0; i < 3; ++i)
      sides[corners[i] < corners[(i + 1) % 3]].push_back(std::minmax(corners[i], corners[(i + 1) % 3]));
    const QORMathPoint& origin = mesh.points[0];
    volume += (mesh.points[corners[0]] - origin) *
              ((mesh.points[corners[1]] - origin) ^ (mesh.points[corners[2]] - origin));
  }
  for (auto& list : sides) std::sort(list.begin(), list.end());
  return sides[0] != sides[1] ? 0 : volume < 0 ? -1 : 1;
}

/// Healing believes the turn of those faces only that bound a volume.
BodyPtr MakeInput(const Mesh& mesh) {
  const BodyPtr body = QORPolyBody::New(/*withVolumes=*/true);
  QORPolyFace* const face = body->MakeFace(ToPolyMesh(mesh).get());
  if (const int orientation = GetOrientation(mesh))
    Check(body->VolumeAddFace(body->MakeVolume(), face, orientation), "making a body");
  return body;
}

struct Solid {
  BodyPtr body;                ///< null if there is none
  Mesh mesh;                   ///< its triangles
  bool isComplete = false;     ///< no loose sheet is missing, and no lid touches the solid
  bool crossesItself = false;  ///< triangles are known to cross
};

/// How far the mesh reaches from the origin, which decides how coarsely its points are rounded.
double GetReach(const Mesh& mesh) {
  double size = 0;
  for (const QORMathPoint& point : mesh.points) size = std::max(size, point.DistanceTo(QORMathPoint()));
  return size;
}

double GetSize(const Mesh& mesh) {
  QORMathBox box;
  for (const QORMathPoint& point : mesh.points) box.AddInside(point);
  return box.GetDiagonal().Norm();
}

/// Returns true if the mesh encloses nothing but rounding, like a sheet with two sides.
bool IsFlat(const Mesh& mesh) {
  constexpr double Rounding = 1e-12;
  return GetVolume(mesh) <= Rounding * GetReach(mesh) * GetArea(mesh);
}

/// There is a solid only if the attempt ends with a closed body that encloses something.
Solid Attempt(const QORPolyBody& body, Options::ContactMode mode, double tolerance) {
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
  const HRESULT code = healing.Run(body, nullptr, 0);
  if (code == E_OUTOFMEMORY) throw std::runtime_error("the triangles cross each other too often");
  const BodyPtr result = SUCCEEDED(code) ? healing.GetResult(nullptr) : nullptr;
  if (!result || QORPolyBodyIsClosed::IsBodyClosed(*result) != S_OK) return {};
  Solid solid{result, GetMesh(*result), code == S_OK};
  return IsFlat(solid.mesh) ? Solid() : std::move(solid);
}

bool CrossesItself(QORPolyBody& body) {
  unsigned char crosses = 0;
  Check(QORPolyBodySelfIntersector(body).Check(crosses), "the check of the surface");
  return crosses;
}

/// Returns how many pairs of triangles cross or lie on each other.
int CountCrossings(QORPolyBody& body) {
  QORPolyBodySelfClearance check(body);
  check.ComputeCurvesAndTriangles();
  unsigned char findings = 0;
  Check(check.Check(0, findings), "the check of the surface");
  const auto triangles = check.GetTriangles();
  return triangles ? triangles->GetNbFacets() / 2 : 0;
}

/// Returns true if no triangles cross or lie on each other but for rounding, and none has a side that another
/// healing would take for rounding.
bool IsSound(const Solid& solid) {
  constexpr double LeastSide = 1e-12;
  const Mesh& mesh = solid.mesh;
  for (const auto& corners : mesh.triangles)
    for (int i = 0; i < 3; ++i)
      if (mesh.points[corners[i]].DistanceTo(mesh.points[corners[(i + 1) % 3]]) <= LeastSide) return false;

  constexpr double Rounding = 1e-13;
  QORPolyBodySelfClearance check(*solid.body);
  check.ComputeCurvesAndTriangles();
  unsigned char findings = 0;
  Check(check.Check(Rounding * GetReach(mesh), findings), "the check of the result");
  return findings == 0;
}

/// Fills all holes and gaps with lids. Where triangles cross, rounding often defeats the basic way, but never
/// the exact one. The result of that may cross itself once rounded.
Solid HealExactly(const Mesh& mesh) {
  const BodyPtr body = MakeInput(mesh);
  std::array modes{Options::ContactBasic, Options::ContactExactConformity};
  if (CrossesItself(*body)) std::swap(modes[0], modes[1]);
  for (const Options::ContactMode mode : modes)
    if (Solid solid = Attempt(*body, mode, 0); solid.body) return solid;
  return {};
}

/// Makes a solid of the mesh that does not cross itself. Where sheets lie on each other but for rounding, as
/// in slanted planes, this needs a tolerance of that size, which joins them. Returns no body if none helps,
/// and tries only the least one unless it has to be thorough.
Solid HealRounded(const Mesh& mesh, bool isThorough) {
  const BodyPtr body = MakeInput(mesh);
  for (const double share : {1e-8, 1e-7}) {
    Solid solid = Attempt(*body, Options::ContactIterativeConvergence, share * GetSize(mesh));
    if (solid.body && IsSound(solid)) return solid;
    if (!isThorough) break;
  }
  return {};
}

/// Joins whatever lies within the tolerance, and so may lose detail that is smaller.
Solid HealWithTolerance(const Mesh& mesh, double tolerance) {
  const BodyPtr body = MakeInput(mesh);
  Solid solid = Attempt(*body, Options::ContactIterativeOffsetFilter, tolerance);
  return solid.body ? solid : Attempt(*body, Options::ContactIterativeConvergence, tolerance);
}

constexpr double ClearlyMore = 1.1;

/// A gap that is left takes away volume, or adds the surface on both sides of it.
bool HasFewerGaps(const Solid& joined, const Solid& solid) {
  if (!joined.body || !solid.body) return !solid.body;
  const Mesh &after = joined.mesh, &before = solid.mesh;
  constexpr double ClearlyLess = 0.97, AboutAsMuch = 0.99;
  return GetVolume(after) > ClearlyMore * GetVolume(before) ||
         (GetVolume(after) > AboutAsMuch * GetVolume(before) &&
          GetArea(after) < ClearlyLess * GetArea(before));
}

/// Heals a solid again that meets itself once its points are rounded. Mostly, no triangles cross then.
/// Returns no body if some do.
Solid HealAgain(const Solid& solid) {
  // Where sheets have cut each other into slivers, another healing would cut these almost without end.
  const int manyCrossings = std::max(200, static_cast<int>(solid.mesh.triangles.size() / 50));
  if (CountCrossings(*solid.body) > manyCrossings) return {};
  Solid again = Attempt(*MakeInput(solid.mesh), Options::ContactBasic, 0);
  if (!again.body || ClearlyMore * GetVolume(again.mesh) < GetVolume(solid.mesh)) return {};
  if (CrossesItself(*again.body)) return {};
  again.isComplete = solid.isComplete;
  return again;
}

/// Returns the solid if it is sound, and else one that is, if the mesh gives one of about the same volume.
Solid MakeSound(const Mesh& mesh, Solid solid) {
  bool isSound = solid.body && IsSound(solid);
  if (solid.body && !isSound) {
    Solid again = HealAgain(solid);
    solid.crossesItself = !again.body;
    if (again.body) solid = std::move(again);
    isSound = !solid.crossesItself && IsSound(solid);
  }
  // Where lids cover much, the exact way may have put one across the solid, so that another way encloses
  // more.
  const bool hasLargeLids = GetArea(solid.mesh) > ClearlyMore * GetArea(mesh);
  if (isSound && !hasLargeLids) return solid;

  Solid rounded = HealRounded(mesh, /*isThorough=*/!solid.body || solid.crossesItself);
  // What crosses nothing but still meets itself may have slits, whose sides count as surface.
  constexpr double Slit = 1e-6;
  const bool hasSlits = !isSound && GetArea(rounded.mesh) < (1 - Slit) * GetArea(solid.mesh);
  const bool isBetter = solid.crossesItself || hasSlits
                            ? ClearlyMore * GetVolume(rounded.mesh) >= GetVolume(solid.mesh)
                            : HasFewerGaps(rounded, solid);
  return isBetter ? rounded : solid;
}

/// What a larger tolerance would give.
struct Prospect {
  double tolerance = 0, volume = 0;
};

/// The volume is 0 if no tolerance closes most of the gaps.
Prospect CloseWiderGaps(const Mesh& mesh, double tolerance) {
  for (const double widestGap : {0.005, 0.02}) {  // as a share of the size
    double needed = 0, half = 0;
    Mesh sewn = SewGaps(mesh, std::max(tolerance, widestGap * GetSize(mesh)), &needed);
    if (needed <= tolerance) continue;
    // The sewing quarters its tolerance from step to step.
    Mesh finer = SewGaps(mesh, needed / 2, &half);
    if (half > tolerance && CountFreeSides(finer) <= CountFreeSides(sewn)) {
      needed = half;
      sewn = std::move(finer);
    }
    return {needed, GetVolume(HealExactly(sewn).mesh)};
  }
  return {};
}

/// The pieces of a mesh with cracks enclose too little when each has lids of its own. Throws if they do, and
/// names the tolerance that mends it.
void CheckVolume(const Mesh& mesh, const Solid& solid, const Prospect& prospect) {
  const double volume = GetVolume(solid.mesh);
  // Thin solids beside each other lack nothing but the space between their lids.
  const double lids = GetArea(solid.mesh) - GetArea(mesh);
  const double between = std::max(0.0, lids / 2 * prospect.tolerance);
  if (prospect.volume <= std::max(ClearlyMore * volume, volume + between)) return;
  constexpr double RoundingOfText = 1.05;
  char text[100];
  std::snprintf(text, sizeof text, "gaps are wider than the tolerance: %.2g would close them",
                RoundingOfText * prospect.tolerance);
  throw std::runtime_error(text);
}

/// Sews the gaps, fills the holes, joins pieces that end inside each other, and last sees to it that the
/// solid does not cross itself.
Solid Heal(const Mesh& given, double tolerance) {
  // A surface has half as many points as triangles. With more than one each, these are loose triangles, and
  // their corners may differ by rounding.
  constexpr double Rounding = 1e-6;
  const bool isLoose = given.points.size() > given.triangles.size();
  const double gap = std::max(tolerance, isLoose ? Rounding * GetReach(given) : 0);
  const Mesh mesh = gap > 0 ? SewGaps(given, gap) : given;
  Solid solid = HealExactly(mesh);

  constexpr double ShareThatMatters = 0.25;
  if (!HangsTogether(mesh) && GetOpenShare(mesh) >= ShareThatMatters) {
    // A piece may also end at the inside of another one, where there is no border to sew it to.
    if (tolerance > 0) {
      Solid joined = HealWithTolerance(mesh, tolerance);
      if (HasFewerGaps(joined, solid)) solid = std::move(joined);
    }
    CheckVolume(mesh, solid, CloseWiderGaps(given, tolerance));
  }
  return MakeSound(mesh, std::move(solid));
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
