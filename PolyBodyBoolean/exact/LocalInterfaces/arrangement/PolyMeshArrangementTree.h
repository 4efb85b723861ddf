#pragma once

#include <algorithm>
#include <vector>

#include "PolyThreadMode.h"
#include "PolyUnsetArray.h"
#include "QORBVHTree.h"
#include "QORLazy.h"
#include "QORSharedPtr.h"

namespace Poly::MeshArrangement {

struct MeshAccess;

/// A tree over triangles, numbered from 1. Its boxes hold floats; so that they stay tight far from the origin
/// and at any scale, they lie in a frame of their own around the middle of all triangles.
///
/// Where most triangles are known to be apart, it holds only the others, and is built in no time.
class TriangleTree {
 public:
  static constexpr int LeafSize = 8;  ///< most triangles in a leaf

  TriangleTree(const MeshAccess& triangles, ThreadMode mode);

  /// A point in the frame of the tree, in which all triangles lie between -2 and 2.
  QORMathPoint ToFrame(const QORMathPoint& point) const {
    return {(point.x - _middle.x) * _scale, (point.y - _middle.y) * _scale, (point.z - _middle.z) * _scale};
  }
  /// Null without triangles.
  const QORBVHNodeConst* GetRoot() const { return _tree ? _tree->GetRoot() : nullptr; }
  std::span<const QORBVHItem> GetItems(const QORBVHNodeConst& node) const { return _tree->GetItems(node); }
  /// Lists the triangles that are not in the tree. Each two of them are known to be apart. For those in the
  /// tree it has boxes that meet no other.
  std::span<const QORBVHItem> GetApart() const { return _apart; }
  /// Builds a tree over these as well. It costs about as much as to read the list some dozen times.
  void PlantApart(ThreadMode mode) const;
  /// Null unless it has been built.
  const QORBVHTree* GetTreeOfApart() const;
  /// A box of the model in the frame of the tree, a little larger if anything.
  QORPolyBoxf ToFrame(const QORMathPoint& low, const QORMathPoint& high) const;

 private:
  /// Builds the tree without most of the triangles, if these are known to be apart. Returns false if not.
  bool LeaveOutApart(const MeshAccess& triangles, ThreadMode mode);
  QORBVHItem MakeItem(const MeshAccess& triangles, int t) const;

  /// Tells whether most triangles of the list would meet many leaves, as long slanted ones do.
  bool DoBoxesPruneBadly() const;

  QORMathPoint _middle;
  double _scale = 1;  ///< a power of two
  zul::SharedPtr<QORBVHTree> _tree;
  UnsetArray<QORBVHItem> _apart;
  QORLazy<zul::SharedPtr<QORBVHTree>> _treeOfApart;
};

/// Calls `visit(leaf)` for the leaves of a tree whose boxes meet this one until it returns true.
template <class Visit>
void VisitLeaves(const QORBVHTree& tree, const QORPolyBoxf& box, const Visit& visit) {
  if (!box.IsIntersecting(tree.GetRoot()->GetBox())) return;
  std::vector<const QORBVHNodeConst*> left{tree.GetRoot()};
  while (!left.empty()) {
    const QORBVHNodeConst& node = *left.back();
    left.pop_back();
    if (!box.IsIntersecting(node.GetBox())) continue;
    for (const QORBVHNodeConst& child : node.GetChildren()) left.push_back(&child);
    if (node.IsLeaf() && visit(node)) return;
  }
}

/// Calls `visit(item number)` for the items of a tree whose boxes meet this one until it returns true.
template <class Visit>
void VisitItems(const QORBVHTree& tree, const QORPolyBoxf& box, const Visit& visit) {
  VisitLeaves(tree, box, [&](const QORBVHNodeConst& leaf) {
    return std::ranges::any_of(tree.GetItems(leaf), [&](const QORBVHItem& item) {
      return box.IsIntersecting(item.box) && visit(item.number);
    });
  });
}

}  // namespace Poly::MeshArrangement
