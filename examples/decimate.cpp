#include <algorithm>
#include <cstdio>
#include <optional>
#include <stdexcept>
#include <string>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBodyGeoComparator.h"
#include "QORPolyBodyJoinDecimateBuilder.h"
#include "QORPolyBodyVertexDistanceLayer.h"
#include "Sewing.h"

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

/// Returns a copy without longer bars: in the midst of a large triangle another surface may lie far away.
zul::SharedPtr<QORPolyBody> Refine(const QORPolyBody& body, double longestBar) {
  zul::SharedPtr<QORPolyBody> fine;
  Check(QORPolyBodyVertexDistanceLayer(body, longestBar).GetPolyBody(fine), "refining the triangles");
  return fine;
}

/// Returns how far the surfaces lie apart at most, measured at points with that distance from each other.
double GetDistance(const QORPolyBody& a, const QORPolyBody& b, double spacing) {
  const auto fineA = Refine(a, spacing), fineB = Refine(b, spacing);
  QORPolyBodyGeoComparator comparator;
  comparator.SetOperands(fineA.get(), fineB.get());
  comparator.SetComparatorMode(QORPolyBodyGeoComparator::OnVerticesAndCentroids);
  Check(comparator.Run(), "comparing the result");
  return std::max(-comparator.GetMin(), comparator.GetMax());
}

/// Returns true if two triangles run along a side in the same direction.
bool HasTurnedTriangles(const Mesh& mesh) {
  const auto free = GetFreeSides(mesh);
  return std::ranges::adjacent_find(free) != free.end();
}

/// Makes the triangles of each piece agree, and lets it face outwards. Decimation would hold every side where
/// they do not.
Mesh TurnAlike(const Mesh& mesh) {
  Mesh turned = Sew(mesh, 0);
  JoinEqualPoints(turned);
  ChooseSides(turned, mesh);
  return turned;
}

void Run(Arguments& arguments) {
  const std::optional<std::string> deviation = arguments.TakeOption("--deviation");
  arguments.Expect(deviation ? 2 : 3, 3);
  const double share = arguments.size() == 3 ? arguments.Number(2) : 0;
  if (arguments.size() == 3 && (share <= 0 || share > 1))
    throw std::runtime_error("the share has to be above 0 and at most 1");
  if (deviation && ToNumber(*deviation) <= 0) throw std::runtime_error("the deviation has to be above 0");
  Mesh mesh = ReadMesh(arguments[0]);
  if (mesh.triangles.empty()) throw std::runtime_error("the mesh has no triangles");

  Stopwatch watch;
  const Mesh result = watch.Time([&] {
    JoinEqualPoints(mesh);
    if (HasTurnedTriangles(mesh)) mesh = TurnAlike(mesh);
    // Cracks that rounding has left would open. Both of their sides have moved.
    if (!IsClosed(mesh)) mesh = Sew(mesh, 2 * GetRounding(mesh));
    // One face, so that no edge holds a collapse back.
    const auto body = QORPolyBody::New();
    body->MakeFace(ToPolyMesh(mesh).get());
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
