#pragma once

#include <span>
#include <vector>

#include "QORBVHTree.h"
#include "QORMathPoint.h"
#include "QORSharedPtr.h"

/// A tree over points, to find near ones and to be descended together with trees over bodies. Points are
/// known by their position in the list given, from 0.
class QOR_EXPORT QOR3DPointSetKDTree {
 public:
  /// With more points than `leafSize` every leaf holds at least half as many. The list is copied.
  explicit QOR3DPointSetKDTree(std::span<const QORMathPoint> points, int leafSize = 12,
                               Poly::ThreadMode mode = Poly::AllThreads);

  /// The items' numbers are the points' positions. Null when a point is not finite.
  const QORBVHTree* GetTree() const { return _tree.get(); }
  /// In the order of the items of the tree.
  std::span<const QORMathPoint> GetPoints(const QORBVHNodeConst& node) const {
    const std::span<const QORBVHItem> items = _tree->GetItems(node);
    return {&_points[items.data() - _tree->GetItems(*_tree->GetRoot()).data()], items.size()};
  }

  /// The nearest of those points, closer than the root of `square`, for which `accept(position)` is true; of
  /// equally near ones the first in the list. Gives -1 when there is none, else its square distance in
  /// `square`.
  template <class Accept>
  int FindNearest(const QORMathPoint& to, double& square, const Accept& accept) const;
  int FindNearest(const QORMathPoint& to, double& square) const {
    return FindNearest(to, square, [](int) { return true; });
  }

 private:
  static double SquareDistance(const QORMathPoint& p, const QORBVHNodeConst& node) {
    double square = 0.0;
    for (int axis = 0; axis < 3; ++axis) {
      const double gap =
          std::max({0.0, node.GetBox().low[axis] - p[axis], p[axis] - node.GetBox().high[axis]});
      square += gap * gap;
    }
    return square;
  }

  zul::SharedPtr<QORBVHTree> _tree;
  std::vector<QORMathPoint> _points;  ///< in the order of the tree's items
};

template <class Accept>
int QOR3DPointSetKDTree::FindNearest(const QORMathPoint& to, double& square, const Accept& accept) const {
  if (!_tree || !_tree->GetRoot()) return -1;
  int nearest = -1;
  // Each level leaves one node behind at most, and 2^31 points make fewer than 64 levels.
  std::pair<const QORBVHNodeConst*, double> left[64] = {{_tree->GetRoot(), 0.0}};
  for (int count = 1; count > 0;) {
    const auto [node, atLeast] = left[--count];
    if (atLeast > square) continue;
    if (!node->IsLeaf()) {
      const QORBVHNodeConst &a = *node->GetChild(1), &b = *node->GetChild(2);
      const double toA = SquareDistance(to, a), toB = SquareDistance(to, b);
      left[count++] = toA < toB ? std::pair(&b, toB) : std::pair(&a, toA);
      left[count++] = toA < toB ? std::pair(&a, toA) : std::pair(&b, toB);
      continue;
    }
    const std::span<const QORBVHItem> items = _tree->GetItems(*node);
    const std::span<const QORMathPoint> points = GetPoints(*node);
    for (std::size_t i = 0; i < items.size(); ++i) {
      const double candidate = points[i].SquareDistanceTo(to);
      const int position = items[i].number;
      if ((candidate < square || (candidate == square && position < nearest)) && accept(position))
        square = candidate, nearest = position;
    }
  }
  return nearest;
}
