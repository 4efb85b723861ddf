#pragma once

#include <new>
#include <stdexcept>

#include "QORResult.h"

/// Error context of operations that answer with a code alone: running out of memory becomes one. Any other
/// exception comes from the caller's own functions and passes.
class ZULTkCompatCtx {
 public:
  template <class Work>
  static HRESULT Run(const Work& work) {
    try {
      return work();
    } catch (const std::bad_alloc&) {
      return E_OUTOFMEMORY;
    } catch (const std::length_error&) {  // longer than a container can be
      return E_OUTOFMEMORY;
    }
  }
};
