#pragma once

#include "PolyBoolean3DBoundary.h"

namespace Poly::Boolean3D {

/// Takes out what the cutting of triangles leaves behind but the shape does not need: edges and triangles
/// about as small as the rounding, and points in the middle of flat places and straight edges.
///
/// Rounding may turn tiny triangles over, so that the surface crosses itself there; and where faces of both
/// operands lie in one plane, each is cut along the triangles of the other. The next operation would cut all
/// that into still smaller pieces, and so on without end.
///
/// The surface stays closed, and the corners of triangles that nobody cut stay. It moves only where points
/// were rounded, along the axes in which they were, and by a few units in the last place.
void Simplify(Boundary& boundary, const QORPolyMeshArrangement& arrangement, ThreadMode mode);

}  // namespace Poly::Boolean3D
