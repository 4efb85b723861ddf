/*
 * Gathers the placed mesh vertices of several bodies and fits one oriented box around them all.
 */
#include "QORPolyBodyOrientedBoundingBox.h"

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyOrientedBoundingBox.h"

QORPolyBodyOrientedBoundingBoxOutput QORPolyBodyOrientedBoundingBox::Run(
    std::span<const QORPolyBodyOrientedBoundingBoxPolyBodyTransformation> bodies) const {
  std::vector<QORMathPoint> points;
  for (const auto& [body, transformation] : bodies) {
    if (!body) continue;
    for (const QORPolyFace* face : body->GetFaces()) {
      const QORIPolyMesh* const mesh = face->GetMesh();
      if (!mesh) continue;
      // Triangles share corners, so each vertex is marked once taken. The marks start anew with
      // each mesh, as do its indices, and the extra element makes room for the highest index.
      std::vector<bool> taken(mesh->GetMaxVertexIndex() + 1);
      for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
        int corners[3];
        mesh->GetTriangle(triangle, corners);
        for (const int corner : corners) {
          if (taken[corner]) continue;
          taken[corner] = true;
          QORMathPoint& point = points.emplace_back();
          mesh->GetVertexPosition(corner, point);
          if (transformation) point = *transformation * point;
          // A single point that is not finite fails the whole run.
          if (!point.IsFinite()) return {E_FAIL, {}};
        }
      }
    }
  }
  // Having no points is not a failure, but there is no box to fit.
  if (points.empty()) return {S_FALSE, {}};
  return {S_OK, QORPolyOrientedBoundingBox::Run(points)};
}
