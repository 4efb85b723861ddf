#pragma once

#include <vector>

#include "PolyMeshArrangementContact.h"
#include "PolyThreadMode.h"

namespace Poly::MeshArrangement {

class IntersectionSearch;
class TriangleTree;
struct MeshAccess;

/// The triangles that can be reached from outside, with those that lie on them, and how they meet each other.
/// An envelope can do without all others, whatever hides them: one closed surface, several together, or other
/// parts of their own. Upright sheets that enclose nothing may be missing.
struct OuterTriangles {
  std::vector<char> isHidden;  ///< by triangle: it is none of these
  std::vector<Contact> contacts;
};

/// Spreads the exterior over the surface and cuts triangles only where it arrives. The work grows with the
/// outer triangles, but each of them costs more than in an arrangement of all.
OuterTriangles FindOuterTriangles(const MeshAccess& mesh, const TriangleTree& tree,
                                  const IntersectionSearch& search, ThreadMode mode);

/// Estimates from a few triangles whether so many of all contacts are hidden that the above pays.
bool DoOuterTrianglesPay(const MeshAccess& mesh, const TriangleTree& tree, const IntersectionSearch& search);

}  // namespace Poly::MeshArrangement
