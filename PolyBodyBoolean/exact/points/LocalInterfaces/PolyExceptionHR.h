#pragma once

#include "QORResult.h"

namespace Poly {

/// Carries a result code out of the depth of an engine to its run function, which returns the code. Worker
/// tasks catch it themselves and leave the code to the thread that started them.
struct ExceptionHR {
  HRESULT code;
};

/// The only place that throws it. `code` is a failure: one that a call returned, or E_FAIL for a broken
/// expectation.
[[noreturn]] inline void ThrowExceptionHR(HRESULT code) { throw ExceptionHR{code}; }

}  // namespace Poly
