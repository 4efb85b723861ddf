/*
 * Joins the equal points of a mesh, hands it as one sheet to a stitcher, and writes what comes
 * back. An input that cannot be sewn, or of which no triangle remains, ends in an error before
 * anything is written. The free sides are counted last.
 */
#include <cstdio>
#include <stdexcept>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBodyStitcher.h"

namespace {

constexpr char Help[] = R"(stitch MESH RESULT TOLERANCE

Sews together the free borders of a mesh that lie within a tolerance of each other, and turns its
pieces to agree. TOLERANCE is a length in the unit of the file, at least 0. Tells how many sides of
triangles stay free.)";

void Run(Arguments& arguments) {
  arguments.Expect(3, 3);
  const double tolerance = arguments.Number(2);
  if (tolerance < 0) throw std::runtime_error("the tolerance must not be below 0");
  Mesh mesh = ReadMesh(arguments[0]);

  Stopwatch watch;
  JoinEqualPoints(mesh);
  QORPolyBodyStitcher stitcher;
  stitcher.SetStitchingTolerance(tolerance);
  Check(watch.Time([&] { return stitcher.AddPolyBody(*MakeSheet(mesh)); }), "reading the mesh");
  const auto sewn = watch.Time([&] { return stitcher.Run(); });
  if (!sewn) throw std::runtime_error("the borders could not be sewn");
  const Mesh result = GetMesh(*sewn);
  if (result.triangles.empty()) throw std::runtime_error("the tolerance is larger than the mesh");
  WriteMesh(arguments[1], result);
  // Success does not mean that all borders are sewn: a sheet keeps its own, and gaps may be too wide.
  Mesh joined = result;
  // Points are joined in a copy, so that borders which merely coincide do not count as free, while
  // the report describes the mesh as it was written.
  JoinEqualPoints(joined);
  if (const std::size_t nbFree = CountFreeSides(joined); nbFree > 0)
    std::printf("%zu sides of triangles stay free\n", nbFree);
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
