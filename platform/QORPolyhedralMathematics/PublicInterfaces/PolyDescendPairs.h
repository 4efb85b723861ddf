#pragma once

#include <vector>

#include "PolyForEachRange.h"
#include "QORBVHNodeConst.h"
#include "QORMathTransformation.h"

namespace Poly {

/// Tells whether two boxes come within a tolerance of each other, the second one placed by a transformation.
/// Never misses two that do.
class QOR_EXPORT BoxOverlap {
 public:
  /// `secondToFirst` carries the second tree into the frame of the first; null when they share one.
  explicit BoxOverlap(double tolerance = 0.0, const QORMathTransformation* secondToFirst = nullptr);

  bool operator()(const QORPolyBoxf& first, const QORPolyBoxf& second) const {
    if (_placed) return OverlapPlaced(first, second);
    for (int axis = 0; axis < 3; ++axis)
      if (first.low[axis] - _tolerance > second.high[axis] ||
          second.low[axis] - _tolerance > first.high[axis])
        return false;
    return true;
  }
  bool operator()(const QORBVHNodeConst& first, const QORBVHNodeConst& second) const {
    return (*this)(first.GetBox(), second.GetBox());
  }

 private:
  /// Carries a box into the frame of another one.
  struct Motion {
    QORMathTransformation placement;
    QORMath3x3Matrix absolute;  ///< of the absolute values of its coefficients
    QORMathVector rounding;     ///< error of the shift

    Motion() = default;
    explicit Motion(const QORMathTransformation&);
  };
  struct CenteredBox {
    QORMathPoint center;
    QORMathVector half;

    CenteredBox(const QORPolyBoxf& box, double tolerance);
  };
  /// The box around the moved one lies off the fixed one.
  static bool Misses(const Motion& motion, const CenteredBox& moved, const CenteredBox& fixed);
  bool OverlapPlaced(const QORPolyBoxf& first, const QORPolyBoxf& second) const;

  double _tolerance;
  bool _placed = false;
  bool _rigid = false;  ///< so that the way back is known as exactly
  Motion _toFirst, _toSecond;
};

/// Descends two trees at once. `mayMeet(a, b)` prunes: where it is false, nothing below the two nodes is
/// looked at. `leafPair(a, b, record)` gets the pairs of leaves that are left. Both are called from several
/// threads. Where `mayMeet` has a member `SplitsFirst(a, b)`, that says which of two inner nodes is split.
/// Where it has a member `Confirms(a, b)`, that is a sharper test for two different nodes, which leaves the
/// order of the pairs as it would be without it.
///
/// Each stretch of the descent fills a record of its own. Read one after the other, the records hold the
/// pairs in the same order on any number of threads.
template <class Record, class MayMeet, class LeafPair>
std::vector<Record> DescendPairs(const QORBVHNodeConst& a, const QORBVHNodeConst& b, const MayMeet& mayMeet,
                                 const LeafPair& leafPair, ThreadMode mode = AllThreads);

/// The same inside one tree: every two leaves once, and every leaf with itself. Nodes are asked about with
/// themselves, too: `mayMeet(a, a)`.
template <class Record, class MayMeet, class LeafPair>
std::vector<Record> DescendPairs(const QORBVHNodeConst& root, const MayMeet& mayMeet,
                                 const LeafPair& leafPair, ThreadMode mode = AllThreads);

// How it works: the pairs of the upper levels are split one after the other until there are enough of them to
// keep all threads busy; then each stretch of that list is finished on its own, depth first.
namespace bvh_detail {

/// Without a second node, the first is paired with itself.
struct Pair {
  const QORBVHNodeConst* first;
  const QORBVHNodeConst* second;

  const QORBVHNodeConst& Second() const { return second ? *second : *first; }
  bool IsAtBottom() const { return first->IsLeaf() && Second().IsLeaf(); }
};

/// Flat boxes have a size, too: a volume would not tell which of them to split.
inline float Size(const QORBVHNodeConst& node) {
  const QORPolyBoxf& box = node.GetBox();
  return (box.high[0] - box.low[0]) + (box.high[1] - box.low[1]) + (box.high[2] - box.low[2]);
}

/// Of two nodes with children the larger is split, of equal ones the first, unless the test has a say.
template <class MayMeet>
bool SplitsFirst(const QORBVHNodeConst& a, const QORBVHNodeConst& b, const MayMeet& mayMeet) {
  if constexpr (requires { mayMeet.SplitsFirst(a, b); })
    return mayMeet.SplitsFirst(a, b);
  else
    return Size(a) >= Size(b);
}

/// Appends the pairs below this one that may meet.
template <class MayMeet>
void Split(const Pair& pair, const MayMeet& mayMeet, std::vector<Pair>& pairs) {
  const auto add = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b) {
    if (mayMeet(a, b)) pairs.push_back({&a, &b});
  };
  const QORBVHNodeConst &a = *pair.first, &b = pair.Second();
  if (!pair.second) {
    const auto children = a.GetChildren();
    for (std::size_t i = 0; i < children.size(); ++i) {
      if (mayMeet(children[i], children[i])) pairs.push_back({&children[i], nullptr});
      for (std::size_t j = i + 1; j < children.size(); ++j) add(children[i], children[j]);
    }
  } else if (!a.IsLeaf() && (b.IsLeaf() || SplitsFirst(a, b, mayMeet))) {
    for (const QORBVHNodeConst& child : a.GetChildren()) add(child, b);
  } else {
    for (const QORBVHNodeConst& child : b.GetChildren()) add(a, child);
  }
}

template <class Record, class MayMeet, class LeafPair>
std::vector<Record> Descend(const Pair& root, const MayMeet& mayMeet, const LeafPair& leafPair,
                            ThreadMode mode) {
  constexpr std::size_t Enough = 2048,
                        Stretch = 4;  // never by the number of threads: the order hangs on them
  std::vector<Pair> pairs, next;
  if (mayMeet(*root.first, root.Second())) pairs.push_back(root);
  for (bool goOn = true; goOn && pairs.size() < Enough; pairs.swap(next)) {
    goOn = false;
    next.clear();
    for (const Pair& pair : pairs)
      if (pair.IsAtBottom())
        next.push_back(pair);
      else
        Split(pair, mayMeet, next), goOn = true;
  }

  std::vector<Record> records((pairs.size() + Stretch - 1) / Stretch);
  const auto finish = [&](std::size_t begin, std::size_t end, unsigned) {
    Record& record = records[begin / Stretch];
    std::vector<Pair> left(pairs.begin() + begin, pairs.begin() + end);
    while (!left.empty()) {
      const Pair pair = left.back();
      left.pop_back();
      if constexpr (requires { mayMeet.Confirms(*pair.first, *pair.first); })
        if (pair.second && !mayMeet.Confirms(*pair.first, *pair.second)) continue;
      if (pair.IsAtBottom())
        leafPair(*pair.first, pair.Second(), record);
      else
        Split(pair, mayMeet, left);
    }
  };
  ForEachRange(pairs.size(), Stretch, finish, mode);
  return records;
}

}  // namespace bvh_detail

template <class Record, class MayMeet, class LeafPair>
std::vector<Record> DescendPairs(const QORBVHNodeConst& a, const QORBVHNodeConst& b, const MayMeet& mayMeet,
                                 const LeafPair& leafPair, ThreadMode mode) {
  return bvh_detail::Descend<Record>({&a, &b}, mayMeet, leafPair, mode);
}

template <class Record, class MayMeet, class LeafPair>
std::vector<Record> DescendPairs(const QORBVHNodeConst& root, const MayMeet& mayMeet,
                                 const LeafPair& leafPair, ThreadMode mode) {
  return bvh_detail::Descend<Record>({&root, nullptr}, mayMeet, leafPair, mode);
}

}  // namespace Poly
