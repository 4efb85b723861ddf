#pragma once

#include "QORExport.h"

/// Says which contacts `QORPolyBodyCellContactOperator` keeps although they are small or lie on the border of
/// their cell. A new filter keeps all of them.
///
/// Each switch is named by numbers:
///   - `KeepBorder` (2, any): overlaps on a face, whatever their size
///   - `KeepBorder` (1, 2): curves on a face that run along its border
///   - `KeepBorder` (1, 1): contacts on an edge that do not leave its ends
///   - `KeepFull` (1): contacts that cover nine tenths of their cell or more
///   - `KeepFull` (2): kept for the caller; the operator does not ask for it
///
/// Setting any other combination does nothing, and the answer for it is false.
class QOR_EXPORT QORPolyBodyCellContactFilter {
 public:
  void SetKeepBorder(int first, int second, bool keep) { Set(BorderBit(first, second), keep); }
  bool DoKeepBorder(int first, int second) const { return _switches & BorderBit(first, second); }
  void SetKeepFull(int first, bool keep) { Set(FullBit(first), keep); }
  bool DoKeepFull(int first) const { return _switches & FullBit(first); }

 private:
  static constexpr unsigned BorderBit(int first, int second) {
    if (first == 2) return 0x1;
    if (first != 1) return 0;
    return second == 2 ? 0x2 : second == 1 ? 0x4 : 0;
  }
  static constexpr unsigned FullBit(int first) { return first == 2 ? 0x8 : first == 1 ? 0x10 : 0; }
  void Set(unsigned bit, bool on) { _switches = on ? _switches | bit : _switches & ~bit; }

  unsigned _switches = 0x1F;
};
