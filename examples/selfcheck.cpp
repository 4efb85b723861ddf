#include <cstdio>
#include <string>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBodySelfIntersector.h"

namespace {

constexpr char Help[] = R"(selfcheck FILE...

Tells whether the triangles of mesh files meet each other where they are not joined, and where.)";

/// The body is one face with the triangles as they are: a builder that looks for faces also joins points that
/// are equal in single precision only, and such a shift can make thin triangles cross.
void FindCrossings(const char* fileName, const Mesh& mesh) {
  const auto body = MakeSheet(mesh);
  QORPolyBodySelfIntersector check(*body);
  check.ComputeCurves();
  unsigned char intersects = 0;
  Check(check.Check(intersects), std::string("the check of ") + fileName);
  std::printf("%s: %s\n", fileName, intersects ? "intersects itself" : "clean");
  const auto curves = check.GetCurves();
  if (!curves) return;
  for (curves->Begin(); !curves->End(); ++*curves) {
    const QORIPolyCurve& curve = *curves->Get();
    QORMathPoint start;
    curve.GetVertexPosition(curve.GetFirstVertex(), start);
    std::printf("  along a curve of %d points from (%g, %g, %g)\n", curve.GetNbVertices(), start.x, start.y,
                start.z);
  }
}

void Run(Arguments& arguments) {
  arguments.Expect(1);
  Stopwatch watch;
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    Mesh mesh = ReadMesh(arguments[i]);
    watch.Time([&] {
      JoinEqualPoints(mesh);
      FindCrossings(arguments[i].c_str(), mesh);
    });
  }
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
