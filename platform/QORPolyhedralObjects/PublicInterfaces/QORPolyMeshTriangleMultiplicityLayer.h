#pragma once

#include "QORIPolyMesh.h"
#include "QORPolyTriangleArrayLayer.h"

/// How often a triangle belongs to the surface of a first and of a second operand. Negative numbers stand for
/// triangles that are turned over.
struct QORPolyTriangleMultiplicity {
  int first = 0, second = 0;
};

/// The multiplicities of the triangles of a mesh.
class QOR_EXPORT QORPolyMeshTriangleMultiplicityLayer final
    : public QORPolyTriangleArrayLayer<QORPolyTriangleMultiplicity> {
 public:
  static constexpr QORPolyClassId ClassId{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0010"};

  /// Hangs a new layer on the mesh, in place of one that is there.
  static zul::SharedPtr<QORPolyMeshTriangleMultiplicityLayer> New(QORIPolyMesh& mesh);
  /// Null when the mesh has none.
  static zul::SharedPtr<QORPolyMeshTriangleMultiplicityLayer> Find(const QORIPolyMesh& mesh);

  HRESULT Get(int triangle, int& first, int& second) const;
  HRESULT Set(int triangle, int first, int second) {
    return QORPolyTriangleArrayLayer::Set(triangle, {first, second});
  }

  zul::SharedPtr<QORIPolyLayer> Clone() const override;

 private:
  QORPolyMeshTriangleMultiplicityLayer() : QORPolyTriangleArrayLayer(ClassId) {}

  zul::SharedPtr<QORPolyTriangleArrayLayer> NewEmpty() const override {
    return zul::SharedPtr<QORPolyTriangleArrayLayer>::Attach(new QORPolyMeshTriangleMultiplicityLayer);
  }
};
