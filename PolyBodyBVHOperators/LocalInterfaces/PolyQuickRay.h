#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "PolyFloats.h"
#include "PolyRayTree.h"

namespace Poly::Rays {

/// A ray on its way through a PolyRayTree, in single precision. It finds all triangles that a
/// QORPolyRayTriangleIntersector finds hit, and a few more that the ray passes by a hair.
///
/// What a ray meets is hard to guess for the processor, so little here branches on it.
class PolyQuickRay {
 public:
  /// The ray is given in the frame of the body, and starts at `from` lengths of its direction.
  PolyQuickRay(const PolyRayTree& tree, const QORMathPoint& origin, const QORMathVector& direction,
               double from)
      : _tree(tree) {
    // Seven roundings of floats for numbers up to 4, twice over, and those of the doubles before.
    constexpr double OfFloats = 1e-6, OfDoubles = 1e-14;
    QORMathVector unit = direction;
    double length = 1.0;
    if (std::abs(direction.SquareNorm() - 1.0) > OfDoubles) {  // the body is scaled
      unit = direction.Normalized();
      length = direction * unit;
    }
    // In the frame of the tree the origin moves along the ray to where it comes closest to the centre.
    const double perRadius = 1.0 / tree.GetRadius();
    const QORMathVector way = tree.GetCenter() - origin;
    const double shift = way * unit;
    const QORMathVector nearest = (unit * shift - way) * perRadius;
    const double margin =
        OfFloats + OfDoubles * (std::abs(way.x) + std::abs(way.y) + std::abs(way.z)) * perRadius;
    const double reach = 1.0 + margin;
    // A ray from so far away is all rounding, and would overflow the floats: then it meets what is not there.
    constexpr double MostReach = 1e15;
    if (!(reach < MostReach) || !(nearest.SquareNorm() <= reach * reach)) return;

    int axis = std::abs(unit.x) > std::abs(unit.y) ? 0 : 1;
    if (!(std::abs(unit[axis]) > std::abs(unit.z))) axis = 2;
    const double largest = std::abs(unit[axis]);
    // Positions along the ray count in its largest component. The ball ends within two of them.
    _perLength = length * largest * perRadius;
    _start = -shift * largest * perRadius;
    const double start = _start + from * _perLength;
    if (start > 2.0 * reach) return;
    _mayHit = true;
    _from = Fill(start - margin * (1.0 + std::abs(start)));
    _margin = Fill(2 * margin);

    // Across the ray, the steps to a slab become huge instead of infinite: no 0 * infinity.
    const Floats place = ToFloats(nearest), steps = ToFloats(unit), least = Spread(1e-20f);
    const Floats perStep = Fill(largest) / (Abs(steps) > least ? steps : least);
    const Floats fromLow = place + Fill(margin), fromHigh = place - Fill(margin);
    // Written out for each axis, since loops would go through memory.
    const auto setSlab = [&](int i) {
      _perStep[i] = Spread(perStep[i]);
      _fromLow[i] = Spread(fromLow[i]);
      _fromHigh[i] = Spread(fromHigh[i]);
    };
    setSlab(0), setSlab(1), setSlab(2);

    const int axes[] = {axis == 2 ? 0 : axis + 1, axis == 0 ? 2 : axis - 1, axis};
    const auto setAxis = [&](int i) {
      _places[i] = axes[i] * Width;
      _origin[i] = Fill(nearest[axes[i]]);
    };
    setAxis(0), setAxis(1), setAxis(2);
    _shear[0] = Fill(unit[axes[0]] / unit[axis]);
    _shear[1] = Fill(unit[axes[1]] / unit[axis]);
  }

  /// False where the ray passes by all triangles.
  bool MayHit() const { return _mayHit && !_tree.GetNodes().empty(); }

  /// Calls `hit(group, triangles)` for the triangles on the way, in no special order: one bit for each
  /// triangle of a group.
  template <class Hit>
  void Descend(const Hit& hit) const {
    if (!MayHit()) return;
    // Nodes are taken in the order in which they were found, so that the processor works on some of them at
    // the same time. Where the ray meets very many, the latest are taken first, which leaves no more than
    // seven behind on each level.
    constexpr int MostWaiting = 256, MostFound = 32;
    int waiting[MostWaiting + (Width - 1) * PolyRayTree::MostLevels + Width], found[MostFound + Width];
    int first = 0, last = 1, nbFound = 0;  // of the nodes that wait, and of the leaves
    waiting[0] = 0;
    const auto testLeaves = [&] {
      for (const int leaf : std::span(found, nbFound)) {
        const char* const group = reinterpret_cast<const char*>(&_tree.GetGroup(leaf));
        for (std::size_t i = 0; i < sizeof(PolyRayTree::Group); i += 64) __builtin_prefetch(group + i);
      }
      for (const int leaf : std::span(found, nbFound))
        if (const unsigned met = FindTriangles(_tree.GetGroup(leaf))) hit(_tree.GetGroup(leaf), met);
      nbFound = 0;
    };
    const PolyRayTree::Node* const nodes = _tree.GetNodes().data();
    while (first < last) {
      const PolyRayTree::Node& node = nodes[last < MostWaiting ? waiting[first++] : waiting[--last]];
      Floats from[2];
      unsigned met = FindChildren(node, Spread(HUGE_VALF), from);
      for (; met != 0; met &= met - 1) {
        // Both lists get the child, and one of them keeps it.
        const int child = node.children[std::countr_zero(met)], isLeaf = child < 0;
        waiting[last] = child;
        last += !isLeaf;
        found[nbFound] = ~child;
        nbFound += isLeaf;
      }
      if (nbFound >= MostFound) testLeaves();
    }
    testLeaves();
  }

  /// The same with the nearest boxes first. The call returns how far the ray still goes, in lengths of its
  /// direction; `farthest` is that at the start.
  template <class Hit>
  void DescendInOrder(double farthest, const Hit& hit) const {
    if (!MayHit()) return;
    struct Waiting {
      int child;
      float from;
    };
    Waiting waiting[(Width - 1) * PolyRayTree::MostLevels + 1];
    int nbWaiting = 0;
    Floats to = GetEnd(farthest);
    for (int next = 0;;) {
      while (next >= 0) {
        const PolyRayTree::Node& node = _tree.GetNodes()[next];
        Floats from[2];
        unsigned met = FindChildren(node, to, from);
        if (met == 0) break;
        float starts[Width];
        std::memcpy(starts, from, sizeof(starts));
        const auto takeChild = [&] {
          const int k = std::countr_zero(met);
          met &= met - 1;
          return Waiting{node.children[k], starts[k]};
        };
        Waiting nearest = takeChild();
        while (met != 0) {
          const Waiting other = takeChild();
          const bool isNearer = other.from < nearest.from;
          waiting[nbWaiting++] = isNearer ? nearest : other;
          nearest = isNearer ? other : nearest;
        }
        next = nearest.child;
      }
      if (next < 0)
        if (const unsigned met = FindTriangles(_tree.GetGroup(~next)))
          to = GetEnd(hit(_tree.GetGroup(~next), met));
      do {
        if (nbWaiting == 0) return;
        --nbWaiting;
      } while (waiting[nbWaiting].from > to[0]);
      next = waiting[nbWaiting].child;
    }
  }

 private:
  static constexpr int Width = PolyRayTree::Width;
  static constexpr int Lanes = NbFloats;
  static_assert(Width == 2 * Lanes);

  static Floats Spread(float value) { return Floats{value, value, value, value}; }
  static Floats Fill(double value) { return Spread(static_cast<float>(value)); }
  static Floats ToFloats(const QORMathVector& v) {
    return Floats{static_cast<float>(v.x), static_cast<float>(v.y), static_cast<float>(v.z)};
  }
  static Floats Abs(Floats a) { return reinterpret_cast<Floats>(reinterpret_cast<Ints>(a) & 0x7fffffff); }
  /// One bit for each place that is true.
  static unsigned GetBits(Ints isTrue) {
#ifdef __SSE__
    return static_cast<unsigned>(__builtin_ia32_movmskps(reinterpret_cast<Floats>(isTrue)));
#else
    return (isTrue[0] & 1) | (isTrue[1] & 2) | (isTrue[2] & 4) | (isTrue[3] & 8);
#endif
  }

  /// A place on the ray, or a little farther.
  Floats GetEnd(double lengths) const {
    const auto end = static_cast<float>(_start + lengths * _perLength);
    return Spread(end + _margin[0] * (1.0f + std::abs(end)));
  }

  // What follows is written out for each axis and corner, too.

  /// One bit for each child on the way of a ray that ends there. Tells where it comes into their boxes, too.
  [[gnu::always_inline]] unsigned FindChildren(const PolyRayTree::Node& node, Floats end,
                                               Floats (&from)[2]) const {
    return FindBoxes(node, 0, end, from[0]) | FindBoxes(node, Lanes, end, from[1]) << Lanes;
  }
  /// The same for the half of the children that begins with `first`.
  [[gnu::always_inline]] unsigned FindBoxes(const PolyRayTree::Node& node, int first, Floats end,
                                            Floats& from) const {
    struct Slab {
      Floats enter, leave;
    };
    const auto cross = [&](int axis) -> Slab {
      const Floats low = (ReadFloats(node.sides[0][axis] + first) - _fromLow[axis]) * _perStep[axis];
      const Floats high = (ReadFloats(node.sides[1][axis] + first) - _fromHigh[axis]) * _perStep[axis];
      return {Min(low, high), Max(low, high)};
    };
    const Slab x = cross(0), y = cross(1), z = cross(2);
    // What is no number stays that, since it never stands first: there is no child.
    from = Max(Max(_from, x.enter), Max(y.enter, z.enter));
    return GetBits(from <= Min(Min(end, x.leave), Min(y.leave, z.leave)));
  }

  struct Seen {
    Floats x, y;
    Floats GetSize() const { return Abs(x) + Abs(y); }
    Floats operator^(const Seen& other) const { return x * other.y - other.x * y; }
  };
  /// Corners as they look along the ray. Where a compiler chose to call this, rays took a tenth longer.
  [[gnu::always_inline]] Seen See(const float* corners) const {
    const Floats along = ReadFloats(corners + _places[2]) - _origin[2];
    return {ReadFloats(corners + _places[0]) - _origin[0] - _shear[0] * along,
            ReadFloats(corners + _places[1]) - _origin[1] - _shear[1] * along};
  }
  /// One bit for each triangle of the group that the whole line may meet. As the intersector does, it looks
  /// along the ray: the line meets a triangle if it passes its three sides on the same hand.
  [[gnu::always_inline]] unsigned FindTriangles(const PolyRayTree::Group& group) const {
    return FindTriangles(group, 0) | FindTriangles(group, Lanes) << Lanes;
  }
  /// The same for the half of the triangles that begins with `first`.
  [[gnu::always_inline]] unsigned FindTriangles(const PolyRayTree::Group& group, int first) const {
    const Seen p = See(group.corners[0][0] + first), q = See(group.corners[1][0] + first),
               r = See(group.corners[2][0] + first);
    const Floats a = q ^ r, b = r ^ p, c = p ^ q;
    const Floats error = _margin * (p.GetSize() + q.GetSize() + r.GetSize() + _margin);
    // The last of three is compared as it is, so that corners that are no numbers give false.
    return GetBits((Min(Min(a, b), c) >= -error) | (Max(Max(a, b), c) <= error));
  }

  const PolyRayTree& _tree;
  bool _mayHit = false;  ///< else nothing below is set

  double _start, _perLength;  ///< positions here of the ray's origin, and for each length of its direction

  // All numbers as often as there are lanes.
  Floats _fromLow[3], _fromHigh[3];  ///< the origin, moved a little towards the inside of boxes
  Floats _perStep[3], _from;
  // By axis in another order, in which the ray runs most along the last one.
  int _places[3];  ///< where its coordinates stand in a corner of a group
  Floats _origin[3], _shear[2];
  Floats _margin;
};

}  // namespace Poly::Rays
