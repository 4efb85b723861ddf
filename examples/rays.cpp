#include <cstdio>
#include <stdexcept>

#include "MeshBody.h"
#include "Program.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyInclusion.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyRayCastingOper.h"

namespace {

constexpr char Help[] = R"(rays FILE X Y Z DX DY DZ

Tells where a ray crosses the body in a mesh file, and whether the ray starts inside. It starts at
(X, Y, Z) and runs in the direction (DX, DY, DZ), whose length does not matter.)";

void Cast(const Mesh& mesh, const QORMathPoint& origin, const QORMathVector& direction) {
  const auto body = MakeBody(Unite(mesh));  // no wall within the material counts
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(body.get());
  if (!tree) throw std::runtime_error("a coordinate is not finite");
  const bool isInside = QORPolyBodyInclusion().IsPointInsidePolyBody(origin, *tree) == S_OK;
  if (QORPolyIsSolidBody(*body) != S_OK)
    std::fprintf(stderr, "the body is not closed: inside and outside may be exchanged\n");
  std::printf("starts %s\n", isInside ? "inside" : "outside");

  QORBVHTreeSet scene;
  scene.AddTree(1, tree.get());
  QORPolyBodyRayCastingIntersection hits;
  const QORPolyBodyRayCastingOper oper(scene, -1, GetTolerance({&mesh, 1}));
  Check(oper.CastRay(origin, direction, hits), "casting the ray");
  for (hits.Begin(); !hits.End(); ++hits) {
    const QORMathPoint& point = hits.GetIntersectionPoint();
    const bool goesIn = hits.GetIntersectionNormal() * direction < 0;
    std::printf("%s at (%g, %g, %g), triangle %d of face %d\n", goesIn ? "in " : "out", point.x, point.y,
                point.z, hits.GetTriangleIndex(), hits.GetFaceIndex());
  }
}

void Run(Arguments& arguments) {
  arguments.Expect(7, 7);
  const QORMathPoint origin(arguments.Number(1), arguments.Number(2), arguments.Number(3));
  const QORMathVector direction(arguments.Number(4), arguments.Number(5), arguments.Number(6));
  if (direction == QORMathVector()) throw std::runtime_error("the direction has no length");
  const Mesh mesh = ReadMesh(arguments[0]);

  Stopwatch watch;
  watch.Time([&] { Cast(mesh, origin, direction); });
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
