#include <algorithm>
#include <cstdio>
#include <optional>
#include <stdexcept>
#include <string>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBodyJoinDecimateBuilder.h"
#include "QORPolyBodyQueries.h"
#include "Sewing.h"

namespace {

constexpr char Help[] = R"(decimate MESH RESULT [SHARE] [--deviation LENGTH]

Leaves fewer triangles for the same shape: as many as a SHARE of them, above 0 and at most 1, or as
few as a deviation of the surface allows, a LENGTH above 0 in the unit of the file. With both,
whichever is reached first ends it. Without a LENGTH, a solid keeps more triangles than its SHARE
where its surface would have to move by a quarter of the material's mean thickness.

Walls that are thinner than the surface moves may come to cross each other: selfcheck tells.)";

/// The border share is how far free borders may move, as a share of the size.
zul::SharedPtr<QORPolyBody> Decimate(const QORPolyBody& body, double share, double deviation,
                                     double borderShare) {
  QORPolyBodyJoinDecimateBuilder builder;
  builder.DoDecimateTargetPercentage(true, share);
  builder.DoEnsureOneTriangle(true);  // which also stops a solid at its last four triangles
  Check(builder.AddPolyBody(body), "reading the body");
  QORMathBox box;
  builder.GetBoundingBox(box);
  builder.SetChordalDeviation(deviation, std::min(deviation, borderShare * box.GetDiagonal().Norm()));
  QORPolyBody* result = nullptr;
  Check(builder.Run(result), "decimating");
  return zul::SharedPtr<QORPolyBody>::Attach(result);
}

/// Several runs would add up their deviations.
Mesh DecimateWithin(const QORPolyBody& body, double share, double deviation) {
  return GetMesh(*Decimate(body, share, deviation, 1));
}

/// Returns how far the surface may move if nobody says so: a quarter of the mean thickness, so that half of a
/// wall is left where both of its sides move. The mean half thickness of a solid is its volume over its area,
/// also if it lacks a few triangles. A sheet has no such limit, even if it is there once for each side.
double GetMostDeviation(const Mesh& mesh) {
  const double halfThickness = IsNearlyClosed(mesh) ? std::abs(GetVolume(mesh)) / GetArea(mesh) : 0;
  return halfThickness > GetRounding(mesh) ? halfThickness / 2 : QORMathInfinite;
}

Mesh DecimateTo(zul::SharedPtr<QORPolyBody> body, double wanted) {
  const double deviation = GetMostDeviation(GetMesh(*body));
  // Nothing but the border share keeps the borders of a sheet in their place. They may move about as far as
  // the surface has to, which is the less the more triangles stay. A run can end short of its target; the
  // next one tries the refused bars again, and frees the borders more.
  for (double border = std::min(4 / wanted, 0.01); border < 1 && Poly::GetNbFacets(*body) > wanted + 1;
       border *= 4)
    body = Decimate(*body, wanted / Poly::GetNbFacets(*body), deviation, border);
  Mesh result = GetMesh(*body);
  if (result.triangles.size() > wanted + 1)
    std::fprintf(stderr, "fewer triangles would ruin the shape; with --deviation it may change more\n");
  return result;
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
    if (!IsClosed(mesh)) mesh = SewGaps(mesh, 2 * GetRounding(mesh));
    // One face, so that no edge holds a collapse back.
    const auto body = QORPolyBody::New();
    body->MakeFace(ToPolyMesh(mesh).get());
    return deviation ? DecimateWithin(*body, share, ToNumber(*deviation))
                     : DecimateTo(body, share * mesh.triangles.size());
  });
  if (result.triangles.empty()) throw std::runtime_error("no triangle would be left");
  WriteMesh(arguments[1], result);
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
