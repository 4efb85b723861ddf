#pragma once

#include "QORIPolyMeshTriangleIterator.h"

/// Calls `visit(number, a, b, c)` with the corners of every triangle of a mesh. The first failure to read one
/// ends the walk and is the result.
template <class Visit>
HRESULT ForEachTriangle(const QORIPolyMesh& mesh, const Visit& visit) {
  QORMathPoint a, b, c;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    if (const HRESULT result = mesh.GetTrianglePoints(triangle, a, b, c); FAILED(result)) return result;
    visit(triangle, a, b, c);
  }
  return S_OK;
}
