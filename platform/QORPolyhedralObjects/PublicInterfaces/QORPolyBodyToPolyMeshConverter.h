#pragma once

#include "QORPolyBody.h"

class QORMathTransformation;
class QORPolyBodyToPolyMeshConverterMap;

/// Makes one mesh of all faces of a body.
class QOR_EXPORT QORPolyBodyToPolyMeshConverter {
 public:
  /// The runs write into this map, which is not owned, where the vertices and triangles come from.
  void SetMap(QORPolyBodyToPolyMeshConverterMap* map) { _map = map; }

  /// Appends the faces to the target in their order, turned so that normals point out of the body. Points
  /// that faces share at edges and vertices become one vertex; so do points with equal coordinates where the
  /// faces are open. Triangles whose corners come together are left out.
  HRESULT Run(const QORPolyBody& body, QORIPolyMesh& target,
              const QORMathTransformation* transformation = nullptr);

 private:
  QORPolyBodyToPolyMeshConverterMap* _map = nullptr;
};
