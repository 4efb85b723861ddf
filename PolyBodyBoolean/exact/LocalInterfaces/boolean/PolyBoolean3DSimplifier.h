#pragma once

#include "PolyBoolean3DBoundary.h"
#include "PolyBoolean3DFileFolds.h"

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
/// the file that has folded an operand.
void Simplify(Boundary& boundary, const QORPolyMeshArrangement& arrangement, const Positions& positions,
              ThreadMode mode);

}  // namespace Poly::Boolean3D
