#include "QORPolyDiscontinuitySegmentation.h"

#include "QORPolyBodyBuilderCommun.h"

HRESULT QORPolyDiscontinuitySegmentation::Run(QORPolyDecoMeshBars& mesh) {
  using namespace QORPolyBodyBuilderCommun;
  MergeIdenticalVertices(mesh);
  int nbLeftOut = RemoveCollapsedTriangles(mesh);
  nbLeftOut += MergeIdenticalTriangles(mesh);
  FlagConnectedFaces(mesh);
  JoinSamePositions(mesh);
  nbLeftOut += RemoveCollapsedTriangles(mesh);
  return nbLeftOut ? S_FALSE : S_OK;
}
