// A binary tree of boxes under edits. A leaf is divided at the median of its centres, along the axis on which
// they spread most, but only when a search enters it. A new item goes to a leaf that it touches, or else to
// the side whose box grows least, as in an R-tree. A branch with more than three quarters of its items on one
// side becomes a leaf again, and the next search divides it anew. That is the rule of the scapegoat tree, and
// keeps the height logarithmic: an insertion takes log n steps on the average, although a single one may take
// n.
//
// The two children of a node stand side by side, at `child` and `child + 1`, and node 0 is the root.

#include "PolyEditableBoxTree.h"

#include <algorithm>
#include <utility>

namespace Poly {
namespace {

/// Returns the square of the sum of the sides, which tells flat and thin boxes apart too.
double GetSize(const QORPolyBoxf& box) {
  if (box.IsEmpty()) return 0.0;
  double sum = 0.0;
  for (int axis = 0; axis < 3; ++axis) sum += static_cast<double>(box.high[axis]) - box.low[axis];
  return sum * sum;
}

double GetGrowth(const QORPolyBoxf& box, const QORPolyBoxf& added) {
  QORPolyBoxf both = box;
  both.AddInside(added);
  return GetSize(both) - GetSize(box);
}

bool Contains(const QORPolyBoxf& outer, const QORPolyBoxf& inner) {
  for (int axis = 0; axis < 3; ++axis)
    if (inner.low[axis] < outer.low[axis] || inner.high[axis] > outer.high[axis]) return false;
  return true;
}

/// Orders boxes along an axis by their centres; a box that is endless both ways has its centre at 0.
float GetCenter(const QORPolyBoxf& box, int axis) {
  const float center = 0.5f * box.low[axis] + 0.5f * box.high[axis];
  return center == center ? center : 0.0f;
}

/// Reorders the items so that those of two halves of space follow each other, and returns where the second
/// starts.
auto Partition(std::vector<EditableBoxTree::Item>& items) {
  // A sample is enough to find the axis along which the centres spread most, and their median there.
  constexpr std::size_t SampleSize = 64;
  const std::size_t stride = items.size() / SampleSize + 1;
  float centers[3][SampleSize], spreads[3];
  std::size_t count = 0;
  for (std::size_t i = 0; i < items.size(); i += stride, ++count)
    for (int axis = 0; axis < 3; ++axis) centers[axis][count] = GetCenter(items[i].box, axis);
  for (int axis = 0; axis < 3; ++axis) {
    const auto [low, high] = std::minmax_element(centers[axis], centers[axis] + count);
    spreads[axis] = *high - *low;
  }
  const int axis = static_cast<int>(std::max_element(spreads, spreads + 3) - spreads);
  std::nth_element(centers[axis], centers[axis] + count / 2, centers[axis] + count);
  const float median = centers[axis][count / 2];
  const auto second = std::partition(items.begin(), items.end(),
                                     [&](const auto& item) { return GetCenter(item.box, axis) < median; });
  if (3 * std::min(second - items.begin(), items.end() - second) >= std::ssize(items)) return second;

  const auto middle = items.begin() + std::ssize(items) / 2;
  std::nth_element(items.begin(), middle, items.end(), [axis](const auto& a, const auto& b) {
    return GetCenter(a.box, axis) < GetCenter(b.box, axis);
  });
  return middle;
}

}  // namespace

EditableBoxTree::EditableBoxTree(std::vector<Item> items) : _nodes(1), _items(1) {
  SetItems(Root, std::move(items));
}

int EditableBoxTree::NewPair() {
  if (_freePairs.empty()) {
    _nodes.resize(_nodes.size() + 2);
    _items.resize(_nodes.size());
    return static_cast<int>(_nodes.size()) - 2;
  }
  const int pair = _freePairs.back();
  _freePairs.pop_back();
  return pair;
}

void EditableBoxTree::SetItems(int leaf, std::vector<Item> items) {
  _nodes[leaf].child = 0;
  _nodes[leaf].count = static_cast<int>(items.size());
  _items[leaf] = std::move(items);
  _nodes[leaf].box = GetContentBox(leaf);
}

void EditableBoxTree::Split(int leaf) {
  std::vector<Item> items = std::exchange(_items[leaf], {});
  const auto second = Partition(items);
  const int child = NewPair();
  _nodes[leaf].child = child;
  _nodes[child].parent = _nodes[child + 1].parent = leaf;
  SetItems(child + 1, {second, items.end()});
  items.erase(second, items.end());
  if (std::ssize(items) <= FullLeafSize) items.shrink_to_fit();
  SetItems(child, std::move(items));
}

void EditableBoxTree::Collapse(int index) {
  std::vector<Item> items;
  items.reserve(_nodes[index].count);
  for (std::vector<int> pending{index}; !pending.empty();) {
    const int below = pending.back(), child = _nodes[below].child;
    pending.pop_back();
    items.insert(items.end(), _items[below].begin(), _items[below].end());
    _items[below].clear();
    if (child == 0) continue;
    pending.insert(pending.end(), {child, child + 1});
    _freePairs.push_back(child);
  }
  SetItems(index, std::move(items));
}

QORPolyBoxf EditableBoxTree::GetContentBox(int index) const {
  QORPolyBoxf box = _items[index].empty() ? QORPolyBoxf() : _items[index].front().box;
  for (const Item& item : _items[index])
    for (int axis = 0; axis < 3; ++axis) {
      box.low[axis] = std::min(box.low[axis], item.box.low[axis]);
      box.high[axis] = std::max(box.high[axis], item.box.high[axis]);
    }
  if (const int child = _nodes[index].child) {
    box.AddInside(_nodes[child].box);
    box.AddInside(_nodes[child + 1].box);
  }
  return box;
}

int EditableBoxTree::GetContentCount(int index) const {
  const int child = _nodes[index].child;
  return child ? _nodes[child].count + _nodes[child + 1].count : static_cast<int>(_items[index].size());
}

int EditableBoxTree::ChooseLeaf(const QORPolyBoxf& box) {
  // A leaf that the box touches is a better place than any that the large boxes near the root would suggest.
  constexpr int MostCompared = 16;
  int best = -1, nbCompared = 0;
  double leastGrowth = 0.0;
  Walk([&](const QORPolyBoxf& other) { return other.IsIntersecting(box); },
       [&](int leaf) {
         const double growth = GetGrowth(_nodes[leaf].box, box);
         if (best < 0 || growth < leastGrowth) {
           best = leaf;
           leastGrowth = growth;
         }
         return leastGrowth > 0.0 && ++nbCompared < MostCompared;
       });
  if (best >= 0) return best;

  for (best = Root; !Enter(best).IsLeaf();) {
    const Node &first = _nodes[_nodes[best].child], &second = _nodes[_nodes[best].child + 1];
    const bool takesSecond =
        first.count == 0 || (second.count > 0 && GetGrowth(second.box, box) < GetGrowth(first.box, box));
    best = _nodes[best].child + (takesSecond ? 1 : 0);
  }
  return best;
}

void EditableBoxTree::Insert(const Item& item) {
  const int leaf = ChooseLeaf(item.box);
  _items[leaf].push_back(item);
  int lopsided = -1;
  for (int index = leaf, below = 0; index >= 0; index = _nodes[index].parent) {
    Node& node = _nodes[index];
    node.box.AddInside(item.box);
    ++node.count;
    // The highest node with more than three quarters of its items on one side, as in a scapegoat tree.
    if (node.count > 2 * FullLeafSize && below > node.count - node.count / 4) lopsided = index;
    below = node.count;
  }
  if (lopsided >= 0) Collapse(lopsided);
}

bool EditableBoxTree::Remove(const Item& item) {
  int found = -1;
  Walk([&](const QORPolyBoxf& box) { return Contains(box, item.box); },
       [&](int leaf) {
         if (std::erase_if(_items[leaf], [&](const Item& held) { return held.key == item.key; }))
           found = leaf;
         return found < 0;
       });
  bool shrinks = true;
  for (int index = found; index >= 0; index = _nodes[index].parent) {
    --_nodes[index].count;
    if (!shrinks) continue;
    const QORPolyBoxf box = GetContentBox(index);
    shrinks = !(box == _nodes[index].box);
    _nodes[index].box = box;
  }
  return found >= 0;
}

bool EditableBoxTree::IsValid() const {
  for (std::vector<int> pending{Root}; !pending.empty();) {
    const int index = pending.back();
    pending.pop_back();
    const Node& node = _nodes[index];
    if (!(node.box == GetContentBox(index)) || node.count != GetContentCount(index)) return false;
    if (!node.IsLeaf()) pending.insert(pending.end(), {node.child, node.child + 1});
  }
  return true;
}

}  // namespace Poly
