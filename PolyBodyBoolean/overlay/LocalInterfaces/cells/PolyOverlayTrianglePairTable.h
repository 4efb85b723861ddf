/*
 * Stores two independent numbers side by side for each triangle; the public accessors only choose
 * index 0 or 1, and one shared read and one shared write do the checking.
 */
#pragma once

#include <array>

#include "PolyOverlayTriangleValueTable.h"

namespace PolyOverlay {

/// Two numbers for each triangle of a face, 0 at first. E_INVALIDARG for a triangle that is not known.
class TrianglePairTable : public TriangleValueTable<std::array<unsigned, 2>> {
 public:
  using TriangleValueTable::TriangleValueTable;

  HRESULT GetFirst(int triangle, unsigned& value) const { return Read(triangle, 0, value); }
  HRESULT GetSecond(int triangle, unsigned& value) const { return Read(triangle, 1, value); }
  HRESULT SetFirst(int triangle, unsigned value, unsigned* previous = nullptr) {
    return Write(triangle, 0, value, previous);
  }
  HRESULT SetSecond(int triangle, unsigned value, unsigned* previous = nullptr) {
    return Write(triangle, 1, value, previous);
  }

 private:
  HRESULT Read(int triangle, int which, unsigned& value) const {
    // On this path `value` keeps what the caller had in it, so test the result before using it.
    if (!Contains(triangle)) return E_INVALIDARG;
    value = Get(triangle)[which];
    return S_OK;
  }
  HRESULT Write(int triangle, int which, unsigned value, unsigned* previous) {
    std::array<unsigned, 2>* const pair = Edit(triangle);
    if (!pair) return E_INVALIDARG;
    // Must precede the store: writing 5 over 3 hands back 3, while the reverse order would hand
    // back 5.
    if (previous) *previous = (*pair)[which];
    (*pair)[which] = value;
    return S_OK;
  }
};

}  // namespace PolyOverlay
