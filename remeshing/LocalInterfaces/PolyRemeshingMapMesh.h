#pragma once

#include <span>
#include <vector>

#include "PolyRemeshingGeometry.h"

namespace Poly::Remeshing {

/// The triangles of an input mesh, with vertices that move onto a base mesh while that is being decimated. It
/// tells whether they still are a fair image of the input.
class MapMesh {
 public:
  /// Triangles whose corners are all locked are not watched.
  MapMesh(const QORIPolyMesh& mesh, const std::vector<bool>& isLocked);

  QORMathPoint& operator[](int vertex) { return _positions[vertex]; }
  /// Returns false when a triangle around the vertex has turned too far or lost nearly all of its shape, or
  /// when they fold over each other. The shapes that it accepts are the measure from then on.
  bool IsAGoodVertex(int vertex);
  HRESULT WritePositions(QORIPolyMesh& mesh) const;

 private:
  struct Triangle {
    Triple vertices{};
    QORMathVector normal;  ///< in the input
    int percent = -1;      ///< of the best shape; -1: not watched
  };
  /// Where a vertex's fan stands in `_fans`: its ring, then its triangles. Empty when it has none.
  struct Star {
    std::size_t start = 0;
    int nbNeighbours = 0, nbTriangles = 0;
  };

  Corners GetCorners(const Triangle& triangle) const;
  bool FoldsOver(int vertex, std::span<const int> ring, const QORMathVector& normal) const;

  std::vector<QORMathPoint> _positions;  ///< all three by number
  std::vector<Triangle> _triangles;
  std::vector<Star> _stars;
  std::vector<int> _fans;
};

}  // namespace Poly::Remeshing
