// Tells whether the triangles of mesh files meet each other where they are not joined, and where.
//
//   selfcheck FILE...

#include <cstdio>

#include "MeshBody.h"
#include "Program.h"
#include "QORPolyBodySelfIntersector.h"

namespace {

void FindCrossings(const char* fileName, const Mesh& mesh) {
  const auto body = MakeBody(mesh);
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
    const Mesh mesh = ReadMesh(arguments[i]);
    watch.Time([&] { FindCrossings(arguments[i].c_str(), mesh); });
  }
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, "selfcheck FILE...", Run); }
