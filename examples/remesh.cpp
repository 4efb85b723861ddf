// Refines the body in a mesh file until no side of a triangle is longer than a given length. The shape stays.
//
//   remesh MESH RESULT LENGTH

#include <stdexcept>

#include "MeshBody.h"
#include "Program.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyOptimizeTools.h"

namespace {

void Run(Arguments& arguments) {
  arguments.Expect(3, 3);
  const double length = arguments.Number(2);
  if (length <= 0) throw std::runtime_error("the length has to be above 0");
  const Mesh mesh = ReadMesh(arguments[0]);

  Stopwatch watch;
  const Mesh result = watch.Time([&] {
    const auto body = MakeBody(mesh);
    Check(Poly::SubstituteWithEditableGeometry(*body), "making the body editable");
    Check(QORPolyBodyOptimizeTools::Optimizer(length, false).Run(*body), "remeshing");
    return GetMesh(*body);
  });
  WriteMesh(arguments[1], result);
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, "remesh MESH RESULT LENGTH", Run); }
