#pragma once

#include <cstddef>
#include <iterator>

#include "PolyOverlayForward.h"

namespace PolyOverlay {

/// The vertex cells of all operands, operand after operand. Use it as a local object or as a range.
class OperandVertexCellIterator {  // spare
 public:
  explicit OperandVertexCellIterator(const QORPolyBodyOverlay& overlay) : _overlay(&overlay) { Settle(); }

  bool End() const { return !_current; }
  void Next() {
    ++_position;
    Settle();
  }
  QORPolyOverlayVertex* operator*() const { return _current; }
  OperandVertexCellIterator& operator++() {
    Next();
    return *this;
  }
  OperandVertexCellIterator begin() const { return *this; }
  std::default_sentinel_t end() const { return {}; }
  bool operator==(std::default_sentinel_t) const { return End(); }

 private:
  /// Goes on to the next operand while the position lies beyond the cells of this one.
  void Settle();

  const QORPolyBodyOverlay* _overlay;
  int _operand = 0;
  std::size_t _position = 0;
  QORPolyOverlayVertex* _current = nullptr;
};

}  // namespace PolyOverlay
