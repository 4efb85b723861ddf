#pragma once

#include "QORPolyMeshPointDef.h"

/// Corners that do not carry the point have the weight 0: what is left names a vertex, a bar or the triangle.
inline QORPolyMeshPointDef MakeMeshPoint(int triangle, const int (&vertices)[3], const double (&weights)[3]) {
  QORPolyMeshPointDef point;
  point.triangle = triangle;
  int count = 0;
  for (int k = 0; k < 3; ++k)
    if (weights[k] != 0) point.vertices[count] = vertices[k], point.weights[count++] = weights[k];
  return point;
}
