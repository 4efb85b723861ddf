#pragma once

#include <array>
#include <deque>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "QORMathBox.h"
#include "QORMathPoint2D.h"
#include "QORPolyMeshImpl.h"

namespace Poly::Decimate {

/// Triangles whose corners are snapped down to a regular grid over a box, and joined there. All count from 0.
class GriddedMesh {
 public:
  using Corners = std::array<QORMathPoint, 3>;
  struct Triangle {
    std::array<unsigned, 3> vertices;
    QORMathVector normal;
    bool isDegenerate;  ///< its corners lie on one line
    std::optional<std::array<QORMathPoint2D, 3>> textures = {};
  };

  GriddedMesh(const QORMathBox& box, double gridSize);

  /// Without a normal it gets that of its snapped corners. Null when two of them fall together.
  Triangle* AddTriangle(const Corners& corners, const std::optional<QORMathVector>& normal);
  const std::vector<Triangle>& GetTriangles() const { return _triangles; }
  Corners GetCorners(unsigned triangle) const;

  /// Appends all triangles on its three sides, itself among them.
  void AppendEdgeNeighbours(unsigned triangle, std::deque<unsigned>& queue) const;
  /// Of each vertex of the triangles once.
  std::vector<QORMathPoint> CollectVertexPositions(std::span<const unsigned> triangles) const;
  /// All its vertices get that normal.
  zul::SharedPtr<QORPolyMeshImpl> BuildMesh(std::span<const unsigned> triangles,
                                            const QORMathVector& normal) const;

 private:
  unsigned AddVertex(const QORMathPoint& position);

  QORMathPoint _origin;
  QORMathVector _extents, _counts;  ///< of the box, and its cells along each axis
  std::vector<Triangle> _triangles;
  std::vector<QORMathPoint> _positions;
  std::map<std::array<unsigned, 3>, unsigned> _vertexOfCell;
  /// Triangles by the ends, the smaller first.
  std::map<std::pair<unsigned, unsigned>, std::vector<unsigned>> _edges;
};

}  // namespace Poly::Decimate
