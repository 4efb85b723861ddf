#include "QORPolyMeshChecker.h"

#include "QORIPolyMeshTriangleIterator.h"

HRESULT QORPolyMeshChecker::Run(const QORIPolyMesh& mesh) {
  _degenerate.RemoveAll();
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    QORMathPoint corners[3];
    const HRESULT result = mesh.GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
    if (FAILED(result)) return result;
    for (QORMathPoint& corner : corners) _arithmetic.Normalize(corner);
    if (_arithmetic.AreColinear(corners[0], corners[1], corners[2])) _degenerate.Append(triangle);
  }
  return S_OK;
}
