/*
 * Computes a point as the weighted sum of up to three mesh vertices, skipping number 0; a failed
 * lookup leaves position unchanged.
 */
#include "QORPolyMeshPointDef.h"

#include "QORIPolyMesh.h"

HRESULT QORPolyMeshPointDef::GetPosition(const QORIPolyMesh& mesh, QORMathPoint& position) const {
  QORMathPoint sum;
  for (int i = 0; i < 3; ++i) {
    if (vertices[i] == 0) continue;
    QORMathPoint corner;
    const HRESULT result = mesh.GetVertexPosition(vertices[i], corner);
    if (FAILED(result)) return result;
    sum = sum + corner * weights[i];
  }
  position = sum;
  return S_OK;
}
