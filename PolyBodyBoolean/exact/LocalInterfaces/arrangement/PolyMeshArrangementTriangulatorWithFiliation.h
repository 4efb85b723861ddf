#pragma once

#include <array>
#include <functional>
#include <iosfwd>
#include <span>
#include <utility>
#include <vector>

#include "PolyExactPoint.h"
#include "PolyMeshIntersection64.h"
#include "PolyThreadMode.h"
#include "PolyWindingPair.h"

class QORIPolyMesh;

namespace Poly::MeshArrangement {

/// Cuts the triangles of a mesh along intersections that the caller has found, and tells where everything
/// comes from: for each triangle the new ones that make it up, for each vertex the elements of the mesh on
/// which it lies, its filiation. The mesh is not changed.
///
/// Triangles and vertices have their numbers in the mesh; new vertices follow the highest of those, ordered
/// by their filiations (the shorter first). Vertices that are the same exact point are one, with the smallest
/// number that the mesh has for it. Nothing depends on the number of threads. Failures are thrown as
/// ExceptionHR.
class TriangulatorWithFiliation {
 public:
  using Segment = std::pair<MeshIntersection64, MeshIntersection64>;
  /// It turns like the triangle that it is part of.
  struct Record {
    std::array<int, 3> vertices;
    WindingPair winding;  ///< first: how many triangles of the coplanar group lie on it
  };
  /// Ascending: for each triangle that was cut there the lowest element that holds the point. Vertices are
  /// told by their own numbers, edges by the smallest triangle around them.
  using Filiation = std::span<const MeshElement32>;

  /// A point names the lowest element (corner, edge or inside) of each of the two triangles that meet in it;
  /// both ends of a segment name the same two. Entry t - 1 of `groups` is the smallest triangle of those that
  /// are cut together with t, because they overlap in one plane; t when there are none, 0 to pass over t and
  /// all that names it. Nothing is copied: all has to live until `Triangulate` returns.
  TriangulatorWithFiliation(const QORIPolyMesh& mesh, std::span<const MeshIntersection64> points,
                            std::span<const Segment> segments, std::span<const int> groups,
                            ThreadMode mode = AllThreads)
      : _mesh(mesh), _points(points), _segments(segments), _groups(groups), _mode(mode) {}

  /// Cuts every triangle that a point or a segment names or that has others in its group. E_INVALIDARG for
  /// records or groups that do not fit the mesh, E_FAIL for such a triangle without area. `timing` receives a
  /// line; null: none. All that follows is for afterwards.
  void Triangulate(std::ostream* timing = nullptr);

  int GetNbInputTriangles() const { return static_cast<int>(_records.size()); }
  /// Empty for a triangle that was not cut. Triangles that overlap have the same ones where they do.
  std::span<const Record> GetRecords(int triangle) const;

  int GetLastVertexId() const { return _lastInputVertex + static_cast<int>(_newPoints.size()); }
  /// Without caches; E_FAIL for a vertex that is not new.
  const zul::SharedPtr<Exact::Point>& GetNewVertexPoint(int vertex) const;
  /// E_FAIL for a vertex that no record uses.
  Filiation GetVertexFiliation(int vertex) const;  // spare
  /// All that the records use, ascending.
  void ForEachVertexFiliation(const std::function<void(int vertex, Filiation)>& visit) const;

 private:
  const QORIPolyMesh& _mesh;
  std::span<const MeshIntersection64> _points;
  std::span<const Segment> _segments;
  std::span<const int> _groups;
  ThreadMode _mode;

  int _lastInputVertex = 0;
  std::vector<std::vector<Record>> _records;            ///< by triangle, from 0
  std::vector<std::vector<MeshElement32>> _filiations;  ///< by vertex, from 0
  std::vector<zul::SharedPtr<Exact::Point>> _newPoints;
};

}  // namespace Poly::MeshArrangement
