#pragma once

#include <vector>

#include "QORPolyHeap.h"

/// Vertices in a queue, the one with the smallest key first. Keys can be changed while they wait.
class GeodesicVertexHeap {
 public:
  /// For vertices from 1 to this number.
  explicit GeodesicVertexHeap(int nbVertices) : _order(nbVertices), _heap(_order) {}
  GeodesicVertexHeap(const GeodesicVertexHeap&) = delete;
  GeodesicVertexHeap& operator=(const GeodesicVertexHeap&) = delete;

  bool IsEmpty() const { return _heap.IsEmpty(); }

  /// Adds the vertex, or gives it another key.
  void Update(int vertex, double key) {
    if (const int position = _order.positions[vertex]; position < 0)
      _heap.Add({key, vertex});
    else
      _heap.Replace(position, {key, vertex});
  }
  /// Adds the vertex, or gives it a key that is smaller than its own.
  void Lower(int vertex, double key) {
    if (const int position = _order.positions[vertex]; position < 0 || key < _heap[position].key)
      Update(vertex, key);
  }
  int Pop() {
    const int vertex = _heap[0].vertex;
    _heap.Remove(0);
    _order.positions[vertex] = -1;
    return vertex;
  }
  void Clear() {
    for (int i = 0; i < _heap.Size(); ++i) _order.positions[_heap[i].vertex] = -1;
    _heap.RemoveAll();
  }

 private:
  struct Entry {
    double key;
    int vertex;
  };
  struct Order final : QORPolyHeapEvaluator<Entry> {
    explicit Order(int nbVertices) : positions(nbVertices + 1, -1) {}
    int Compare(const Entry& a, const Entry& b) override { return a.key < b.key ? -1 : 1; }
    void SetPosition(const Entry& entry, int position) override { positions[entry.vertex] = position; }

    std::vector<int> positions;  ///< by vertex, -1 while it is not in the heap
  };

  Order _order;
  QORPolyHeap<Entry, Order> _heap;
};
