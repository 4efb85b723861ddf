#pragma once

#include <span>
#include <vector>

#include "QORMathPoint.h"

namespace Poly {

/// Triangles around one point of a mesh: number i runs from the point over `begins[i]` to `ends[i]`. Such
/// triangles often lie side by side and then have nothing in common but the corners and edges that they
/// share. That is proven here for all of them at once, by exact signs; what is not proven may still be so.
struct TriangleFan {
  std::vector<int> begins, ends;

  void Clear() { begins.clear(), ends.clear(); }
  void Add(int begin, int end) { begins.push_back(begin), ends.push_back(end); }

  /// Whether the triangles go around the point exactly once, side by side. May change their order.
  bool GoesAroundOnce(std::span<const QORMathPoint> points, const QORMathPoint& middle);

  /// Triangles that lie side by side, with gaps between them or not: nearly all of them, or none.
  std::vector<int> FindSideBySide(std::span<const QORMathPoint> points, const QORMathPoint& middle) const;
};

}  // namespace Poly
