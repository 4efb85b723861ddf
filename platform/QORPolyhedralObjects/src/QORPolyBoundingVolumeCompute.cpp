/*
 * Extends a box by the points of a mesh or a curve, moved by the transformation if there is one.
 * The box is not emptied first, so calls can be chained over many shapes; after a failure it keeps
 * the points added so far.
 */
#include "QORPolyBoundingVolumeCompute.h"

#include "QORIPolyCurve.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathBox.h"
#include "QORMathTransformation.h"

HRESULT QORPolyBoundingVolumeCompute::ComputeBoxFromPolyMesh(const QORIPolyMesh& mesh, QORMathBox& box,
                                                             const QORMathTransformation* transformation) {
  // Goes by triangles, so a mesh vertex that no triangle uses does not count.
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    QORMathPoint corners[3];
    const HRESULT result = mesh.GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
    if (FAILED(result)) return result;
    // Moving the points rather than a finished box keeps the result tight under a rotation.
    for (const QORMathPoint& corner : corners)
      box.AddInside(transformation ? *transformation * corner : corner);
  }
  return S_OK;
}

HRESULT QORPolyBoundingVolumeCompute::ComputeBoxFromPolyCurve(const QORIPolyCurve& curve, QORMathBox& box,
                                                              const QORMathTransformation* transformation) {
  for (const int vertex : QORPolyCurveVertexIterator(curve)) {
    QORMathPoint position;
    const HRESULT result = curve.GetVertexPosition(vertex, position);
    if (FAILED(result)) return result;
    box.AddInside(transformation ? *transformation * position : position);
  }
  return S_OK;
}
