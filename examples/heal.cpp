// heal IN.obj RESULT.obj TOLERANCE
//
// Makes a closed solid of a mesh with holes, gaps, crossings and turned triangles, and writes it; the files
// are OBJ or OFF. Gaps up to the tolerance are sewn; 0 closes none. Then holes get lids, crossings are
// resolved and inner walls go. A closed mesh has no gaps, so its detail is safe from any tolerance. Cavities
// stay if the mesh is closed and turns one way, and are filled otherwise.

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

/// Returns null unless the attempt ends with a closed body.
BodyPtr Attempt(const QORPolyBody& body, Options::ContactMode mode, double tolerance) {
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
  return result && QORPolyBodyIsClosed::IsBodyClosed(*result) == S_OK ? result : nullptr;
}

/// How far the mesh reaches from the origin, which decides how coarsely its points are rounded.
double GetReach(const Mesh& mesh) {
  double size = 0;
  for (const QORMathPoint& point : mesh.points) size = std::max(size, point.DistanceTo(QORMathPoint()));
  return size;
}

bool CrossesItself(QORPolyBody& body) {
  bool crosses = false;
  Check(QORPolyBodySelfIntersector(body).Check(crosses), "the check of the result");
  return crosses;
}

/// Fills all holes and gaps with lids. Rounding cannot defeat the exact way. But its result may cross itself
/// once rounded, if only here and there, so that a second round mostly mends it.
BodyPtr HealExactly(const Mesh& mesh, const QORPolyBody& body) {
  BodyPtr solid = Attempt(body, Options::ContactExactConformity, 0);
  constexpr int MostRounds = 3;
  for (int round = 1; round < MostRounds && solid && CrossesItself(*solid); ++round) {
    const BodyPtr next = Attempt(*MakeInput(GetMesh(*solid)), Options::ContactExactConformity, 0);
    if (!next) break;
    solid = next;
  }
  if (solid) return solid;
  if (const BodyPtr result = Attempt(body, Options::ContactBasic, 0)) return result;
  for (const double share : {1e-8, 1e-6})
    if (const BodyPtr result = Attempt(body, Options::ContactIterativeOffsetFilter, share * GetReach(mesh)))
      return result;
  return nullptr;
}

/// Joins whatever lies within the tolerance, and so may lose detail that is smaller.
BodyPtr HealWithTolerance(const QORPolyBody& body, double tolerance) {
  for (const auto mode : {Options::ContactIterativeOffsetFilter, Options::ContactIterativeConvergence})
    if (const BodyPtr result = Attempt(body, mode, tolerance)) return result;
  return nullptr;
}

BodyPtr Heal(const Mesh& mesh, double tolerance) {
  const Mesh changed = tolerance > 0 ? SewGaps(mesh, tolerance) : Mesh();
  const Mesh& sewn = tolerance > 0 ? changed : mesh;
  const BodyPtr body = MakeInput(sewn);
  const BodyPtr exact = HealExactly(sewn, *body);
  if (tolerance == 0 || HangsTogether(sewn) || IsClosed(sewn)) return exact;

  // A piece may also end at the inside of another one, where there is no border to sew it to. With a lid of
  // its own it encloses little or nothing.
  const BodyPtr joined = HealWithTolerance(*body, tolerance);
  constexpr double ClearlyMore = 1.1;
  const bool isBetter =
      joined && (!exact || GetVolume(GetMesh(*joined)) > ClearlyMore * GetVolume(GetMesh(*exact)));
  return isBetter ? joined : exact;
}

void Run(Arguments& arguments) {
  arguments.Expect(3, 3);
  const double tolerance = arguments.Number(2);
  if (tolerance < 0) throw std::runtime_error("the tolerance must not be negative");
  const Mesh mesh = ReadMesh(arguments[0]);

  Stopwatch watch;
  const BodyPtr solid = watch.Time([&] { return Heal(mesh, tolerance); });
  if (!solid) throw std::runtime_error("no closed solid could be made of " + arguments[0]);
  const Mesh result = GetMesh(*solid);
  WriteMesh(arguments[1], result);
  std::printf("%d volumes and %d faces\n", solid->GetNbVolumes(), solid->GetNbFaces());
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, "heal IN.obj RESULT.obj TOLERANCE", Run); }
