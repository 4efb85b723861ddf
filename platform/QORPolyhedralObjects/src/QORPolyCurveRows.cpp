/*
 * Keeps the order of a curve's rows apart from their numbers, and counts how many curves use each
 * row. While rows are only appended, the order is the numbering and `_links` stays empty; the
 * first insertion elsewhere or removal writes the links out. Row 0 then closes the ring, standing
 * before the first row and behind the last.
 */
#include "QORPolyCurveRows.h"

#include "QORAssert.h"

void QORPolyCurveRows::MakeLinks() {
  if (!_links.empty()) return;
  std::vector<Link> links;
  for (int row = 0; row <= _highest; ++row) links.push_back({GetPrevious(row), GetNext(row)});
  _links = std::move(links);
}

int QORPolyCurveRows::Insert(int before) {
  if (_links.empty() && before == 0) return ++_highest;
  MakeLinks();
  const int previous = _links[before].previous;
  _links.push_back({previous, before});
  // The number equals the index of the link just added. With rows 1 2 3, inserting before 2 gives
  // row 4 and the order 1 4 2 3.
  return _links[previous].next = _links[before].previous = ++_highest;
}

void QORPolyCurveRows::Remove(int row) {
  MakeLinks();
  const Link link = _links[row];
  // A removed row keeps its own links, but its neighbours skip it, so removing it twice is noticed
  // here.
  QOR_ASSERT(_links[link.previous].next == row);
  _links[link.previous].next = link.next;
  _links[link.next].previous = link.previous;
}

void QORPolyCurveRows::Fill(int row) {
  if (row > static_cast<int>(_nbCurves.size())) _nbCurves.resize(_highest);
  ++_nbCurves[row - 1];
}

void QORPolyCurveRows::Leave(int row) {
  // The last curve to leave takes the row out of the order; `Forget` only counts down.
  if (--_nbCurves[row - 1] == 0) Remove(row);
}

void QORPolyCurveRows::Forget(int row) { --_nbCurves[row - 1]; }

QORPolyCurveRows* QORPolyCurveRows::NewUnfilledCopy() const {
  auto* const copy = new QORPolyCurveRows(*this);
  copy->_nbCurves.clear();
  return copy;
}
