#pragma once

#include <utility>
#include <vector>

#include "QORResult.h"

/// Vertices in a queue, the one with the smallest key first. Keys can be changed while they wait.
class GeodesicVertexHeap {
 public:
  /// For vertices from 1 to this number.
  explicit GeodesicVertexHeap(int nbVertices) : _slots(nbVertices + 1, -1) {}
  bool IsEmpty() const { return _heap.empty(); }

  /// Adds the vertex, or gives it another key.
  void Update(int vertex, double key) {
    int& slot = _slots[vertex];
    if (slot < 0) {
      slot = static_cast<int>(_heap.size());
      _heap.push_back({key, vertex});
    }
    _heap[slot].key = key;
    SiftDown(SiftUp(slot));
  }
  /// Adds the vertex, or gives it a key that is smaller than its own.
  void Lower(int vertex, double key) {
    if (const int slot = _slots[vertex]; slot < 0 || key < _heap[slot].key) Update(vertex, key);
  }
  int Pop() {
    const int vertex = _heap.front().vertex;
    _slots[vertex] = -1;
    const Entry last = _heap.back();
    _heap.pop_back();
    if (!_heap.empty()) {
      Put(0, last);
      SiftDown(0);
    }
    return vertex;
  }
  void Clear() {
    for (const Entry& entry : _heap) _slots[entry.vertex] = -1;
    _heap.clear();
  }

 private:
  struct Entry {
    double key;
    int vertex;
  };
  void Put(int slot, const Entry& entry) {
    _heap[slot] = entry;
    _slots[entry.vertex] = slot;
  }
  int SiftUp(int slot) {
    const Entry moved = _heap[slot];
    for (int parent; slot > 0 && _heap[parent = (slot - 1) / 2].key > moved.key; slot = parent)
      Put(slot, _heap[parent]);
    Put(slot, moved);
    return slot;
  }
  void SiftDown(int slot) {
    const Entry moved = _heap[slot];
    const int size = static_cast<int>(_heap.size());
    for (int child; (child = 2 * slot + 1) < size; slot = child) {
      if (child + 1 < size && _heap[child + 1].key < _heap[child].key) ++child;
      if (_heap[child].key >= moved.key) break;
      Put(slot, _heap[child]);
    }
    Put(slot, moved);
  }

  std::vector<Entry> _heap;  ///< no entry has a greater key than those at 2s+1 and 2s+2
  std::vector<int> _slots;   ///< by vertex, -1 while it is not in the heap
};
