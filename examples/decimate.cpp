#include <algorithm>
#include <cstdio>
#include <optional>
#include <stdexcept>
#include <string>
#include <utility>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBodyDistance.h"
#include "QORPolyBodyJoinDecimateBuilder.h"

namespace {

constexpr char Help[] = R"(decimate MESH RESULT [SHARE] [--deviation LENGTH]

Leaves fewer triangles for the same shape: as many as a SHARE of them, above 0 and at most 1, or as
few as a deviation of the surface allows, a LENGTH above 0 in the unit of the file. With both,
whichever is reached first ends it. Without a LENGTH, a solid keeps more triangles than its SHARE
where its surface would have to move by a quarter of the material's mean thickness, measured at
points that are a fortieth of the size apart.

Walls that are thinner than the surface moves may come to cross each other: selfcheck tells.)";

/// Returns how far the surface may move if nobody says so: a quarter of the mean thickness, so that half of a
/// wall is left where both of its sides move. The mean half thickness of a solid is its volume over its area,
/// also if it lacks a few triangles. A sheet has no such limit, even if it is there once for each side.
double GetMostDeviation(const Mesh& mesh) {
  const double halfThickness = IsNearlyClosed(mesh) ? std::abs(GetVolume(mesh)) / GetArea(mesh) : 0;
  return halfThickness > GetRounding(mesh) ? halfThickness / 2 : QORMathInfinite;
}

zul::SharedPtr<QORPolyBody> Decimate(const QORPolyBody& body, double share, double deviation) {
  QORPolyBodyJoinDecimateBuilder builder;
  builder.DoDecimateTargetPercentage(true, share);
  builder.DoEnsureOneTriangle(true);  // which also stops a solid at its last four triangles
  builder.SetChordalDeviation(deviation, deviation);
  Check(builder.AddPolyBody(body), "reading the body");
  QORPolyBody* result = nullptr;
  Check(builder.Run(result), "decimating");
  return zul::SharedPtr<QORPolyBody>::Attach(result);
}

/// Returns how far the surfaces lie apart at most, measured at points with that distance from each other.
double GetDistance(QORPolyBody& a, QORPolyBody& b, double spacing) {
  double most = 0;
  for (const auto& [from, to] : {std::pair(&a, &b), {&b, &a}}) {
    QORPolyBodyDistance distance;
    distance.SetRefinementLimit(spacing);
    Check(distance.Initialize(from, to), "comparing the result");
    Check(distance.Run(), "comparing the result");
    most = std::max(most, distance.GetMax());
  }
  return most;
}

void Run(Arguments& arguments) {
  const std::optional<std::string> deviation = arguments.TakeOption("--deviation");
  arguments.Expect(deviation ? 2 : 3, 3);
  const double share = arguments.size() == 3 ? arguments.Number(2) : 0;
  if (arguments.size() == 3 && (share <= 0 || share > 1))
    throw std::runtime_error("the share has to be above 0 and at most 1");
  if (deviation && ToNumber(*deviation) <= 0) throw std::runtime_error("the deviation has to be above 0");
  Mesh mesh = ReadMesh(arguments[0]);

  Stopwatch watch;
  const Mesh result = watch.Time([&] {
    JoinEqualPoints(mesh);
    // Cracks that rounding has left would open, and triangles that face the wrong way hold their neighbours.
    if (!IsClosed(mesh))
      if (Mesh sewn = Sew(mesh, 2 * GetRounding(mesh)); !sewn.triangles.empty()) mesh = std::move(sewn);
    const auto body = MakeSheet(mesh);  // without edges, which would hold a collapse back
    if (deviation) return GetMesh(*Decimate(*body, share, ToNumber(*deviation)));
    // The builder's own limit is a strict one, as it adds up the distances to all planes of the surface. So
    // it is set only where the shape cannot do with so few triangles.
    const double most = GetMostDeviation(mesh);
    auto decimated = Decimate(*body, share, QORMathInfinite);
    if (most < QORMathInfinite && GetDistance(*body, *decimated, GetSize(mesh) / 40) > most)
      decimated = Decimate(*body, share, most);
    return GetMesh(*decimated);
  });
  if (!deviation && result.triangles.size() > share * mesh.triangles.size() + 1)
    std::fprintf(stderr, "fewer triangles would ruin the shape; with --deviation it may change more\n");
  if (result.triangles.empty()) throw std::runtime_error("no triangle would be left");
  WriteMesh(arguments[1], result);
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
