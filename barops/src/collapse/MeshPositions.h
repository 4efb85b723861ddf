#pragma once

#include "QORIPolyMesh.h"

namespace BarOps {

/// The positions of a mesh as a layer that lives on the stack.
class MeshPositions final : public QORIPolySurfaceVertexPositionConstLayer {
 public:
  explicit MeshPositions(const QORIPolyMesh& mesh) : _mesh(mesh) {}
  QORPolyClassId GetClassId() const override { return {}; }
  HRESULT Get(int vertex, QORMathPoint& position) const override {
    return _mesh.GetVertexPosition(vertex, position);
  }

 private:
  const QORIPolyMesh& _mesh;
};

}  // namespace BarOps
