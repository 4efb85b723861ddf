#include <algorithm>
#include <cmath>
#include <numbers>
#include <stdexcept>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBodyBarCollapse.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyOptimizeTools.h"
#include "QORPolyBodySelfIntersector.h"

namespace {

constexpr char Help[] = R"(remesh MESH RESULT LENGTH

Gives the body in a mesh file even triangles, as simulations need them. No side is longer than LENGTH,
above 0 and in the unit of the file. Sharp edges stay where they are straight. The surface moves by less
than a tenth of LENGTH, and less where thin walls ask for it. Thin triangles remain where sharp edges are
much closer than LENGTH.)";

/// A body whose faces end only where the surface turns sharply: triangles cannot reach across the border of
/// a face, and the flat strips of a curve are often narrow. That is how a body is made of loose triangles.
zul::SharedPtr<QORPolyBody> MakeBodyWithSharpEdges(const Mesh& mesh) {
  Mesh loose;
  loose.fileName = mesh.fileName;
  for (const auto& triangle : mesh.triangles) {
    const int first = static_cast<int>(loose.points.size());
    for (const int corner : triangle) loose.points.push_back(mesh.points[corner]);
    loose.triangles.push_back({first, first + 1, first + 2});
  }
  return MakePlainBody(loose);
}

/// Refining keeps every point of the body, and so leaves thin triangles between the close points of curves.
/// These points go afterwards, unless that would move the surface by more than `slack`. Flips come first:
/// where a curved wall is just as high as the length, its upright sides stay whole and keep the close points
/// between them apart.
Mesh Remesh(const Mesh& mesh, double length, double slack) {
  constexpr double ShortestSide = 0.3;  // of the length
  constexpr double MostTurn = std::numbers::pi / 9, GoodShape = 0.7;
  const auto body = MakeBodyWithSharpEdges(mesh);
  Check(Poly::SubstituteWithEditableGeometry(*body), "making the body editable");
  Check(QORPolyBodyOptimizeTools::Optimizer(length, false).Run(*body), "refining");
  const auto flip = [&] {
    Check(QORPolyBodyBarFlip::ApplyBarFlip(*body, nullptr, MostTurn, slack, GoodShape, false),
          "flipping sides");
  };
  flip();
  QORPolyBodyBarCollapse collapse(CollapseInput<2>{slack, body.get(), ShortestSide * length});
  collapse.AddGeoFilter(MostTurn, std::numbers::pi, 0);
  Check(collapse.Run(*body), "removing short sides");
  flip();
  Check(QORPolyBodySplitRefiner(length, false).Run(*body), "refining");
  return GetMesh(*body);
}

/// Whether a solid has kept its volume, but for what a circle loses that is left with a dozen sides.
bool HasVolumeOf(const Mesh& solid, const Mesh& result) {
  constexpr double MostChange = 0.05;
  const double volume = GetVolume(solid);
  return !IsClosed(solid) || std::abs(GetVolume(result) - volume) <= MostChange * std::abs(volume);
}

/// Whether triangles meet where they are not joined.
bool MeetsItself(Mesh mesh) {
  JoinEqualPoints(mesh);
  unsigned char meets = 0;
  Check(QORPolyBodySelfIntersector(*MakeSheet(mesh)).Check(meets), "checking the surface");
  return meets;
}
/// Whether a solid counts some of its volume twice. Where it only touches itself, it does not.
bool OverlapsItself(const Mesh& mesh) {
  return IsClosed(mesh) && GetVolume(UniteIfOverlapping(mesh)) != GetVolume(mesh);
}
/// Whether the surface crosses itself, as that of the mesh did not.
bool HasNewCrossing(const Mesh& mesh, const Mesh& result) {
  return MeetsItself(result) && (!MeetsItself(mesh) || (OverlapsItself(result) && !OverlapsItself(mesh)));
}

/// Where walls are thin or the surface is rough, one side may move through another, or the walls become much
/// thicker. Then all points move less.
Mesh RemeshInShape(const Mesh& mesh, double length) {
  constexpr double MostSlack = 0.1, LeastSlack = 0.001;  // of the length, which may exceed the part
  const double reach = std::min(length, GetSize(mesh));
  for (double slack = MostSlack; slack > LeastSlack; slack /= 4) {
    Mesh result = Remesh(mesh, length, slack * reach);
    if (HasVolumeOf(mesh, result) && !HasNewCrossing(mesh, result)) return result;
  }
  throw std::runtime_error("the surface would cross itself where it is thin: take a smaller length");
}

void Run(Arguments& arguments) {
  arguments.Expect(3, 3);
  const double length = arguments.Number(2);
  if (length <= 0) throw std::runtime_error("the length has to be above 0");
  const Mesh mesh = ReadMesh(arguments[0]);

  Stopwatch watch;
  const Mesh result = watch.Time([&] { return RemeshInShape(mesh, length); });
  WriteMesh(arguments[1], result);
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
