#pragma once

#include "QORIPolyMesh.h"
#include "QORPolyVertexFaceLayer.h"

/// A layer of a mesh with several normals at a vertex: one for each of its triangles, whose numbers stand for
/// the faces. It follows neither edits nor copies of the mesh.
class QOR_EXPORT QORPolySurfaceVertexNNormalsLayer final : public QORIPolyLayer,
                                                           public QORPolyMeshVertexNNormalsLayer {
 public:
  static constexpr QORPolyClassId ClassId{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0023"};

  QORPolyClassId GetClassId() const override { return ClassId; }

  /// Null when the mesh has none.
  static zul::SharedPtr<QORPolySurfaceVertexNNormalsLayer> GetVertexNNormalsLayer(const QORIPolyMesh& mesh) {
    return dynamic_cast<QORPolySurfaceVertexNNormalsLayer*>(mesh.GetLayer(ClassId).get());
  }
};
