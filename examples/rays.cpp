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

/// Prints each crossing once, although a ray through an edge or a corner hits several triangles there. Hits
/// closer together than `width` are at one place. Where some of them face the ray and others do not, the ray
/// goes in unless it was inside before, and out unless it is inside behind. If it is so on both sides, it has
/// only crossed what rounding leaves between solids that touch.
template <class IsInside>
void PrintCrossings(std::span<const Hit> hits, bool isBeforeInside, double width, const IsInside& isInside) {
  while (!hits.empty()) {
    const auto next = std::ranges::find_if(
        hits, [&](const Hit& hit) { return hit.point.DistanceTo(hits[0].point) > width; });
    const std::span<const Hit> place(hits.begin(), next), rest(next, hits.end());
    const auto print = [&](bool goesIn) { Print(*std::ranges::find(place, goesIn, &Hit::goesIn)); };
    const auto nbIn = std::ranges::count(place, true, &Hit::goesIn);
    bool isBehindInside = nbIn > 0;
    if (nbIn == 0 || nbIn == std::ssize(place)) {
      print(isBehindInside);
    } else {
      const QORMathPoint& last = place.back().point;
      isBehindInside = !rest.empty() && isInside(last + (rest[0].point - last) * 0.5);
      if (!isBeforeInside) print(true);
      if (!isBehindInside) print(false);
    }
    isBeforeInside = isBehindInside;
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
  // A file may have moved both sides.
  PrintCrossings(hits, startsInside, std::max(tolerance.GetResolution(), 2 * GetRounding(mesh)), isInside);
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
