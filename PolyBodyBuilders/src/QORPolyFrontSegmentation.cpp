#include "QORPolyFrontSegmentation.h"

#include "PolyDecoMeshEdits.h"
#include "PolyIdenticalVertices.h"
#include "QORPolyBodyBuilderCommun.h"
#include "QORPolyMeshSegmentOper.h"

using namespace Poly::Builders;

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
  if (result = made->MergeVertices(points); FAILED(result)) return result;
  common.FillPolyBarsFromTriangleSupport();
  common.RemoveRedondantBars();
  common.FlagBarsUniform();
  common.OrientAllBars();
  return mesh->GetNbTriangles() < nbTriangles ? S_FALSE : S_OK;
}
