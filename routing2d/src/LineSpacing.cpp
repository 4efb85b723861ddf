#include "LineSpacing.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <queue>

#include "PolyForEachRange.h"

using namespace Poly::Routing;

namespace {

constexpr std::size_t ManyLines = 1000;  ///< from which a second thread pays
/// Rows are spread anew beside tighter ones until so many lines have been visited; once in a large drawing.
constexpr std::size_t MostVisits = 2000;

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

void LineSpacing::Place() {
  ShareRoom();
  std::vector<double> goals = FindGoals(-1);
  const std::vector<double> upper = FindGoals(1);
  for (std::size_t k = 0; k < goals.size(); ++k)
    if (upper[k] > _result[k]) goals[k] = goals[k] < _result[k] ? _result[k] : upper[k];
  Push(goals);
}

void LineSpacing::Settle() {
  ShareRoom();
  std::vector<double> goals(_lines.size());
  for (std::size_t k = 0; k < goals.size(); ++k) {
    const SpacedLine& l = _lines[k];
    goals[k] = std::clamp(l.position, std::min(_result[k], l.low + l.gapLow),
                          std::max(_result[k], l.high - l.gapHigh));
  }
  Push(goals);
}

/// Finds for each line a place with as much room as it can have.
void LineSpacing::ShareRoom() {
  FindPairs();
  SortLines();
  KeepNeighbours();
  _result.resize(_lines.size());
  _gaps.resize(_lines.size());
  Spread(false);
  // Lines beside a row that is squeezed harder than their own gain room by that.
  for (std::size_t visits = 0; visits < MostVisits && FixSqueezedRows(); visits += _lines.size())
    Spread(false);
  // Where all distances are the least one, there is no difference between keeping and widening them.
  const auto asksForMore = [&](const SpacedLine& l) {
    return l.gapLow != _distance || l.gapHigh != _distance || l.thickness > _distance;
  };
  if (std::any_of(_lines.begin(), _lines.end(), asksForMore)) Spread(true);
}

bool LineSpacing::IsSqueezed(int line) const { return IsMovable(_lines[line]) && _gaps[line] < _distance; }

double LineSpacing::Gap(int below, int above) const {
  const auto excess = [&](int line) { return std::max(0.0, _lines[line].thickness - _distance) / 2; };
  return _distance + excess(below) + excess(above);
}

/// Sweeps across the lines: most of them are long, but can only lie in their own channel.
void LineSpacing::FindPairs() {
  std::vector<int> byLow(_lines.size());
  std::iota(byLow.begin(), byLow.end(), 0);
  std::sort(byLow.begin(), byLow.end(), [&](int a, int b) {
    return _lines[a].low != _lines[b].low ? _lines[a].low < _lines[b].low : a < b;
  });
  double widest = _distance;
  for (const SpacedLine& line : _lines) widest = std::max(widest, line.thickness);
  std::vector<int> active;
  for (int line : byLow) {
    const SpacedLine& a = _lines[line];
    std::size_t kept = 0;
    for (int other : active) {
      const SpacedLine& b = _lines[other];
      if (a.low >= b.high + widest) continue;
      active[kept++] = other;
      if (b.to <= a.from || a.to <= b.from || (!IsMovable(a) && !IsMovable(b)) ||
          a.low >= b.high + Gap(line, other))
        continue;
      const bool startsLater = a.from != b.from ? a.from > b.from : line > other;
      const int side = a.high <= b.low   ? -2
                       : b.high <= a.low ? 2
                       : startsLater     ? _order(line, other)
                                         : -_order(other, line);
      const bool isFirm = std::abs(side) > 1;
      if (side) _pairs.push_back(side < 0 ? Pair{line, other, isFirm} : Pair{other, line, isFirm});
    }
    active.resize(kept);
    active.push_back(line);
  }
}

/// Sorts the lines as their pairs ask, and turns pairs round that ask for a circle or for a row which no
/// positions within the lines' limits can have.
void LineSpacing::SortLines() {
  do Sort();
  while (TurnBlockedPairs());
}

void LineSpacing::Sort() {
  const int count = static_cast<int>(_lines.size());
  _below.assign(count, {});
  _above.assign(count, {});
  std::vector<int> waiting(count), waitingFirmly(count);
  for (std::size_t k = 0; k < _pairs.size(); ++k) {
    _above[_pairs[k].below].push_back(static_cast<int>(k));
    ++waiting[_pairs[k].above];
    waitingFirmly[_pairs[k].above] += _pairs[k].isFirm;
  }
  // In a circle, the line that has to be lowest goes first, against the wish of those that are not firm.
  const auto isHigher = [&](int a, int b) {
    return _lines[a].high != _lines[b].high ? _lines[a].high > _lines[b].high : a > b;
  };
  std::priority_queue<int, std::vector<int>, decltype(isHigher)> inCircle(isHigher);
  std::vector<int> rank(count, -1);
  _sorted.clear();
  for (int line = 0; line < count; ++line) {
    if (!waiting[line])
      _sorted.push_back(line);
    else if (!waitingFirmly[line])
      inCircle.push(line);
  }
  for (int next = 0; next < count; ++next) {
    if (next == static_cast<int>(_sorted.size())) {
      while (!inCircle.empty() && rank[inCircle.top()] >= 0) inCircle.pop();
      const int line = inCircle.empty()
                           ? static_cast<int>(std::find(rank.begin(), rank.end(), -1) - rank.begin())
                           : inCircle.top();
      _sorted.push_back(line);
      waiting[line] = 0;
    }
    const int line = _sorted[next];
    rank[line] = next;
    for (int k : _above[line]) {
      const Pair& pair = _pairs[k];
      if (rank[pair.above] >= 0 || !waiting[pair.above]) continue;
      waitingFirmly[pair.above] -= pair.isFirm;
      if (--waiting[pair.above] == 0)
        _sorted.push_back(pair.above);
      else if (pair.isFirm && !waitingFirmly[pair.above])
        inCircle.push(pair.above);
    }
  }
  for (auto& above : _above) above.clear();
  for (std::size_t k = 0; k < _pairs.size(); ++k) {
    Pair& pair = _pairs[k];
    if (rank[pair.below] > rank[pair.above]) std::swap(pair.below, pair.above);
    _below[pair.above].push_back(static_cast<int>(k));
    _above[pair.below].push_back(static_cast<int>(k));
  }
}

bool LineSpacing::TurnBlockedPairs() {
  std::vector<double> floor(_lines.size());
  std::vector<int> holder(_lines.size(), -1);  // the pair that lifts the line above its own lower limit
  std::vector<int> blocked, contradicting;
  for (int line : _sorted) {
    floor[line] = _lines[line].low;
    for (int k : _below[line]) {
      // A row in which lines could only lie on each other does not fit either.
      const double above = std::nextafter(floor[_pairs[k].below], std::numeric_limits<double>::infinity());
      if (above > floor[line]) floor[line] = above, holder[line] = k;
    }
    if (floor[line] > _lines[line].high) blocked.push_back(line);
  }
  for (int line : blocked) {
    // Of the row that does not fit, the pair that is furthest from the lines' limits; a firm one only if need
    // be.
    int worst = -1;
    const auto contrary = [&](int k) {
      const SpacedLine &below = _lines[_pairs[k].below], &above = _lines[_pairs[k].above];
      return std::make_pair(!_pairs[k].isFirm, below.low + below.high - above.low - above.high);
    };
    for (int k = holder[line]; k >= 0; k = holder[_pairs[k].below])
      if (!_pairs[k].isTurned && (worst < 0 || contrary(k) > contrary(worst))) worst = k;
    if (worst >= 0) contradicting.push_back(worst);
  }
  for (int k : contradicting) {
    if (_pairs[k].isTurned) continue;
    std::swap(_pairs[k].below, _pairs[k].above);
    _pairs[k].isFirm = _pairs[k].isTurned = true;
  }
  return !contradicting.empty();
}

/// Leaves only the pairs between which no third line lies: the others follow from them.
void LineSpacing::KeepNeighbours() {
  std::vector<int> rank(_lines.size()), implied(_lines.size(), -1);
  for (std::size_t k = 0; k < _sorted.size(); ++k) rank[_sorted[k]] = static_cast<int>(k);
  std::vector<std::vector<int>> below(_lines.size());
  for (auto& above : _above) above.clear();
  for (int line : _sorted) {
    std::vector<int>& pairs = _below[line];
    std::sort(pairs.begin(), pairs.end(),
              [&](int a, int b) { return rank[_pairs[a].below] > rank[_pairs[b].below]; });
    for (int k : pairs) {
      const int other = _pairs[k].below;
      if (implied[other] == line) continue;
      below[line].push_back(k);
      _above[other].push_back(k);
      for (int further : _below[other]) implied[_pairs[further].below] = line;
    }
  }
  _below = std::move(below);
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
      if (!IsMovable(l)) continue;  // rows end here, however tight it is on the other side
      for (int k : neighbours[line]) {
        const int other = Other(k, line);
        for (const Bound& bound : all[other]) bounds.push_back(widen(bound, Gap(line, other)));
      }
      Prune(bounds);
    }
    return all;
  };
  std::vector<Bounds> lower, upper;
  const std::size_t grain = _lines.size() < ManyLines ? 2 : 1;
  Poly::ForEachRange(2, grain, [&](std::size_t begin, std::size_t end, unsigned) {
    if (begin == 0) lower = collect(_sorted, _below, 1);
    if (end == 2) upper = collect({_sorted.rbegin(), _sorted.rend()}, _above, -1);
  });

  for (std::size_t line = 0; line < _lines.size(); ++line) {
    const SpacedLine& l = _lines[line];
    double gap = std::numeric_limits<double>::infinity();
    for (const Bound& low : lower[line])
      for (const Bound& high : upper[line])
        if (low.gaps + high.gaps > 0) gap = std::min(gap, -(low.base + high.base) / (low.gaps + high.gaps));
    if (hasRoom && gap < _distance) continue;
    _gaps[line] = gap = std::max(gap, 0.0);
    if (_grouped || std::isinf(gap)) gap = std::min(gap, _distance);
    const double position = (Greatest(lower[line], gap) - Greatest(upper[line], gap)) / 2;
    _result[line] = std::clamp(position, l.low, l.high);
  }
}

/// Makes the rows immovable that fill their channel from wall to wall with less than the least distance.
/// Answers whether there were such rows, and other lines are left that lack it.
bool LineSpacing::FixSqueezedRows() {
  // Whether the lines up to the wall on this side (-1: below) all stand at the same gap from each other.
  const auto findHeld = [&](const std::vector<int>& order, const auto& neighbours, int side) {
    std::vector<bool> isHeld(_lines.size());
    for (int line : order) {
      const SpacedLine& l = _lines[line];
      const auto touches = [&](double position, double distance) {
        return std::abs(std::abs(position - _result[line]) - distance * _gaps[line] / _distance) <=
               1e-6 * _distance;
      };
      if (!IsSqueezed(line)) continue;
      isHeld[line] = side < 0 ? touches(l.low, l.gapLow) : touches(l.high, l.gapHigh);
      for (int k : neighbours[line]) {
        const int other = Other(k, line);
        if ((isHeld[other] || !IsMovable(_lines[other])) && touches(_result[other], Gap(line, other)))
          isHeld[line] = true;
      }
    }
    return isHeld;
  };
  const std::vector<bool> fromBelow = findHeld(_sorted, _below, -1);
  const std::vector<bool> fromAbove = findHeld({_sorted.rbegin(), _sorted.rend()}, _above, 1);
  bool areFixed = false, areLeft = false;
  for (int line : _sorted) {
    if (fromBelow[line] && fromAbove[line])
      _lines[line].low = _lines[line].high = _result[line], areFixed = true;
    areLeft |= IsSqueezed(line);
  }
  return areFixed && areLeft;
}

/// Where each line would go in this direction if all those before it went out of its way: to the wall for
/// which it asks or, where it asks for none, as far as the lines behind it need.
std::vector<double> LineSpacing::FindGoals(int sign) const {
  const auto further = [&](double a, double b) { return sign < 0 ? std::min(a, b) : std::max(a, b); };
  std::vector<double> goals = _result;
  std::vector<int> order = _sorted;
  if (sign < 0) std::reverse(order.begin(), order.end());
  for (int line : order) {
    const SpacedLine& l = _lines[line];
    const double wall = further(_result[line], sign < 0 ? l.low + l.gapLow : l.high - l.gapHigh);
    if (l.push == sign) goals[line] = wall;
    if (l.push != 0) continue;
    for (int k : (sign < 0 ? _above : _below)[line]) {
      const int other = Other(k, line);
      if (goals[other] != _result[other])
        goals[line] = further(goals[line], goals[other] + sign * Gap(line, other));
    }
    if ((goals[line] - wall) * sign > 0) goals[line] = wall;
  }
  return goals;
}

/// Moves lines to their goals, as far as their neighbours let them.
void LineSpacing::Push(const std::vector<double>& goals) {
  for (std::size_t k = 0; k < _lines.size(); ++k) _lines[k].position = _result[k];
  // How far the neighbour lets the line go in this direction. Two lines that push against each other meet
  // halfway, unless the other one stops before.
  const auto limit = [&](int line, int other, int sign) {
    const double gap = Gap(line, other);
    if ((goals[other] - _result[other]) * sign >= 0) return _lines[other].position - sign * gap;
    const double spare = std::max(0.0, std::abs(_result[line] - _result[other]) - gap);
    const double halfway = _result[line] + sign * spare / 2, stop = goals[other] - sign * gap;
    return sign > 0 ? std::max(halfway, stop) : std::min(halfway, stop);
  };
  for (int line : _sorted) {
    double floor = goals[line];
    if (floor >= _result[line]) continue;
    for (int k : _below[line]) floor = std::max(floor, limit(line, Other(k, line), -1));
    _lines[line].position = std::min(_result[line], floor);
  }
  for (auto line = _sorted.rbegin(); line != _sorted.rend(); ++line) {
    double ceiling = goals[*line];
    if (ceiling <= _result[*line]) continue;
    for (int k : _above[*line]) ceiling = std::min(ceiling, limit(*line, Other(k, *line), 1));
    _lines[*line].position = std::max(_result[*line], ceiling);
  }
}
