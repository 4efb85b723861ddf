#pragma once

#include "HoleRims.h"

namespace Poly::Holes {

/// Closes a hole on the vertices of its rim, without new ones: a flat rim by a lid, any other by the patch
/// that bends least. Returns none if there is no such patch.
Patch SpanRim(const OpenSurface& surface, const HoleRim& rim);

/// Returns the wall that begins at one rim and ends at the other, and bends least.
Patch SpanWall(const OpenSurface& surface, const HoleRim& rim, const HoleRim& end);

/// Joins an inner patch to an outer one if the two lie on each other somewhere and face opposite ways: there
/// both give way. Where a face is missing around a bore, the lid over the bore lies so on the lid over all,
/// and the ring between them is left. `length` is that of the outer rim.
bool MergePatches(const OpenSurface& surface, const Patch& inner, Patch& outer, double length);

/// Whether each triangle continues another one, or the surface beside the patch, and the patch leaves the
/// faces that it has to leave. Otherwise the rim does not tell what is missing.
bool IsTold(const OpenSurface& surface, const Patch& patch);

}  // namespace Poly::Holes
