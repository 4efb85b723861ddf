#include "QORPolyCurveRows.h"

int QORPolyCurveRows::Insert(int before) {
  if (_links.empty()) {
    if (before == 0) return ++_highest;
    std::vector<Link> links;
    for (int row = 0; row <= _highest; ++row) links.push_back({GetPrevious(row), GetNext(row)});
    _links = std::move(links);
  }
  const int previous = _links[before].previous;
  _links.push_back({previous, before});
  return _links[previous].next = _links[before].previous = ++_highest;
}
