/*
 * Finds what lies next below a piece of the arrangement, along a vertical line given by the corner
 * keys of that piece. FindTriangleBelow goes through the triangles that the line meets and uses
 * FindPieceOf to learn which of their pieces the line crosses. Both return a piece, or -1 if there
 * is none.
 */
#include "PolyBoolean3DPieceLine.h"

#include <algorithm>

namespace Poly::Boolean3D {

PieceLine::PieceLine(const QORPolyMeshArrangement& arrangement, int piece)
    : _arrangement(arrangement),
      _line(arrangement.GetTriangles(), arrangement.GetTree(), arrangement.GetCornerKeys(piece)) {}

int PieceLine::FindPieceOf(int triangle) const {
  using ExactPoint = QORPolyMeshArrangement::ExactPoint;
  // The pieces of a triangle are numbered in a row and end where those of the next triangle begin.
  for (int piece = _arrangement.GetFirstPiece(triangle); piece < _arrangement.GetFirstPiece(triangle + 1);
       ++piece) {
    const auto [a, b, c] = _arrangement.GetPiece(piece).corners;
    // Rounding keeps the order of coordinates, so the box of the rounded corners meets all that the piece
    // meets.
    const QORMathBox box(_arrangement.GetPosition(a), _arrangement.GetPosition(b),
                         _arrangement.GetPosition(c));
    // The box is a cheap test that spares most exact ones.
    if (_line.MayCross(box) && _line.CrossesTriangle(ExactPoint(_arrangement, a), ExactPoint(_arrangement, b),
                                                     ExactPoint(_arrangement, c)))
      return piece;
  }
  return -1;
}

int PieceLine::FindTriangleBelow(int piece) const {
  const MeshArrangement::MeshAccess& triangles = _arrangement.GetTriangles();
  const int above = _arrangement.GetPiece(piece).origin;
  const double top =
      std::max({triangles.Corner(above, 0).z, triangles.Corner(above, 1).z, triangles.Corner(above, 2).z});
  int best = -1;
  _line.CastRayDown(top, [&](int triangle) {
    const bool hasPieces = _arrangement.GetFirstPiece(triangle) < _arrangement.GetFirstPiece(triangle + 1);
    if (!hasPieces || triangle == above || MeshArrangement::StandsUpright(triangles, triangle)) return false;
    if (!_line.CrossesTriangle(triangle) || !_line.IsAbove(above, triangle)) return false;
    // Only a triangle above the best one so far can replace it. The best is kept as a piece, hence
    // the way through its origin.
    if (best >= 0 && !_line.IsAbove(triangle, _arrangement.GetPiece(best).origin)) return false;
    // Where triangles of one plane overlap, only one of them has the piece.
    const int found = FindPieceOf(triangle);
    if (found >= 0) best = found;
    return found >= 0;
  });
  return best;
}

}  // namespace Poly::Boolean3D
