#include "FPOffsetOperand.h"

#include "PolyExceptionHR.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyIsGeometricallyClosed.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyComputeTriangleNormal.h"

namespace Poly::FPOffset {

namespace {

/// Takes a triangle without area out of the mesh, and keeps its neighbours joined.
void RemoveIfFlat(QORPolyMeshImpl& mesh, QORPolyBodyToPolyMeshConverterMap& map, int triangle) {
  Corners v;
  QORMathPoint p[3];
  if (FAILED(mesh.GetTriangle(triangle, v.data()))) return;
  mesh.GetTrianglePoints(triangle, p[0], p[1], p[2]);
  if (!p[0].IsFinite() || !p[1].IsFinite() || !p[2].IsFinite()) ThrowExceptionHR(E_INVALIDARG);
  if (QORPolyComputeTriangleNormal(p[0], p[1], p[2]) != QORMathVector()) return;
  for (int k = 0; k < 3; ++k)
    if (p[k] == p[(k + 1) % 3]) {
      ThrowIfFailed(mesh.MergeVertices(v[k], v[(k + 1) % 3]));
      return;
    }

  // The corner in the middle cuts all triangles on the long side.
  const auto isBefore = [&](int i, int j) {
    return std::lexicographical_compare(p[i % 3].data(), p[i % 3].data() + 3, p[j % 3].data(),
                                        p[j % 3].data() + 3);
  };
  int middle = 0;
  while (isBefore(middle + 2, middle) != isBefore(middle, middle + 1)) ++middle;
  const int a = v[(middle + 1) % 3], b = v[(middle + 2) % 3];
  QORRawCollint onSide;
  ThrowIfFailed(mesh.GetTriangleNeighborsOfBar(a, b, onSide));
  for (const int whole : onSide) {
    Corners corners;
    ThrowIfFailed(mesh.GetTriangle(whole, corners.data()));
    ThrowIfFailed(mesh.RemoveTriangle(whole));
    if (std::find(corners.begin(), corners.end(), v[middle]) != corners.end()) continue;
    for (const int end : {a, b}) {
      Corners half = corners;
      std::replace(half.begin(), half.end(), end, v[middle]);
      int added;
      ThrowIfFailed(mesh.AddTriangle(half[0], half[1], half[2], added));
      map.SetTriangle(added, map.GetTriangle(whole));
    }
  }
}

}  // namespace

Operand::Operand(const QORPolyBody& body_, const QORMathTransformation* transformation) : body(body_) {
  const auto whole = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  QORPolyBodyToPolyMeshConverterMap wholeMap;
  QORPolyBodyToPolyMeshConverter converter;
  converter.SetMap(&wholeMap);
  ThrowIfFailed(converter.Run(body, *whole, transformation));
  // New triangles get higher numbers, and so have their turn too.
  for (int triangle = 1; triangle <= whole->GetMaxTriangleIndex(); ++triangle)
    RemoveIfFlat(*whole, wholeMap, triangle);

  std::vector<int> vertices, triangles;
  mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::NewCompact(*whole, vertices, triangles));
  if (!mesh) ThrowExceptionHR(E_FAIL);
  for (int v = 1; v <= std::ssize(vertices); ++v) map.SetVertex(v, wholeMap.GetVertex(vertices[v - 1]));
  for (int t = 1; t <= std::ssize(triangles); ++t) map.SetTriangle(t, wholeMap.GetTriangle(triangles[t - 1]));

  _isClosedWithoutVolumes =
      body.GetNbVolumes() == 0 && QORPolyBodyIsGeometricallyClosed::IsBodyClosed(body) == S_OK;
  for (int t = 1; t <= mesh->GetNbTriangles() && !_hasSolid; ++t) _hasSolid = GetSolidJump(t) != 0;
}

Corners Operand::GetCorners(int triangle) const {
  Corners corners;
  ThrowIfFailed(mesh->GetTriangle(triangle, corners.data()));
  return corners;
}

QORMathPoint Operand::GetPosition(int vertex) const {
  QORMathPoint position;
  ThrowIfFailed(mesh->GetVertexPosition(vertex, position));
  return position;
}

int Operand::GetSolidJump(int triangle) const {
  const QORPolyFace& face = *map.GetTriangle(triangle);
  if (_isClosedWithoutVolumes) return face.GetRelativeOrientation() != 0;
  int sum = 0;
  for (const QORPolyFace::VolumeUse& use : face.GetVolumeUses()) sum += use.orientation;
  return sum != 0;
}

}  // namespace Poly::FPOffset
