#include <algorithm>
#include <cstdio>
#include <span>
#include <stdexcept>
#include <vector>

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

struct Hit {
  QORMathPoint point;
  bool goesIn;
  int triangle, face;
};

void Print(const Hit& hit) {
  std::printf("%s at (%g, %g, %g), triangle %d of face %d\n", hit.goesIn ? "in " : "out", hit.point.x,
              hit.point.y, hit.point.z, hit.triangle, hit.face);
}

/// Prints each crossing once, although a ray through an edge or a corner hits several triangles there. Where
/// some of them face the ray and others do not, what lies behind the place tells its way. If that is the same
/// as before, the ray only touches the surface, and goes both ways.
template <class IsInside>
void PrintCrossings(std::span<const Hit> hits, bool startsInside, double resolution,
                    const IsInside& isInside) {
  bool before = startsInside;
  while (!hits.empty()) {
    const auto next = std::ranges::find_if(
        hits, [&](const Hit& hit) { return hit.point.DistanceTo(hits[0].point) > resolution; });
    const std::span<const Hit> place(hits.begin(), next), rest(next, hits.end());
    const auto find = [&](bool goesIn) { return std::ranges::find(place, goesIn, &Hit::goesIn); };
    bool behind = place[0].goesIn;
    if (find(!behind) != place.end()) {
      behind = !rest.empty() && isInside(place.back().point + (rest[0].point - place.back().point) * 0.5);
      if (behind == before) Print(*find(!before));
    }
    Print(*find(behind));
    before = behind;
    hits = rest;
  }
}

void Cast(const Mesh& mesh, const QORMathPoint& origin, const QORMathVector& direction) {
  const auto body = MakeBody(Unite(mesh));  // no wall within the material counts
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(body.get());
  if (!tree) throw std::runtime_error("a coordinate is not finite");
  const auto isInside = [&](const QORMathPoint& point) {
    return QORPolyBodyInclusion().IsPointInsidePolyBody(point, *tree) == S_OK;
  };
  const bool startsInside = isInside(origin);
  if (QORPolyIsSolidBody(*body) != S_OK)
    std::fprintf(stderr, "the body is not closed: inside and outside may be exchanged\n");
  std::printf("starts %s\n", startsInside ? "inside" : "outside");

  QORBVHTreeSet scene;
  scene.AddTree(1, tree.get());
  const QORTolerance tolerance = GetTolerance({&mesh, 1});
  QORPolyBodyRayCastingIntersection found;
  Check(QORPolyBodyRayCastingOper(scene, -1, tolerance).CastRay(origin, direction, found), "casting the ray");
  std::vector<Hit> hits;
  for (found.Begin(); !found.End(); ++found)
    hits.push_back({found.GetIntersectionPoint(), found.GetIntersectionNormal() * direction < 0,
                    found.GetTriangleIndex(), found.GetFaceIndex()});
  PrintCrossings(hits, startsInside, tolerance.GetResolution(), isInside);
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
