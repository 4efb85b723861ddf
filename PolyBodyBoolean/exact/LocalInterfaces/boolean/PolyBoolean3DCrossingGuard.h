#pragma once

#include <array>
#include <span>
#include <vector>

#include "PolyBoolean3DBoundary.h"
#include "PolyEditableBoxTree.h"
#include "QORMathPoint.h"
#include "QORPolyTriangleIntersector.h"

namespace Poly::Boolean3D {

/// Knows where the triangles of a surface are, and tells whether some would cross others if they moved.
class CrossingGuard {
 public:
  using Corners = std::array<int, 3>;
  /// A triangle and where it moves. It vanishes if two of its corners come to be one.
  struct Move {
    int triangle;
    Corners corners;
  };

  explicit CrossingGuard(const Boundary& boundary);

  /// Returns true if a triangle that moves would have more in common with another one than a corner or a side
  /// that both have.
  bool WouldCross(std::span<const Move> moves);
  void Apply(std::span<const Move> moves);

 private:
  bool DoCross(Corners a, Corners b);

  QORPolyBoxf BoxOf(const Corners& triangle) const;
  std::vector<EditableBoxTree::Item> MakeItems() const;

  const std::vector<QORMathPoint>& _points;
  std::vector<Corners> _triangles;
  EditableBoxTree _tree;
  QORPolyTriangleIntersector _intersector;
};

}  // namespace Poly::Boolean3D
