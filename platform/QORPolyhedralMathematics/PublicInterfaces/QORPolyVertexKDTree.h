#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "PolyTasksManager.h"
#include "QORMathPoint.h"

/// A tree over points that come and go, to find all of them within a ball. A point is known by its key, a
/// small value that can be compared for equality. The tree keeps keys only and asks the position source
/// whenever it needs a position, so a point must be removed before it moves and inserted again afterwards.
///
/// A node splits along the axis of the largest variance, at a median that never separates equal coordinates;
/// a point exactly on the split lies on the upper side. Any number of threads may search while nobody edits.
template <class Key>
class QORPolyVertexKDTree {
 public:
  /// Writes the position of a key, or fails.
  using PositionSource = std::function<HRESULT(const Key&, QORMathPoint&)>;
  /// A point to be placed.
  struct PointTraverser {
    Key key;
    QORMathPoint position;
  };
  /// A key that was found, with its **squared** distance.
  using Found = std::pair<Key, double>;
  static constexpr unsigned DefaultLeafSize = 30;

  explicit QORPolyVertexKDTree(PositionSource positions, Poly::ThreadMode mode = Poly::CallingThread,
                               unsigned leafSize = DefaultLeafSize)
      : _positions(std::move(positions)), _tasks(mode), _leafSize(leafSize) {}
  ~QORPolyVertexKDTree() { Clear(); }

  /// For the next `Build`.
  void SetThreadMode(Poly::ThreadMode mode) { _tasks.SetThreadMode(mode); }

  /// Replaces the content by the keys of a range. Without any key the answer is S_FALSE and the tree stays
  /// empty. A position that cannot be read gives its code, one that is not a number E_FAIL.
  template <class Keys>
  HRESULT Build(Keys&& keys) {
    Clear();
    std::vector<PointTraverser> points;
    for (const Key& key : keys) {
      points.push_back({key, {}});
      if (const HRESULT result = _positions(key, points.back().position); FAILED(result)) return result;
      if (HasNaN(points.back().position)) return E_FAIL;
    }
    if (points.empty()) return S_FALSE;
    _root = std::make_unique<Node>();
    const HRESULT result = BuildNode(points, *_root);
    return FirstFailure(result, _tasks.Wait());
  }

  /// True until a `Build` has had a point. **An empty tree takes no point:** all that follows answers
  /// S_FALSE.
  bool IsEmpty() const { return !_root; }

  /// Adds a point, and splits its leaf when that is full.
  HRESULT Insert(const PointTraverser& point) {
    if (!_root) return S_FALSE;
    if (HasNaN(point.position)) return E_FAIL;
    Node& leaf = FindLeaf(point.position);
    if (leaf.keys.size() < _leafSize) {
      leaf.keys.push_back(point.key);
      return S_OK;
    }
    std::vector<PointTraverser> points{point};
    for (const Key& key : leaf.keys) {
      points.push_back({key, {}});
      if (const HRESULT result = _positions(key, points.back().position); FAILED(result)) return result;
    }
    const HRESULT result = BuildNode(points, leaf);
    return FirstFailure(result, _tasks.Wait());
  }
  /// The same at the position that the source gives.
  HRESULT Insert(const Key& key) {
    PointTraverser point{key, {}};
    const HRESULT result = _positions(key, point.position);
    return FAILED(result) ? result : Insert(point);
  }
  /// Adds a point to its leaf, however full that is.
  HRESULT Append(const PointTraverser& point) {
    if (!_root) return S_FALSE;
    FindLeaf(point.position).keys.push_back(point.key);
    return S_OK;
  }
  /// E_FAIL when the key was not placed at that position.
  HRESULT Remove(const Key& key, const QORMathPoint& position) {
    if (!_root) return S_FALSE;
    std::vector<Key>& keys = FindLeaf(position).keys;
    const auto found = std::find(keys.begin(), keys.end(), key);
    if (found == keys.end()) return E_FAIL;
    *found = keys.back();
    keys.pop_back();
    return S_OK;
  }

  /// Appends every key whose distance from the centre is at most the radius. Keys whose position cannot be
  /// read are passed over.
  HRESULT FindInRadius(const QORMathPoint& center, double radius, std::vector<Found>& found) const {
    if (!_root) return S_FALSE;
    thread_local std::vector<const Node*> pending;
    pending.assign(1, _root.get());
    while (!pending.empty()) {
      const Node& node = *pending.back();
      pending.pop_back();
      const bool needed[2] = {node.split >= center[node.axis] - radius,
                              center[node.axis] + radius >= node.split};
      for (const int side : {0, 1})
        if (needed[side] && node.children[side]->IsLeaf())
          Collect(*node.children[side], center, radius, found);
      for (const int side : {1, 0})
        if (needed[side] && !node.children[side]->IsLeaf()) pending.push_back(node.children[side].get());
    }
    return S_OK;
  }

  /// Returns the axis (0, 1, 2) along which the points have the largest variance; the later one of equals.
  static int ComputeSplitAxis(std::span<const PointTraverser> points) {
    // Counted from one of the points, so that nothing cancels far from the origin.
    QORMathVector sum, squares;
    for (const PointTraverser& point : points) {
      const QORMathVector v = point.position - points[0].position;
      sum += v;
      squares += {v.x * v.x, v.y * v.y, v.z * v.z};
    }
    const auto variance = [&](int axis) {
      return squares[axis] - sum[axis] * sum[axis] / static_cast<double>(points.size());
    };
    const int ofLastTwo = variance(1) > variance(2) ? 1 : 2;
    return variance(0) > variance(ofLastTwo) ? 0 : ofLastTwo;
  }

 private:
  /// A leaf with keys, or a split with two children. The root is always a split.
  struct Node {
    bool IsLeaf() const { return !children[0]; }
    std::array<std::unique_ptr<Node>, 2> children;  ///< below the split; at or above it
    double split = 0.0;
    int axis = 0;
    std::vector<Key> keys;
  };

  static bool HasNaN(const QORMathPoint& p) { return std::isnan(p.x) || std::isnan(p.y) || std::isnan(p.z); }

  /// Returns the start of the first run of equal coordinates beyond the middle, else that of the last run.
  /// The points are ordered only so far that this one stands in its place.
  static std::size_t FindSplit(std::span<PointTraverser> points, int axis) {
    const auto isLower = [axis](const PointTraverser& a, const PointTraverser& b) {
      return a.position[axis] < b.position[axis];
    };
    const auto middle = points.begin() + points.size() / 2;
    std::nth_element(points.begin(), middle, points.end(), isLower);
    const PointTraverser median = *middle;
    auto start =
        std::partition(middle, points.end(), [&](const PointTraverser& p) { return !isLower(median, p); });
    if (start != points.end())
      std::iter_swap(start, std::min_element(start, points.end(), isLower));
    else
      start =
          std::partition(points.begin(), middle, [&](const PointTraverser& p) { return isLower(p, median); });
    return start - points.begin();
  }

  /// Makes the node hold the points. Its children are built as tasks, for which the caller waits.
  HRESULT BuildNode(std::span<PointTraverser> points, Node& node) {
    const bool isRoot = &node == _root.get();
    std::size_t split = 0;
    if (isRoot || points.size() > _leafSize) {
      node.axis = ComputeSplitAxis(points);
      split = FindSplit(points, node.axis);
    }
    node.keys = {};
    if (split == 0 && !isRoot) {
      node.keys.reserve(points.size());
      for (const PointTraverser& point : points) node.keys.push_back(point.key);
      return S_OK;
    }
    node.split = points[split].position[node.axis];
    node.children = {std::make_unique<Node>(), std::make_unique<Node>()};
    const auto push = [this](std::span<PointTraverser> part, Node* child) {
      constexpr std::size_t WorthATask = 256;
      if (part.size() < WorthATask) return BuildNode(part, *child);
      return _tasks.PushTask([this, part, child](bool) { return BuildNode(part, *child); });
    };
    const HRESULT result = push(points.first(split), node.children[0].get());
    return FirstFailure(result, push(points.subspan(split), node.children[1].get()));
  }

  Node& FindLeaf(const QORMathPoint& position) {
    Node* node = _root.get();
    while (!node->IsLeaf()) node = node->children[position[node->axis] >= node->split].get();
    return *node;
  }

  void Collect(const Node& leaf, const QORMathPoint& center, double radius, std::vector<Found>& found) const {
    for (const Key& key : leaf.keys) {
      QORMathPoint position;
      if (FAILED(_positions(key, position))) continue;
      const double square = position.SquareDistanceTo(center);
      if (square <= radius * radius) found.emplace_back(key, square);
    }
  }

  /// Insertions along a line make a deep tree, so it is taken apart by rotations, without recursion.
  void Clear() {
    while (_root) {
      std::unique_ptr<Node> lower = std::move(_root->children[0]);
      if (lower) {
        _root->children[0] = std::move(lower->children[1]);
        lower->children[1] = std::move(_root);
        _root = std::move(lower);
      } else {
        _root = std::unique_ptr<Node>(std::move(_root->children[1]));
      }
    }
  }

  PositionSource _positions;
  std::unique_ptr<Node> _root;
  Poly::TasksManager _tasks;
  unsigned _leafSize;
};
