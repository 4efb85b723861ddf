/*
 * Fills the holes of a mesh in place and reports how many there were and how many are left. Run
 * joins equal points first, so that neighbouring triangles share them and only real borders count
 * as holes. The same surface is counted, filled, written and, if need be, counted again.
 */
#include <cstdio>
#include <stdexcept>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBodyFillHoles.h"
#include "QORPolyHoleFilling.h"

namespace {

constexpr char Help[] = R"(fillholes IN RESULT

Closes the holes of a mesh and keeps all its triangles.

Missing faces come back where the rims of the holes tell their shape: flat and curved ones, several
that adjoin, and those around bores or between the ends of a bore. In a scan, a patch with new points
continues the surface. Other holes stay open, such as those where a corner is lost or where a patch
would cross the surface, and the program says how many.)";

// Walks over all the holes, as the iterator is only asked for its end here and not for a count.
// The editor is local, so nothing of it outlives the call.
int CountHoles(const QORIPolyMesh& mesh) {
  QORPolyBodyCheckedEditor editor(mesh, QORGetDefaultTolerance(), QORPolyExactArithmetic::Floating);
  QORPolyBodyFillHoles::Holes holes;
  Check(QORPolyBodyFillHoles(editor).GetHolesIterator(holes, QORPolyBodyFillHoles::AllHoles),
        "looking for holes");
  int count = 0;
  for (holes->Begin(); !holes->End(); ++*holes) ++count;
  return count;
}

void Run(Arguments& arguments) {
  arguments.Expect(2, 2);
  Mesh mesh = ReadMesh(arguments[0]);
  if (mesh.triangles.empty()) throw std::runtime_error(mesh.fileName + " has no triangles");
  JoinEqualPoints(mesh);
  const auto surface = ToPolyMesh(mesh);
  // This has to come before the filling, which changes the surface itself.
  const int nbHoles = CountHoles(*surface);

  Stopwatch watch;
  QORPolyHoleFilling filling;
  Check(watch.Time([&] { return filling.RestoreMissingFaces(*surface); }), "filling the holes");

  const Mesh result = GetMesh(*surface);
  WriteMesh(arguments[1], result);
  // Open sides are not holes, as one hole has several of them. They only tell whether a second
  // count is needed; without any, the answer is 0.
  std::printf("%d holes, %d stay open\n", nbHoles, filling.GetNbOpenSides() > 0 ? CountHoles(*surface) : 0);
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
