#pragma once

#include <array>
#include <cstddef>
#include <span>
#include <vector>

#include "PolyForEachRange.h"
#include "PolyUnsetArray.h"

class QORIPolyMesh;

namespace Poly {

/// The vertices of each triangle, by its number; zeros where there is none.
using TriangleList = std::vector<std::array<int, 3>>;

/// With `points`, each vertex v is replaced by `points[v]`.
TriangleList ReadCorners(const QORIPolyMesh& mesh, std::span<const int> points = {});

/// Which triangles lie on each bar, in a table that is built once for all bars.
class BarTriangles {
 public:
  /// A triangle on a bar: the side from its corner `corner` to the next one lies there.
  struct Side {
    int high;  ///< the bar's end with the higher number
    int triangle;
    signed char corner;
    bool isForward;  ///< the triangle runs from the lower to the higher end
  };
  using Sides = std::span<const Side>;

  /// Triangles are known by their places in `corners`, which has to outlive the table; those with three zeros
  /// are none. With `isWanted`, it only holds the bars between such vertices.
  BarTriangles(std::span<const std::array<int, 3>> corners, int maxVertex,
               const std::vector<bool>* isWanted = nullptr, ThreadMode mode = AllThreads);

  /// `act(low, high, sides)` for each bar, in ascending order of its ends; triangles ascend as well. With
  /// `AllThreads` it is called from several threads at once.
  template <class Act>
  void ForEachBar(const Act& act, ThreadMode mode = CallingThread) const {
    const auto visit = [&](std::size_t begin, std::size_t end, unsigned) {
      for (std::size_t low = begin; low < end; ++low)
        for (std::size_t first = _start[low], next; first < _start[low + 1]; first = next) {
          const int high = _sides[first].high;
          for (next = first + 1; next < _start[low + 1] && _sides[next].high == high;) ++next;
          act(static_cast<int>(low), high, Sides(&_sides[first], next - first));
        }
    };
    ForEachRange(_start.size() - 2, VerticesPerTask, visit, mode);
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

  /// How many more triangles run forwards than backwards; 0 where each has a neighbour.
  static int GetSurplus(Sides sides) {
    int surplus = 0;
    for (const Side& side : sides) surplus += side.isForward ? 1 : -1;
    return surplus;
  }

 private:
  static constexpr std::size_t VerticesPerTask = 4096;

  /// Of four triangles, two of which are the back sides of the others: with which one the first goes on. 0
  /// when they lie otherwise.
  int FindMateOfFirst(Sides sides) const;

  std::span<const std::array<int, 3>> _corners;
  std::vector<unsigned> _start;  ///< of the sides of each lower end
  UnsetArray<Side> _sides;
};

}  // namespace Poly
