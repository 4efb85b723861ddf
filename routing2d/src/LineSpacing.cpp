#include "LineSpacing.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

namespace {

bool IsMovable(const SpacedLine& line) { return line.low < line.high; }

/// Keeps of all bounds base + gaps x g those that are the greatest for some g from 0 upwards.
template <class Bounds>
void Prune(Bounds& bounds) {
  std::sort(bounds.begin(), bounds.end(), [](const auto& a, const auto& b) {
    return a.gaps != b.gaps ? a.gaps < b.gaps : a.base > b.base;
  });
  std::size_t count = 0;
  for (const auto bound : bounds) {
    if (count && bounds[count - 1].gaps == bound.gaps) continue;
    while (count) {
      const auto& last = bounds[count - 1];
      const bool neverGreatest =
          bound.base >= last.base ||
          (count > 1 && (bound.base - bounds[count - 2].base) * (last.gaps - bounds[count - 2].gaps) >=
                            (last.base - bounds[count - 2].base) * (bound.gaps - bounds[count - 2].gaps));
      if (!neverGreatest) break;
      --count;
    }
    bounds[count++] = bound;
  }
  bounds.resize(count);
}

template <class Bounds>
double Greatest(const Bounds& bounds, double gap) {
  double value = -std::numeric_limits<double>::infinity();
  for (const auto& bound : bounds) value = std::max(value, bound.base + bound.gaps * gap);
  return value;
}

}  // namespace

LineSpacing::LineSpacing(std::vector<SpacedLine>& lines, double distance, bool grouped, Order order)
    : _lines(lines), _distance(distance), _grouped(grouped), _order(std::move(order)) {}

void LineSpacing::Run() {
  FindPairs();
  SortLines();
  _result.resize(_lines.size());
  _gap.assign(_lines.size(), 0);
  Spread(false);
  Spread(true);
  Push();
}

double LineSpacing::Gap(int below, int above) const {
  const auto excess = [&](int line) { return std::max(0.0, _lines[line].thickness - _distance) / 2; };
  return _distance + excess(below) + excess(above);
}

void LineSpacing::FindPairs() {
  std::vector<int> byStart(_lines.size());
  std::iota(byStart.begin(), byStart.end(), 0);
  std::sort(byStart.begin(), byStart.end(), [&](int a, int b) {
    return _lines[a].from != _lines[b].from ? _lines[a].from < _lines[b].from : a < b;
  });
  std::vector<int> active;
  for (int line : byStart) {
    const SpacedLine& a = _lines[line];
    std::size_t kept = 0;
    for (int other : active) {
      const SpacedLine& b = _lines[other];
      if (b.to <= a.from) continue;
      active[kept++] = other;
      const double gap = Gap(line, other);
      if (a.low >= b.high + gap || b.low >= a.high + gap || (!IsMovable(a) && !IsMovable(b))) continue;
      int side = a.high <= b.low ? -1 : b.high <= a.low ? 1 : _order(line, other);
      if (side) _pairs.push_back(side < 0 ? Pair{line, other} : Pair{other, line});
    }
    active.resize(kept);
    active.push_back(line);
  }
}

void LineSpacing::SortLines() {
  _settled.assign(_lines.size(), 0);
  while (!TrySort()) {
  }
}

/// Sorts the lines as their pairs ask. When they ask for a circle, or for a row that no positions within the
/// lines' limits can have, the lines concerned are settled and the answer is false.
bool LineSpacing::TrySort() {
  const int count = static_cast<int>(_lines.size());
  _below.assign(count, {});
  _above.assign(count, {});
  const auto isBelow = [&](int a, int b) {
    const double middleA = _lines[a].low + _lines[a].high, middleB = _lines[b].low + _lines[b].high;
    if (_lines[a].position != _lines[b].position) return _lines[a].position < _lines[b].position;
    return middleA != middleB ? middleA < middleB : a < b;
  };
  for (Pair pair : _pairs) {
    if (_settled[pair.below] && _settled[pair.above] && isBelow(pair.above, pair.below))
      std::swap(pair.below, pair.above);
    _below[pair.above].push_back(pair.below);
    _above[pair.below].push_back(pair.above);
  }

  // Takes lines away from one end as long as none of the others holds them.
  const auto peel = [&](const auto& before, const auto& after, std::vector<char>& taken) {
    std::vector<int> order, waiting(count);
    for (int line = 0; line < count; ++line) {
      for (int other : before[line]) waiting[line] += !taken[other];
      if (!waiting[line] && !taken[line]) order.push_back(line);
    }
    for (std::size_t k = 0; k < order.size(); ++k) {
      taken[order[k]] = 1;
      for (int other : after[order[k]])
        if (!taken[other] && --waiting[other] == 0) order.push_back(other);
    }
    return order;
  };
  std::vector<char> taken(count);
  _sorted = peel(_below, _above, taken);
  if (static_cast<int>(_sorted.size()) < count) {
    peel(_above, _below, taken);
    for (int line = 0; line < count; ++line)
      if (!taken[line]) _settled[line] = 1;
    return false;
  }

  bool fits = true;
  std::vector<double> floor(count);
  std::vector<int> holder(count, -1);  // the neighbour that lifts the line above its own lower limit
  for (int line : _sorted) {
    floor[line] = _lines[line].low;
    for (int other : _below[line])
      if (floor[other] > floor[line]) floor[line] = floor[other], holder[line] = other;
    if (floor[line] <= _lines[line].high) continue;
    fits = false;
    for (int other = line; other >= 0; other = holder[other]) _settled[other] = 1;
  }
  return fits;
}

/// For each line, the widest gap that all rows through it can have, and where it then stands. A gap of at
/// least the least distance is only found with `hasRoom`: then greater distances than that are kept as they
/// are, while without room they shrink in proportion.
void LineSpacing::Spread(bool hasRoom) {
  const auto widen = [&](Bound bound, double distance) {
    return hasRoom ? Bound{bound.base + distance - _distance, bound.gaps + 1}
                   : Bound{bound.base, bound.gaps + distance / _distance};
  };
  // Upper bounds are kept as lower bounds of the mirrored line.
  const auto collect = [&](const std::vector<int>& order, const auto& neighbours, int sign) {
    std::vector<Bounds> all(_lines.size());
    for (int line : order) {
      const SpacedLine& l = _lines[line];
      const Bound wall{sign > 0 ? l.low : -l.high, 0};
      Bounds& bounds = all[line];
      bounds.push_back(IsMovable(l) ? widen(wall, sign > 0 ? l.gapLow : l.gapHigh) : wall);
      for (int other : neighbours[line])
        for (const Bound& bound : all[other]) bounds.push_back(widen(bound, Gap(line, other)));
      Prune(bounds);
    }
    return all;
  };
  const std::vector<Bounds> lower = collect(_sorted, _below, 1);
  const std::vector<Bounds> upper = collect({_sorted.rbegin(), _sorted.rend()}, _above, -1);

  for (std::size_t line = 0; line < _lines.size(); ++line) {
    const SpacedLine& l = _lines[line];
    double gap = std::numeric_limits<double>::infinity();
    for (const Bound& low : lower[line])
      for (const Bound& high : upper[line])
        if (low.gaps + high.gaps > 0) gap = std::min(gap, -(low.base + high.base) / (low.gaps + high.gaps));
    if (hasRoom && gap < _distance) continue;
    if (_grouped || std::isinf(gap)) gap = std::min(gap, _distance);
    const double position = (Greatest(lower[line], gap) - Greatest(upper[line], gap)) / 2;
    _result[line] = std::clamp(position, l.low, l.high);
  }
}

/// Moves lines to the wall for which they ask, as far as their neighbours let them.
void LineSpacing::Push() {
  for (std::size_t k = 0; k < _lines.size(); ++k) _lines[k].position = _result[k];
  // Two lines that push against each other meet halfway.
  const auto limit = [&](int line, int other, int sign) {
    const double gap = Gap(line, other), spare = std::abs(_result[line] - _result[other]) - gap;
    return _lines[other].push == sign ? _result[line] - sign * std::max(0.0, spare) / 2
                                      : _lines[other].position + sign * gap;
  };
  for (int line : _sorted) {
    SpacedLine& l = _lines[line];
    if (l.push >= 0) continue;
    double floor = l.low + l.gapLow;
    for (int other : _below[line]) floor = std::max(floor, limit(line, other, 1));
    l.position = std::min(l.position, floor);
  }
  for (auto line = _sorted.rbegin(); line != _sorted.rend(); ++line) {
    SpacedLine& l = _lines[*line];
    if (l.push <= 0) continue;
    double ceiling = l.high - l.gapHigh;
    for (int other : _above[*line]) ceiling = std::min(ceiling, limit(*line, other, -1));
    l.position = std::max(l.position, ceiling);
  }
}
