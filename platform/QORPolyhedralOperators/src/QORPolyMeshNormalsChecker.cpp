/*
 * Collects vertices whose stored normal disagrees with the facing of a triangle around them,
 * together with those triangles. S_FALSE means that some were found; a mesh without a normal layer
 * gives S_OK and empty sets.
 */
#include "QORPolyMeshNormalsChecker.h"

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyComputeTriangleNormal.h"

HRESULT QORPolyMeshNormalsChecker::Check(const QORIPolyMesh& mesh, double threshold, QORSetOfInt& vertices,
                                         QORSetOfInt& triangles) {
  vertices.RemoveAll(), triangles.RemoveAll();
  const auto normals = mesh.GetVertexNormalLayer();
  if (!normals) return S_OK;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    int corners[3];
    QORMathPoint a, b, c;
    if (FAILED(mesh.GetTriangle(triangle, corners)) || FAILED(mesh.GetTrianglePoints(triangle, a, b, c)))
      return E_FAIL;
    const QORMathVector facing = QORPolyComputeTriangleNormal(a, b, c);
    for (const int vertex : corners) {
      QORMathVector normal;
      // The threshold bounds the scalar product, not an angle: 0 reports normals more than 90
      // degrees off.
      if (FAILED(normals->Get(vertex, normal)) || normal.Normalized() * facing >= threshold) continue;
      vertices.Insert(vertex), triangles.Insert(triangle);
    }
  }
  return vertices.IsEmpty() ? S_OK : S_FALSE;
}
