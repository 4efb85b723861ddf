/*
 * Makes points bound to a mesh, and none without a mesh.
 */
#include "QORPolyMeshPoint.h"

QORPolyMeshPoint* QORPolyMeshPoint::New(QORIPolyMesh* mesh) {
  if (!mesh) return nullptr;
  auto* const point = new QORPolyMeshPoint;
  point->_mesh = mesh;
  return point;
}
