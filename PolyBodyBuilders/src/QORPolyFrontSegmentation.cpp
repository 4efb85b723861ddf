#include "QORPolyFrontSegmentation.h"

#include "QORPolyBodyBuilderCommun.h"
#include "QORPolyMeshSegmentOper.h"

HRESULT QORPolyFrontSegmentation::Run(QORPolyDecoMeshBars& mesh, std::vector<QORPolyGeometricForm>& forms) {
  using namespace QORPolyBodyBuilderCommun;
  JoinSamePositions(mesh);
  const int nbCollapsed = RemoveCollapsedTriangles(mesh), nbDouble = MergeIdenticalTriangles(mesh);
  QORPolyMeshSegmentOper::Run(mesh, forms);
  return nbCollapsed + nbDouble ? S_FALSE : S_OK;
}
