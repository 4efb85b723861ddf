/*
 * Measures one or two mesh files: area, volume, centre of gravity and moments of each, and for a
 * pair the shortest way between their surfaces. Run reads each file, unites solids that overlap,
 * makes a body of the result and prints its size at once. The bodies stay in an array, since a
 * pair can be compared only when both exist. That comparison builds one tree per body, which
 * serves the distance first and the inside test afterwards.
 */
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBVHMinimalDistance.h"
#include "QORPolyBodyArea.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyInclusion.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyVolume.h"

namespace {

constexpr char Help[] = R"(measure FILE [FILE]

Reads bodies from OBJ or OFF files and prints how large they are; of two bodies also how far they
are apart, or which lies inside the other. Where solids in one file overlap, what they share counts once.)";

/// Says why a body has no volume.
std::string Describe(const QORPolyBody& body) {
  // PrintSize asks only after the volume has failed, so even a body without free sides has
  // something wrong with it here.
  const std::size_t nbFree = CountFreeSides(GetMesh(body));
  if (nbFree == 0) return "closed, but inside out or without volume";
  return "open at " + std::to_string(nbFree) + " sides of triangles, so without volume; `heal` may close it";
}

void PrintSize(const char* fileName, const QORPolyBody& body) {
  QORMathPoint center;
  double area = 0, volume = 0;
  QORPolyBodyArea().ComputeBodyArea(body, center, area);
  std::printf("%s: %d triangles, area %.6g mm2, ", fileName, Poly::GetNbFacets(body), area);

  QORPolyBodyVolume measure(true);
  // The area was given the same centre variable; the centre printed below is the one from this
  // later call. The inertia is read from the same object, so only after this has succeeded.
  if (measure.ComputeBodyVolumeAndInertia(body, center, volume) != S_OK) {
    std::printf("%s\n", Describe(body).c_str());
    return;
  }
  QORMath3x3Matrix inertia;
  measure.GetInertiaMatrix(inertia);
  std::printf("volume %.6g mm3\n", volume);
  std::printf("  centre of gravity (%.6g, %.6g, %.6g) mm\n", center.x, center.y, center.z);
  std::printf("  moments of inertia (%.6g, %.6g, %.6g) mm5\n", inertia.GetCoef(1, 1), inertia.GetCoef(2, 2),
              inertia.GetCoef(3, 3));
}

/// Whether a part of the body lies inside the solid. Their surfaces have to be apart, so that one point of
/// each face tells.
bool IsInside(const QORPolyBody& body, const QORPolyBody& solid, const QORBVHTree& treeOfSolid) {
  // An open body has no inside, so it is ruled out before a point is tested. One face inside is
  // enough, and a body without faces gives false.
  return QORPolyIsSolidBody(solid) == S_OK &&
         std::ranges::any_of(body.GetFaces(), [&](const QORPolyFace* face) {
           QORMathPoint point, second, third;
           Check(face->GetMesh()->GetTrianglePoints(1, point, second, third), "reading a triangle");
           return QORPolyBodyInclusion().IsPointInsidePolyBody(point, treeOfSolid) == S_OK;
         });
}

void PrintDistance(const Arguments& names, QORPolyBody& first, QORPolyBody& second) {
  const QORPolyBodyBVHTreeBuilder builder;
  QORPolyBVHMinimalDistance measure;
  double square;
  QORMathPoint p, q;
  QORPolyBVHMeasureBetween::DistanceType type;
  const zul::SharedPtr<QORBVHTree> firstTree = builder.Run(&first), secondTree = builder.Run(&second);
  Check(measure.Run(firstTree.get(), secondTree.get()), "measuring the distance");
  measure.GetResult(square, p, q, type);
  const double distance = std::sqrt(square);
  // At 0 the surfaces touch or cross and one point per face would tell nothing, so neither test
  // runs. Otherwise both orders are tried, each with the tree of the body that would be the outer
  // one.
  if (distance > 0 && IsInside(first, second, *secondTree))
    std::printf("%s lies inside %s, %.6g mm below its surface", names[0].c_str(), names[1].c_str(), distance);
  else if (distance > 0 && IsInside(second, first, *firstTree))
    std::printf("%s lies inside %s, %.6g mm below its surface", names[1].c_str(), names[0].c_str(), distance);
  else
    std::printf("%.6g mm apart", distance);
  std::printf(", from (%.6g, %.6g, %.6g) to (%.6g, %.6g, %.6g)\n", p.x, p.y, p.z, q.x, q.y, q.z);
}

void Run(Arguments& arguments) {
  arguments.Expect(1, 2);
  Stopwatch watch;
  zul::SharedPtr<QORPolyBody> bodies[2];
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    const Mesh mesh = ReadMesh(arguments[i]);
    watch.Time([&] {
      bool isSolid;
      bodies[i] = MakePlainBody(UniteIfOverlapping(mesh, &isSolid));
      // Otherwise the volume would have to find that out once more.
      if (isSolid) Check(Poly::SetSolidType(*bodies[i]), "declaring a solid");
      PrintSize(arguments[i].c_str(), *bodies[i]);
    });
  }
  // With a single file the second pointer has stayed null.
  if (bodies[1]) watch.Time([&] { PrintDistance(arguments, *bodies[0], *bodies[1]); });
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
