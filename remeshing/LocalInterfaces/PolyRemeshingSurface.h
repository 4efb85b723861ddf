#pragma once

#include <memory>
#include <optional>

#include "PolyRemeshingGeometry.h"

class QORPolyPointMeshDistanceAccelerator;

namespace Poly::Remeshing {

/// A mesh onto which points are projected. It must not change while this object is used.
class Surface {
 public:
  /// Where a point lands: the nearest point of the mesh, which lies between three vertices. (The foot on the
  /// plane of that triangle may lie beyond its sides, far from the surface.)
  struct Foot {
    Triple vertices;
    Weights weights;
  };

  explicit Surface(const QORIPolyMesh& mesh);
  ~Surface();

  const QORIPolyMesh& GetMesh() const { return _mesh; }
  /// Nothing when the mesh has no triangle.
  std::optional<Foot> FindFoot(const QORMathPoint& point) const;

  /// Moves each inner vertex of a mesh to its foot, or to the same place of the same triangle in `image`, a
  /// mesh with the vertex numbers of this one.
  void Project(QORIPolyMesh& moved, const QORIPolyMesh* image = nullptr) const;

 private:
  const QORIPolyMesh& _mesh;
  std::unique_ptr<QORPolyPointMeshDistanceAccelerator> _accelerator;  ///< null for coordinates beyond floats
};

}  // namespace Poly::Remeshing
