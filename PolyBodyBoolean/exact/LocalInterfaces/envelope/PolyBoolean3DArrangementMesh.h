#pragma once

#include <array>
#include <atomic>
#include <span>
#include <utility>
#include <vector>

#include "PolyBoolean3DVertexCells.h"
#include "PolyMeshArrangementVertexKey.h"
#include "PolySegmentedArray.h"
#include "PolyThreadMode.h"
#include "QORIPolyMesh.h"

namespace Poly::MeshArrangement {
struct MeshAccess;
}

namespace Poly::Boolean3D {

/// The triangles of an arrangement, the base, with the pieces that replace those that were cut. Any number of
/// threads may cut triangles and read the mesh at the same time.
///
/// Vertices and triangles of the base come first: vertex v is its point v - 1, triangle t its triangle t - 1.
/// An exact point is one vertex, whoever adds it. The numbers of what was added depend on the threads.
class ArrangementMesh final : public QORPolyMeshBase {
 public:
  using MeshAccess = MeshArrangement::MeshAccess;
  using VertexKey = MeshArrangement::VertexKey;

  /// The base has to live as long as the mesh.
  ArrangementMesh(const MeshAccess& base, ThreadMode mode);

  // ---- as a mesh ----

  using QORPolyMeshBase::GetTriangle;
  /// Also for triangles of the base that were replaced, until they are removed.
  HRESULT GetTriangle(int triangle, int& a, int& b, int& c) const override;
  /// For an added vertex the nearest doubles, which are computed anew each time.
  HRESULT GetVertexPosition(int vertex, QORMathPoint& position) const override;
  int GetMaxVertexIndex() const override { return _fans.Size() - 1; }
  int GetMaxTriangleIndex() const override { return _triangles.Size() - 1; }
  /// An `ArrangementNeighbourhood`.
  zul::SharedPtr<QORIPolySurfaceVertexFacetNeighborhood> GetVertexFacetNeighborhood() const override;

  /// Takes a triangle out of this mesh, not out of the base. Its pieces stay: they cannot be removed. Not
  /// while others use the mesh.
  HRESULT RemoveTriangle(int triangle, bool flag = false) override;

  // ---- cutting ----

  using QORPolyMeshBase::AddVertex;
  /// Returns the vertex at the point that a key names, and adds it if there is none. The box has to hold the
  /// exact point.
  int AddVertex(const VertexKey& key, const QORMathBox& box);
  /// Replaces a triangle of the base by pieces that turn like it and get consecutive numbers. There may be
  /// none. Only once for each triangle.
  void ReplaceTriangle(int triangle, std::span<const std::array<int, 3>> pieces);

  // ---- reading ----

  bool IsBase(int triangle) const { return triangle <= _nbBaseTriangles; }
  /// Returns the triangle from which a piece was cut, and a triangle of the base itself.
  int GetBaseTriangle(int triangle) const { return _triangles[triangle].baseTriangle; }
  /// Returns false for triangles of the base that were replaced.
  bool IsLive(int triangle) const { return !IsBase(triangle) || _replacements[triangle].first == 0; }
  const std::array<int, 3>& GetCorners(int triangle) const { return _triangles[triangle].corners; }
  VertexKey GetVertexKey(int vertex) const {
    return vertex <= _nbBaseVertices ? VertexKey::OfInput(vertex - 1) : _keys[vertex - _nbBaseVertices - 1];
  }
  /// Returns the smallest key under which a vertex was added. It does not depend on the threads, once all of
  /// them have added theirs.
  VertexKey GetSmallestKey(int vertex) const {
    return vertex <= _nbBaseVertices ? VertexKey::OfInput(vertex - 1)
                                     : _smallestKeys[vertex - _nbBaseVertices - 1];
  }
  /// A byte for whoever walks over the mesh.
  char& GetSideByte(int triangle) const { return _triangles[triangle].sideByte; }
  /// The pieces of a triangle of the base, from `first` to before `next`.
  struct Replacement {
    int first = 0, next = 0;  ///< 0: it was not replaced
  };
  const Replacement& GetReplacement(int triangle) const { return _replacements[triangle]; }

  /// Calls `visit` for all triangles around a vertex, also for those that were replaced, or removed: then the
  /// corners are 0.
  template <class Visit>
  void ForEachFacet(int vertex, const Visit& visit) const {
    for (int corner = GetFan(vertex).firstCorner; corner != 0;) {
      const Triangle& triangle = _triangles[corner / 3];
      visit(corner / 3, triangle.corners);
      corner = triangle.nextCorners[corner % 3];
    }
  }
  /// Calls `visit` for the triangles that hold both vertices.
  template <class Visit>
  void ForEachFacetOfBar(int a, int b, const Visit& visit) const {
    if (GetFan(a).nbFacets > GetFan(b).nbFacets) std::swap(a, b);
    ForEachFacet(a, [&](int triangle, const std::array<int, 3>& corners) {
      if (corners[0] == b || corners[1] == b || corners[2] == b) visit(triangle);
    });
  }

 private:
  struct Triangle {
    std::array<int, 3> corners;      ///< 0: it was removed
    std::array<int, 3> nextCorners;  ///< in the fans of the corners
    int baseTriangle;
    char sideByte;
  };
  /// The triangles around a vertex as a list of their corners. Corner k of triangle t is 3 t + k.
  struct alignas(8) Fan {
    int firstCorner;  ///< 0: none
    int nbFacets;
  };

  Fan GetFan(int vertex) const { return std::atomic_ref(_fans[vertex]).load(std::memory_order_acquire); }
  void SetTriangle(int number, const std::array<int, 3>& corners, int baseTriangle);

  const MeshAccess& _base;
  const int _nbBaseVertices, _nbBaseTriangles;
  SegmentedArray<Triangle> _triangles;      ///< by number
  SegmentedArray<Fan> _fans;                ///< by vertex
  SegmentedArray<VertexKey> _keys;          ///< by added vertex: the first one
  SegmentedArray<VertexKey> _smallestKeys;  ///< by added vertex; guarded by the cells
  std::vector<Replacement> _replacements;   ///< by triangle of the base
  VertexCells _cells;                       ///< with the added vertices
};

}  // namespace Poly::Boolean3D
