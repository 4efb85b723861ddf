#pragma once

#include "PolySegmentedMesh.h"

namespace Poly {

/// Makes regions of the free triangles that lie on one plane, sphere, cylinder or cone.
///
/// From each triangle that is still free, the forms that its neighbourhood suggests are grown as far as they
/// fit, and the largest region stays. A region only counts when its points lie much closer to the form than
/// they need to: one that ends where the tolerance is used up is a piece of something else.
void GrowRegions(Poly::Builders::PolySegmentedMesh& mesh);

}  // namespace Poly
