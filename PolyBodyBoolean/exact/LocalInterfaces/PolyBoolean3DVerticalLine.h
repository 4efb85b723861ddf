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
  int FindBelow(int piece) const;

 private:
  bool RunsThrough(const Exact::Point& a, const Exact::Point& b, const Exact::Point& c) const;
  int SideOf(const Exact::Point& from, const Exact::Point& to) const;
  int FindPieceOf(int triangle) const;
  int CompareHeights(int triangleA, int triangleB) const;

  const QORPolyMeshArrangement& _arrangement;
  QORPolyMeshArrangement::ExactPoint _p, _q, _r;
};

/// Whether an input triangle looks up, +1, or down, -1; 0 when it stands upright.
int GetSlope(const MeshArrangement::MeshAccess& triangles, int triangle);

}  // namespace Poly::Boolean3D
