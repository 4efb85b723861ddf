#pragma once

#include <array>
#include <vector>

#include "QORMathPoint.h"
#include "QORPolyMeshPointDef.h"
#include "QORRawColl.h"
#include "QORResult.h"

class QORIPolyMesh;
class QORTolerance;

namespace Poly::MeshCurves {

/// Where a point lies on the mesh.
struct PointLocation {
  QORMathPoint position;
  std::array<int, 3> vertices = {};  ///< those that carry it, then zeros: one, the two of a bar, or three
  int triangle = 0;                  ///< one that has them all

  int GetNbVertices() const { return (vertices[0] != 0) + (vertices[1] != 0) + (vertices[2] != 0); }
};

/// Returns where the line from `from` through `to` crosses the bar, in their common plane. A crossing beyond
/// an end of the bar is brought a twentieth inside it, which sets the flag.
QORMathPoint CrossBar(const QORMathPoint& from, const QORMathPoint& to, const QORMathPoint& first,
                      const QORMathPoint& second, bool& isClamped);
QORMathPoint ProjectOnTrianglePlane(const QORMathPoint& point, const QORMathPoint& a, const QORMathPoint& b,
                                    const QORMathPoint& c);

/// Moves points over a mesh, and translates between their locations and their definitions. One thread at a
/// time.
class Walker {
 public:
  Walker(const QORIPolyMesh& mesh, const QORTolerance& tolerance);

  /// Gives the definition a triangle and all three vertices of it. E_FAIL when the mesh has no such place.
  HRESULT RedefineMeshPoint(QORPolyMeshPointDef& point) const;
  /// Puts a point onto the vertex, or else the bar, of its triangle that is nearer than the resolution. The
  /// splitter takes the two for one place, and would lose a curve that goes back and forth between them.
  void ApproximateMeshPoint(QORPolyMeshPointDef& point) const;
  /// The definition has to be one that can be completed.
  PointLocation Locate(QORPolyMeshPointDef point) const;
  QORPolyMeshPointDef Define(const PointLocation& location) const;
  /// The distance through space, not over the mesh.
  double MeshPointDistance(const QORPolyMeshPointDef& first, const QORPolyMeshPointDef& second) const;

  /// A triangle that has all these vertices, zeros apart; 0 when there is none.
  int FindTriangle(const std::array<int, 3>& vertices) const;
  std::vector<int> FindTriangles(const std::array<int, 3>& vertices) const;  ///< all of them
  bool IsBoundaryBar(int a, int b) const;
  bool IsOnBoundary(const PointLocation& location) const;
  /// The mean of the unit normals of the triangles that hold the point.
  QORMathVector ComputeNormal(const PointLocation& location) const;

  /// Walks towards a target beside the mesh, from element to element, until a move is no longer than `stop`.
  void StrongProjection(PointLocation& location, const QORMathPoint& target, double stop) const;
  /// The same for a point on the boundary of the mesh, which it does not leave.
  void SlideAlongBoundary(PointLocation& location, const QORMathPoint& target, double stop) const;

  QORMathPoint At(int vertex) const;

 private:
  /// The target in the plane of three vertices.
  struct Shadow {
    QORMathPoint point;
    double a, b, c;  ///< its weights
  };
  Shadow Project(const QORMathPoint& target, int a, int b, int c) const;
  const QORRawCollint& GetTriangles(int a, int b) const;
  std::array<int, 3> GetCornersFrom(int triangle, int vertex) const;
  void CrossTo(PointLocation& location, const QORMathPoint& to, int a, int b) const;
  void SlideTo(PointLocation& location, int a, int b, double t) const;
  void SlideTowards(PointLocation& location, const QORMathPoint& target, int a, int b) const;

  void MoveFromFacet(PointLocation& location, const QORMathPoint& target) const;
  void MoveFromBar(PointLocation& location, const QORMathPoint& target) const;
  void MoveFromVertex(PointLocation& location, const QORMathPoint& target) const;
  void SlideFromVertex(PointLocation& location, const QORMathPoint& target, bool staysOnBoundary) const;

  const QORIPolyMesh& _mesh;
  const double _resolution;
  const double _moveTolerance;  ///< moves that are shorter do not count
  mutable QORRawCollint _triangles;
};

}  // namespace Poly::MeshCurves
