#pragma once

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

}  // namespace Poly::MeshArrangement
