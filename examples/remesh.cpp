#include <stdexcept>

#include "MeshBody.h"
#include "Program.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyOptimizeTools.h"

namespace {

constexpr char Help[] = R"(remesh MESH RESULT LENGTH

Refines the body in a mesh file until no side of a triangle is longer than LENGTH, above 0 and in
the unit of the file. The shape stays.)";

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

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
