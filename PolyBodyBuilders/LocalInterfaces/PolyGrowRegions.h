#pragma once

#include "PolySegmentedMesh.h"

namespace Poly {

/// Makes regions of the free triangles that lie on one plane, sphere, cylinder or cone.
///
/// From each triangle that is still free, the forms that its neighbourhood suggests are grown as far as they
/// fit, and the largest region stays. A region only counts when it ends where the form does: one that would
/// be larger with a wider tolerance is a piece of something else. Besides, a flat region has to be much
/// larger than the facets beside it, and a curved one has to turn on beside its largest triangle, which is a
/// flat side otherwise.
void GrowRegions(Poly::Builders::PolySegmentedMesh& mesh);

}  // namespace Poly
