#pragma once

#include <array>
#include <cstdint>
#include <utility>
#include <vector>

#include "QORMathPoint2D.h"

namespace Poly::Planar {

/// Pairs of numbers, for the question whether a pair came before.
class PairSet2D {
 public:
  void Clear() {
    if (_count) _slots.assign(FewSlots, 0);  // small again: many small polygons may follow a large one
    _count = 0;
  }
  /// False when the pair is there already.
  bool Insert(unsigned a, unsigned b) {
    if (2 * (_count + 1) > _slots.size()) Grow();
    if (a > b) std::swap(a, b);
    return Place(std::uint64_t{a} << 32 | b);
  }

 private:
  bool Place(std::uint64_t pair) {
    const size_t mask = _slots.size() - 1;
    size_t slot = (pair * 0x9E3779B97F4A7C15u >> 32) & mask;
    for (; _slots[slot]; slot = (slot + 1) & mask)
      if (_slots[slot] == pair) return false;
    _slots[slot] = pair;
    ++_count;
    return true;
  }
  void Grow() {
    std::vector<std::uint64_t> old(_slots.empty() ? FewSlots : 2 * _slots.size());
    old.swap(_slots);
    _count = 0;
    for (std::uint64_t pair : old)
      if (pair) Place(pair);
  }

  static constexpr size_t FewSlots = 128;

  std::vector<std::uint64_t> _slots;  ///< 0: free
  size_t _count = 0;
};

/// Working arrays of the operators on one polygon, kept from run to run so that a reused polygon allocates
/// nothing. Only `order` means anything between two runs.
struct SweepMemory2D {
  /// What the sweep knows about a bar, by bar number.
  struct Piece {
    int line = 0;             ///< bar from which it was split, or itself; 0: not met yet
    int start = 0, end = 0;   ///< vertices on that line, in sweep order
    int leftEnd = 0;          ///< its bar end at its left vertex
    int right = 0;            ///< its right vertex
    int present = 0;          ///< for a line: its last piece that was put under the sweep line
    int above[2] = {0, 0};    ///< winding numbers over it
    std::uint64_t label = 0;  ///< increases from bottom to top under the sweep line; 0: not under it
  };
  struct Status {
    std::uint64_t label;
    int bar;
  };
  struct Crossing {
    int vertex;
    int lines[2];
  };
  std::vector<int> order;  ///< all vertices in sweep order, while the graph is ordered
  std::vector<int> sorted;
  std::vector<Piece> pieces;
  std::vector<Status> status;
  std::vector<int> starting, leaving;
  std::vector<Crossing> crossings;  ///< a heap with the first one on top
  PairSet2D tested;                 ///< pairs of lines

  // Triangulation.
  struct Node {
    int vertex, up, down;
    int link;  ///< bar end from here to the node below
  };
  struct Gap {
    int above = 0, below = 0;         ///< bars next to the bar under the gap, 0 at both ends
    int low = 0, high = 0, last = 0;  ///< its frontier; 0: not to be cut
    int face = 0;
  };
  struct Triangle {
    std::array<int, 3> ends;
    int next;  ///< of the same face, counted from 1
  };
  /// A face that is to be cut, with its triangles in the order in which they were found.
  struct Cut {
    bool isWanted = false;
    int first = 0, last = 0;
  };
  struct Diagonal {
    int start, end;
  };
  std::vector<Node> nodes;
  std::vector<Gap> gaps;
  std::vector<Triangle> triangles;
  std::vector<Diagonal> diagonals;
  std::vector<QORMathPoint2D> places;  ///< of the vertices, roughly; by number
  std::vector<int> flipping;           ///< bars still to look at
  std::vector<Cut> cuts;               ///< by face number
};

}  // namespace Poly::Planar
