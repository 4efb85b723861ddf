#include "FPOffsetTopoOptimizer.h"

#include "PolyExceptionHR.h"
#include "QORIPolyMeshTriangleIterator.h"

namespace Poly::FPOffset {

constexpr int NoPatch = SVPatchQuery::NoPatch;

void TopoOptimizer::Run(ThreadMode mode) {
  _patches.Run(mode);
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

void TopoOptimizer::BuildResultBody(QORPolyBody& body, int sign) const {
  std::vector<std::vector<int>> faces(_patches.GetPatches().size());
  for (const int triangle : QORIPolyMeshTriangleIterator(_mesh))
    if (_faceOf[triangle] != NoPatch) faces[_faceOf[triangle]].push_back(triangle);

  struct Copy {
    const std::vector<int>* face = nullptr;
    int vertex = 0;
  };
  std::vector<Copy> copies(_mesh.GetMaxVertexIndex() + 1);  // of each vertex, in the last face that had it
  for (const std::vector<int>& triangles : faces) {
    if (triangles.empty()) continue;
    const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
    for (const int triangle : triangles) {
      int corners[3], added;
      ThrowIfFailed(_mesh.GetTriangle(triangle, corners));
      for (int& corner : corners) {
        Copy& copy = copies[corner];
        if (std::exchange(copy.face, &triangles) != &triangles) {
          QORMathPoint position;
          ThrowIfFailed(_mesh.GetVertexPosition(corner, position));
          ThrowIfFailed(mesh->AddVertex(position, copy.vertex));
        }
        corner = copy.vertex;
      }
      if (sign * _labels.Get(triangle).blocks < 0) std::swap(corners[1], corners[2]);
      ThrowIfFailed(mesh->AddTriangle(corners[0], corners[1], corners[2], added));
    }
    if (!body.MakeFace(mesh.get())) ThrowExceptionHR(E_FAIL);
  }
}

}  // namespace Poly::FPOffset
