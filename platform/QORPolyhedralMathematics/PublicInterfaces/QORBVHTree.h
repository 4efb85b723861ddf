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
namespace Poly::Rays {
class PolyRayTree;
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
  /// A second tree over the same triangles, in which rays are quicker. Building it takes as long as many rays
  /// take in this one, so it is null until one ray for each 16 items has asked for it. That ray builds it,
  /// and the others do not wait.
  template <class Make>
  const Poly::Rays::PolyRayTree* GetRayTree(const Make& make) const {
    if (const auto* const ready = _readyForRays.load(std::memory_order_acquire)) return ready;
    constexpr std::size_t ItemsPerRay = 16;
    if (_nbRays.fetch_add(1, std::memory_order_relaxed) != _items.size() / ItemsPerRay) return nullptr;
    _forRays = make();
    _readyForRays.store(_forRays.get(), std::memory_order_release);
    return _forRays.get();
  }

 private:
  friend class Poly::Volumes::QORBVHTreeBuilding;
  friend class QORBVHTreeSet;
  QORBVHTree() = default;
  ~QORBVHTree() override = default;

  std::unique_ptr<QORBVHNodeConst[]> _nodes;  ///< children stand behind their parent
  int _nbNodes = 0;
  std::vector<QORBVHItem> _items;
  std::vector<std::unique_ptr<QORBVHAttribute>> _attributes;
  mutable std::once_flag _slabsMade;
  mutable std::vector<QORBVHSlab> _slabs;
  mutable std::once_flag _fittedMade;
  mutable std::shared_ptr<const Poly::Clashes::PolyFittedTree> _fitted;
  mutable std::atomic<std::size_t> _nbRays = 0;  ///< that have asked for the next one before it was built
  mutable std::shared_ptr<const Poly::Rays::PolyRayTree> _forRays;
  mutable std::atomic<const Poly::Rays::PolyRayTree*> _readyForRays = nullptr;
};
