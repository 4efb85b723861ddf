#pragma once

#include <algorithm>
#include <bit>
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
    const QORMathVector step = direction / largest;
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
      const bool forwards = speed > 0.0;
      _perLength[axis] = static_cast<float>(1.0 / speed);
      _near[axis] = static_cast<float>(middle[axis] + (forwards ? margin : -margin));
      _far[axis] = static_cast<float>(middle[axis] - (forwards ? margin : -margin));
      _nearSide[axis] = !forwards;
    }
    const double start = from * largest - shift;
    _from = static_cast<float>(start - OfFloats * (std::abs(start) + size));
  }

  /// Calls `leaves(nodes)` for some leaves on the way at a time.
  template <class Leaves>
  void Descend(const QORBVHTree& tree, const Leaves& leaves) const {
    constexpr int MostFound = 32;
    const std::span<const QORBVHWideNode> nodes = tree.GetWideNodes();
    const QORBVHNodeConst* found[MostFound];
    int left[3 * 72 + Width], nbFound = 0;  // three stay behind on each level
    left[0] = 0;
    for (int count = nodes.empty() ? 0 : 1; count > 0;) {
      const QORBVHWideNode& node = nodes[left[--count]];
      const unsigned met = FindChildren(node);
      const auto sort = [&](int k) {
        const int child = node.children[k], isMet = met >> k & 1, isLeaf = child < 0;
        found[nbFound] = &tree.GetNode(child ^ -isLeaf);
        left[count] = child;
        nbFound += isMet & isLeaf;
        count += isMet & ~isLeaf;
      };
      sort(0), sort(1), sort(2), sort(3);
      if (nbFound <= MostFound - Width) continue;
      leaves(std::span(found, nbFound));
      nbFound = 0;
    }
    if (nbFound > 0) leaves(std::span(found, nbFound));
  }

  /// One bit for each of at most 32 items on the way.
  unsigned FindItems(std::span<const QORBVHItem> items) const {
    QOR_ASSERT(items.size() <= 32);
    unsigned found = 0;
    for (std::size_t first = 0; first < items.size(); first += Width) {
      const auto at = [&](std::size_t k) {  // places beyond the last item repeat it
        return reinterpret_cast<const float*>(&items[std::min(first + k, items.size() - 1)]);
      };
      found |= FindInGroup(at(0), at(1), at(2), at(3)) << first;
    }
    return items.size() < 32 ? found & ((1u << items.size()) - 1) : found;
  }

 private:
  static constexpr int Width = QORBVHWideNode::Width;
  using Floats = float __attribute__((vector_size(Width * sizeof(float))));

  static Floats Read(const float* first) {
    Floats values;
    std::memcpy(&values, first, sizeof(values));
    return values;
  }

  /// The stretch of the ray within each of four boxes.
  struct Stretches {
    Floats from, to;
  };
  Stretches Start() const { return {Floats{} + _from, Floats{} + std::numeric_limits<float>::infinity()}; }
  void Cut(Stretches& stretches, int axis, Floats nearSides, Floats farSides) const {
    const Floats in = (nearSides - _near[axis]) * _perLength[axis],
                 out = (farSides - _far[axis]) * _perLength[axis];
    stretches.from = stretches.from < in ? in : stretches.from;
    stretches.to = out < stretches.to ? out : stretches.to;
  }
  /// One bit for each that has not vanished.
  static unsigned FindLeft(const Stretches& stretches) {
    using Halves = std::uint64_t __attribute__((vector_size(sizeof(Floats))));
    const auto vanished = stretches.from > stretches.to;
    const auto halves = reinterpret_cast<Halves>(~vanished & decltype(vanished){1, 2, 4, 8});
    const std::uint64_t both = halves[0] | halves[1];
    return static_cast<unsigned>(both | both >> 32);
  }

  unsigned FindChildren(const QORBVHWideNode& node) const {
    Stretches stretches = Start();
    const auto cut = [&](int axis) {
      const int side = _nearSide[axis];
      Cut(stretches, axis, Read(node.sides[side][axis]), Read(node.sides[1 - side][axis]));
    };
    cut(0), cut(1), cut(2);  // written out, since a loop would go through memory
    return FindLeft(stretches);
  }

  /// Each item is read as its lower limits and one number more, and as its upper limits and one number more.
  unsigned FindInGroup(const float* a, const float* b, const float* c, const float* d) const {
    static_assert(sizeof(QORBVHItem) == 7 * sizeof(float));
    Floats low[3], high[3];
    Turn(Read(a), Read(b), Read(c), Read(d), low);
    Turn(Read(a + 3), Read(b + 3), Read(c + 3), Read(d + 3), high);
    Stretches stretches = Start();
    const auto cut = [&](int axis) {
      const bool backwards = _nearSide[axis];
      Cut(stretches, axis, backwards ? high[axis] : low[axis], backwards ? low[axis] : high[axis]);
    };
    cut(0), cut(1), cut(2);
    return FindLeft(stretches);
  }
  /// Makes columns of the first three numbers of each row.
  static void Turn(Floats a, Floats b, Floats c, Floats d, Floats (&columns)[3]) {
    const Floats abXY = __builtin_shufflevector(a, b, 0, 4, 1, 5),
                 abZ = __builtin_shufflevector(a, b, 2, 6, 2, 6);
    const Floats cdXY = __builtin_shufflevector(c, d, 0, 4, 1, 5),
                 cdZ = __builtin_shufflevector(c, d, 2, 6, 2, 6);
    columns[0] = __builtin_shufflevector(abXY, cdXY, 0, 1, 4, 5);
    columns[1] = __builtin_shufflevector(abXY, cdXY, 2, 3, 6, 7);
    columns[2] = __builtin_shufflevector(abZ, cdZ, 0, 1, 4, 5);
  }

  float _near[3], _far[3], _perLength[3], _from;
  int _nearSide[3];  ///< of a box: 0 for the lower limit, 1 for the upper one
};

}  // namespace Poly::Rays
