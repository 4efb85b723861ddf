#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <vector>

/// A column and a row of the routing grid; index 0 is x, 1 is y, as for all axes here.
using GridCell = std::array<int, 2>;

/// Directions count counter-clockwise: 0 east, 1 north, 2 west, 3 south.
constexpr int AxisOf(int direction) { return direction & 1; }
constexpr int SignOf(int direction) { return direction < 2 ? 1 : -1; }
constexpr int Opposite(int direction) { return direction ^ 2; }
constexpr int DirectionOf(int axis, int sign) { return sign > 0 ? axis : axis + 2; }

namespace Poly::Routing {

/// Lines of bits in which the next set bit is found a word at a time.
class BitLines {
 public:
  BitLines() = default;
  BitLines(int lines, int bits) : _bits(bits), _words((bits + 63) / 64) {
    _data.resize(static_cast<std::size_t>(lines) * _words);
  }

  bool Has(int line, int bit) const { return Line(line)[bit >> 6] >> (bit & 63) & 1; }
  void Set(int line, int bit) { Line(line)[bit >> 6] |= std::uint64_t{1} << (bit & 63); }

  std::uint64_t Word(int line, int word) const { return Line(line)[word]; }

  /// Calls `change(word, mask)` for the bits from first to last.
  template <class Change>
  void ForRange(int line, int first, int last, Change change) {
    for (int word = first >> 6; word <= last >> 6; ++word) {
      std::uint64_t mask = ~std::uint64_t{0};
      if (word == first >> 6) mask &= ~std::uint64_t{0} << (first & 63);
      if (word == last >> 6) mask &= ~std::uint64_t{0} >> (63 - (last & 63));
      change(Line(line)[word], mask);
    }
  }

  /// The first set bit at or after `bit`, the number of bits when there is none.
  int Next(int line, int bit) const {
    if (bit >= _bits) return _bits;
    int word = bit >> 6;
    std::uint64_t rest = Line(line)[word] & (~std::uint64_t{0} << (bit & 63));
    while (!rest) {
      if (++word == _words) return _bits;
      rest = Line(line)[word];
    }
    return word * 64 + std::countr_zero(rest);
  }
  /// The last set bit at or before `bit`, -1 when there is none.
  int Previous(int line, int bit) const {
    if (bit < 0) return -1;
    int word = bit >> 6;
    std::uint64_t rest = Line(line)[word] & (~std::uint64_t{0} >> (63 - (bit & 63)));
    while (!rest) {
      if (--word < 0) return -1;
      rest = Line(line)[word];
    }
    return word * 64 + 63 - std::countl_zero(rest);
  }
  int Ahead(int line, int bit, int sign) const { return sign > 0 ? Next(line, bit) : Previous(line, bit); }

 private:
  std::uint64_t* Line(int line) { return _data.data() + static_cast<std::size_t>(line) * _words; }
  const std::uint64_t* Line(int line) const { return _data.data() + static_cast<std::size_t>(line) * _words; }

  int _bits = 0, _words = 0;
  std::vector<std::uint64_t> _data;
};

/// A set of grid cells that can be searched along rows and along columns.
class CellSet {
 public:
  CellSet() = default;
  CellSet(int columns, int rows) : _along{BitLines(rows, columns), BitLines(columns, rows)} {}

  bool Has(GridCell cell) const { return _along[0].Has(cell[1], cell[0]); }
  void Set(GridCell cell) { _along[0].Set(cell[1], cell[0]), _along[1].Set(cell[0], cell[1]); }
  /// Bits run along the axis; the lines are the rows for axis 0 and the columns for axis 1.
  const BitLines& Along(int axis) const { return _along[axis]; }
  BitLines& Along(int axis) { return _along[axis]; }

 private:
  std::array<BitLines, 2> _along;
};

}  // namespace Poly::Routing
