#pragma once

#include <vector>

#include "QORBVHTree.h"
#include "QORIPolyMesh.h"

/// A mesh with a tree over its triangles, for many rays. The mesh must not be edited as long as it is used.
class QOR_EXPORT QORIPolyFastMesh final : public QORPolyRefCounted {
 public:
  /// With one reference for the caller; null without a mesh and when a coordinate is not finite.
  static QORIPolyFastMesh* New(const QORIPolyMesh* mesh);

  const QORIPolyMesh& GetMesh() const { return *_mesh; }
  /// All triangles that come within the tolerance of the half line, and a few beside it.
  std::vector<int> FindTriangles(const QORMathPoint& origin, const QORMathVector& direction,
                                 double tolerance) const;

 private:
  QORIPolyFastMesh(const QORIPolyMesh* mesh, zul::SharedPtr<QORBVHTree> tree)
      : _mesh(mesh), _tree(std::move(tree)) {}

  zul::SharedPtr<const QORIPolyMesh> _mesh;
  zul::SharedPtr<QORBVHTree> _tree;
};
