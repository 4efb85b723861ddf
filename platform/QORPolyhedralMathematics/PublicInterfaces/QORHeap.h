#pragma once

#include "QORPolyHeap.h"

/// Pointers that come out in the order of a function, whatever the order in which they went in. Nothing is
/// owned.
class QORHeap {
 public:
  /// Below 0 when the first one comes before the second.
  using CompareFunction = int (*)(const void*, const void*);

  explicit QORHeap(int expected, CompareFunction compare) : _order(compare), _heap(_order, expected) {}
  QORHeap(const QORHeap&) = delete;
  QORHeap& operator=(const QORHeap&) = delete;

  bool IsEmpty() const { return _heap.IsEmpty(); }
  HRESULT Add(void* pointer) { return _heap.Add(pointer); }
  /// The first one, which leaves the heap; null when it is empty.
  void* Pop() {
    if (IsEmpty()) return nullptr;
    void* const first = _heap[0];
    _heap.Remove(0);
    return first;
  }
  void RemoveAll() { _heap.RemoveAll(); }

 private:
  struct Order : QORPolyHeapEvaluator<void*> {
    explicit Order(CompareFunction function) : compare(function) {}
    int Compare(void* const& a, void* const& b) override { return compare(a, b); }
    CompareFunction compare;
  };

  Order _order;
  QORPolyHeap<void*> _heap;
};
