#include <stdexcept>

#include "MeshSides.h"
#include "Program.h"
#include "Sewing.h"

namespace {

constexpr char Help[] = R"(stitch MESH RESULT TOLERANCE

Sews together the free borders of a mesh that lie within a tolerance of each other, and turns its
pieces to agree. TOLERANCE is a length in the unit of the file, at least 0.)";

void Run(Arguments& arguments) {
  arguments.Expect(3, 3);
  const double tolerance = arguments.Number(2);
  if (tolerance < 0) throw std::runtime_error("the tolerance must not be below 0");
  const Mesh mesh = ReadMesh(arguments[0]);
  if (mesh.triangles.empty()) throw std::runtime_error("the mesh has no triangles");

  Stopwatch watch;
  Mesh result = watch.Time([&] { return Sew(mesh, tolerance); });
  if (result.triangles.empty()) throw std::runtime_error("the tolerance is larger than the mesh");
  // Stitching makes the pieces agree with each other, and with the outside only if all is closed.
  ChooseSides(result, mesh);
  WriteMesh(arguments[1], result);
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
