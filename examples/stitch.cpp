// Sews together the free borders of a mesh that lie within a tolerance of each other, and turns its pieces to
// agree.
//
//   stitch MESH RESULT TOLERANCE

#include <stdexcept>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBodyJoinDecimateBuilder.h"
#include "QORPolyBodyStitcher.h"

namespace {

using Body = zul::SharedPtr<QORPolyBody>;

/// Borders that lie on each other but for rounding are nearer than this share of the tolerance.
constexpr double RoundingShare = 1e-3;

/// Makes a face of each piece that hangs together, and closes the cracks between these. With `insideFaces`
/// also those within a piece, where border bars that are shorter than the tolerance collapse.
Body Join(const Mesh& mesh, double tolerance, bool insideFaces = false) {
  const Body body = QORPolyBody::New();
  body->MakeFace(ToPolyMesh(mesh).get());
  QORPolyBodyJoinDecimateBuilder builder;
  builder.DoStitching(true, tolerance);
  builder.DoStitchingInsideFaces(insideFaces, tolerance);
  builder.DoFlipBadlyOrientedFaces(true);
  Check(builder.AddPolyBody(*body), "reading the body");
  QORPolyBody* joined = nullptr;
  Check(builder.Run(joined), "joining the pieces");
  return Body::Attach(joined);
}

/// Closes the cracks within a piece too, and keeps short bars.
Body Stitch(const Mesh& mesh, double tolerance) {
  QORPolyBodyStitcher stitcher;
  stitcher.SetStitchingTolerance(tolerance);
  Check(stitcher.AddPolyBody(*Join(mesh, 0)), "reading the pieces");
  QORPolyBody* sewn;
  Check(stitcher.Run(sewn), "stitching");
  return Body::Attach(sewn);
}

/// Within a piece, a thin triangle at the border looks like a crack. So the safer steps go first, and leave
/// as little border as they can to the later ones.
Mesh Sew(const Mesh& mesh, double tolerance) {
  Mesh sewn = GetMesh(*Join(mesh, tolerance));
  if (tolerance == 0) return sewn;
  for (const double share : {RoundingShare, 1.0})
    if (!IsClosed(sewn)) sewn = GetMesh(*Stitch(sewn, share * tolerance));
  if (IsClosed(sewn)) return sewn;
  const Mesh collapsed = GetMesh(*Join(sewn, tolerance, true));
  return !collapsed.triangles.empty() && IsClosed(collapsed) ? collapsed : sewn;
}

void Run(Arguments& arguments) {
  arguments.Expect(3, 3);
  const double tolerance = arguments.Number(2);
  if (tolerance < 0) throw std::runtime_error("the tolerance must not be below 0");
  const Mesh mesh = ReadMesh(arguments[0]);
  if (mesh.triangles.empty()) throw std::runtime_error("the mesh has no triangles");

  Stopwatch watch;
  Mesh result = watch.Time([&] { return Sew(mesh, tolerance); });
  if (result.triangles.empty()) throw std::runtime_error("the tolerance is larger than the mesh");
  // Stitching makes the pieces agree with each other, not with the outside.
  ChooseSides(result, mesh);
  WriteMesh(arguments[1], result);
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, "stitch MESH RESULT TOLERANCE", Run); }
