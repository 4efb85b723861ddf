#include "PolyEditableBoxTree.h"

#include <algorithm>

namespace Poly {
namespace {

constexpr int NewLeafSize = 8, FullLeafSize = 16;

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

}  // namespace

EditableBoxTree::EditableBoxTree(std::vector<Item> items) : _nodes(1), _items(1) {
  _nodes.reserve(4 * items.size() / NewLeafSize);
  _items.reserve(_nodes.capacity());
  Build(Root, items);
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

void EditableBoxTree::Build(int index, std::span<Item> items) {
  _nodes[index].count = static_cast<int>(items.size());
  _nodes[index].child = 0;
  if (items.size() <= NewLeafSize) {
    _items[index].assign(items.begin(), items.end());
    _nodes[index].box = GetContentBox(index);
    return;
  }

  // A sample is enough to find the axis along which the centres spread most.
  constexpr std::size_t SampleSize = 64;
  QORMathBox centers;
  for (std::size_t i = 0; i < items.size(); i += items.size() / SampleSize + 1)
    centers.AddInside(GetCenter(items[i].box, 0), GetCenter(items[i].box, 1), GetCenter(items[i].box, 2));
  const QORMathVector spread = centers.GetDiagonal();
  const int axis = spread.x >= spread.y && spread.x >= spread.z ? 0 : spread.y >= spread.z ? 1 : 2;
  const std::size_t half = items.size() / 2;
  std::nth_element(items.begin(), items.begin() + half, items.end(), [axis](const Item& a, const Item& b) {
    return GetCenter(a.box, axis) < GetCenter(b.box, axis);
  });

  const int child = NewPair();
  _nodes[index].child = child;
  _nodes[child].parent = _nodes[child + 1].parent = index;
  Build(child, items.first(half));
  Build(child + 1, items.subspan(half));
  _nodes[index].box = GetContentBox(index);
}

void EditableBoxTree::Rebuild(int index) {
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
  Build(index, items);
}

QORPolyBoxf EditableBoxTree::GetContentBox(int index) const {
  QORPolyBoxf box;
  for (const Item& item : _items[index]) box.AddInside(item.box);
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

int EditableBoxTree::ChooseLeaf(const QORPolyBoxf& box) const {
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

  for (best = Root; !_nodes[best].IsLeaf();) {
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
  int rebuilt = std::ssize(_items[leaf]) > FullLeafSize ? leaf : -1;
  for (int index = leaf, below = 0; index >= 0; index = _nodes[index].parent) {
    Node& node = _nodes[index];
    node.box.AddInside(item.box);
    ++node.count;
    // The highest node with more than three quarters of its items on one side, as in a scapegoat tree.
    if (node.count > 2 * FullLeafSize && below > node.count - node.count / 4) rebuilt = index;
    below = node.count;
  }
  if (rebuilt >= 0) Rebuild(rebuilt);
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
