#pragma once

#include "QORPolyEdge.h"
#include "QORResult.h"

namespace Poly {

/// Length of the edge's curve; 0 without one.
QOR_EXPORT HRESULT GetLength(const QORPolyEdge& edge, double& length);

}  // namespace Poly
