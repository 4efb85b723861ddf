#pragma once

#include "PolyDisjointSets.h"
#include "PolySegmentedMesh.h"

namespace Poly {

/// Cuts the free triangles of a mesh into parts that end at sharp creases. Needles are in none, and part
/// nothing.
///
/// On a remeshed or scanned surface a crease has gaps: here and there triangles lie across it, and the
/// surface turns in several small steps. Therefore two parts only go on in each other if it turns little
/// along all of the border between them, and less yet if both could be faces. They grow from the flattest
/// sides on, so that a gap is the last thing that they meet at.
DisjointSets FindFreeParts(const Poly::Builders::PolySegmentedMesh& mesh);

}  // namespace Poly
