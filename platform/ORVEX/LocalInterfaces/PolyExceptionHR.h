#pragma once

#include "QORResult.h"

namespace Poly {

/// Carries a result code out of the depth of an engine to its run function, which returns the code. Out
/// of a parallel stage the first one is thrown again on the thread that started it.
struct ExceptionHR {
  HRESULT code;
};

/// The only place that throws it. `code` is a failure: one that a call returned, or E_FAIL for a broken
/// expectation.
[[noreturn]] inline void ThrowExceptionHR(HRESULT code) { throw ExceptionHR{code}; }

/// Passes on the failure of a call.
inline void ThrowIfFailed(HRESULT code) {
  if (FAILED(code)) ThrowExceptionHR(code);
}

/// For a call that may find nothing to do: returns true for S_OK and false for S_FALSE. Throws a failure.
inline bool IsDone(HRESULT code) {
  ThrowIfFailed(code);
  return code == S_OK;
}

/// Runs a stage whose steps throw, and returns its code: that of the first failure, else S_OK.
template <class Stage>
HRESULT CodeOf(Stage&& stage) {
  try {
    stage();
    return S_OK;
  } catch (const ExceptionHR& failure) {
    return failure.code;
  }
}

}  // namespace Poly
