#pragma once

#include <array>
#include <span>

#include "JoinedMesh.h"
#include "QORPolyMeshPointDef.h"

/// A point on the surface: on a vertex, on a side or inside a triangle of the graph.
struct GeodesicPathPoint {
  std::array<int, 3> vertices{};  ///< 0: slot not used
  std::array<double, 3> weights{1, 0, 0};
  QORMathPoint position;

  bool IsAtVertex(int vertex) const { return vertices[0] == vertex && vertices[1] == 0; }
};

namespace Poly::Measures {

/// A point of a triangle that is laid out flat along one of its sides.
struct GeodesicFlatPoint {
  double x;  ///< along the side, from its start
  double y;  ///< away from the side
};

}  // namespace Poly::Measures

/// The triangles of a body as one surface to walk on: a point that faces share is one vertex.
///
/// Vertices count from 1, triangles and sides from 0. Side 3t+k of triangle t runs from its corner k to the
/// next one, counter-clockwise, so the triangle lies on its left. Any number of triangles may meet at a bar:
/// a way can go on from each of them into each other one. Their sides there may run either way.
class GeodesicMeshGraph {
 public:
  /// E_FAIL for a body without triangles.
  HRESULT Build(const QORPolyBody& body);

  int GetNbVertices() const { return static_cast<int>(_positions.size()); }
  int GetNbTriangles() const { return static_cast<int>(_corners.size() / 3); }
  const QORMathPoint& Position(int vertex) const { return _positions[vertex - 1]; }

  static int Next(int side) { return side % 3 == 2 ? side - 2 : side + 1; }
  static int Previous(int side) { return side % 3 == 0 ? side + 2 : side - 1; }
  int From(int side) const { return _corners[side]; }
  int To(int side) const { return _corners[Next(side)]; }
  int Apex(int side) const { return _corners[Previous(side)]; }  ///< the triangle's third corner
  /// Returns the next side on the same bar. From the last one it leads back to the first, so that a side on
  /// the border gives itself.
  int Around(int side) const { return _around[side]; }
  bool IsBorder(int side) const { return _around[side] == side; }
  /// Returns true if just two triangles meet at the side.
  bool IsPlain(int side) const { return !IsBorder(side) && _around[_around[side]] == side; }
  /// Returns where a place on a side lies on another side of the same bar.
  double GetPlace(double t, int side, int other) const { return From(side) == From(other) ? t : 1 - t; }
  bool Touches(int side, int vertex) const { return From(side) == vertex || To(side) == vertex; }
  double GetLength(int side) const { return Position(From(side)).DistanceTo(Position(To(side))); }
  /// Returns the angle between a side and the way from its start to a point.
  double GetAngle(int side, const QORMathPoint& point) const {
    return (Position(To(side)) - Position(From(side))).GetAngleTo(point - Position(From(side)));
  }
  double GetCornerAngle(int side) const { return GetAngle(side, Position(Apex(side))); }
  /// Lays a point out flat beside a side. If the side has no length, the point comes to lie straight away
  /// from it.
  Poly::Measures::GeodesicFlatPoint LayOut(int side, const QORMathPoint& point) const {
    const QORMathVector along = Position(To(side)) - Position(From(side)), way = point - Position(From(side));
    const double length = along.Norm();
    if (!(length > 0)) return {0, way.Norm()};
    return {along * way / length, (along ^ way).Norm() / length};
  }
  QORMathPoint GetPoint(int side, double t) const {
    return Position(From(side)) * (1 - t) + Position(To(side)) * t;
  }
  /// Returns the sides that start at the vertex, one for each triangle there. Of triangles on the same
  /// corners only the first one counts.
  std::span<const int> GetSidesFrom(int vertex) const {
    return {_sides.data() + _firstSide[vertex - 1], _sides.data() + _firstSide[vertex]};
  }

  /// Returns the other ends of all sides at the vertex, each once.
  std::span<const int> GetNeighbours(int vertex) const {
    return {_neighbours.data() + _firstNeighbour[vertex - 1], _neighbours.data() + _firstNeighbour[vertex]};
  }

  /// Returns true if a way over the surface leads from one vertex to the other.
  bool AreConnected(int a, int b) const { return _pieces[a - 1] == _pieces[b - 1]; }

  /// Returns the graph's vertex for a vertex of a face's mesh, or 0 if no triangle is there.
  int GraphVertexOf(const QORPolyFace& face, int meshVertex) const;
  /// Returns true if all vertices of the point are ends of the side.
  bool IsOnSide(const GeodesicPathPoint& point, int side) const;
  /// Calls `visit(side)` for each triangle that the point lies on, until it answers true. The side starts at
  /// the point's first vertex.
  template <class Visit>
  bool VisitTriangles(const GeodesicPathPoint& point, const Visit& visit) const {
    for (const int side : GetSidesFrom(point.vertices[0]))
      if (IsOnTriangle(point, side / 3) && visit(side)) return true;
    return false;
  }
  bool IsOnTriangle(const GeodesicPathPoint& point, int triangle) const;

  QORPolyFace* GetFace(int triangle) const;
  /// Returns the point in the numbers of the mesh that the triangle comes from.
  QORPolyMeshPointDef GetMeshPoint(const GeodesicPathPoint& point, int triangle) const;

 private:
  void FindSides();
  void FindNeighbours();
  void FindPieces();
  /// The number of a corner of the triangle in the mesh of its face.
  int MeshVertexOf(int triangle, int vertex) const;

  Poly::Bodies::JoinedMesh _joined;  ///< only its tables of vertices
  std::vector<QORMathPoint> _positions;
  std::vector<int> _corners, _around;             ///< by side
  std::vector<int> _firstSide, _sides;            ///< sides by the vertex where they start
  std::vector<int> _firstNeighbour, _neighbours;  ///< by vertex
  std::vector<int> _pieces;                       ///< by vertex, the first one that is connected to it
  std::vector<int> _meshTriangles;                ///< by triangle, its number in the mesh of its face
  std::vector<QORPolyFace*> _faces;               ///< those with triangles, in the body's order
  std::vector<int> _firstTriangleOfFace;          ///< for each of them
};
