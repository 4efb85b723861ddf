/*
 * Turns the triangles of a mesh into the faces of a result body. Run has to come first: it writes
 * into _faceOf the patch that a triangle goes with, and BuildResultBody reads these numbers
 * together with the labels and the mesh. A triangle that still has NoPatch after Run is left out
 * of the body.
 */
#include "FPOffsetTopoOptimizer.h"

#include "PolyExceptionHR.h"
#include "PolyPointMap.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyBuilderCommun.h"
#include "QORPolyBodyFromDecoMeshBarsBuilder.h"

namespace Poly::FPOffset {

constexpr int NoPatch = PatchQuery::NoPatch;

void TopoOptimizer::Run(ThreadMode mode) {
  _patches.Run(mode);
  // Everything starts at NoPatch, since FindNeighborPatch also looks at flat triangles that have
  // not been placed yet.
  _faceOf.assign(_mesh.GetMaxTriangleIndex() + 1, NoPatch);
  std::vector<int> flat;
  for (const int triangle : QORIPolyMeshTriangleIterator(_mesh))
    if (const int patch = _patches.PatchOfTriangle(triangle); _patches.GetPatches()[patch].areaSum > 0)
      _faceOf[triangle] = patch;
    else
      flat.push_back(triangle);
  // What rounding has flattened still joins its neighbours, so it goes with one of them. Whole shells go.
  while (std::erase_if(
      flat, [this](int triangle) { return (_faceOf[triangle] = FindNeighborPatch(triangle)) != NoPatch; })) {
  }
}

// Takes the first neighbour with a patch, going over the bars 0-1, 1-2 and 2-0, so a triangle
// between two patches joins whichever comes first.
int TopoOptimizer::FindNeighborPatch(int triangle) const {
  int corners[3];
  ThrowIfFailed(_mesh.GetTriangle(triangle, corners));
  QORRawCollint neighbors;
  for (int k = 0; k < 3; ++k) {
    ThrowIfFailed(_mesh.GetTriangleNeighborsOfBar(corners[k], corners[(k + 1) % 3], neighbors));
    for (const int neighbor : neighbors)
      if (_faceOf[neighbor] != NoPatch) return _faceOf[neighbor];
  }
  return NoPatch;
}

zul::SharedPtr<QORPolyBody> TopoOptimizer::BuildResultBody(int sign) const {
  QORPolyDecoMeshBars decorated;
  const auto surface = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  ThrowIfFailed(decorated.Init(surface.get()));
  // Points that have become one by rounding are one vertex, so that the edges close.
  PointMap<int> vertices;
  for (const int triangle : QORIPolyMeshTriangleIterator(_mesh)) {
    if (_faceOf[triangle] == NoPatch) continue;
    int corners[3], added;
    ThrowIfFailed(_mesh.GetTriangle(triangle, corners));
    for (int& corner : corners) {
      QORMathPoint position;
      ThrowIfFailed(_mesh.GetVertexPosition(corner, position));
      if (const int* const known = vertices.Find(position)) {
        corner = *known;
      } else {
        ThrowIfFailed(decorated.AddVertex(position, corner));
        ThrowIfFailed(vertices.Insert(position, corner));
      }
    }
    if (corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0]) continue;
    // A negative product means that the triangle faces the wrong way: with sign 1 and blocks -1,
    // corners 4, 7, 9 are added as 4, 9, 7.
    if (sign * _labels.Get(triangle).blocks < 0) std::swap(corners[1], corners[2]);
    // Faces are numbered from 1, so patch 0 becomes face 1.
    ThrowIfFailed(decorated.AddTriangle(corners[0], corners[1], corners[2], added, _faceOf[triangle] + 1));
  }
  if (surface->GetNbTriangles() == 0) return QORPolyBody::New(true);
  QORPolyBodyBuilderCommun common(&decorated);
  ThrowIfFailed(common.FillPolyBarsFromFaceBorders());
  ThrowIfFailed(common.FlagBarsUniform());
  zul::SharedPtr<QORPolyBody> body;
  ThrowIfFailed(QORPolyBodyFromDecoMeshBarsBuilder::Convert(decorated, body, true, true));
  return body;
}

}  // namespace Poly::FPOffset
