#include <algorithm>
#include <cstdio>
#include <map>

#include "MeshBody.h"
#include "MeshSides.h"
#include "PolyDisjointSets.h"
#include "Program.h"
#include "QORPolyBodyFPOffset.h"

namespace {

constexpr char Help[] = R"(offset IN RESULT DISTANCE SAG

Grows a solid by a distance, or shrinks it by a negative one. An open surface gets that thickness,
and one that only has cracks or lacks single triangles is refused. Both numbers are lengths in the
unit of the file.

Rounded bends are made of triangles that stray from the true round by the SAG at most, and faces
miss the distance by hardly more where bends stay sharp: a tenth of the distance is coarse, a
hundredth fine.)";

/// Whether the surface ends at a border, as a bin does at its rim. Where triangles or points were lost, it
/// would go on inwards, and the gap is hardly wider than two of its sides.
bool IsOpening(const Border& border, double widestCrack) {
  constexpr double Upright = -0.2;  // as much may the walls of a bin lean in
  const bool isTriangle = border.nbSides == 3;
  // A circle is four times its area over its length wide.
  const double width = 4 * border.area / border.length, side = border.length / border.nbSides;
  return width > widestCrack && (width > 2 * side || (border.spread > Upright && !isTriangle));
}

/// Whether all pieces of a surface have openings once its cracks are sewn, and these are larger than their
/// gaps. Otherwise some are solids with faults.
bool IsOpenSurface(Mesh mesh) {
  const double widestCrack = 1e-3 * GetSize(mesh);
  JoinEqualPoints(mesh);
  mesh = Sew(mesh, widestCrack);
  if (mesh.triangles.empty()) return false;
  JoinEqualPoints(mesh);

  Poly::DisjointSets pieces(static_cast<int>(mesh.points.size()));
  for (const auto& [a, b, c] : mesh.triangles) {
    pieces.Unite(a, b);
    pieces.Unite(a, c);
  }
  std::map<int, double> open;  // by piece, the area of its openings without that of its gaps
  for (const Border& border : GetBorders(mesh))
    open[pieces.Find(border.point)] += IsOpening(border, widestCrack) ? border.area : -border.area;
  return std::ranges::all_of(mesh.triangles,
                             [&](const auto& corners) { return open[pieces.Find(corners[0])] > 0; });
}

void Run(Arguments& arguments) {
  arguments.Expect(4, 4);
  const double distance = arguments.Number(2);
  QORPolyBodyFPOffset::Options options(QORGetDefaultTolerance());
  options.SetOffsetValue(std::abs(distance));
  options.SetDir(distance < 0 ? -1 : 1);
  options.SetSAG(arguments.Number(3));
  if (options.GetSAG() <= 0) throw std::runtime_error("the sag has to be above 0");
  // Faces may miss the distance by no more than round bends do.
  options.SetMaxRelativePlaneError(
      std::min(options.GetMaxRelativePlaneError(), options.GetSAG() / options.GetOffsetValue()));
  Mesh mesh = ReadMesh(arguments[0]);

  Stopwatch watch;
  const bool isOpen = watch.Time([&] { return !IsClosed(mesh) && IsOpenSurface(mesh); });
  // A scan may have specks that are closed, and where solids shrink, nothing is left of a surface beside
  // them. So the surface is turned over, and grows.
  if (isOpen && distance < 0) {
    for (auto& [a, b, c] : mesh.triangles) std::swap(b, c);
    options.SetDir(1);
  }
  const auto body = MakeBody(mesh);
  QORPolyBodyFPOffset offset(options);
  const HRESULT code = watch.Time([&] { return offset.Run({body.get()}); });
  Check(code, "the offset");
  if (code == S_FALSE) {
    if (!isOpen) throw std::runtime_error("the surface has gaps: mend it first, for example by heal");
    std::puts("an open surface, which got the thickness");
  }

  const Mesh result = GetMesh(*offset.GetResult());
  WriteMesh(arguments[1], result);
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
