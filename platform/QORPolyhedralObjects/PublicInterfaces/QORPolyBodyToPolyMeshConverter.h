#pragma once

#include "QORPolyBody.h"

class QORMathTransformation;

/// Makes one mesh of all faces of a body. Points that faces share become one vertex.
class QOR_EXPORT QORPolyBodyToPolyMeshConverter {
 public:
  /// Appends the faces to the target in their order. Border vertices that no edge joins are joined by equal
  /// position.
  HRESULT Run(const QORPolyBody& body, QORIPolyMesh& target,
              const QORMathTransformation* transformation = nullptr);

  /// For the i-th face, from 1: the target's vertex of each of its surface vertices, 0 when not used.
  const QORRawCollint& GetVertexMap(int face) const { return _vertexMaps[face - 1]; }
  /// The same for its triangles.
  const QORRawCollint& GetTriangleMap(int face) const { return _triangleMaps[face - 1]; }

 private:
  std::vector<QORRawCollint> _vertexMaps, _triangleMaps;
};
