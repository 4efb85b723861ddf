#pragma once

#include <vector>

#include "QORResult.h"

namespace Poly {

/// Lets an array by element number, from 1, reach up to that number; new entries have the zero value. A
/// number that would take another gigabyte at one step is no element's: E_INVALIDARG, as below 1.
template <class Value>
HRESULT GrowTo(std::vector<Value>& values, int number) {
  constexpr std::size_t LargestStep = (std::size_t{1} << 30) / sizeof(Value);
  if (number < 1) return E_INVALIDARG;
  const auto size = static_cast<std::size_t>(number);
  if (size <= values.size()) return S_OK;
  if (size - values.size() > LargestStep) return E_INVALIDARG;
  values.resize(size);
  return S_OK;
}

}  // namespace Poly
