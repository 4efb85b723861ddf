// heal IN.obj RESULT.obj TOLERANCE
//
// Makes a closed solid of a mesh with holes, gaps, crossings and turned triangles, and writes it; the files
// are OBJ or OFF. Gaps up to the tolerance are sewn; 0 closes none. Then holes get lids, crossings are
// resolved and inner walls go. A closed mesh has no gaps, so its detail is safe from any tolerance. Cavities
// stay if the mesh is closed and turns one way, and are filled otherwise. If the solid would lack most of its
// volume because of wider gaps, the program fails and names a tolerance that closes them.

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <stdexcept>
#include <vector>

#include "MeshBody.h"
#include "MeshFile.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyQueries.h"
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
  BodyPtr body;             ///< null if there is none
  bool isComplete = false;  ///< no loose sheet is missing, and no lid touches the solid
};

/// There is a solid only if the attempt ends with a closed body.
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
  return {result, code == S_OK};
}

/// How far the mesh reaches from the origin, which decides how coarsely its points are rounded.
double GetReach(const Mesh& mesh) {
  double size = 0;
  for (const QORMathPoint& point : mesh.points) size = std::max(size, point.DistanceTo(QORMathPoint()));
  return size;
}

bool CrossesItself(QORPolyBody& body) {
  unsigned char crosses = 0;
  Check(QORPolyBodySelfIntersector(body).Check(crosses), "the check of the result");
  return crosses;
}

/// Fills all holes and gaps with lids. Where triangles cross, rounding often defeats the basic way, but never
/// the exact one. The result of that may cross itself once rounded, if only here and there, so that a second
/// healing mostly mends it.
Solid HealExactly(const Mesh& mesh) {
  const BodyPtr body = MakeInput(mesh);
  const bool crosses = CrossesItself(*body);
  Solid solid = Attempt(*body, crosses ? Options::ContactExactConformity : Options::ContactBasic, 0);
  if (crosses && solid.body && CrossesItself(*solid.body)) {
    const BodyPtr rounded = MakeInput(GetMesh(*solid.body));
    Solid settled = Attempt(*rounded, Options::ContactBasic, 0);
    if (!settled.body) settled = Attempt(*rounded, Options::ContactExactConformity, 0);
    if (settled.body) solid.body = settled.body;
  }
  if (!solid.body)
    solid = Attempt(*body, crosses ? Options::ContactBasic : Options::ContactExactConformity, 0);
  for (const double share : {1e-8, 1e-6})
    if (!solid.body) solid = Attempt(*body, Options::ContactIterativeOffsetFilter, share * GetReach(mesh));
  return solid;
}

/// Joins whatever lies within the tolerance, and so may lose detail that is smaller.
Solid HealWithTolerance(const Mesh& mesh, double tolerance) {
  const BodyPtr body = MakeInput(mesh);
  Solid solid = Attempt(*body, Options::ContactIterativeOffsetFilter, tolerance);
  return solid.body ? solid : Attempt(*body, Options::ContactIterativeConvergence, tolerance);
}

double GetVolume(const Solid& solid) { return solid.body ? GetVolume(GetMesh(*solid.body)) : 0; }

/// What a larger tolerance would give.
struct Prospect {
  double tolerance = 0, volume = 0;
};

/// The volume is 0 if the tolerance closes all gaps that the mesh has.
Prospect CloseWiderGaps(const Mesh& mesh, double tolerance) {
  constexpr double WidestGap = 0.02;  // as a share of the reach
  Prospect prospect;
  const Mesh sewn = SewGaps(mesh, std::max(tolerance, WidestGap * GetReach(mesh)), &prospect.tolerance);
  if (prospect.tolerance > tolerance && CountFreeSides(sewn) < CountFreeSides(mesh) / 3)
    prospect.volume = GetVolume(Attempt(*MakeInput(sewn), Options::ContactExactConformity, 0));
  return prospect;
}

constexpr double ClearlyMore = 1.1, MuchMore = 2;

/// The pieces of a mesh with cracks enclose too little when each has lids of its own. Names the tolerance
/// that would mend that, and throws if most of the volume is missing.
void CheckVolume(double volume, const Prospect& prospect) {
  if (prospect.volume <= ClearlyMore * volume) return;
  constexpr double RoundingOfText = 1.05;
  char text[100];
  std::snprintf(text, sizeof text, "gaps are wider than the tolerance: %.2g would close them",
                RoundingOfText * prospect.tolerance);
  if (prospect.volume > MuchMore * volume) throw std::runtime_error(text);
  std::puts(text);
}

Solid Heal(const Mesh& given, double tolerance) {
  // A surface has half as many points as triangles. With more than one each, these are loose triangles, and
  // their corners may differ by rounding.
  constexpr double Rounding = 1e-6;
  const bool isLoose = given.points.size() > given.triangles.size();
  const double gap = std::max(tolerance, isLoose ? Rounding * GetReach(given) : 0);
  const Mesh mesh = gap > 0 ? SewGaps(given, gap) : given;
  Solid solid = HealExactly(mesh);
  constexpr double ShareThatMatters = 0.25;
  if (HangsTogether(mesh) || GetOpenShare(mesh) < ShareThatMatters) return solid;

  // A piece may also end at the inside of another one, where there is no border to sew it to. Where triangles
  // cross all over, joining these has no prospect.
  const Prospect prospect = CloseWiderGaps(given, tolerance);
  const bool lacksVolume = !solid.isComplete || prospect.volume > ClearlyMore * GetVolume(solid);
  const auto manyTriangles = std::ssize(mesh.triangles) * 3 / 2 + 1500;
  const bool isCutUp = solid.body && Poly::GetNbFacets(*solid.body) > manyTriangles;
  if (tolerance > 0 && lacksVolume && !isCutUp) {
    const Solid joined = HealWithTolerance(mesh, tolerance);
    if (GetVolume(joined) > ClearlyMore * GetVolume(solid)) solid = joined;
  }
  CheckVolume(GetVolume(solid), prospect);
  return solid;
}

void Run(Arguments& arguments) {
  arguments.Expect(3, 3);
  const double tolerance = arguments.Number(2);
  if (tolerance < 0) throw std::runtime_error("the tolerance must not be negative");
  const Mesh mesh = ReadMesh(arguments[0]);

  Stopwatch watch;
  const Solid solid = watch.Time([&] { return Heal(mesh, tolerance); });
  if (!solid.body) throw std::runtime_error("no closed solid could be made of " + arguments[0]);
  const Mesh result = GetMesh(*solid.body);
  WriteMesh(arguments[1], result);
  std::printf("%d volumes and %d faces\n", solid.body->GetNbVolumes(), solid.body->GetNbFaces());
  if (!solid.isComplete) std::puts("loose sheets were left out, or lids touch the solid");
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, "heal IN.obj RESULT.obj TOLERANCE", Run); }
