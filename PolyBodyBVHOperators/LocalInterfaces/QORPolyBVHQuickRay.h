#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstring>
#include <limits>

#include "QORAssert.h"
#include "QORBVHTree.h"
#include "QORMathPoint.h"

namespace Poly::Rays {

/// A ray that tests four boxes of a tree at once, in single precision. It finds all that a QORPolyBVHRay
/// finds, and some that that one misses by less than single precision can tell, in another order and several
/// times faster.
///
/// What a ray meets is hard to guess for the processor. So nothing here branches on it: whatever was tested
/// is written to the place that it would have, which the next one takes if the ray does not meet it.
class QORPolyBVHQuickRay {
 public:
  /// The arguments are those of a QORPolyBVHRay.
  QORPolyBVHQuickRay(const QORMathPoint& origin, const QORMathVector& direction, double from, double radius,
                     const QORPolyBoxf& all) {
    // The origin moves along the ray to the middle of the box around all, where coordinates are small, and
    // positions along the ray count in its largest component.
    const double largest = std::max({std::abs(direction.x), std::abs(direction.y), std::abs(direction.z)});
    const QORMathVector step = direction * (1.0 / largest);
    const QORMathVector way =
        QORMathPoint(0.5 * all.low[0] + 0.5 * all.high[0], 0.5 * all.low[1] + 0.5 * all.high[1],
                     0.5 * all.low[2] + 0.5 * all.high[2]) -
        origin;
    const double shift = way * step / step.SquareNorm();
    const QORMathPoint middle = origin + step * shift;

    double size = 0.0, farthest = 0.0;
    for (int axis = 0; axis < 3; ++axis) {
      size += std::abs(middle[axis]) + std::max(std::abs(all.low[axis]), std::abs(all.high[axis]));
      farthest += std::abs(origin[axis]);
    }
    // Boxes grow by more than all roundings can move them: 17 times that of one operation on floats.
    constexpr double OfFloats = 1e-6, OfDoubles = 1e-14;
    const double margin = std::max(radius, 0.0) + OfFloats * size + OfDoubles * farthest;
    for (int axis = 0; axis < 3; ++axis) {
      // Across the ray, the steps to a slab become huge instead of infinite: no 0 * infinity.
      constexpr double Least = 1e-30;
      const double speed = std::abs(step[axis]) > Least ? step[axis] : Least;
      const int back = speed < 0.0;  // as a number, since the processor cannot guess it
      _perLength[axis] = Fill(1.0 / speed);
      _low[axis] = Fill(middle[axis] + margin);
      _high[axis] = Fill(middle[axis] - margin);
      const double toNear = margin * (1 - 2 * back);
      _near[axis] = Fill(middle[axis] + toNear);
      _far[axis] = Fill(middle[axis] - toNear);
      _nearSide[axis] = (3 * back + axis) * Width;
      _farSide[axis] = (3 * (1 - back) + axis) * Width;
    }
    const double start = from * largest - shift;
    _from = Fill(start - OfFloats * (std::abs(start) + size));
  }

  static constexpr int MostFound = 32;
  /// Calls `leaves(indices)` for at most `MostFound` leaves on the way at a time, given by their indices in
  /// the tree.
  template <class Leaves>
  void Descend(const QORBVHTree& tree, const Leaves& leaves) const {
    // Nodes are taken in the order in which they were found. A step has to wait until the one before it has
    // written down what it found; so each takes two nodes if there are two, on which the processor works at
    // the same time. Where the ray meets very many, the latest are taken first, which leaves no more than six
    // behind on each level.
    constexpr int MostWaiting = 256, MostLevels = 72, MostNew = 2 * Width;
    const std::span<const QORBVHWideNode> nodes = tree.GetWideNodes();
    int waiting[MostWaiting + (MostNew - 2) * MostLevels + MostNew], found[MostFound];  // nodes, and leaves
    int first = 0, last = nodes.empty() ? 0 : 1, nbFound = 0;
    waiting[0] = 0;
    const auto add = [&](const QORBVHWideNode& node, unsigned met) {
      const auto addChild = [&](int k) {
        const int child = node.children[k], isMet = met >> k & 1, isLeaf = child < 0;
        waiting[last] = child;
        last += isMet & ~isLeaf;
        found[nbFound] = ~child;
        nbFound += isMet & isLeaf;
      };
      addChild(0), addChild(1), addChild(2), addChild(3);  // written out, since a loop would take longer
    };
    while (first < last) {
      const int isPair = last - first > 1;
      const int* next = &waiting[first];
      if (last < MostWaiting)
        first += 1 + isPair;
      else
        last -= 1 + isPair, next = &waiting[last];
      const QORBVHWideNode &one = nodes[next[0]], &other = nodes[next[isPair]];
      const unsigned metByOne = FindChildren(one), metByOther = FindChildren(other) & -isPair;
      add(one, metByOne);
      add(other, metByOther);
      if (nbFound <= MostFound - MostNew) continue;
      leaves(std::span<const int>(found, nbFound));
      nbFound = 0;
    }
    if (nbFound > 0) leaves(std::span<const int>(found, nbFound));
  }

  /// Returns one bit for each of at most 32 items on the way. Inlined by force, so that the numbers of the
  /// ray stay in registers from one leaf to the next.
  [[gnu::always_inline]] unsigned FindItems(std::span<const QORBVHItem> items) const {
    QOR_ASSERT(items.size() <= 32);
    const auto at = [&](std::size_t i) { return reinterpret_cast<const float*>(&items[i]); };
    unsigned found = 0;
    std::size_t first = 0;
    for (; first + Width <= items.size(); first += Width)
      found |= FindInGroup(at(first), at(first + 1), at(first + 2), at(first + 3)) << first;
    if (first == items.size()) return found;
    const std::size_t last = items.size() - 1;  // is repeated at the places beyond it
    const unsigned rest =
        FindInGroup(at(first), at(std::min(first + 1, last)), at(std::min(first + 2, last)), at(last));
    return found | (rest & ((1u << (items.size() - first)) - 1)) << first;
  }

 private:
  static constexpr int Width = QORBVHWideNode::Width;
  using Floats = float __attribute__((vector_size(Width * sizeof(float))));

  static Floats Fill(double value) { return Floats{} + static_cast<float>(value); }
  static Floats Read(const float* first) {
    Floats values;
    std::memcpy(&values, first, sizeof(values));
    return values;
  }

  /// Where the ray comes between the two sides of four boxes on one axis, and where it leaves them.
  struct Stretches {
    Floats from, to;
  };
  static Floats Max(Floats a, Floats b) { return a > b ? a : b; }
  static Floats Min(Floats a, Floats b) { return a < b ? a : b; }
  /// One bit for each box in which the ray is on all axes at once.
  unsigned FindCommon(const Stretches& x, const Stretches& y, const Stretches& z) const {
    const auto isCommon = Max(Max(x.from, y.from), Max(z.from, _from)) <= Min(Min(x.to, y.to), z.to);
#ifdef __SSE__
    return static_cast<unsigned>(__builtin_ia32_movmskps(reinterpret_cast<Floats>(isCommon)));
#else
    return (isCommon[0] & 1) | (isCommon[1] & 2) | (isCommon[2] & 4) | (isCommon[3] & 8);
#endif
  }

  [[gnu::always_inline]] unsigned FindChildren(const QORBVHWideNode& node) const {
    const float* const sides = node.sides[0][0];
    const auto cut = [&](int axis) {
      return Stretches{(Read(sides + _nearSide[axis]) - _near[axis]) * _perLength[axis],
                       (Read(sides + _farSide[axis]) - _far[axis]) * _perLength[axis]};
    };
    return FindCommon(cut(0), cut(1), cut(2));
  }

  /// Returns one bit for each of four items on the way. Each item is given by its first number.
  [[gnu::always_inline]] unsigned FindInGroup(const float* a, const float* b, const float* c,
                                              const float* d) const {
    static_assert(offsetof(QORBVHItem, box) == 0 && sizeof(QORPolyBoxf) == 6 * sizeof(float));
    Floats sides[6];  // the lower limits by axis, then the upper ones
    const auto read = [&](int i) { ReadTwo(a + i, b + i, c + i, d + i, sides[i], sides[i + 1]); };
    read(0), read(2), read(4);  // written out, since a loop would go through memory
    const auto cut = [&](int axis) {
      // Which side is the near one comes out by itself, without a branch.
      const Floats toLow = (sides[axis] - _low[axis]) * _perLength[axis],
                   toHigh = (sides[axis + 3] - _high[axis]) * _perLength[axis];
      return Stretches{Min(toLow, toHigh), Max(toLow, toHigh)};
    };
    return FindCommon(cut(0), cut(1), cut(2));
  }
  /// Reads the number at each of four places, and the one behind it.
  static void ReadTwo(const float* a, const float* b, const float* c, const float* d, Floats& first,
                      Floats& second) {
    const Floats ab = ReadPairs(a, b), cd = ReadPairs(c, d);
    first = __builtin_shufflevector(ab, cd, 0, 2, 4, 6);
    second = __builtin_shufflevector(ab, cd, 1, 3, 5, 7);
  }
  static Floats ReadPairs(const float* a, const float* b) {
    using Pairs = double __attribute__((vector_size(sizeof(Floats))));  // only to move them
    double pairs[2];
    std::memcpy(&pairs[0], a, sizeof(double));
    std::memcpy(&pairs[1], b, sizeof(double));
    return reinterpret_cast<Floats>(Pairs{pairs[0], pairs[1]});
  }

  // All numbers four times over.
  Floats _low[3], _high[3];  ///< the origin, where it meets lower and upper limits of boxes
  Floats _near[3], _far[3];  ///< the same for the sides that the ray meets first and last
  Floats _perLength[3], _from;
  int _nearSide[3], _farSide[3];  ///< where these sides stand in a QORBVHWideNode
};

}  // namespace Poly::Rays
