#pragma once

#include <array>
#include <functional>

#include "PolyMeshArrangementVertexKey.h"
#include "PolyMeshArrangementVertexPoint.h"
#include "QORMathBox.h"
#include "QORPolyBoxf.h"

namespace Poly::MeshArrangement {

class TriangleTree;
struct MeshAccess;

/// A vertical line through the inside of a triangle, as close to its first corner as one likes: it stands at
/// P + e (Q - P) + e^2 (R - P) for the corners P, Q, R and an e that is smaller than everything else. So it
/// never runs through a corner or an edge, and exact signs answer all questions about it.
class VerticalLine {
 public:
  /// The triangle must not stand upright.
  VerticalLine(const MeshAccess& mesh, const TriangleTree& tree, const std::array<VertexKey, 3>& corners);

  /// For a triangle between any points.
  bool CrossesTriangle(const Exact::Point& a, const Exact::Point& b, const Exact::Point& c) const;
  /// For one of the mesh. A triangle that stands upright is never crossed.
  bool CrossesTriangle(int triangle) const;
  /// Returns false only if the line does not run through the box, whatever its heights.
  bool MayCross(const QORMathBox& box) const { return box.IsIntersecting(_column); }
  /// A box around the line in the frame of the tree.
  QORPolyBoxf GetColumn() const;
  /// Returns true if the line meets the plane of the first triangle above that of the second.
  bool IsAbove(int triangle, int other) const;

  /// Offers the triangles near the line below `top` to `visit`, the higher ones rather first. Once it has
  /// accepted one, those that lie wholly under that one are passed over.
  void CastRayDown(double top, const std::function<bool(int triangle)>& visit) const;

 private:
  int EdgeSideOfSegment(const Exact::Point& from, const Exact::Point& to) const;

  const MeshAccess& _mesh;
  const TriangleTree& _tree;
  const VertexPoint _p, _q, _r;
  QORMathBox _column;  ///< around the line
};

/// Tells whether the normal of a triangle is horizontal, and whether it points down.
bool StandsUpright(const MeshAccess& mesh, int triangle);
bool FacesDown(const MeshAccess& mesh, int triangle);

}  // namespace Poly::MeshArrangement
