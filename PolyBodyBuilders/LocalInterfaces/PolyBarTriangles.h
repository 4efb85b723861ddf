#pragma once

#include <algorithm>
#include <span>

#include "QORPolyDecoMeshBars.h"

/// Which triangles lie on each bar, in a table that is built once for all bars.
class PolyBarTriangles {
 public:
  /// A triangle on a bar: the side from its corner `corner` to the next one lies there.
  struct Side {
    int high;  ///< the bar's end with the higher number
    int triangle, corner;
    bool isForward;  ///< the triangle runs from the lower to the higher end
  };

  /// `endsOf(triangle)` gives the three vertices, or points, between which the bars run.
  template <class EndsOf>
  PolyBarTriangles(int nbVertices, const std::vector<QORPolyDecoMeshBars::Triangle>& triangles, EndsOf endsOf)
      : _start(nbVertices + 2) {
    // Counted, filed by lower end and then sorted by the higher one.
    const auto forEachSide = [&](auto act) {
      for (int t = 0; t < static_cast<int>(triangles.size()); ++t) {
        const std::array<int, 3> ends = endsOf(triangles[t]);
        for (int i = 0; i < 3; ++i) act(t, i, ends[i], ends[i == 2 ? 0 : i + 1]);
      }
    };
    forEachSide([&](int, int, int from, int to) { ++_start[std::min(from, to) + 2]; });
    for (int i = 2; i < static_cast<int>(_start.size()); ++i) _start[i] += _start[i - 1];
    _sides.resize(_start.back());
    forEachSide([&](int t, int i, int from, int to) {
      _sides[_start[std::min(from, to) + 1]++] = {std::max(from, to), t, i, from < to};
    });
    for (int low = 0; low < nbVertices; ++low)
      std::sort(_sides.begin() + _start[low], _sides.begin() + _start[low + 1],
                [](const Side& a, const Side& b) {
                  return a.high != b.high ? a.high < b.high : a.triangle < b.triangle;
                });
  }

  /// `act(low, high, sides)` for each bar, in ascending order of its ends; triangles ascend as well.
  template <class Act>
  void ForEachBar(Act act) const {
    for (int low = 0; low + 2 < static_cast<int>(_start.size()); ++low)
      for (int first = _start[low], next; first < _start[low + 1]; first = next) {
        const int high = _sides[first].high;
        for (next = first + 1; next < _start[low + 1] && _sides[next].high == high;) ++next;
        act(low, high, std::span<const Side>(&_sides[first], next - first));
      }
  }

 private:
  std::vector<int> _start;  ///< of the sides of each lower end
  std::vector<Side> _sides;
};
