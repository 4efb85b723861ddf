#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "QORPolyBoxf.h"

namespace Poly {

/// A tree of boxes whose items come and go. It starts as one leaf, and a leaf with many items is split when a
/// search first enters it: so a few edits of a large mesh pay only for the branches that they use. Boxes
/// shrink again when items leave, and a branch that has become lopsided turns back into one leaf. Since
/// searches change the tree, one thread uses it at a time.
class EditableBoxTree {
 public:
  struct Item {
    QORPolyBoxf box;  ///< not empty
    std::uint64_t key;
  };

  explicit EditableBoxTree(std::vector<Item> items);

  void Insert(const Item& item);
  /// The item has the box with which it was inserted. Returns false when there is no such item.
  bool Remove(const Item& item);

  /// Calls `visit(items)` for every leaf for whose box, and all boxes above, `enters(box)` is true, until a
  /// call answers false.
  template <class Enters, class Visit>
  void Descend(const Enters& enters, const Visit& visit) {
    Walk(enters, [&](int leaf) { return visit(std::span<const Item>(_items[leaf])); });
  }

  /// Calls `visit(items)` for leaves, the near ones first, as long as `measure(box)` does not exceed `limit`,
  /// which the visits may lower.
  template <class Measure, class Visit>
  void DescendNearest(const Measure& measure, const double& limit, const Visit& visit) {
    std::vector<std::pair<double, int>> pending{{0.0, Root}};
    while (!pending.empty()) {
      const auto [distance, index] = pending.back();
      pending.pop_back();
      if (_nodes[index].count == 0 || distance > limit) continue;
      const Node& node = Enter(index);
      if (node.IsLeaf()) {
        visit(std::span<const Item>(_items[index]));
        continue;
      }
      const std::pair first(measure(_nodes[node.child].box), node.child);
      const std::pair second(measure(_nodes[node.child + 1].box), node.child + 1);
      pending.push_back(std::max(first, second));
      pending.push_back(std::min(first, second));
    }
  }

  /// Whether every node has the box and the count of what lies below it.
  bool IsValid() const;

 private:
  struct Node {
    bool IsLeaf() const { return child == 0; }
    QORPolyBoxf box;
    int parent = -1;
    int child = 0;  ///< the first of two that stand side by side
    int count = 0;  ///< of the items below
  };
  static constexpr int Root = 0;
  static constexpr int FullLeafSize = 12;

  /// Returns the node, which is split first if it is a leaf that is too full.
  const Node& Enter(int index) {
    if (_nodes[index].IsLeaf() && _nodes[index].count > FullLeafSize) Split(index);
    return _nodes[index];
  }

  /// Goes up by the parents, so that it needs no stack.
  template <class Enters, class Visit>
  void Walk(const Enters& enters, const Visit& visit) {
    for (int index = Root;;) {
      if (_nodes[index].count > 0 && enters(_nodes[index].box)) {
        if (const Node& node = Enter(index); !node.IsLeaf()) {
          index = node.child;
          continue;
        }
        if (!visit(index)) return;
      }
      // First children have odd indices.
      while (index != Root && index % 2 == 0) index = _nodes[index].parent;
      if (index == Root) return;
      ++index;
    }
  }

  int ChooseLeaf(const QORPolyBoxf& box);
  QORPolyBoxf GetContentBox(int index) const;
  int GetContentCount(int index) const;
  void SetItems(int leaf, std::vector<Item> items);
  void Split(int leaf);
  void Collapse(int index);
  int NewPair();

  std::vector<Node> _nodes;
  std::vector<std::vector<Item>> _items;  ///< by node
  std::vector<int> _freePairs;
};

}  // namespace Poly
