#include "QORPolyFixSmallAngleTrianglesOper.h"

#include "QORIPolyMesh.h"
#include "QORPolyTriangleUtil.h"

bool QORPolyFixSmallAngleTrianglesOper::Fix(int triangle) {
  int corners[3];
  QORMathPoint p[3];
  if (FAILED(_mesh.GetTriangle(triangle, corners)) ||
      FAILED(_mesh.GetTrianglePoints(triangle, p[0], p[1], p[2])))
    return true;
  for (int i = 0; i < 3; ++i)
    if (p[i] == p[(i + 1) % 3]) return SUCCEEDED(_mesh.MergeVertices(corners[i], corners[(i + 1) % 3]));
  int side, split;
  QORPolyTriangleUtil::GetTriangleSqThickness(p[0], p[1], p[2], side);
  const int a = corners[side], b = corners[(side + 1) % 3], middle = corners[(side + 2) % 3];
  // A side on a border or an edge cannot be flipped, but it can be split in all its faces.
  return SUCCEEDED(_mesh.FlipBar(a, b)) ||
         (SUCCEEDED(_mesh.SplitBar(a, b, split)) && SUCCEEDED(_mesh.MergeVertices(middle, split)));
}

HRESULT QORPolyFixSmallAngleTrianglesOper::RunOnSelectedTriangles(const QORRawCollint& triangles) {
  HRESULT result = S_OK;
  for (const int triangle : triangles)
    if (!Fix(triangle)) result = S_FALSE;
  return result;
}
