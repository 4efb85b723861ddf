#pragma once

#include <vector>

#include "PolyThreadMode.h"
#include "QORBVHTree.h"
#include "QORSharedPtr.h"

namespace Poly::MeshArrangement {

struct MeshAccess;

/// A tree over triangles, numbered from 1. Its boxes hold floats; so that they stay tight far from the origin
/// and at any scale, they lie in a frame of their own around the middle of all triangles.
class TriangleTree {
 public:
  static constexpr int LeafSize = 8;  ///< most triangles in a leaf

  TriangleTree(const MeshAccess& triangles, ThreadMode mode);

  /// Null without triangles.
  /// A point in the frame of the tree, in which all triangles lie between -2 and 2.
  QORMathPoint ToFrame(const QORMathPoint& point) const {
    return {(point.x - _middle.x) * _scale, (point.y - _middle.y) * _scale, (point.z - _middle.z) * _scale};
  }
  const QORBVHNodeConst* GetRoot() const { return _tree ? _tree->GetRoot() : nullptr; }
  std::span<const QORBVHItem> GetItems(const QORBVHNodeConst& node) const { return _tree->GetItems(node); }
  /// A box of the model in the frame of the tree, a little larger if anything.
  QORPolyBoxf ToFrame(const QORMathPoint& low, const QORMathPoint& high) const;

 private:
  QORMathPoint _middle;
  double _scale = 1;  ///< a power of two
  zul::SharedPtr<QORBVHTree> _tree;
};

/// Calls `visit(item number)` for the items of a tree whose boxes meet this one until it returns true.
template <class Visit>
void VisitItems(const QORBVHTree& tree, const QORPolyBoxf& box, const Visit& visit) {
  std::vector<const QORBVHNodeConst*> left{tree.GetRoot()};
  while (!left.empty()) {
    const QORBVHNodeConst& node = *left.back();
    left.pop_back();
    if (!box.IsIntersecting(node.GetBox())) continue;
    for (const QORBVHNodeConst& child : node.GetChildren()) left.push_back(&child);
    if (!node.IsLeaf()) continue;
    for (const QORBVHItem& item : tree.GetItems(node))
      if (box.IsIntersecting(item.box) && visit(item.number)) return;
  }
}

}  // namespace Poly::MeshArrangement
