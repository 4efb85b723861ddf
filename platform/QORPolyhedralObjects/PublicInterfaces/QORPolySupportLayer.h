#pragma once

#include <vector>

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
    if (element < 1) return E_INVALIDARG;
    if (static_cast<std::size_t>(element) > _supports.size()) _supports.resize(element);
    _supports[element - 1] = support;
    return S_OK;
  }

 private:
  std::vector<int> _supports;
};
using QORPolySurfaceFacetSupportLayer = QORPolySupportLayer;
using QORPolyBarsBarSupportLayer = QORPolySupportLayer;
