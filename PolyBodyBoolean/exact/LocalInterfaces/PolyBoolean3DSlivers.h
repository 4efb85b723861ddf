#pragma once

#include "PolyBoolean3DBoundary.h"

namespace Poly::Boolean3D {

/// Takes out edges and triangles that are about as small as the rounding of new points.
///
/// Rounding may turn such a triangle over, so that the surface crosses itself there; the next operation would
/// cut the fold into still smaller pieces, and so on without end. Only triangles with a new point are looked
/// at, the surface moves by no more than a few units in the last place, and it stays closed.
void RemoveSlivers(Boundary& boundary, const std::vector<bool>& isNewPoint);

}  // namespace Poly::Boolean3D
