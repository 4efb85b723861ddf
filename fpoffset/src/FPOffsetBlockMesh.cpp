/*
 * Gathers the operand's triangles and those added later in one mesh, each with a winding label and
 * the cells it comes from. Numbers start at 1, since slot 0 of points and triangles is a dummy,
 * and a triangle whose first corner is 0 counts as removed. Merging welds equal points, then folds
 * triangles over the same corners into one whose label is their signed sum. Removed entries keep
 * their slots, so numbers held elsewhere stay valid.
 */
#include "FPOffsetBlockMesh.h"

#include <algorithm>
#include <cmath>

#include "FPOffsetDebug.h"
#include "PolyExceptionHR.h"
#include "PolyIndexLoops.h"
#include "PolyWeld.h"
#include "PolyWeldPoints.h"
#include "QORPolyComputeTriangleNormal.h"
#include "QORPolyStreamPolyBody.h"
#include "QORTolerance.h"

namespace Poly {

using namespace FPOffset;

BlockMesh::BlockMesh(const Operand& operand, FPOffsetCellIndex& index)
    : points(1),
      triangles(1),
      vertexFiliation(index, operand),
      triangleFiliation(index, operand),
      _nbBaseVertices(operand.mesh->GetNbVertices()) {
  vertexFiliation.Reserve(2 * _nbBaseVertices);
  triangleFiliation.Reserve(2 * operand.mesh->GetNbTriangles());
  // The base vertices come first and in order, so each keeps its number and the corners below can
  // be used unchanged.
  for (int v = 1; v <= _nbBaseVertices; ++v)
    vertexFiliation.AddVertexSource(AddVertex(operand.GetPosition(v)), v);
  for (int t = 1; t <= operand.mesh->GetNbTriangles(); ++t)
    triangleFiliation.AddTriangleSource(AddTriangle(operand.GetCorners(t), 0), t);
}

int BlockMesh::AddVertex(const QORMathPoint& position) {
  // NaN or infinity would spoil the noise and the comparison of points.
  if (!position.IsFinite()) ThrowExceptionHR(E_INVALIDARG);
  points.push_back(position);
  return static_cast<int>(points.size()) - 1;
}

int BlockMesh::AddTriangle(const Corners& corners, int count) {
  const int triangle = static_cast<int>(triangles.size());
  triangles.push_back(corners);
  labels.SetLabel(triangle, {0, count});
  return triangle;
}

// Grows with the largest coordinate: at 500 it is 500 times the numeric epsilon.
double BlockMesh::GetNoise() const {
  constexpr double ShareOfCoordinates = QORGetDefaultTolerance().GetNumericEpsilon();
  double largest = 0;
  for (const QORMathPoint& p : points)
    largest = std::max({largest, std::abs(p.x), std::abs(p.y), std::abs(p.z)});
  return ShareOfCoordinates * largest;
}

zul::SharedPtr<QORPolyBody> BlockMesh::MakeBody() const {
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  mesh->Reserve(static_cast<int>(points.size()), static_cast<int>(triangles.size()));
  int number;
  for (std::size_t v = 1; v < points.size(); ++v) ThrowIfFailed(mesh->AddVertex(points[v], number));
  for (std::size_t t = 1; t < triangles.size(); ++t) {
    const bool isRemoved = triangles[t][0] == 0;
    // A removed triangle uses up its number over the first three vertices, which must exist, and
    // is taken out at once.
    const Corners corners = isRemoved ? Corners{1, 2, 3} : triangles[t];
    ThrowIfFailed(mesh->AddTriangle(corners[0], corners[1], corners[2], number));
    if (isRemoved) ThrowIfFailed(mesh->RemoveTriangle(number));
  }
  const auto body = QORPolyBody::New(true);
  if (!body->MakeFace(mesh.get())) ThrowExceptionHR(E_FAIL);
  return body;
}

void BlockMesh::Dump(const char* name) const {
  if (IsStreamOn()) QORPolyStreamPolyBody(GetDumpPath(name), *MakeBody());
}

namespace {

/// For each value the position of the first one that is equal to it, from what `Weld` has answered.
std::vector<int> ToFirstPositions(std::vector<int> welded) {
  // Groups must be numbered by first appearance: {0, 1, 0, 2} gives first = {0, 1, 3} and the
  // answer {0, 1, 0, 3}.
  std::vector<int> first;
  for (int i = 0; i < std::ssize(welded); ++i) {
    if (welded[i] == std::ssize(first)) first.push_back(i);
    welded[i] = first[welded[i]];
  }
  return welded;
}

// Depends on the order of the corners, so they must be sorted beforehand.
std::uint64_t HashOf(const Corners& corners) {
  std::uint64_t hash = 0;
  for (const int corner : corners) {
    hash = (hash ^ static_cast<unsigned>(corner)) * 0x9E3779B97F4A7C15u;
    hash ^= hash >> 32;
  }
  return hash;
}

}  // namespace

void FPOffsetMergeCoincidentTriangles(BlockMesh& mesh, ThreadMode mode) {
  std::vector<QORMathPoint> points(mesh.points.begin() + 1, mesh.points.end());
  const std::vector<int> firstPoint = ToFirstPositions(WeldPoints(points, mode));
  for (int i = 0; i < std::ssize(firstPoint); ++i) mesh.vertexFiliation.Merge(firstPoint[i] + 1, i + 1);

  std::vector<Corners> keys(mesh.triangles.size());
  std::vector<int> parities(keys.size());
  ForEachIndex(keys.size(), mode, [&](int t) {
    Corners& corners = mesh.triangles[t];
    if (corners[0] == 0) return;
    for (int& corner : corners) corner = firstPoint[corner - 1] + 1;
    if (QORPolyComputeTriangleNormal(mesh.points[corners[0]], mesh.points[corners[1]],
                                     mesh.points[corners[2]]) == QORMathVector())
      corners = {};
    // Only the key is sorted. The mesh keeps its orientation, and the parity tells how the two
    // differ. Removed triangles share the all-zero key of slot 0.
    parities[t] = Sort(keys[t] = corners);
  });

  const std::vector<int> kept = ToFirstPositions(Weld(keys, HashOf, mode));
  for (int t = 1; t < std::ssize(kept); ++t) {
    if (kept[t] == t || kept[t] == 0) continue;
    // Opposite triangles subtract: counts 1 and 1 over (1, 2, 3) and (1, 3, 2) give 0.
    mesh.labels.SetLabel(kept[t],
                         mesh.labels.Get(kept[t]) + mesh.labels.Get(t) * (parities[t] * parities[kept[t]]));
    mesh.triangleFiliation.Merge(kept[t], t);
    mesh.triangles[t] = {};
  }
  // Runs after all sums are complete, since a label may pass through zero on the way.
  for (int t = 1; t < std::ssize(kept); ++t)
    if (mesh.labels.Get(t) == WindingPair()) mesh.triangles[t] = {};
}

}  // namespace Poly
