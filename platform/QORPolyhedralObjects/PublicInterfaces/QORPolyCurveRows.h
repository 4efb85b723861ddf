#pragma once

#include "QORPolyRefCounted.h"

/// The curve vertices of one edge, in order. The curves that the edge has on its faces share them, so that
/// the same number is the same point everywhere.
class QOR_EXPORT QORPolyCurveRows final : public QORPolyRefCounted {
 public:
  int GetHighest() const { return _highest; }
  int Append() { return ++_highest; }
  int GetNext(int row) const { return row < _highest ? row + 1 : 0; }
  int GetPrevious(int row) const { return row - 1; }
  int GetFirst() const { return _highest ? 1 : 0; }
  int GetLast() const { return _highest; }
  bool IsClosed() const { return _closed; }
  void SetClosed(bool closed) { _closed = closed; }

 private:
  int _highest = 0;
  bool _closed = false;
};
