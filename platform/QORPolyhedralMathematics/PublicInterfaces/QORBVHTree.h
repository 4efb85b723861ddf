#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "PolyThreadMode.h"
#include "QORBVHAttribute.h"
#include "QORBVHNodeConst.h"
#include "QORPolyRefCounted.h"

namespace Poly::Clashes {
class PolyFittedTree;
}

/// What the leaves of a tree hold: a triangle, or whatever the caller numbers, and its box.
struct QORBVHItem {
  QORPolyBoxf box;
  int number;
};

/// Items that get a node of their own, such as the triangles of one face: `nbItems` from position
/// `firstItem`.
struct QORBVHGroup {
  std::unique_ptr<QORBVHAttribute> attribute;
  int firstItem, nbItems;
};

/// A second volume of a tree node: what is below it lies between two planes, normal * p from `low` to `high`.
/// Where a body is nearly flat they lie close together, also when its box is thick. Without a normal it says
/// nothing.
struct QORBVHSlab {
  QORMathVector normal;
  double low = 0, high = 0;
};

/// Four nodes of a tree side by side, so that a search can test their boxes at once. Between them and the
/// node that stands for all four lie one or two levels, which the search leaves out.
struct alignas(64) QORBVHWideNode {
  static constexpr int Width = 4;
  float sides[2][3][Width];  ///< lower and upper limits by axis; where there is no child, no ray meets them
  int children[Width];       ///< a wide node, or ~i for the leaf that is the tree's node i
};

/// A balanced tree of boxes over numbered items. Its layout depends on the items alone, not on the number of
/// threads, and nothing in it changes once it is built: any number of threads may read it.
class QOR_EXPORT QORBVHTree : public QORPolyRefCounted {
 public:
  /// A tree over bare items. Leaves hold `leafSize` items at most, and every box is `inflate` wider on each
  /// side than the items give it. Null when a box is empty or not finite.
  static QORBVHTree* New(std::vector<QORBVHItem> items, int leafSize, double inflate = 0.0,
                         Poly::ThreadMode mode = Poly::AllThreads);
  /// A root with an attribute, below it a node for each group that has items, and leaves below those, also
  /// where one is enough. The group's attribute makes those of its leaves. Null, too, when a group does not
  /// lie within the items.
  static QORBVHTree* New(std::unique_ptr<QORBVHAttribute> root, std::vector<QORBVHItem> items,
                         std::vector<QORBVHGroup> groups, int leafSize, double inflate = 0.0,
                         Poly::ThreadMode mode = Poly::AllThreads);

  /// Null without items.
  const QORBVHNodeConst* GetRoot() const { return _nodes.get(); }
  int GetNbNodes() const { return _nbNodes; }
  /// The items below a node; those of a leaf by increasing number.
  std::span<const QORBVHItem> GetItems(const QORBVHNodeConst& node) const {
    return {_items.data() + node._firstItem, static_cast<std::size_t>(node._nbItems)};
  }
  /// Position of a node in the order of the tree, in which children stand behind their parent.
  int GetIndex(const QORBVHNodeConst& node) const { return static_cast<int>(&node - _nodes.get()); }
  const QORBVHNodeConst& GetNode(int index) const { return _nodes[index]; }

  /// The same tree in wide nodes, of which the first is the root; made on the first call, by any thread.
  /// Empty without items.
  std::span<const QORBVHWideNode> GetWideNodes() const {
    if (!_hasWide.load(std::memory_order_acquire)) MakeWideNodes();
    return _wide;
  }

  /// The nodes' slabs, by index. The tree knows boxes only: the first caller, of any thread, has to make
  /// them.
  template <class Make>
  const std::vector<QORBVHSlab>& GetSlabs(const Make& make) const {
    std::call_once(_slabsMade, [&] { _slabs = make(); });
    return _slabs;
  }
  /// The same for the turned boxes that searches between two bodies use; null for a tree that has none.
  template <class Make>
  const Poly::Clashes::PolyFittedTree* GetFittedTree(const Make& make) const {
    std::call_once(_fittedMade, [&] { _fitted = make(); });
    return _fitted.get();
  }

 private:
  friend class Poly::Volumes::QORBVHTreeBuilding;
  friend class QORBVHTreeSet;
  QORBVHTree() = default;
  void MakeWideNodes() const;
  ~QORBVHTree() override = default;

  std::unique_ptr<QORBVHNodeConst[]> _nodes;  ///< children stand behind their parent
  int _nbNodes = 0;
  std::vector<QORBVHItem> _items;
  std::vector<std::unique_ptr<QORBVHAttribute>> _attributes;
  mutable std::once_flag _wideMade;
  mutable std::atomic<bool> _hasWide = false;  ///< spares those who come later a call
  mutable std::vector<QORBVHWideNode> _wide;
  mutable std::once_flag _slabsMade;
  mutable std::vector<QORBVHSlab> _slabs;
  mutable std::once_flag _fittedMade;
  mutable std::shared_ptr<const Poly::Clashes::PolyFittedTree> _fitted;
};
