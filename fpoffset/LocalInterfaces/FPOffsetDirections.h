#pragma once

#include "FPOffsetBlockMesh.h"

namespace Poly {

struct FPOffsetTriangleGeometry {
  QORMathVector normal;  ///< of length 1; zero exactly when the triangle has no area
  FPOffset::Corners vertices;
  std::array<double, 3> angles;  ///< at these, in radians

  double GetAngleAt(int vertex) const {
    return angles[vertex == vertices[0] ? 0 : vertex == vertices[1] ? 1 : 2];
  }
};

/// A *whole* vertex has one direction, and the offset keeps its corner, as that of a cube. A *split* one has
/// several, each for some of its triangles, and what opens between them is rounded. A direction is so long
/// that it takes each of these at least one unit out of its plane.
struct FPOffsetVertexDirections {
  std::vector<QORMathVector> directions;
  std::vector<int> offsetVertices;  ///< by direction; 0 until it is made
  /// Triangles, ascending, and their directions; empty if whole.
  std::vector<std::pair<int, int>> assignments;
};

/// Where the vertices of the base go. Throws `ExceptionHR`.
class FPOffsetDirections {
 public:
  /// How far rounding may be helped to decide, as a share of the distance: far less than any sag, and far
  /// more than rounding itself.
  static constexpr double SmallShift = 1e-6;

  /// Each offset vertex moves aside by up to this share of the distance, always in the same way. On a regular
  /// body too many triangles meet in one point otherwise.
  FPOffsetDirections(const FPOffset::Operand& operand, const FPOffset::Options& options, double shake);

  static FPOffsetTriangleGeometry EvaluateTriangle(const QORMathPoint& a, const QORMathPoint& b,
                                                   const QORMathPoint& c);

  int GetDirectionCount(int vertex) const { return static_cast<int>(_vertices[vertex].directions.size()); }
  int GetDirectionOfTriangle(int vertex, int triangle) const;
  /// Whether all these triangles at the vertex have the same direction.
  bool HasSingleDirection(int vertex, const QORRawCollint& triangles) const;  // spare

  QORMathPoint GetOffsetPoint(int vertex, int triangle) const;
  /// The vertex of the block mesh at that point.
  int GetOrAddOffsetVertex(int vertex, int triangle, FPOffset::BlockMesh& mesh);
  /// The same for a direction that need not have triangles. One that differs by small shifts only is taken:
  /// blocks that end at two vertices in one place would leave a pit between them.
  int GetOrAddOffsetVertex(int vertex, const QORMathVector& direction, FPOffset::BlockMesh& mesh);
  /// Those of all directions.
  const std::vector<int>& GetOffsetVertices(int vertex) const { return _vertices[vertex].offsetVertices; }

 private:
  class Fan;

  void ComputeVertex(int vertex, QORRawCollint& triangles);
  int GetOrAddOffsetVertex(int vertex, std::size_t direction, FPOffset::BlockMesh& mesh);
  void Shake(int vertex);
  /// Where a surface folds back on itself, as at the rim of a sheet that is given from both sides, the vertex
  /// lies between opposite offset vertices, and rounding would decide on which side of them. These lean a
  /// little away from the surface.
  void LeanOverFold(int vertex, const QORRawCollint& triangles);

  const FPOffset::Operand& _operand;
  const double _signedOffset, _sag, _maxRatio, _maxPlaneError, _shake;
  std::vector<FPOffsetTriangleGeometry> _triangles;  ///< by number
  std::vector<FPOffsetVertexDirections> _vertices;   ///< by number
};

}  // namespace Poly
