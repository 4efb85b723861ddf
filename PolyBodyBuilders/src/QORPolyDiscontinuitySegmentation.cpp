#include "QORPolyDiscontinuitySegmentation.h"

#include "QORPolyBodyBuilderCommun.h"

HRESULT QORPolyDiscontinuitySegmentation::Run(QORPolyDecoMeshBars& mesh) {
  using namespace QORPolyBodyBuilderCommun;
  JoinSamePositions(mesh);
  int nbLeftOut = RemoveCollapsedTriangles(mesh);
  nbLeftOut += MergeIdenticalTriangles(mesh);
  if (mesh.normals.empty() && mesh.textures.empty())
    MergeSmoothVertices(mesh);
  else
    MergeIdenticalVertices(mesh);
  FlagConnectedFaces(mesh);
  return nbLeftOut ? S_FALSE : S_OK;
}
