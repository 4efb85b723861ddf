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

  /// Takes a row out of the order for good; its number is not given again. A walk that stands on it can go
  /// on.
  void Remove(int row);

  /// Each curve says which rows it fills. A row is removed when the last curve has left it.
  void Fill(int row);
  void Leave(int row);
  /// For a curve that goes away as a whole: the row stays open, and no memory is asked for.
  void Forget(int row);
  /// The same rows for other curves: none is filled yet.
  QORPolyCurveRows* NewUnfilledCopy() const;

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
  void MakeLinks();

  std::vector<Link> _links;    ///< by row, a ring through 0; empty while the order is that of the numbers
  std::vector<int> _nbCurves;  ///< how many curves fill row r, at r-1
  int _highest = 0;
  bool _closed = false;
};
