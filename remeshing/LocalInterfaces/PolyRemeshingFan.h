#pragma once

#include <span>
#include <vector>

#include "PolyRemeshingGeometry.h"

namespace Poly::Remeshing {

/// The triangles around one vertex of a mesh, in turning order. Triangle k has the corners (centre, ring[k],
/// ring[k + 1]). On the border of the mesh the fan is open and has one ring vertex more than triangles; in a
/// closed fan the last triangle ends at ring[0]. One object serves for many vertices and keeps its memory.
class Fan {
 public:
  /// Returns false when the vertex has no triangle, or when its triangles are not one fan that turns one way.
  bool Read(const QORIPolyMesh& mesh, int centre);
  /// The same, and false on the border, too.
  bool ReadClosed(const QORIPolyMesh& mesh, int centre) { return Read(mesh, centre) && IsClosed(); }

  /// Returns true if the triangles, as they now lie, miss a point by more than `LargestCut` of their bars.
  /// When the centre has come from there, it has cut a bend of the surface.
  bool Leaves(const QORMathPoint& point, const QORIPolyMesh& mesh) const;

  bool IsClosed() const { return ring.size() == triangles.size(); }
  int GetNbNeighbours() const { return static_cast<int>(ring.size()); }
  int GetNbTriangles() const { return static_cast<int>(triangles.size()); }
  /// The same triangles by ascending number.
  const QORRawCollint& GetListedTriangles() const { return _listed; }

  std::vector<int> ring, triangles;

 private:
  /// The side of a triangle that faces the centre.
  struct Side {
    int from, to, triangle;
  };

  QORRawCollint _listed;
  std::vector<Side> _sides;
};

/// Lays the ring of a fan out in the plane, its centre at the origin: a neighbour at the distance r and the
/// accumulated angle t goes to r^a (cos at, sin at), which keeps angles everywhere but at the centre.
class FlatRing {
 public:
  enum Shape {
    FullTurn,    ///< a closed fan, spread to 2 pi
    HalfTurn,    ///< an open fan, spread to pi: the centre lies on the line between its ends
    TrueAngles,  ///< an open fan as it is
  };

  /// Returns false when the fan has no angle or a point does not come out finite.
  bool Flatten(const QORMathPoint& centre, std::span<const QORMathPoint> neighbours, Shape shape);

  /// For an open ring: whether its sides cross the chord between its ends, or the way from the centre to the
  /// middle of that chord.
  bool IsChordCrossed() const;

  /// Cuts the polygon of the places `first` to `last`, going round the end of the ring, into triangles that
  /// turn like the fan, and appends them. Equal places mean the whole ring. Returns false when that is no
  /// simple polygon that turns counter-clockwise.
  bool Triangulate(int first, int last, std::vector<Triple>& triangles) const;

  /// The point with these weights of neighbours k and k + 1; the centre has the rest.
  QORMathPoint2D GetPoint(int k, double weight, double nextWeight) const;
  std::array<QORMathPoint2D, 3> GetCorners(const Triple& places) const {
    return {points[places[0]], points[places[1]], points[places[2]]};
  }

  std::vector<QORMathPoint2D> points;  ///< by place in the ring
  std::vector<double> angles;  ///< accumulated in space, from 0; a closed ring has the total at the end
  double exponent = 1;
};

}  // namespace Poly::Remeshing
