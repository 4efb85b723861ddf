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
