// Tells whether the triangles of mesh files meet each other where they are not joined, and where.
//
//   selfcheck FILE...

#include <cstdio>
#include <exception>

#include "MeshBody.h"
#include "QORPolyBodySelfIntersector.h"

namespace {

void Check(const char* fileName) {
  const auto body = MakeBody(ReadMesh(fileName));
  QORPolyBodySelfIntersector check(*body);
  check.ComputeCurves();
  bool intersects = false;
  if (FAILED(check.Check(intersects))) throw std::runtime_error(std::string(fileName) + " cannot be checked");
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

}  // namespace

int main(int nbArguments, char** arguments) {
  if (nbArguments < 2) {
    std::fprintf(stderr, "usage: selfcheck FILE...   (.obj or .off)\n");
    return 2;
  }
  try {
    for (int i = 1; i < nbArguments; ++i) Check(arguments[i]);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
