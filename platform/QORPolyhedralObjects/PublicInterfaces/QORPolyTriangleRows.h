#pragma once

#include <array>
#include <span>
#include <vector>

#include "QORExport.h"

/// For each vertex of a mesh the triangles around it, in ascending number, all in one pool. Removing a
/// triangle leaves its entries behind, which readers skip because the triangle no longer holds the vertex;
/// they are swept out when half of a row is dead.
class QOR_EXPORT QORPolyTriangleRows {
 public:
  using Triangles = std::vector<std::array<int, 3>>;

  QORPolyTriangleRows(const Triangles& triangles, int nbVertices);

  void AddVertex() { _rows.emplace_back(); }
  void Add(int vertex, int triangle, const Triangles& triangles);
  /// The triangle no longer holds the vertex.
  void Remove(int vertex, const Triangles& triangles);

  /// Triangles around the vertex and perhaps some that no longer hold it.
  std::span<const int> Get(int vertex) const {
    const Row& row = _rows[vertex - 1];
    return {_pool.data() + row.start, static_cast<std::size_t>(row.count)};
  }

 private:
  struct Row {
    std::size_t start = 0;
    int count = 0, capacity = 0, dead = 0;
  };
  void Sweep(int vertex, const Triangles& triangles);

  std::vector<Row> _rows;
  std::vector<int> _pool;
};
