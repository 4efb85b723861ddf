#pragma once

#include "QORMathPoint.h"
#include "QORResult.h"

class QORIPolyMesh;

/// A point on a mesh: on a vertex, on a bar or inside a triangle, as a weighted sum of up to three vertices.
/// Nothing is checked or normalised.
class QOR_EXPORT QORPolyMeshPointDef {
 public:
  enum Type { None = 0, Vertex = 1, Bar = 2, Triangle = 3 };

  int triangle = 0;             ///< a triangle that holds the point, 0 when not told
  int vertices[3] = {0, 0, 0};  ///< 0: slot not used
  double weights[3] = {0, 0, 0};

  QORPolyMeshPointDef() = default;
  explicit QORPolyMeshPointDef(int v) : vertices{v, 0, 0}, weights{1, 0, 0} {}
  QORPolyMeshPointDef(int v1, int v2, double w1, double w2) : vertices{v1, v2, 0}, weights{w1, w2, 0} {}
  QORPolyMeshPointDef(int t, int v1, int v2, int v3, double w1, double w2, double w3)
      : triangle(t), vertices{v1, v2, v3}, weights{w1, w2, w3} {}

  Type GetType() const {
    return static_cast<Type>((vertices[0] != 0) + (vertices[1] != 0) + (vertices[2] != 0));
  }
  /// The weighted sum of the mesh's vertices; a point on one vertex has exactly its position.
  HRESULT GetPosition(const QORIPolyMesh& mesh, QORMathPoint& position) const;

  bool operator==(const QORPolyMeshPointDef&) const = default;
};
