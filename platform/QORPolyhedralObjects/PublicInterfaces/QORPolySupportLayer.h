#pragma once

#include <vector>

#include "PolyGrowTo.h"
#include "QORPolyRefCounted.h"
#include "QORResult.h"

/// A whole number for each triangle of a mesh, or for each of its bars: where it comes from. 0 until one is
/// set.
class QOR_EXPORT QORPolySupportLayer final : public QORPolyRefCounted {
 public:
  int Get(int element) const {
    return element >= 1 && static_cast<std::size_t>(element) <= _supports.size() ? _supports[element - 1] : 0;
  }
  HRESULT Set(int element, int support) {
    if (const HRESULT result = Poly::GrowTo(_supports, element); FAILED(result)) return result;
    _supports[element - 1] = support;
    return S_OK;
  }

 private:
  std::vector<int> _supports;
};
using QORPolySurfaceFacetSupportLayer = QORPolySupportLayer;
using QORPolyBarsBarSupportLayer = QORPolySupportLayer;
