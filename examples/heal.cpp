#include <algorithm>
#include <cstdio>
#include <stdexcept>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyIsClosed.h"
#include "QORSoftwareConfiguration.h"
#include "Sewing.h"
#include "SolidChecks.h"

namespace {

constexpr char Help[] = R"(heal IN RESULT TOLERANCE

Makes a closed solid of a mesh with holes, gaps, crossings and turned triangles, and writes it; the
files are OBJ or OFF. TOLERANCE is a length in the unit of the file, at least 0: gaps up to it are
sewn, and 0 closes none.

Then holes get lids, crossings are resolved and inner walls go; cavities stay. A closed mesh has no
gaps, so its detail is safe from any tolerance. If the solid would lack more than a tenth of its
volume because of wider gaps, or lids at these would close its bores, the program fails and names a
tolerance that closes the gaps.)";

using Options = QORPolyBodyHealingWithOverlayOptions;

struct Solid {
  zul::SharedPtr<QORPolyBody> body;  ///< null if there is none
  Mesh mesh;                         ///< its triangles
  bool isComplete = false;           ///< no loose sheet is missing, and no lid touches the solid
  bool crossesItself = false;
};

/// There is a solid only if the healing ends with a closed body that encloses something.
Solid Attempt(const Mesh& mesh, Options::ContactMode mode, double tolerance = 0) {
  const auto input = QORPolyBody::New(/*withVolumes=*/true);
  QORPolyFace* const face = input->MakeFace(ToPolyMesh(mesh).get());
  // Healing believes the turn of those faces only that bound a volume.
  if (IsClosed(mesh))
    Check(input->VolumeAddFace(input->MakeVolume(), face, GetVolume(mesh) < 0 ? -1 : 1), "making a body");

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
  const HRESULT code = healing.Run(*input, nullptr, 0);
  if (code == E_OUTOFMEMORY) throw std::runtime_error("the triangles cross each other too often");
  const auto body = SUCCEEDED(code) ? healing.GetResult(nullptr) : nullptr;
  if (!body || QORPolyBodyIsClosed::IsBodyClosed(*body) != S_OK) return {};
  const Solid solid{body, GetMesh(*body), code == S_OK};
  constexpr double Rounding = 1e-12;  // A sheet with two sides is no thicker.
  return GetVolume(solid.mesh) > Rounding * GetReach(mesh) * GetArea(solid.mesh) ? solid : Solid();
}

/// Puts lids on all holes and gaps, and resolves the crossings.
Solid HealExactly(const Mesh& mesh) {
  // Where triangles cross, rounding often defeats the basic way, but never the exact one.
  const Solid solid = MeetsItself(mesh) ? Solid() : Attempt(mesh, Options::ContactBasic);
  return solid.body ? solid : Attempt(mesh, Options::ContactExactConformity);
}

/// Returns the solid if it is sound, and else another one of the same volume that is.
Solid MakeSound(const Mesh& mesh, const Solid& solid) {
  constexpr double Rounding = 1e-13, Tolerances[] = {1e-6, 1e-7};  // as shares of the reach and of the size
  const double rounding = Rounding * GetReach(mesh), size = GetSize(mesh);
  if (solid.body && !MeetsItself(solid.mesh, rounding)) return solid;
  // Sheets that lie on each other but for rounding, as in slanted planes, have to be joined. A tolerance
  // below their distance would cut them into pieces first.
  for (const double share : Tolerances) {
    const Solid joined = Attempt(mesh, Options::ContactIterativeConvergence, share * size);
    const bool isWanted =
        joined.body && (!solid.body || HasSameVolume(joined.mesh, solid.mesh, share * size));
    if (isWanted && !MeetsItself(joined.mesh, rounding)) return joined;
  }
  if (!solid.body) return {};
  // The exact result is rounded in the end, and may cross itself only then.
  Solid again = Attempt(solid.mesh, Options::ContactBasic);
  if (!HasSameVolume(again.mesh, solid.mesh, Tolerances[1] * size)) again = solid;
  again.isComplete = solid.isComplete;
  again.crossesItself = MeetsItself(again.mesh);
  return again;
}

Solid Heal(const Mesh& given, double tolerance) {
  // With more points than triangles, the triangles are loose, and their corners may differ by rounding.
  constexpr double Rounding = 1e-6;
  const bool isLoose = given.points.size() > given.triangles.size();
  const double gap = std::max(tolerance, isLoose ? Rounding * GetReach(given) : 0);
  const Mesh mesh = gap > 0 ? SewGaps(given, gap) : given;
  Solid solid = HealExactly(mesh);

  // A part may also end at the inside of another one, where there is no border to sew it to. A gap that is
  // left there has surface on both sides.
  const bool isOpen = HasOpenParts(mesh);
  if (isOpen && tolerance > 0) {
    constexpr double AboutAsMuch = 0.99, ClearlyLess = 0.97;
    const Solid joined = Attempt(mesh, Options::ContactIterativeOffsetFilter, tolerance);
    if (GetVolume(joined.mesh) > AboutAsMuch * GetVolume(solid.mesh) &&
        GetArea(joined.mesh) < ClearlyLess * GetArea(solid.mesh))
      solid = joined;
  }
  if (isOpen)
    CheckGaps(given, tolerance, solid.mesh, [](const Mesh& sewn) { return HealExactly(sewn).mesh; });

  constexpr double RoundingOfFiles = 1e-5;  // Many files give six digits.
  const double film = RoundingOfFiles * GetSize(mesh);
  if (solid.body && MayHaveFilms(solid.mesh, mesh, film)) {
    constexpr double ClearlyLess = 0.999;
    const Solid joined = Attempt(mesh, Options::ContactIterativeConvergence, film);
    if (HasSameVolume(joined.mesh, solid.mesh, film) &&
        GetArea(joined.mesh) < ClearlyLess * GetArea(solid.mesh))
      solid = joined;
  }
  return MakeSound(mesh, solid);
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

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
