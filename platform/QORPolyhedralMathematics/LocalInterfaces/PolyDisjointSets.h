#pragma once

#include <atomic>
#include <memory>

namespace Poly {

/// Numbers from 0, united into sets by any number of threads at once. A set is told by its smallest member,
/// so the answer does not depend on who united what first.
class DisjointSets {
 public:
  explicit DisjointSets(int size) : _size(size), _parents(std::make_unique<std::atomic<int>[]>(size)) {
    for (int i = 0; i < size; ++i) _parents[i].store(i, std::memory_order_relaxed);
  }
  DisjointSets(const DisjointSets& other) : DisjointSets(other._size) {
    for (int i = 0; i < _size; ++i) _parents[i].store(other.ParentOf(i), std::memory_order_relaxed);
  }

  int Size() const { return _size; }

  /// The smallest member of its set. Shortens the way for the next one who asks.
  int Find(int member) const {
    for (int parent = ParentOf(member); parent != member;) {
      const int above = ParentOf(parent);
      if (above != parent) _parents[member].compare_exchange_weak(parent, above, std::memory_order_relaxed);
      member = above;
      parent = ParentOf(member);
    }
    return member;
  }

  void Unite(int a, int b) {
    for (;;) {
      a = Find(a), b = Find(b);
      if (a == b) return;
      if (a > b) std::swap(a, b);
      int expected = b;
      if (_parents[b].compare_exchange_strong(expected, a, std::memory_order_relaxed)) return;
    }
  }

 private:
  int ParentOf(int member) const { return _parents[member].load(std::memory_order_relaxed); }

  int _size;
  std::unique_ptr<std::atomic<int>[]> _parents;  ///< never above the member itself
};

}  // namespace Poly
