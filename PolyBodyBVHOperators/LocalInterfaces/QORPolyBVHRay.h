#pragma once

#include <algorithm>
#include <limits>

#include "QORBVHNodeConst.h"
#include "QORMathPoint.h"

/// A ray on its way through the boxes of a tree. It never misses a box with a triangle that
/// QORPolyRayTriangleIntersector finds hit.
class QORPolyBVHRay {
 public:
  /// Positions along the ray count in lengths of the direction. It starts at `from`, which may lie behind the
  /// origin, is `radius` thick and meets boxes within `all`.
  QORPolyBVHRay(const QORMathPoint& origin, const QORMathVector& direction, double from, double radius,
                const QORPolyBoxf& all)
      : _from(from) {
    double largest = 0.0, size = 0.0;
    for (int axis = 0; axis < 3; ++axis) {
      largest = std::max(largest, std::abs(direction[axis]));
      size += std::abs(origin[axis]) + std::max(std::abs(all.low[axis]), std::abs(all.high[axis]));
    }
    const double margin = std::max(radius, 0.0) + 1e-14 * size;  // far more than any rounding on the way
    for (int axis = 0; axis < 3; ++axis) {
      // Across the ray, the steps to a slab become huge instead of infinite: no 0 * infinity.
      const double speed = direction[axis], least = 1e-30 * largest;
      _perLength[axis] = 1.0 / (std::abs(speed) > least ? speed : least);
      const bool forwards = _perLength[axis] > 0.0;
      _near[axis] = origin[axis] + (forwards ? margin : -margin);
      _far[axis] = origin[axis] - (forwards ? margin : -margin);
      _forwards[axis] = forwards;
    }
  }

  bool Meets(const QORPolyBoxf& box) const {
    double from = _from, to = std::numeric_limits<double>::infinity();
    for (int axis = 0; axis < 3; ++axis) {
      const float near = _forwards[axis] ? box.low[axis] : box.high[axis];
      const float far = _forwards[axis] ? box.high[axis] : box.low[axis];
      from = std::max(from, (near - _near[axis]) * _perLength[axis]);
      to = std::min(to, (far - _far[axis]) * _perLength[axis]);
    }
    return from <= to;
  }

  /// Calls `leaf(node)` for the leaves on the way, until one answers false. Nodes for which `enter(node)` is
  /// false are left out.
  template <class Enter, class Leaf>
  void Descend(const QORBVHNodeConst& root, const Enter& enter, const Leaf& leaf) const {
    // Each level leaves one node behind at most, and no tree has more than 70 levels: 32 above the faces, 32
    // below them, and the faces' own.
    const QORBVHNodeConst* left[80] = {&root};
    for (int count = Meets(root.GetBox()) ? 1 : 0; count > 0;) {
      const QORBVHNodeConst& node = *left[--count];
      if (!enter(node)) continue;
      if (node.IsLeaf()) {
        if (!leaf(node)) return;
        continue;
      }
      for (const QORBVHNodeConst& child : node.GetChildren())
        left[count] = &child, count += Meets(child.GetBox());  // no branch: it would be guessed wrong
    }
  }

 private:
  double _near[3], _far[3], _perLength[3];
  bool _forwards[3];
  double _from;
};
