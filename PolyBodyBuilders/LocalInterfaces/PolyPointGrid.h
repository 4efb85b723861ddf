#pragma once

#include <algorithm>
#include <cmath>

#include "PolyMap.h"
#include "QORMathPoint.h"

/// Points filed by the cells of a regular grid without limits, to find those near a place.
class PolyPointGrid {
 public:
  /// Cells are cubes of this width; it should be about the size of what is asked for.
  PolyPointGrid(const QORMathPoint& origin, double width) : _origin(origin), _width(width) {}

  void Add(int number, const QORMathPoint& position) {
    const Cell cell{Step(position, 0), {Step(position, 1), Step(position, 2)}};
    const int entry = static_cast<int>(_entries.size());
    int previous = -1;
    _last.Locate(cell, previous);
    _last.Update(cell, entry);
    _entries.push_back({number, previous});
  }

  /// `act(number)` for every point in the box, and perhaps some beside it.
  template <class Act>
  void ForEachNear(const QORMathPoint& low, const QORMathPoint& high, Act act) const {
    for (std::int64_t x = Step(low, 0); x <= Step(high, 0); ++x)
      for (std::int64_t y = Step(low, 1); y <= Step(high, 1); ++y)
        for (std::int64_t z = Step(low, 2); z <= Step(high, 2); ++z)
          if (const int* entry = _last.Find({x, {y, z}}))
            for (int i = *entry; i >= 0; i = _entries[i].previous) act(_entries[i].number);
  }

 private:
  using Cell = std::pair<std::int64_t, std::pair<std::int64_t, std::int64_t>>;
  struct Entry {
    int number;
    int previous;  ///< in the same cell, or -1
  };
  std::int64_t Step(const QORMathPoint& position, int axis) const {
    return static_cast<std::int64_t>(
        std::clamp(std::floor((position[axis] - _origin[axis]) / _width), -1e18, 1e18));
  }

  QORMathPoint _origin;
  double _width;
  Poly::Map<Cell, int> _last;  ///< the newest entry of each cell
  std::vector<Entry> _entries;
};
