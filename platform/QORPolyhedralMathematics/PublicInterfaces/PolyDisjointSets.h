#pragma once

#include <atomic>
#include <numeric>
#include <utility>
#include <vector>

namespace Poly {

/// Numbers from 0 in sets that grow together (union-find). A set is told by its smallest member, so the
/// answer does not depend on who united what first. Any number of threads may call `Find` and `Unite` at
/// once.
class DisjointSets {
 public:
  /// So many numbers, each alone.
  explicit DisjointSets(int size = 0) : _parents(size) { std::iota(_parents.begin(), _parents.end(), 0); }

  int Size() const { return static_cast<int>(_parents.size()); }
  /// Returns the next number, which is alone.
  int Add() { return _parents.emplace_back(Size()); }

  /// The smallest member of its set. Shortens the way for the next one who asks.
  int Find(int member) const {
    for (int parent = ParentOf(member); parent != member;) {
      // Whatever else a thread may have written there by now, this one is above the member, too.
      const int above = ParentOf(parent);
      if (above != parent) std::atomic_ref(_parents[member]).store(above, std::memory_order_relaxed);
      member = above;
      parent = ParentOf(member);
    }
    return member;
  }
  /// `Find` for each number.
  const std::vector<int>& FindAll() {
    for (int& parent : _parents) parent = _parents[parent];  // that one is done already
    return _parents;
  }

  void Unite(int a, int b) {
    for (;;) {
      a = Find(a);
      b = Find(b);
      if (a == b) return;
      if (a > b) std::swap(a, b);
      int expected = b;
      if (std::atomic_ref(_parents[b]).compare_exchange_strong(expected, a, std::memory_order_relaxed))
        return;
    }
  }

 private:
  int ParentOf(int member) const { return std::atomic_ref(_parents[member]).load(std::memory_order_relaxed); }

  mutable std::vector<int> _parents;  ///< never above the member itself
};

}  // namespace Poly
