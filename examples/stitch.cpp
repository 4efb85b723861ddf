// Sews together the free borders of a mesh that lie within a tolerance of each other, and turns its pieces to
// agree.
//
//   stitch MESH RESULT TOLERANCE

#include <algorithm>
#include <stdexcept>

#include "MeshBody.h"
#include "Program.h"
#include "QORPolyBodyJoinDecimateBuilder.h"
#include "QORPolyBodyStitcher.h"

namespace {

/// Exact stitching makes a face of each piece that hangs together.
zul::SharedPtr<QORPolyBody> MakePieces(const Mesh& mesh) {
  const auto body = QORPolyBody::New();
  body->MakeFace(ToPolyMesh(mesh).get());
  QORPolyBodyJoinDecimateBuilder builder;
  builder.DoStitching(true, 0);
  builder.DoFlipBadlyOrientedFaces(true);
  Check(builder.AddPolyBody(*body), "reading the body");
  QORPolyBody* pieces = nullptr;
  Check(builder.Run(pieces), "joining equal points");
  return zul::SharedPtr<QORPolyBody>::Attach(pieces);
}

/// The stitcher makes the pieces agree with each other, not with the outside.
void TurnOutwardsIfClosed(Mesh& mesh) {
  std::vector<std::pair<int, int>> forwards, backwards;
  double volume = 0;
  for (const auto& [a, b, c] : mesh.triangles) {
    forwards.insert(forwards.end(), {{a, b}, {b, c}, {c, a}});
    backwards.insert(backwards.end(), {{b, a}, {c, b}, {a, c}});
    const QORMathPoint& p = mesh.points[a];
    volume += ((mesh.points[b] - p) ^ (mesh.points[c] - p)) * (p - mesh.points[0]);
  }
  if (volume >= 0) return;
  std::sort(forwards.begin(), forwards.end());
  std::sort(backwards.begin(), backwards.end());
  if (forwards != backwards) return;
  for (auto& triangle : mesh.triangles) std::swap(triangle[1], triangle[2]);
}

void Run(Arguments& arguments) {
  arguments.Expect(3, 3);
  const double tolerance = arguments.Number(2);
  if (tolerance < 0) throw std::runtime_error("the tolerance must not be below 0");
  const Mesh mesh = ReadMesh(arguments[0]);
  if (mesh.triangles.empty()) throw std::runtime_error("the mesh has no triangles");

  Stopwatch watch;
  Mesh result = watch.Time([&] {
    QORPolyBodyStitcher stitcher;
    stitcher.SetStitchingTolerance(tolerance);
    Check(stitcher.AddPolyBody(*MakePieces(mesh)), "reading the pieces");
    QORPolyBody* sewn;
    Check(stitcher.Run(sewn), "stitching");
    return GetMesh(*zul::SharedPtr<QORPolyBody>::Attach(sewn));
  });
  if (result.triangles.empty()) throw std::runtime_error("the tolerance is larger than the mesh");
  TurnOutwardsIfClosed(result);
  WriteMesh(arguments[1], result);
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, "stitch MESH RESULT TOLERANCE", Run); }
