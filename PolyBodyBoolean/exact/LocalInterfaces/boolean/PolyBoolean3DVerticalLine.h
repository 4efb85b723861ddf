#pragma once

#include "QORPolyMeshArrangement.h"

namespace Poly::Boolean3D {

/// A vertical line through the inside of a piece, as close to its first corner as one likes: it stands at
/// P + e (Q - P) + e^2 (R - P) for the corners P, Q, R and an e that is smaller than everything else. So it
/// never runs through a corner or an edge, and exact signs answer all questions about it.
class VerticalLine {
 public:
  /// The piece must not stand upright.
  VerticalLine(const QORPolyMeshArrangement& arrangement, int piece);

  /// The next piece on the line under this one, or -1. The line has to run through the given piece.
  int FindTriangleBelow(int piece) const;

 private:
  bool RayCrossesTriangle(const Exact::Point& a, const Exact::Point& b, const Exact::Point& c) const;
  int EdgeSideOfSegment(const Exact::Point& from, const Exact::Point& to) const;
  /// The piece of an input triangle through which the line runs, or -1.
  int FindPieceOf(int triangle) const;
  /// Whether the line meets the plane of the first input triangle above that of the second.
  bool IsAboveAlongRay(int triangleA, int triangleB) const;
  template <class Visit>
  void CastRayDown(double top, const Visit& visit) const;

  const QORPolyMeshArrangement& _arrangement;
  QORPolyMeshArrangement::ExactPoint _p, _q, _r;
};

/// Whether the normal of an input triangle is horizontal, and whether it points down.
bool StandsUpright(const MeshArrangement::MeshAccess& triangles, int triangle);
bool FacesDown(const MeshArrangement::MeshAccess& triangles, int triangle);

}  // namespace Poly::Boolean3D
