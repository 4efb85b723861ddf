#pragma once

#include <algorithm>
#include <limits>

#include "QORBVHTree.h"
#include "QORMathPoint.h"

namespace Poly::Rays {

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

  /// Calls `leaf(node)` for the leaves of the tree on the way, until one answers false. Nodes for which
  /// `enter(node)` is false are left out.
  template <class Enter, class Leaf>
  void Descend(const QORBVHTree& tree, const Enter& enter, const Leaf& leaf) const {
    // Large trees lie outside the caches, and most of the time goes by waiting for them. So a few nodes are
    // taken up together and fetched at once. That leaves no more than twice as many behind for each level,
    // and no tree has more than 70 levels: 32 above the faces, 32 below them, and the faces' own.
    constexpr int Together = 8;
    const QORBVHNodeConst* left[2 * Together * 72];
    left[0] = tree.GetRoot();
    for (int count = Meets(tree.GetRoot()->GetBox()) ? 1 : 0; count > 0;) {
      const QORBVHNodeConst* taken[Together];
      const int nbTaken = std::min(count, Together);
      for (int i = 0; i < nbTaken; ++i) {
        taken[i] = left[--count];
        if (taken[i]->IsLeaf())
          Fetch(std::as_bytes(tree.GetItems(*taken[i])));
        else
          Fetch(std::as_bytes(taken[i]->GetChildren()));
      }
      for (int i = 0; i < nbTaken; ++i) {
        const QORBVHNodeConst& node = *taken[i];
        if (!enter(node)) continue;
        if (node.IsLeaf() && !leaf(node)) return;
        for (const QORBVHNodeConst& child : node.GetChildren())
          left[count] = &child, count += Meets(child.GetBox());  // no branch: it would be guessed wrong
      }
    }
  }

 private:
  static void Fetch(std::span<const std::byte> data) {
    for (std::size_t i = 0; i < data.size(); i += 64) __builtin_prefetch(&data[i]);
  }

  double _near[3], _far[3], _perLength[3];
  bool _forwards[3];
  double _from;
};

}  // namespace Poly::Rays
