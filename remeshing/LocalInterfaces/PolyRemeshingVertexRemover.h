#pragma once

#include <array>
#include <limits>
#include <span>
#include <vector>

#include "PolyRemeshingBorder.h"
#include "PolyRemeshingFan.h"
#include "PolyRemeshingMapMesh.h"

namespace Poly::Remeshing {

/// Removes single vertices from a base mesh, and carries the vertices of the input along that lie in the
/// triangles which go (the *tracked* vertices). The ring of the vertex is laid flat and cut into new
/// triangles there; each tracked vertex keeps its place in that plane. This is the scheme of multiresolution
/// adaptive parametrisation.
class VertexRemover {
 public:
  /// The map mesh has the numbers of the base mesh as that is now. Bars around which that turns by the angle
  /// or more are creases: they become longer, but stay, and so do the corners where they meet or bend so far.
  VertexRemover(QORIPolyMesh& base, MapMesh& map, int levelOfSubdivisibility, double leastCrease);

  /// No new triangle gets a longer side than this, unless one around the vertex has such a side already.
  /// There is no limit at first.
  void SetLongestSide(double length) { _longestSide = length; }

  /// Returns false, with nothing changed, when the vertex has to stay.
  bool ReTriangulationUnderVertex(int vertex);

 private:
  /// A tracked vertex that is being moved into one of the new triangles.
  struct Move {
    int vertex;
    int triangle;  ///< its place in the fan at first, then among the new triangles
    QORMathPoint before;
  };

  void FindCreases();
  bool CutRing();
  bool IsAlongCrease(const QORMathPoint& point, double& share) const;
  bool StaysEven() const;
  bool FitsMesh();
  bool FitsSide(const Triple& places, int side);
  bool CanFollowBorder(int a, int b, int c);
  bool MoveTrackedVertices();
  QORMathPoint2D ComputeConformalPoint(int triangle, const QORMathPoint& point) const;
  QORMathPoint LocatePointInPlane(const QORMathPoint2D& point, int& triangle) const;
  void Commit();
  void Track(int vertex, int triangle);

  QORIPolyMesh& _base;
  MapMesh& _map;
  const int _level;
  const Border _border;  ///< of the input
  const double _leastCrease;
  /// By vertex: its neighbours along a crease. A corner has itself there, and others have zeros.
  std::vector<std::array<int, 2>> _creases;
  double _longestSide = std::numeric_limits<double>::infinity();
  // The tracked vertices of each triangle of the base mesh, as a linked list that ends with 0.
  std::vector<int> _firstTracked, _nextTracked;

  // One attempt.
  int _vertex = 0;
  QORMathPoint _centre;
  Fan _fan;
  std::vector<QORMathPoint> _neighbours;
  FlatRing _flat;
  int _creasePlaces[2] = {};       ///< in the ring; equal when no crease runs through the vertex
  std::vector<Triple> _triangles;  ///< the new ones, as places in the ring
  std::vector<Move> _moves;
  QORRawCollint _found;
};

/// Whether a stretch of the border, from corner 0 to corner 1 of a triangle, can be halved so many times with
/// each half staying in the lower part of its half of the triangle.
bool IsSubdivisible(std::span<const QORMathPoint> stretch, const Corners& triangle, int nbLevels);

}  // namespace Poly::Remeshing
