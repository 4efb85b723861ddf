// Reads a body from a mesh file and tells where a ray crosses it, and whether the ray starts inside.
//
//   rays FILE X Y Z DX DY DZ

#include <cstdio>
#include <cstdlib>
#include <stdexcept>

#include "MeshBody.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyInclusion.h"
#include "QORPolyBodyRayCastingOper.h"

int main(int nbArguments, char** arguments) {
  if (nbArguments != 8) {
    std::fprintf(stderr, "usage: rays FILE X Y Z DX DY DZ   (.obj or .off)\n");
    return 2;
  }
  try {
    const auto number = [&](int i) { return std::atof(arguments[i]); };
    const QORMathPoint origin(number(2), number(3), number(4));
    const QORMathVector direction(number(5), number(6), number(7));

    const auto body = MakeBody(ReadMesh(arguments[1]));
    const auto tree = QORPolyBodyBVHTreeBuilder().Run(body.get());
    if (!tree) throw std::runtime_error("a coordinate is not finite");
    const bool isInside = QORPolyBodyInclusion().IsPointInsidePolyBody(origin, *tree) == S_OK;
    std::printf("starts %s\n", isInside ? "inside" : "outside");

    QORBVHTreeSet scene;
    scene.AddTree(1, tree.get());
    QORPolyBodyRayCastingIntersection hits;
    if (FAILED(QORPolyBodyRayCastingOper(scene).CastRay(origin, direction, hits))) {
      std::fprintf(stderr, "the direction must be finite and not 0\n");
      return 1;
    }
    for (hits.Begin(); !hits.End(); ++hits) {
      const QORMathPoint& point = hits.GetIntersectionPoint();
      const bool goesIn = hits.GetIntersectionNormal() * direction < 0;
      std::printf("%s at (%g, %g, %g), triangle %d\n", goesIn ? "in " : "out", point.x, point.y, point.z,
                  hits.GetTriangleIndex());
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
  return 0;
}
