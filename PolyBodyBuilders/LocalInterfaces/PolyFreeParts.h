#pragma once

#include "PolyDisjointSets.h"
#include "PolySegmentedMesh.h"

namespace Poly {

/// Cuts the free triangles of a mesh into parts that end at sharp creases. Needles are in none, and part
/// nothing.
///
/// On a remeshed or scanned surface a crease has gaps: here and there a triangle lies across it and turns just
/// a little on both sides. Therefore two parts only go on in each other if more of the border between them is
/// smooth than sharp. They grow from single triangles, the flattest sides first, so that a gap is the last
/// thing that they meet at.
DisjointSets FindFreeParts(const Poly::Builders::PolySegmentedMesh& mesh);

}  // namespace Poly
