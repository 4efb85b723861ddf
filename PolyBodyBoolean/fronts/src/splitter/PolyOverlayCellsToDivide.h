#pragma once

#include <functional>
#include <vector>

#include "QORPolyOverlayCell.h"

class QORPolyCell;

namespace PolyOverlay {

/// The cells of an overlay that a split may divide: those that a predicate accepts, and their borders. At
/// first all.
class CellsToDivide {
 public:
  void Reset() { _isSpared.clear(); }
  /// The predicate gets the cells of the caller's bodies. An empty one accepts all.
  void Initialize(const QORPolyBodyOverlay& overlay,
                  const std::function<bool(const QORPolyCell&)>& predicate);

  bool AreAll() const { return _isSpared.empty(); }
  bool IsToDivide(unsigned cellId) const { return cellId >= _isSpared.size() || !_isSpared[cellId]; }
  bool IsToDivide(const QORPolyOverlayCell& cell) const { return IsToDivide(cell.id); }

 private:
  std::vector<bool> _isSpared;  ///< by id; no longer than it has to be
};

}  // namespace PolyOverlay
