#include <algorithm>
#include <cstdio>
#include <set>

#include "MeshBody.h"
#include "MeshSides.h"
#include "PolyDisjointSets.h"
#include "Program.h"
#include "QORPolyBodyFPOffset.h"
#include "QORPolyMeshBorderLoops.h"

namespace {

constexpr char Help[] = R"(offset IN RESULT DISTANCE SAG

Grows a solid by a distance, or shrinks it by a negative one. An open surface gets that thickness,
and one that only has cracks or lacks single triangles is refused. Both numbers are lengths in the
unit of the file.

Rounded bends are made of triangles that stray from the true round by the SAG at most, and faces
miss the distance by hardly more where bends stay sharp: a tenth of the distance is coarse, a
hundredth fine.)";

/// Whether a loop of points leaves an opening that is wider than two of its sides. Around a lost triangle, or
/// a lost point, it is not.
bool IsOpening(const Mesh& mesh, const QORRawCollint& loop) {
  double length = 0;
  QORMathVector twiceArea;
  const QORMathPoint& start = mesh.points[*loop.begin() - 1];
  const QORMathPoint* last = &mesh.points[*(loop.end() - 1) - 1];
  for (const int vertex : loop) {
    const QORMathPoint& next = mesh.points[vertex - 1];
    length += last->DistanceTo(next);
    twiceArea += (*last - start) ^ (next - start);
    last = &next;
  }
  // A circle is four times its area over its length wide.
  return 2 * twiceArea.Norm() / length > 2 * length / loop.Size();
}

/// Whether all pieces of a surface have openings once its cracks are sewn. Otherwise some are solids with
/// faults.
bool IsOpenSurface(Mesh mesh) {
  constexpr double WidestCrack = 1e-3;  // of the size
  JoinEqualPoints(mesh);
  mesh = Sew(mesh, WidestCrack * GetSize(mesh));
  if (mesh.triangles.empty()) return false;
  JoinEqualPoints(mesh);

  Poly::DisjointSets pieces(static_cast<int>(mesh.points.size()));
  for (const auto& [a, b, c] : mesh.triangles) {
    pieces.Unite(a, b);
    pieces.Unite(a, c);
  }
  const auto surface = ToPolyMesh(mesh);
  QORPolyMeshBorderLoops borders(surface.get());
  borders.Run();
  std::set<int> open;
  for (const QORRawCollint& loop : borders.GetLoops())
    if (IsOpening(mesh, loop)) open.insert(pieces.Find(*loop.begin() - 1));
  return std::ranges::all_of(mesh.triangles,
                             [&](const auto& corners) { return open.contains(pieces.Find(corners[0])); });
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
    if (!isOpen)
      throw std::runtime_error(
          "the surface has gaps, or a border that cannot be followed: mend it first, for example by heal");
    std::puts("an open surface, which got the thickness");
  }

  const Mesh result = GetMesh(*offset.GetResult());
  WriteMesh(arguments[1], result);
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
