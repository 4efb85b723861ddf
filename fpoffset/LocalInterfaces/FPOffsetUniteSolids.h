#pragma once

#include "QORMathVector.h"
#include "QORPolyBody.h"

namespace Poly::FPOffset {

/// Returns the body, shifted, with closed shells that look outwards and neither touch nor overlap each other.
/// Null if it is so already, or if it has volumes. Open surfaces stay as they are, and so does what is
/// thinner than the tolerance of the union, if the body `grows`. Throws `ExceptionHR`.
///
/// Unite solids before they are turned, since their common walls lie on each other then, and not only nearly
/// so, and near the origin, where the result is rounded least.
zul::SharedPtr<QORPolyBody> UniteSolids(const QORPolyBody& body, const QORMathVector& shift, bool grows);

}  // namespace Poly::FPOffset
