#include "QORPolyFrontSegmentation.h"

#include <algorithm>

#include "PolyDecoMeshEdits.h"
#include "PolyIdenticalVertices.h"
#include "QORPolyBodyBuilderCommun.h"
#include "QORPolyMeshSegmentOper.h"

using namespace Poly::Builders;

namespace {

/// Gives the vertices of a point one normal in each face where they turn by less than a sharp edge, so that
/// only creases remain as seams. A mesh with a normal for each facet does not tell where it has any.
void JoinNormals(QORPolyDecoMeshBars& decorated, std::span<const int> points) {
  QORPolyMeshVertexNNormalsLayer& normals = *decorated.GetNNormalsLayer();
  if (normals.IsEmpty()) return;
  const Poly::TriangleList corners = Poly::ReadCorners(*decorated.GetPolyMesh());
  const auto normalAt = [&](int t, int corner) {
    return normals.Get(corners[t][corner], decorated.GetFacetSupportLayer()->Get(t));
  };
  bool isFaceted = true;
  for (int t = 1; t < std::ssize(corners) && isFaceted; ++t)
    isFaceted = normalAt(t, 0) == normalAt(t, 1) && normalAt(t, 1) == normalAt(t, 2);
  for (int t = 1; t < std::ssize(corners); ++t)
    for (int i = 0; i < 3; ++i) {
      const int vertex = corners[t][i], point = points[vertex];
      const int face = decorated.GetFacetSupportLayer()->Get(t);
      if (point == vertex) continue;
      const QORMathVector normal = normalAt(t, i);
      if (!normals.Find(point, face)) normals.Set(point, face, normal);
      const QORMathVector common = normals.Get(point, face);
      if (isFaceted || normal * common >= Poly::CosSharp * normal.Norm() * common.Norm())
        normals.Set(vertex, face, common);
    }
}

}  // namespace

HRESULT QORPolyFrontSegmentation::Run(QORIPolyMesh* mesh, zul::SharedPtr<QORPolyDecoMeshBars>& decorated,
                                      QORPolySegmentLayer* segments) const {
  const auto made = zul::MakeShared<QORPolyDecoMeshBars>();
  HRESULT result = made->Init(mesh);
  decorated = made;
  if (FAILED(result) || mesh->GetNbVertices() == 0) return E_FAIL;
  const int nbTriangles = mesh->GetNbTriangles();

  const std::vector<int> points = PolyIdenticalVertices(*mesh).FindPointsWithoutFolds();
  if (result = Poly::RemoveDegenerateTriangles(*made, points); FAILED(result)) return result;
  Poly::DisjointSets partition;
  QORPolyMeshSegmentOper::Run(*mesh, points, partition, segments);
  QORPolyBodyBuilderCommun common(made.get());
  common.FillTriangleSupportFromPartition(partition);

  // Only now can each face keep the normals that it had at its own vertices.
  Poly::FillFaceValues(*made);
  JoinNormals(*made, points);
  if (result = made->MergeVertices(points); FAILED(result)) return result;
  common.FillPolyBarsFromTriangleSupport();
  common.RemoveRedondantBars();
  common.FlagBarsUniform();
  common.OrientAllBars();
  return mesh->GetNbTriangles() < nbTriangles ? S_FALSE : S_OK;
}
