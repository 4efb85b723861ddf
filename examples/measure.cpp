#include <cmath>
#include <cstdio>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBVHMinimalDistance.h"
#include "QORPolyBodyArea.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyVolume.h"

namespace {

constexpr char Help[] = R"(measure FILE [FILE]

Reads bodies from OBJ or OFF files and prints how large they are; of two bodies also how far they
are apart. Where solids in one file overlap, what they share counts once.)";

/// Says why a body has no volume.
const char* Describe(const QORPolyBody& body) {
  if (QORPolyIsSolidBody(body) != S_OK) return "open";
  return IsClosed(GetMesh(body)) ? "closed, but inside out or without volume"
                                 : "closed, but some triangles are turned over";
}

void PrintSize(const char* fileName, const QORPolyBody& body) {
  QORMathPoint center;
  double area = 0, volume = 0;
  QORPolyBodyArea().ComputeBodyArea(body, center, area);
  std::printf("%s: %d triangles, area %.6g mm2, ", fileName, Poly::GetNbFacets(body), area);

  QORPolyBodyVolume measure(true);
  if (measure.ComputeBodyVolumeAndInertia(body, center, volume) != S_OK) {
    std::printf("%s\n", Describe(body));
    return;
  }
  QORMath3x3Matrix inertia;
  measure.GetInertiaMatrix(inertia);
  std::printf("volume %.6g mm3\n", volume);
  std::printf("  centre of gravity (%.6g, %.6g, %.6g) mm\n", center.x, center.y, center.z);
  std::printf("  moments of inertia (%.6g, %.6g, %.6g) mm5\n", inertia.GetCoef(1, 1), inertia.GetCoef(2, 2),
              inertia.GetCoef(3, 3));
}

void PrintDistance(QORPolyBody& first, QORPolyBody& second) {
  const QORPolyBodyBVHTreeBuilder builder;
  QORPolyBVHMinimalDistance measure;
  double square;
  QORMathPoint p, q;
  QORPolyBVHMeasureBetween::DistanceType type;
  Check(measure.Run(builder.Run(&first).get(), builder.Run(&second).get()), "measuring the distance");
  measure.GetResult(square, p, q, type);
  std::printf("%.6g mm apart, from (%.6g, %.6g, %.6g) to (%.6g, %.6g, %.6g)\n", std::sqrt(square), p.x, p.y,
              p.z, q.x, q.y, q.z);
}

void Run(Arguments& arguments) {
  arguments.Expect(1, 2);
  Stopwatch watch;
  zul::SharedPtr<QORPolyBody> bodies[2];
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    const Mesh mesh = ReadMesh(arguments[i]);
    watch.Time([&] {
      bodies[i] = MakeBody(UniteIfOverlapping(mesh));
      PrintSize(arguments[i].c_str(), *bodies[i]);
    });
  }
  if (bodies[1]) watch.Time([&] { PrintDistance(*bodies[0], *bodies[1]); });
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
