#pragma once

#include <vector>

#include "PolyThreadMode.h"

namespace Poly::MeshArrangement {

class ContactGraph;
class TriangleTree;
struct MeshAccess;

/// Marks triangles that lie inside a closed surface without touching it. Whatever the other triangles are,
/// nothing gets to these from outside, so an envelope can do without them. Triangles that only several
/// surfaces hide together are not found. The result is empty if there can be none.
std::vector<char> FindEnclosedTriangles(const MeshAccess& mesh, const TriangleTree& tree,
                                        const ContactGraph& contacts, ThreadMode mode);

}  // namespace Poly::MeshArrangement
