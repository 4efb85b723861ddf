#pragma once

#include "PolyRemeshingFan.h"

/// The surroundings of one vertex of a mesh: its ring in order and laid flat, how sharp it is, and whether it
/// may be removed. Whoever edits the mesh around it calls `Reset`. Spare: for those who remove the vertices
/// of a plain mesh themselves. The library's own decimation stands on `VertexRemover`.
class QORMeshStar {
 public:
  enum State { Absent = 0, Free = 1, Blocked = 2 };

  /// With `checkSharpness` a vertex is blocked when the largest angle between the normals of its triangles
  /// exceeds `maxSharpness`, or exceeds the smallest by more than `maxSpread`; both in radians. The mesh is
  /// not owned.
  QORMeshStar(int vertex, const QORIPolyMesh* mesh, int tag, bool checkSharpness, double maxSharpness,
              double maxSpread);
  void Reset(int vertex, const QORIPolyMesh* mesh, int tag, bool checkSharpness, double maxSharpness,
             double maxSpread) {
    *this = QORMeshStar(vertex, mesh, tag, checkSharpness, maxSharpness, maxSpread);
  }

  /// Lays the ring flat, where its vertices are now, and returns `isMapValid`.
  bool ComputePlanarMap();
  /// Returns how many triangles on the bar pq do not belong to the star.
  int CountOutsideTriangles(int p, int q) const;
  /// Whether these triangles, in place of the star's, leave at most two triangles on each of their bars.
  bool AcceptsTriangles(std::span<const Poly::Remeshing::Triple> triangles) const;

  int state = Absent;  ///< a State, or a value of the caller's own
  int vertex, tag;     ///< the tag is the caller's
  const QORIPolyMesh* mesh;
  QORMathPoint centre;
  Poly::Remeshing::Fan fan;        ///< a vertex whose triangles are not one fan is blocked
  Poly::Remeshing::FlatRing flat;  ///< an open ring keeps its true angles
  bool isMapValid = false;         ///< the flat ring is a polygon that can be cut into triangles
  double weight = 1e16;            ///< small for small and badly shaped stars, which should go first
  QORMathVector normal;
  double minNormalAngle = 1e8, maxNormalAngle = -1e7;

 private:
  void Measure();
  bool IsBorderCorner() const;
};
