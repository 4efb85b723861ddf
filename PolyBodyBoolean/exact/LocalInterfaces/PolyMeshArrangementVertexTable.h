#pragma once

#include <array>
#include <mutex>
#include <unordered_map>

#include "PolyExactPoint.h"
#include "PolyMeshArrangementVertexName.h"
#include "QORSharedPtr.h"

namespace Poly::MeshArrangement {

struct MeshAccess;

/// The vertices of an arrangement by name, each made when a triangle first meets it. All threads share one
/// table, so that an exact point stands in memory once and what was computed about it serves everyone.
class VertexTable {
 public:
  struct Vertex {
    VertexName name;
    zul::SharedPtr<const Exact::Point> point;
    int number = -1;  ///< in the arrangement; new vertices get theirs when all triangles are cut
  };

  explicit VertexTable(const MeshAccess& triangles) : _triangles(triangles) {}

  /// Stays at its address.
  Vertex& Find(const VertexName& name);

 private:
  zul::SharedPtr<const Exact::Point> MakePoint(const VertexName& name) const;

  struct Hash {
    std::size_t operator()(const VertexName& name) const { return name.GetHash(); }
  };
  struct Shard {
    std::mutex mutex;
    std::unordered_map<VertexName, Vertex, Hash> vertices;
  };
  const MeshAccess& _triangles;
  std::array<Shard, 256> _shards;
};

}  // namespace Poly::MeshArrangement
