/*
 * Carries triangle meshes into the modelling library as bodies, runs its builder, repair, stitcher
 * and exact boolean on them, and brings results back as plain meshes. `ToPolyMesh` is the way in
 * and the `GetMesh` overloads are the way out. Repair and sewing start from a one-face sheet, the
 * other bodies from the builder, which joins points. No state is kept between calls.
 */
#include "MeshBody.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <stdexcept>
#include <utility>

#include "MeshSides.h"
#include "Program.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyFromMeshBuilder.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyRepair.h"
#include "QORPolyBodyStitcher.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyExactBoolean3D.h"
#include "QORSoftwareConfiguration.h"

namespace {

void CheckMesh(HRESULT code, const std::string& fileName = {}) {
  // `S_FALSE` is no failure and passes here, so `MakeBody` can still tell it apart and only warn.
  if (FAILED(code)) throw std::runtime_error((fileName.empty() ? "the mesh" : fileName) + " is refused");
}

void CheckHasTriangles(const Mesh& mesh) {
  if (mesh.triangles.empty())
    throw std::runtime_error((mesh.fileName.empty() ? "the mesh" : mesh.fileName) + " has no triangles");
}

zul::SharedPtr<QORPolyBody> MakeBody(const Mesh& mesh, QORPolyBodyFromMeshBuilder::Mode mode,
                                     QORPolyBodyGeometryLayer* forms) {
  CheckHasTriangles(mesh);
  zul::SharedPtr<QORPolyBody> body;
  const HRESULT result = QORPolyBodyFromMeshBuilder(mode).Run(*ToPolyMesh(mesh), body, forms);
  CheckMesh(result, mesh.fileName);
  if (result == S_FALSE) std::fprintf(stderr, "triangles without area or standing twice are left out\n");
  return body;
}

/// Triangles that stand twice, or on points of their own, would pass for faults of a closed mesh.
Mesh TakeOutDoubles(const Mesh& mesh) { return IsClosed(mesh) ? mesh : GetMesh(*MakePlainBody(mesh)); }

/// What the solids in the mesh enclose. Nothing where it is open, or made of sheets that are written with
/// both of their sides.
Mesh GetUnion(const Mesh& mesh) {
  // The second operand is an empty mesh, so the union only resolves the mesh against itself. A
  // null result becomes a mesh without triangles, which the callers read as "no solid".
  const auto united = QORPolyExactBoolean3D().Run(QORPolyBoolean::eBooleanUnion, *ToPolyMesh(mesh), nullptr,
                                                  *ToPolyMesh({}), nullptr);
  return united ? GetMesh(*united) : Mesh();
}

}  // namespace

zul::SharedPtr<QORPolyMeshImpl> ToPolyMesh(const Mesh& mesh) {
  const auto result = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  result->Reserve(static_cast<int>(mesh.points.size()), static_cast<int>(mesh.triangles.size()));
  int number;
  for (const QORMathPoint& point : mesh.points) CheckMesh(result->AddVertex(point, number), mesh.fileName);
  // The library numbers vertices from 1 in the order they were added, `Mesh` from 0: corners 0, 1,
  // 2 become 1, 2, 3.
  for (const auto& [a, b, c] : mesh.triangles)
    CheckMesh(result->AddTriangle(a + 1, b + 1, c + 1, number), mesh.fileName);
  return result;
}

zul::SharedPtr<QORPolyBody> MakeSheet(const Mesh& mesh) {
  CheckHasTriangles(mesh);
  const auto body = QORPolyBody::NewNative();
  body->MakeFace(ToPolyMesh(mesh).get());
  return body;
}

Mesh GetMesh(const QORIPolyMesh& mesh) {
  Mesh result;
  // Maps a library vertex to its place in the result, -1 until a triangle first uses it. Points
  // thus come out in order of first use, and unused ones are dropped.
  std::vector<int> places(mesh.GetMaxVertexIndex() + 1, -1);
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    std::array<int, 3> corners;
    CheckMesh(mesh.GetTriangle(triangle, corners.data()));
    for (int& corner : corners) {
      if (places[corner] < 0) {
        // Taken before the point is appended, as the old size is the index of the new point.
        places[corner] = static_cast<int>(result.points.size());
        mesh.GetVertexPosition(corner, result.points.emplace_back());
      }
      corner = places[corner];
    }
    result.triangles.push_back(corners);
  }
  return result;
}

zul::SharedPtr<QORPolyBody> MakeBody(const Mesh& mesh, QORPolyBodyGeometryLayer* forms) {
  return MakeBody(mesh, QORPolyBodyFromMeshBuilder::Forms, forms);
}

zul::SharedPtr<QORPolyBody> MakePlainBody(const Mesh& mesh) {
  return MakeBody(mesh, QORPolyBodyFromMeshBuilder::Discontinuities, nullptr);
}

zul::SharedPtr<QORPolyBody> MakePart(const Mesh& mesh) {
  const auto body = MakePlainBody(mesh);
  // A mesh with wider gaps keeps the type that the builder gave it.
  if (IsNearlyClosed(mesh)) Check(Poly::SetSolidType(*body), "declaring a solid");
  return body;
}

zul::SharedPtr<QORPolyBody> MakeSolid(const Mesh& mesh) {
  const auto body = MakeBody(mesh);
  // Compared with `S_OK` because `S_FALSE` would also count as success.
  if (QORPolyIsSolidBody(*body) == S_OK) return body;
  throw std::runtime_error(mesh.fileName +
                           " is not closed: it has a hole, or triangles that are turned over or given twice");
}

zul::SharedPtr<QORPolyBody> MakeBlock(const QORMathPoint& low, const QORMathPoint& high) {
  Mesh block;
  // The bits of `i` choose the high side: 1 for x, 2 for y, 4 for z. Corner 5 is high x, low y,
  // high z.
  for (int i = 0; i < 8; ++i)
    block.points.emplace_back(i & 1 ? high.x : low.x, i & 2 ? high.y : low.y, i & 4 ? high.z : low.z);
  // Corners run counterclockwise seen from outside, so normals point outwards: 0, 2, 3, 1 is the
  // bottom and faces down. This holds while `low` is below `high` on each axis.
  for (const auto& [a, b, c, d] :
       {std::array{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {1, 3, 7, 5}, {3, 2, 6, 7}, {2, 0, 4, 6}})
    block.triangles.insert(block.triangles.end(), {{a, b, c}, {a, c, d}});
  return MakeBody(block);
}

zul::SharedPtr<QORPolyBody> Repair(const Mesh& mesh, double tolerance, bool* isComplete) {
  const QORTolerance scale = GetTolerance({&mesh, 1});
  QORPolyBodyRepair::Options<0> options(scale);
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  options.SetVolumeExtraction(options.ExternalHull);
  options.SetCanHaveShellInResult(false);
  options.SetWithPartitionning(false);
  options.SetContactTolerance(tolerance);

  QORPolyBodyRepair repair(options);
  const HRESULT code = repair.Run(*MakeSheet(mesh), nullptr, nullptr);
  if (code == E_OUTOFMEMORY) throw std::runtime_error("the triangles cross each other too often");
  // Written even when no solid results, but not when the call throws.
  if (isComplete) *isComplete = code == S_OK;
  QORPolyBody* solid = nullptr;
  // The result is asked for whatever `code` says, so an incomplete repair can still yield a solid.
  // `Attach` takes over the reference without adding one.
  return SUCCEEDED(repair.GetResult(solid)) ? zul::SharedPtr<QORPolyBody>::Attach(solid) : nullptr;
}

Mesh Sew(const Mesh& mesh, double tolerance) {
  QORPolyBodyStitcher stitcher;
  stitcher.SetStitchingTolerance(tolerance);
  Check(stitcher.AddPolyBody(*MakeSheet(mesh)), "reading the mesh");
  const auto sewn = stitcher.Run();
  return sewn ? GetMesh(*sewn) : Mesh();
}

Mesh Unite(const Mesh& given) {
  Mesh mesh = TakeOutDoubles(given), united = GetUnion(mesh);
  // The fallback is the mesh after `TakeOutDoubles`, not `given` itself.
  return united.triangles.empty() ? mesh : united;
}

Mesh UniteIfOverlapping(const Mesh& given, bool* isSolid) {
  constexpr double Rounding = 1e-9;
  Mesh mesh = TakeOutDoubles(given), united = GetUnion(mesh);
  // Measured before `mesh` may be replaced below. The threshold is relative: with volumes 2 and
  // 1.5 the union is taken, with 2 and 2 the mesh keeps its own triangles.
  const double volume = GetVolume(mesh);
  if (isSolid) *isSolid = !united.triangles.empty();
  if (!united.triangles.empty() && std::abs(GetVolume(united) - volume) > Rounding * std::abs(volume))
    mesh = std::move(united);
  // Meshes from `GetMesh` carry no file name, and later error messages need it.
  mesh.fileName = given.fileName;
  return mesh;
}

QORTolerance GetTolerance(std::span<const Mesh> parts) {
  constexpr double LeastSize = 1000;  // times the resolution
  // Stays infinite if no part has triangles, and then level 3 is returned.
  double size = HUGE_VAL;
  for (const Mesh& mesh : parts)
    if (!mesh.triangles.empty()) size = std::min(size, GetSize(mesh));
  // Takes the first level whose resolution fits 1000 times into the smallest part: at a resolution
  // of 1e-6, a size of 0.001 or more. Level 1 is the last resort and goes untested.
  for (const int level : {3, 2})
    if (const QORTolerance tolerance = GetIsolatedScaledQORTolerance(level);
        !(size < LeastSize * tolerance.GetResolution()))
      return tolerance;
  return GetIsolatedScaledQORTolerance(1);
}

Mesh GetMesh(const QORPolyBody& body) {
  const auto surface = ToPolyMesh({});
  CheckMesh(QORPolyBodyToPolyMeshConverter().Run(body, *surface));
  return GetMesh(*surface);
}
