#pragma once

#include <utility>
#include <vector>

#include "PolyBoolean3DBoundary.h"
#include "PolyBoolean3DRoundedPoints.h"

namespace Poly::Boolean3D {

/// Takes out what the cutting of triangles leaves behind but the shape does not need: edges, triangles, fins
/// and cracks about as thin as the rounding, and points in the middle of flat places and straight edges.
///
/// Rounding may turn tiny triangles over, so that the surface crosses itself there, and it leaves a face that
/// was cut a hair beside the one that it came from. The next operation would cut all that into still smaller
/// pieces, and so on without end: after ten steps there would be more of them than of all others.
///
/// The surface stays closed, and the corners of triangles that nobody cut stay. It moves only where points
/// were rounded, along the axes in which they were, and by a few units in the last place: of a double, or of
/// the file that has folded an operand. There it may go on crossing itself as deep as the operand did. To
/// keep all that would cross helps nobody, since the next file folds it again, and lets chains of booleans
/// grow.
void Simplify(Boundary& boundary, const QORPolyMeshArrangement& arrangement, const Positions& positions,
              ThreadMode mode);

/// A rounded surface of faces, near the triangles that were cut.
struct CutSurface {
  using Point = RoundedPoint;
  std::vector<Point> points;  ///< no two equal
  std::vector<Corners> corners;
  std::vector<QORMathVector> directions;  ///< by triangle: the unit normal that it had before rounding
  std::vector<int> faces;                 ///< by triangle: a number for its face
  /// The points, all of them ends, of edges that lie within one face: the lower number first, in ascending
  /// order.
  std::vector<std::pair<int, int>> innerEdges;
};

/// Does the same for a surface whose faces and edges are known already, and keeps all of them: a triangle
/// stays in its face, and a point on an edge leaves it only along that edge. Returns for each point the one
/// onto which it has gone, or itself. Triangles that are gone have two equal corners.
std::vector<int> SimplifyWithinFaces(CutSurface& surface, ThreadMode mode);

}  // namespace Poly::Boolean3D
