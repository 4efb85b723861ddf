#pragma once

#include "QORExport.h"

/// What the booleans of the library can be asked for.
struct QOR_EXPORT QORPolyBoolean {
  enum BooleanOperation {
    eBooleanNone = 0,  ///< cut the operands along each other and keep everything
    eBooleanUnion = 1,
    eBooleanIntersection = 2,
    eBooleanSubtraction = 3,  ///< the first operand without the second
    eBooleanSymmetricDifference = 4
  };
};
