#pragma once

#include "QORPolyBody.h"

class QORMathTransformation;

namespace Poly::FPOffset {

/// Returns the body, where its transformation puts it, with closed shells that look outwards and neither
/// touch nor overlap each other. Null if it is so already, or if it has volumes. Open surfaces stay as they
/// are. Throws `ExceptionHR`.
zul::SharedPtr<QORPolyBody> UniteSolids(const QORPolyBody& body, const QORMathTransformation* transformation);

}  // namespace Poly::FPOffset
