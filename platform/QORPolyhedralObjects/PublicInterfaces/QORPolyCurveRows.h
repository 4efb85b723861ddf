#pragma once

#include <vector>

#include "QORPolyRefCounted.h"

/// The curve vertices of one edge, in order. The curves that the edge has on its faces share them, so that
/// the same number is the same point everywhere. Numbers count up from 1 and stay; 0 is none.
class QOR_EXPORT QORPolyCurveRows final : public QORPolyRefCounted {
 public:
  /// A new row in front of another one; in front of 0 is at the end.
  int Insert(int before);
  int Append() { return Insert(0); }

  int GetHighest() const { return _highest; }
  int GetNext(int row) const { return !_links.empty() ? _links[row].next : row < _highest ? row + 1 : 0; }
  int GetPrevious(int row) const { return !_links.empty() ? _links[row].previous : row ? row - 1 : _highest; }
  int GetFirst() const { return GetNext(0); }
  int GetLast() const { return GetPrevious(0); }
  bool IsClosed() const { return _closed; }
  void SetClosed(bool closed) { _closed = closed; }

 private:
  struct Link {
    int previous, next;
  };
  std::vector<Link> _links;  ///< by row, a ring through 0; empty while the order is that of the numbers
  int _highest = 0;
  bool _closed = false;
};
