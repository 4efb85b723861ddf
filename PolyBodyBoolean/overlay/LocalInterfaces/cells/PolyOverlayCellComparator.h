#pragma once

#include <cstddef>

#include "QORPolyOverlayCell.h"

namespace PolyOverlay {

/// Orders and hashes cells by their ids, null first. It serves `Poly::Set`, `Poly::Map` and the standard
/// containers.
struct CellComparator {  // spare
  static unsigned GetKey(const QORPolyOverlayCell* cell) { return cell ? cell->id : 0; }
  /// Returns the sign of the first id minus the second.
  static int Compare(const QORPolyOverlayCell* a, const QORPolyOverlayCell* b) {
    return (GetKey(a) > GetKey(b)) - (GetKey(a) < GetKey(b));
  }
  std::size_t Hash(const QORPolyOverlayCell* cell) const { return GetKey(cell); }
  bool Equal(const QORPolyOverlayCell* a, const QORPolyOverlayCell* b) const { return a == b; }
  bool operator()(const QORPolyOverlayCell* a, const QORPolyOverlayCell* b) const {
    return Compare(a, b) < 0;
  }
};

}  // namespace PolyOverlay
