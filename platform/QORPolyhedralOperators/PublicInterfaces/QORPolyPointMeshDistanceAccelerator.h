#pragma once

#include <memory>
#include <span>
#include <vector>

#include "QORBVHTree.h"
#include "QORMathPoint.h"
#include "QORSharedPtr.h"

class QORIPolyMesh;
namespace Poly::Clashes {
class PolyFittedTree;
}

/// Triangles of a mesh, prepared for many questions of QORPolyPointMeshDistance. It keeps their corners as
/// they are when it is made, so the mesh may change or go afterwards. Any number of threads may use it at
/// once.
class QOR_EXPORT QORPolyPointMeshDistanceAccelerator {
 public:
  /// Takes all triangles. Null when a coordinate is beyond the range of floats.
  static std::unique_ptr<QORPolyPointMeshDistanceAccelerator> New(const QORIPolyMesh& mesh);
  /// Takes these triangles. Null, too, when the mesh does not have one of them.
  static std::unique_ptr<QORPolyPointMeshDistanceAccelerator> New(const QORIPolyMesh& mesh,
                                                                  std::span<const int> triangles);

 private:
  friend class QORPolyPointMeshDistance;
  struct Triangle {
    QORMathPoint corners[3];
    int number;
  };

  QORPolyPointMeshDistanceAccelerator() = default;

  const Poly::Clashes::PolyFittedTree& GetFittedTree() const;

  std::vector<Triangle> _triangles;
  zul::SharedPtr<QORBVHTree> _tree;  ///< its items are places in `_triangles`
};
