#pragma once

#include <vector>

#include "PolyMeshArrangementPiece.h"
#include "PolyMeshArrangementVertexKey.h"
#include "PolyThreadMode.h"

namespace Poly::MeshArrangement {

class IntersectionSearch;
class TriangleTree;
struct MeshAccess;

/// The triangles of an arrangement that part the exterior from all else.
struct OuterTriangles {
  std::vector<Piece> pieces;    ///< by ascending origin; corners are input points or, after these, new ones
  std::vector<VertexKey> keys;  ///< of the new points
};

/// Spreads the exterior over the surface and cuts triangles only where it arrives. The work grows with the
/// triangles that can be reached from outside, but each of them costs more than in an arrangement of all.
OuterTriangles FindOuterTriangles(const MeshAccess& mesh, const TriangleTree& tree,
                                  const IntersectionSearch& search, ThreadMode mode);

/// Estimates from a few triangles whether so many of all contacts are hidden that the above pays.
bool DoOuterTrianglesPay(const MeshAccess& mesh, const TriangleTree& tree, const IntersectionSearch& search);

}  // namespace Poly::MeshArrangement
