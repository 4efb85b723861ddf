#include <numbers>
#include <stdexcept>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBodyBarCollapse.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyOptimizeTools.h"

namespace {

constexpr char Help[] = R"(remesh MESH RESULT LENGTH

Gives the body in a mesh file even triangles, as simulations need them. No side is longer than LENGTH,
above 0 and in the unit of the file. What is flat and straight stays; what is curved moves by about a
tenth of LENGTH. Where a face is much narrower than LENGTH, thin triangles remain.)";

/// Refining keeps every point of the body, and so leaves thin triangles between the close points of curves.
/// These points go afterwards, unless that would bend the surface. Flips come first: where a curved wall is
/// just as high as the length, its upright sides stay whole and keep the close points between them apart.
void Remesh(QORPolyBody& body, double length) {
  constexpr double ShortestSide = 0.2, MostStep = 0.01;  // of the length
  constexpr double MostTurn = std::numbers::pi / 9, GoodShape = 0.7;
  Check(QORPolyBodyOptimizeTools::Optimizer(length, false).Run(body), "refining");
  const auto flip = [&] {
    Check(QORPolyBodyBarFlip::ApplyBarFlip(body, nullptr, MostTurn, MostStep * length, GoodShape, false),
          "flipping sides");
  };
  flip();
  QORPolyBodyBarCollapse collapse(CollapseInput<1>{ShortestSide * length});
  collapse.AddGeoFilter(MostTurn, std::numbers::pi, 0);
  Check(collapse.Run(body), "removing short sides");
  flip();
  Check(QORPolyBodySplitRefiner(length, false).Run(body), "refining");
}

/// Whether a solid counts some of its volume twice. Where it only touches itself, it does not.
bool OverlapsItself(const Mesh& solid) { return GetVolume(UniteIfOverlapping(solid)) != GetVolume(solid); }

void Run(Arguments& arguments) {
  arguments.Expect(3, 3);
  const double length = arguments.Number(2);
  if (length <= 0) throw std::runtime_error("the length has to be above 0");
  const Mesh mesh = ReadMesh(arguments[0]);

  Stopwatch watch;
  const Mesh result = watch.Time([&] {
    const auto body = MakeBody(mesh);
    Check(Poly::SubstituteWithEditableGeometry(*body), "making the body editable");
    Remesh(*body, length);
    return GetMesh(*body);
  });
  if (watch.Time([&] {
        return IsClosed(result) && OverlapsItself(result) && !OverlapsItself(GetMesh(*MakeBody(mesh)));
      }))
    throw std::runtime_error("the surface would cross itself where it is thin: take a smaller length");
  WriteMesh(arguments[1], result);
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
