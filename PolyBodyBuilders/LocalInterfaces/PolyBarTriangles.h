#pragma once

#include "PolyMeshArrays.h"

namespace Poly::Builders {

/// Which triangles lie on each bar, in a table that is built once for all bars.
class PolyBarTriangles {
 public:
  /// Cosine of the angle by which a surface turns at a sharp edge at least, 35 degrees.
  static constexpr double CosSharp = 0.819152;

  /// A triangle on a bar: the side from its corner `corner` to the next one lies there.
  struct Side {
    int high;  ///< the bar's end with the higher number
    int triangle;
    signed char corner;
    bool isForward;  ///< the triangle runs from the lower to the higher end
  };
  using Sides = std::span<const Side>;

  /// Triangles are known by their places in `corners`, which has to outlive the table. With `isWanted`, it
  /// only holds the bars between such vertices.
  PolyBarTriangles(const Poly::Corners& corners, int maxVertex, const std::vector<bool>* isWanted = nullptr);

  /// `act(low, high, sides)` for each bar, in ascending order of its ends; triangles ascend as well.
  template <class Act>
  void ForEachBar(Act act) const {
    for (int low = 0; low + 2 < static_cast<int>(_start.size()); ++low)
      for (std::size_t first = _start[low], next; first < _start[low + 1]; first = next) {
        const int high = _sides[first].high;
        for (next = first + 1; next < _start[low + 1] && _sides[next].high == high;) ++next;
        act(low, high, Sides(&_sides[first], next - first));
      }
  }
  /// `act(a, b)` for the triangles on a bar that go on in each other: both, if there are two; the front sides
  /// and the back sides of a sheet with two. Elsewhere nobody can tell.
  template <class Act>
  void ForEachPair(Act act) const {
    ForEachBar([&](int, int, Sides sides) {
      if (sides.size() == 2) act(sides[0], sides[1]);
      if (const int mate = sides.size() == 4 ? FindMateOfFirst(sides) : 0) {
        act(sides[0], sides[mate]);
        act(sides[mate == 1 ? 2 : 1], sides[mate == 3 ? 2 : 3]);
      }
    });
  }

 private:
  /// Of four triangles, two of which are the back sides of the others: with which one the first goes on. 0
  /// when they lie otherwise.
  int FindMateOfFirst(Sides sides) const;

  const Poly::Corners& _corners;
  std::vector<unsigned> _start;  ///< of the sides of each lower end
  std::vector<Side> _sides;
};

}  // namespace Poly::Builders
