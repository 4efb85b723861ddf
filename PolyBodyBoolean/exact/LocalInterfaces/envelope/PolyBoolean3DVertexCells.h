#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <vector>

#include "QORMathBox.h"

namespace Poly::Boolean3D {

/// Finds vertices by where they lie, for many threads that add some. Space consists of tiny cells. A vertex
/// is known by a box around its exact point, which nearly always lies in one cell, and is entered in all
/// cells that its box meets. So two boxes of one point have a cell in common.
class VertexCells {
 public:
  /// For coordinates up to `size`.
  explicit VertexCells(double size);

  /// The cells that a box meets.
  struct Cells {
    static constexpr int Most = 8;
    std::array<std::uint64_t, Most> hashes;  ///< ascending
    int count = 0;                           ///< 0: too many
  };
  Cells GetCells(const QORMathBox& box) const;

  /// Returns the vertex in the cells for which `isKnown(vertex)` or `isSame(vertex)` is true. The first is
  /// asked about all of them before the second, which may cost much more. Without such a vertex, enters the
  /// one that `add()` returns. Meanwhile nobody else can enter the same point. Vertices count from 1.
  template <class IsKnown, class IsSame, class Add>
  int FindOrAdd(const Cells& cells, const IsKnown& isKnown, const IsSame& isSame, const Add& add) {
    // Everybody locks the stripes in this order, so nobody waits for ever.
    std::array<std::unique_lock<std::mutex>, Cells::Most> locks;
    for (int i = 0; i < cells.count; ++i)
      if (i == 0 || &StripeOf(cells.hashes[i]) != &StripeOf(cells.hashes[i - 1]))
        locks[i] = std::unique_lock(StripeOf(cells.hashes[i]).mutex);
    for (int i = 0; i < cells.count; ++i)
      if (const int vertex = StripeOf(cells.hashes[i]).Find(cells.hashes[i], isKnown)) return vertex;
    for (int i = 0; i < cells.count; ++i)
      if (const int vertex = StripeOf(cells.hashes[i]).Find(cells.hashes[i], isSame)) return vertex;
    const int vertex = add();
    for (int i = 0; i < cells.count; ++i) StripeOf(cells.hashes[i]).Add(cells.hashes[i], vertex);
    return vertex;
  }

 private:
  struct Entry {
    std::uint32_t hash;  ///< of the cell
    int vertex;          ///< 0: none
  };
  /// The entries of some of the cells, with open addressing.
  struct alignas(64) Stripe {
    std::mutex mutex;
    std::vector<Entry> entries;  ///< a power of two
    std::size_t count = 0;

    template <class IsSame>
    int Find(std::uint64_t hash, const IsSame& isSame) const {
      if (entries.empty()) return 0;
      std::size_t at = hash & (entries.size() - 1);
      for (; entries[at].vertex != 0; at = (at + 1) & (entries.size() - 1))
        if (entries[at].hash == static_cast<std::uint32_t>(hash) && isSame(entries[at].vertex))
          return entries[at].vertex;
      return 0;
    }
    void Add(std::uint64_t hash, int vertex);
  };
  static constexpr int NbStripes = 256;
  Stripe& StripeOf(std::uint64_t hash) { return _stripes[hash >> 56]; }

  double _scale;  ///< a power of two: cells to a unit of length
  std::array<Stripe, NbStripes> _stripes;
};

}  // namespace Poly::Boolean3D
