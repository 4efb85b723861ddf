#include <algorithm>
#include <cmath>
#include <cstdio>
#include <iomanip>
#include <sstream>
#include <stdexcept>
#include <utility>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodySelfClearance.h"
#include "QORSoftwareConfiguration.h"
#include "Sewing.h"
#include "TurnedTriangles.h"

namespace {

constexpr char Help[] = R"(heal IN RESULT TOLERANCE

Makes a closed solid of a mesh with holes, gaps, crossings and turned triangles. TOLERANCE is a
length in the unit of the file, at least 0: gaps up to it are sewn, and 0 closes none.

Then holes get lids, crossings are resolved and inner walls go; cavities stay. If the solid would
lack more than a tenth of its volume because of wider gaps, or lids at these would close its bores,
the program fails and names a tolerance that closes the gaps.)";

using Body = zul::SharedPtr<QORPolyBody>;
using Options = QORPolyBodyHealingWithOverlayOptions;

constexpr double Rounding = 1e-6;  // Many files give seven digits.

struct Solid {
  Body body;  ///< null if there is none
  Mesh mesh;  ///< its triangles
  bool isComplete = false, crossesItself = false;
};

bool CrossesItself(const Body& body) {
  unsigned char findings = 0;
  Check(QORPolyBodySelfClearance(*body).Check(0, findings), "the check of the solid");
  return findings != 0;
}

/// Heals the body in one more way, unless the solid has no fault yet, and takes the result if it has fewer.
void Improve(Solid& solid, const QORPolyBody& body, Options::ContactMode mode, double width) {
  if (solid.isComplete && !solid.crossesItself) return;
  Options options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  options.SetContactMode(mode);
  options.SetOverlayingTolerance(width);
  options.SetBuildExternalHullVolumes(true);
  options.SetTouchingVolumesMode(Options::KeepAllTouchingVolumes);
  options.SetFillTheHoles(true);
  options.GetFillHoleOptions().SetActifMethod(QORPolyOverlayFillHoleOptions::Robust);
  QORPolyBodyHealingWithOverlay healing(&options);
  const HRESULT code = healing.Run(body, nullptr, 0);
  if (code == E_OUTOFMEMORY) throw std::runtime_error("the triangles cross each other too often");
  const Body result = SUCCEEDED(code) ? healing.GetResult(nullptr) : Body();
  if (!result || QORPolyIsSolidBody(*result) != S_OK) return;
  Solid next{result, GetMesh(*result), code == S_OK, CrossesItself(result)};
  constexpr double RoundingOfPoints = 1e-12;  // A sheet with two sides is no thicker.
  if (GetVolume(next.mesh) <= RoundingOfPoints * GetReach(next.mesh) * GetArea(next.mesh)) return;
  // Where only its rounding makes a solid cross itself, the next one has to be the same but for that.
  if (solid.isComplete &&
      std::abs(GetVolume(next.mesh) - GetVolume(solid.mesh)) > width * GetArea(solid.mesh))
    return;
  if (!solid.body ||
      std::pair(next.isComplete, !next.crossesItself) > std::pair(solid.isComplete, !solid.crossesItself))
    solid = std::move(next);
}

/// Throws if the solid has a wrong volume because of gaps that are wider than the tolerance. The pieces of a
/// mesh with gaps enclose too little when each has lids of its own, or too much where these close a bore.
void CheckGaps(const Mesh& mesh, double tolerance, const Mesh& solid) {
  double needed = 0;
  const Mesh sewn = SewWiderGaps(mesh, tolerance, needed);
  if (needed == 0) return;
  Solid whole;
  Improve(whole, *MakePieces(sewn), Options::ContactExactConformity, 0);
  const double volume = GetVolume(solid), expected = GetVolume(whole.mesh);
  // Thin solids beside each other lack nothing but the space between their lids.
  const double betweenLids = std::max(0.0, GetArea(solid) - GetArea(mesh)) / 2 * needed;
  constexpr double ClearlyMore = 1.1, MoreThanSewing = 1.02;  // Sewing hardly changes the volume.
  const bool hasTooLittle = expected > std::max(ClearlyMore * volume, volume + betweenLids);
  const bool hasTooMuch = IsClosed(sewn) && expected > 0 && volume > MoreThanSewing * expected;
  if (!hasTooLittle && !hasTooMuch) return;
  constexpr double RoundingOfText = 1.05;
  std::ostringstream text;
  text << "gaps are wider than the tolerance: " << std::setprecision(2) << RoundingOfText * needed
       << " would close them";
  throw std::runtime_error(text.str());
}

Solid Heal(const Mesh& given, double tolerance) {
  // With more points than triangles, the triangles are loose, and their corners may differ by rounding.
  const bool isLoose = given.points.size() > given.triangles.size();
  // Healing joins the points of solids that touch. Which of them are inside out is easier to tell before.
  Mesh mesh = given;
  if (isLoose) JoinEqualPoints(mesh);
  TurnToAgree(mesh);
  ChooseSides(mesh, given);
  const double gap = std::max(tolerance, isLoose ? Rounding * GetReach(mesh) : 0);
  const Mesh sewn = gap > 0 ? SewGaps(mesh, gap) : mesh;
  const Body pieces = MakePieces(sewn);

  Solid solid;
  Improve(solid, *pieces, Options::ContactExactConformity, 0);
  const auto closeGaps = [&] {
    if (tolerance > 0) Improve(solid, *pieces, Options::ContactIterativeOffsetFilter, tolerance);
  };
  const bool isOpen = HasOpenParts(sewn);
  if (isOpen) {
    closeGaps();
    CheckGaps(mesh, tolerance, solid.mesh);
  }
  Improve(solid, *pieces, Options::ContactIterativeConvergence, Rounding * GetSize(mesh));
  if (!isOpen) closeGaps();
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
  WriteMesh(arguments[1], solid.mesh);
  std::printf("%d volumes and %d faces\n", solid.body->GetNbVolumes(), solid.body->GetNbFaces());
  if (!solid.isComplete) std::puts("loose sheets were left out, or lids may not fit");
  if (solid.crossesItself) std::puts("the solid still crosses itself in some places");
  watch.Report(solid.mesh);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
