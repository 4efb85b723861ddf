#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "QORBVHTree.h"
#include "QORLazy.h"
#include "QORMathPoint.h"

namespace Poly::Clashes {

/// A second volume for the nodes of a tree over triangles: a box that is turned to fit the triangles below.
/// Boxes along the axes prune nothing among long slanted triangles; these do, however the body is turned.
/// Each is made when it is first asked for, by any thread, and stays with the tree. They hold the triangles
/// only, without the sag.
class PolyFittedTree {
 public:
  static constexpr int LeafSize = 16;

  /// The triangles of a leaf in the frame of its box, in floats. The last index counts the triangles, so that
  /// four of them can be read at once; places beyond the last one repeat the first.
  struct Triangles {
    /// A triangle lies below each of these planes: above it, and beside each of its edges. All their normals
    /// have the length 1, or 0 where the triangle has no area, and the first is at right angles to the
    /// others.
    static constexpr int NbPlanes = 4;

    alignas(16) float corners[3][3][LeafSize];  ///< by corner and coordinate
    float normals[LeafSize][NbPlanes][3];
    float offsets[LeafSize][NbPlanes];
    float bottoms[LeafSize];  ///< the triangle lies above this along its first normal
    int count;
  };
  /// In the frame of the tree.
  struct Box {
    QORMathVector axes[3];  ///< orthonormal
    QORMathPoint center;
    QORMathVector half;                    ///< along the axes
    double area = 0.0;                     ///< an eighth of that of its surface
    std::unique_ptr<Triangles> triangles;  ///< of a leaf
  };

  /// Appends three corners for each triangle of a leaf, in the frame of the tree; called from any thread.
  using AppendCorners = std::function<void(const QORBVHNodeConst& leaf, std::vector<QORMathPoint>& corners)>;

  /// All leaves of the tree hold triangles, at most `LeafSize` of them.
  PolyFittedTree(const QORBVHTree& tree, AppendCorners appendCorners)
      : _tree(tree),
        _appendCorners(std::move(appendCorners)),
        _boxes(std::make_unique<QORLazy<Box>[]>(tree.GetNbNodes())) {}

  const Box& GetBox(const QORBVHNodeConst& node) const {
    const QORLazy<Box>& lazy = _boxes[_tree.GetIndex(node)];
    const Box* const known = lazy.Peek();
    return known ? *known : MakeBox(node);
  }

 private:
  const Box& MakeBox(const QORBVHNodeConst& node) const;

  void AppendBelow(const QORBVHNodeConst& node, std::vector<QORMathPoint>& corners) const;

  const QORBVHTree& _tree;
  AppendCorners _appendCorners;
  std::unique_ptr<QORLazy<Box>[]> _boxes;  ///< by the index of the node
};

}  // namespace Poly::Clashes
