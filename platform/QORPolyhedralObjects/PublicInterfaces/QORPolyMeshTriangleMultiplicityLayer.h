#pragma once

#include "QORIPolyMesh.h"
#include "QORPolyTriangleArrayLayer.h"

/// For each triangle how often it bounds the first operand of a boolean operation and how often the second;
/// negative when it is turned over.
class QOR_EXPORT QORPolyMeshTriangleMultiplicityLayer final
    : public QORPolyTriangleArrayLayer<std::pair<int, int>> {
 public:
  static constexpr QORPolyClassId ClassId{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0005"};

  QORPolyMeshTriangleMultiplicityLayer() : QORPolyTriangleArrayLayer(ClassId) {}
  /// New layer on the mesh.
  static zul::SharedPtr<QORPolyMeshTriangleMultiplicityLayer> New(QORIPolyMesh& mesh) {
    const auto layer = zul::SharedPtr<QORPolyMeshTriangleMultiplicityLayer>::Attach(
        new QORPolyMeshTriangleMultiplicityLayer);
    mesh.AddLayer(layer.get());
    return layer;
  }
  /// The newest one on the mesh, or null.
  static zul::SharedPtr<QORPolyMeshTriangleMultiplicityLayer> Find(const QORIPolyMesh& mesh) {
    return dynamic_cast<QORPolyMeshTriangleMultiplicityLayer*>(mesh.GetLayer(ClassId).get());
  }

  zul::SharedPtr<QORIPolyLayer> Clone() const override {
    return zul::SharedPtr<QORIPolyLayer>::Attach(new QORPolyMeshTriangleMultiplicityLayer(*this));
  }
};
