/*
 * Keeps for each vertex an ascending row of the triangles that hold it, with all rows in one
 * shared pool. The constructor counts, lays out and fills the rows; Add and Remove then follow
 * single edits. A removal only counts an entry as dead, and Sweep later drops those whose triangle
 * no longer holds the vertex. The list of triangles must therefore already show the change when
 * Remove is called.
 */
#include "QORPolyTriangleRows.h"

#include <algorithm>
#include <atomic>

#include "PolyIndexLoops.h"
#include "TriangleCorners.h"

QORPolyTriangleRows::QORPolyTriangleRows(const Triangles& triangles, int nbVertices)
    : _rows(Poly::LargeArray<Row>(nbVertices, Poly::AllThreads)) {
  constexpr std::size_t WorthThreads = 1 << 16;
  const Poly::ThreadMode mode = triangles.size() < WorthThreads ? Poly::CallingThread : Poly::AllThreads;
  const auto increase = [mode](int& count) {
    return mode == Poly::CallingThread ? count++
                                       : std::atomic_ref(count).fetch_add(1, std::memory_order_relaxed);
  };
  Poly::ForEachIndex(triangles.size(), mode, [&](int i) {
    if (triangles[i][0])
      for (const int vertex : triangles[i]) increase(_rows[vertex - 1].capacity);
  });
  std::size_t start = 0;
  // Capacities 2, 3 and 1 give the starts 0, 2 and 5.
  for (Row& row : _rows) {
    row.start = start;
    start += row.capacity;
  }
  constexpr std::size_t ShareOfRoom = 16;  // edits put rows that grow behind the others
  Poly::ReserveLarge(_pool, start + start / ShareOfRoom, mode);
  _pool.resize(start);
  Poly::ForEachIndex(triangles.size(), mode, [&](int i) {
    if (triangles[i][0])
      for (const int vertex : triangles[i]) {
        Row& row = _rows[vertex - 1];
        _pool[row.start + increase(row.count)] = i + 1;
      }
  });
  // Several threads claim places in whatever order they run, so their rows need sorting; a single
  // thread fills them in ascending order.
  if (mode == Poly::CallingThread) return;
  Poly::ForEachIndex(_rows.size(), mode, [&](int i) {
    const auto row = _pool.begin() + _rows[i].start;
    std::sort(row, row + _rows[i].count);
  });
}

void QORPolyTriangleRows::Add(int vertex, int triangle, const Triangles& triangles) {
  Row& row = _rows[vertex - 1];
  int* const begin = _pool.data() + row.start;
  int* place = row.count == 0 || begin[row.count - 1] < triangle
                   ? begin + row.count
                   : std::lower_bound(begin, begin + row.count, triangle);
  if (place != begin + row.count && *place == triangle) {  // it held the vertex before
    --row.dead;
    return;
  }
  // Sweeping frees a place but shifts entries, so the search starts again.
  if (row.count == row.capacity && row.dead) {
    Sweep(vertex, triangles);
    return Add(vertex, triangle, triangles);
  }
  // The row moves to the end of the pool and gives up its old room. The resize may move the pool,
  // so the place is kept as an offset.
  if (row.count == row.capacity) {
    const auto position = place - begin;
    const int capacity = std::max(4, 2 * row.capacity);
    const std::size_t start = _pool.size();
    _pool.resize(start + capacity);
    std::copy_n(_pool.begin() + row.start, row.count, _pool.begin() + start);
    row.start = start;
    row.capacity = capacity;
    place = _pool.data() + start + position;
  }
  int* const end = _pool.data() + row.start + row.count;
  std::copy_backward(place, end, end + 1);
  *place = triangle;
  ++row.count;
}

void QORPolyTriangleRows::Remove(int vertex, const Triangles& triangles) {
  Row& row = _rows[vertex - 1];
  // With 5 entries the third dead one starts a sweep, as 6 > 5.
  if (2 * ++row.dead > row.count) Sweep(vertex, triangles);
}

void QORPolyTriangleRows::Sweep(int vertex, const Triangles& triangles) {
  Row& row = _rows[vertex - 1];
  int* const begin = _pool.data() + row.start;
  row.count = static_cast<int>(
      std::remove_if(begin, begin + row.count, [&](int t) { return !Holds(triangles[t - 1], vertex); }) -
      begin);
  row.dead = 0;
}
