#pragma once

#include "QORIPolyMesh.h"
#include "QORPolySurfaceVertexLine.h"

class QORMathTransformation;

/// Appends copies of meshes and lines to others.
class QOR_EXPORT QORPolyMeshCopier {
 public:
  /// Appends the source's vertices and triangles in ascending number under the target's next free numbers,
  /// with normals and texture coordinates where both have them. A transformation that mirrors turns the
  /// triangles, so that a solid stays one. `vertexMap` (entry i: the target's number of i): vertices that it
  /// knows already are used again, new ones are entered; `triangleMap` likewise is filled in.
  static HRESULT Copy(const QORIPolyMesh& source, const QORMathTransformation* transformation,
                      QORIPolyMesh& target, QORRawCollint* vertexMap = nullptr,
                      QORRawCollint* triangleMap = nullptr);
  /// Appends the line's surface vertices, seen through the map.
  static HRESULT Copy(const QORIPolySurfaceVertexLine& source, QORPolySurfaceVertexLine& target,
                      const QORRawCollint& vertexMap);
};
