/*
 * Sorts parallel lines from bottom to top and splits them into sets of lines that may affect each
 * other. The constructor sweeps over the lines by their lower ends, collects pairs in which one
 * line should lie below the other, and then sorts the lines by these pairs. Pairs that contradict
 * each other are partly turned round, so the neighbours stored below and above a line agree with
 * the sorted order.
 */
#include "LineOrder.h"

#include <algorithm>
#include <numeric>
#include <queue>

#include "PolyDisjointSets.h"

using namespace Poly::Routing;

namespace {

bool AreBeside(const SpacedLine& a, const SpacedLine& b) { return a.from < b.to && b.from < a.to; }

}  // namespace

LineOrder::LineOrder(const std::vector<SpacedLine>& lines, double distance, const Compare& compare)
    : _lines(lines), _distance(distance) {
  Sort(FindPairs(compare));
}

// Measured between the middles of two lines. A line thicker than the common distance adds half of
// what it has beyond it: with a distance of 10, lines of 14 and 6 need 10 + 2 + 0 = 12.
double LineOrder::Gap(int a, int b) const {
  const auto excess = [&](int line) { return std::max(0.0, _lines[line].thickness - _distance) / 2; };
  return _distance + excess(a) + excess(b);
}

LineSide LineOrder::FindSide(int a, int b, const Compare& compare) const {
  const SpacedLine &lineA = _lines[a], &lineB = _lines[b];
  if (lineA.high <= lineB.low) return {-1, true};
  if (lineB.high <= lineA.low) return {1, true};
  // The comparison gets the line that starts later first, or the higher index if both start
  // together, so a pair has one answer whichever way round it is asked. The sign is then turned
  // back to speak of `a`.
  const bool startsLater = lineA.from != lineB.from ? lineA.from > lineB.from : a > b;
  LineSide side = startsLater ? compare(a, b) : compare(b, a);
  if (!startsLater) side.side = -side.side;
  return side;
}

/// Finds the sets, and the lines that lie side by side. Sweeps across the lines: most of them are long, but
/// can only lie in their own channel.
std::vector<LineOrder::Pair> LineOrder::FindPairs(const Compare& compare) {
  std::vector<Pair> pairs;
  std::vector<int> byLow(_lines.size());
  std::iota(byLow.begin(), byLow.end(), 0);
  std::sort(byLow.begin(), byLow.end(), [&](int a, int b) {
    return _lines[a].low != _lines[b].low ? _lines[a].low < _lines[b].low : a < b;
  });
  // No gap between two lines exceeds this, as each adds at most half of its excess. Since later
  // lines have no smaller lower end, one that is dropped from the sweep can form no more pairs.
  double widest = _distance;
  for (const SpacedLine& line : _lines) widest = std::max(widest, line.thickness);
  DisjointSets sets(static_cast<int>(_lines.size()));
  std::vector<int> active;
  for (int line : byLow) {
    const SpacedLine& a = _lines[line];
    std::size_t kept = 0;
    for (int other : active) {
      const SpacedLine& b = _lines[other];
      if (a.low >= b.high + widest) continue;
      active[kept++] = other;
      const bool areBeside = AreBeside(a, b);
      if (!areBeside && (a.first > b.last || b.first > a.last)) continue;
      // Lines share a set even if no pair follows, be it that both are immovable or that the
      // comparison has no preference.
      sets.Unite(line, other);
      if (!areBeside || (!a.IsMovable() && !b.IsMovable()) || a.low >= b.high + Gap(line, other)) continue;
      const LineSide side = FindSide(line, other, compare);
      if (side.side)
        pairs.push_back(side.side < 0 ? Pair{line, other, side.isFirm} : Pair{other, line, side.isFirm});
    }
    active.resize(kept);
    active.push_back(line);
  }
  _sets = sets.FindAll();
  return pairs;
}

/// Sorts the lines as their pairs ask, and turns pairs round that ask for a circle.
void LineOrder::Sort(const std::vector<Pair>& pairs) {
  const int count = static_cast<int>(_lines.size());
  std::vector<std::vector<int>> above(count);  // by line, the pairs in which it is the lower one
  std::vector<int> waiting(count), waitingFirmly(count);
  for (std::size_t k = 0; k < pairs.size(); ++k) {
    above[pairs[k].below].push_back(static_cast<int>(k));
    ++waiting[pairs[k].above];
    waitingFirmly[pairs[k].above] += pairs[k].isFirm;
  }
  // In a circle, the line that has to be lowest goes first, against the wish of those that are not firm.
  const auto isHigher = [&](int a, int b) {
    return _lines[a].high != _lines[b].high ? _lines[a].high > _lines[b].high : a > b;
  };
  std::priority_queue<int, std::vector<int>, decltype(isHigher)> inCircle(isHigher);
  std::vector<int> rank(count, -1);
  for (int line = 0; line < count; ++line) {
    // `_sorted` is also the queue: a line enters it once no pair holds it back. Those held back
    // only by pairs that are not firm are candidates for opening a circle.
    if (!waiting[line])
      _sorted.push_back(line);
    else if (!waitingFirmly[line])
      inCircle.push(line);
  }
  for (int next = 0; next < count; ++next) {
    if (next == static_cast<int>(_sorted.size())) {
      while (!inCircle.empty() && rank[inCircle.top()] >= 0) inCircle.pop();
      // Every line left still waits for another. Without a candidate, firm pairs have to give way
      // too, and the first line without a rank is taken.
      const int line = inCircle.empty()
                           ? static_cast<int>(std::find(rank.begin(), rank.end(), -1) - rank.begin())
                           : inCircle.top();
      _sorted.push_back(line);
      waiting[line] = 0;
    }
    const int line = _sorted[next];
    rank[line] = next;
    for (int k : above[line]) {
      const Pair& pair = pairs[k];
      if (rank[pair.above] >= 0 || !waiting[pair.above]) continue;
      waitingFirmly[pair.above] -= pair.isFirm;
      if (--waiting[pair.above] == 0)
        _sorted.push_back(pair.above);
      else if (pair.isFirm && !waitingFirmly[pair.above])
        inCircle.push(pair.above);
    }
  }
  _below.resize(count), _above.resize(count);
  for (const Pair& pair : pairs) {
    // A line taken early out of a circle ranks below lines that should lie under it. Such pairs
    // are stored the other way round, but stay firm if they were.
    const auto [lower, higher] = rank[pair.below] < rank[pair.above] ? std::pair(pair.below, pair.above)
                                                                     : std::pair(pair.above, pair.below);
    _below[higher].push_back({lower, pair.isFirm});
    _above[lower].push_back({higher, pair.isFirm});
  }
}
