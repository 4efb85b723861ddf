/*
 * Gives lines their final positions in the order of a `LineOrder`, keeping their gaps where there
 * is room and shrinking them where there is none. Each line gets a lowest and a highest bound,
 * passed on from neighbour to neighbour. Where these cross, connected lines form a tight place
 * whose distances shrink by a common share, and its lines without play are held. This repeats
 * until no bounds cross; then ports are heeded and the remaining lines move only as far as their
 * bounds demand.
 */
#include "LineSettling.h"

#include <algorithm>
#include <numeric>

#include "PolyDisjointSets.h"

using namespace Poly::Routing;

LineSettling::LineSettling(std::vector<SpacedLine>& lines, const LineOrder& order)
    : _lines(lines),
      _order(order),
      _isHeld(lines.size()),
      _lowest(lines.size()),
      _highest(lines.size()),
      _place(lines.size()) {}

void LineSettling::Run() {
  for (std::size_t k = 0; k < _lines.size(); ++k) _isHeld[k] = !_lines[k].IsMovable();
  // Each round holds at least the worst line of each tight place, so the loop ends. Held lines are
  // fixed obstacles to the rounds after it.
  for (;;) {
    _places.assign(1, {});
    std::fill(_place.begin(), _place.end(), 0);
    FindBounds(_order.Sorted());
    const std::vector<int> tight = FindTightPlaces();
    if (tight.empty()) break;
    ShareRoom(tight);
  }
  HeedPorts();
  for (int line : _order.Sorted()) {
    if (_isHeld[line]) continue;
    double lowest = _lowest[line].At(1);
    // The lines below come earlier in the sorted order and have their final positions by now.
    for (const auto& below : _order.Below()[line])
      lowest = std::max(lowest, _lines[below.line].position + _order.Gap(below.line, line));
    _lines[line].position = std::min(std::max(_lines[line].position, lowest), _highest[line].At(1));
  }
}

/// Finds how low and how high these sorted lines can lie with the share of their place.
void LineSettling::FindBounds(const std::vector<int>& lines) {
  // A bound is a start plus distances that scale with the share, so the share decides which one
  // wins. At 1, a neighbour's {3, 15} gives 18 and beats a wall of {12, 2} with 14; at 0.5 it is
  // 10.5 against 13. The sign is 1 for lower bounds and -1 for upper ones.
  const auto find = [&](int line, std::vector<Bound>& bounds, Bound wall, const auto& neighbours, int sign) {
    const double share = _places[_place[line]].share;
    for (const auto& next : neighbours[line]) {
      // Lines of other places have shares of their own, so only held lines count across places.
      if (!_isHeld[next.line] && _place[next.line] != _place[line]) continue;
      Bound bound = _isHeld[next.line] ? Bound{_lines[next.line].position, 0} : bounds[next.line];
      bound.distances += sign * _order.Gap(next.line, line);
      if ((bound.At(share) - wall.At(share)) * sign > 0) wall = bound;
    }
    bounds[line] = wall;
  };
  for (int line : lines)
    if (!_isHeld[line]) find(line, _lowest, {_lines[line].low, _lines[line].lowGap}, _order.Below(), 1);
  // Upper bounds come from the lines above, so these have to be done first.
  for (auto line = lines.rbegin(); line != lines.rend(); ++line)
    if (!_isHeld[*line])
      find(*line, _highest, {_lines[*line].high, -_lines[*line].highGap}, _order.Above(), -1);
}

/// By how much the bounds of a line miss each other, beyond rounding.
double LineSettling::Excess(int line) const {
  constexpr double Rounding = 1e-9;
  const Bound &low = _lowest[line], &high = _highest[line];
  const double share = _places[_place[line]].share;
  return low.At(share) - high.At(share) - Rounding * (low.distances - high.distances);
}

/// Returns the sorted lines without room, which get their places.
std::vector<int> LineSettling::FindTightPlaces() {
  std::vector<int> tight;
  for (int line : _order.Sorted())
    if (!_isHeld[line] && Excess(line) > 0) tight.push_back(line);
  // `_place` first holds the index among the tight lines, which the sets need, and then the number
  // of the set. Lines with room keep -1.
  std::fill(_place.begin(), _place.end(), -1);
  for (std::size_t k = 0; k < tight.size(); ++k) _place[tight[k]] = static_cast<int>(k);
  DisjointSets sets(static_cast<int>(tight.size()));
  for (int line : tight)
    for (const auto& below : _order.Below()[line])
      if (_place[below.line] >= 0) sets.Unite(_place[line], _place[below.line]);
  const std::vector<int> places = sets.FindAll();
  for (std::size_t k = 0; k < tight.size(); ++k) _place[tight[k]] = places[k];
  _places.assign(tight.size(), {});
  for (int line : tight) _places[_place[line]].worst = line;
  return tight;
}

/// Shrinks the distances in each place until the bounds of its worst line meet, and holds the lines there.
void LineSettling::ShareRoom(const std::vector<int>& lines) {
  // A smaller share can make another bound or another line decisive, so the bounds are found anew
  // until no share shrinks.
  for (bool isTight = true; isTight;) {
    FindBounds(lines);
    for (int line : lines) {
      TightPlace& place = _places[_place[line]];
      if (const double excess = Excess(line); excess > place.excess)
        place.excess = excess, place.worst = line;
    }
    isTight = false;
    for (TightPlace& place : _places) {
      if (place.excess <= 0) continue;
      place.excess = 0;
      const Bound &low = _lowest[place.worst], &high = _highest[place.worst];
      // The share at which both bounds meet: {0, 15} and {20, -15} give 20 / 30, and both lie at
      // 10. It is 0 if the starts alone already cross.
      const double share = std::max(0.0, (high.start - low.start) / (low.distances - high.distances));
      if (share >= place.share) continue;  // the bounds meet as well as their rounding lets them
      place.share = share;
      isTight = true;
    }
  }
  for (int line : lines) {
    const TightPlace& place = _places[_place[line]];
    const double low = _lowest[line].At(place.share), high = _highest[line].At(place.share);
    constexpr double Rounding = 1e-9;
    // Lines that still have play wait for the next round. The worst line is held in spite of
    // rounding, or `Run` might not end.
    if (line != place.worst && low < high - Rounding * (_lowest[line].distances - _highest[line].distances))
      continue;
    _lines[line].position = std::clamp((low + high) / 2, _lines[line].low, _lines[line].high);
    _isHeld[line] = true;
  }
}

/// Narrows the bounds to what ports want, as far as these let them.
void LineSettling::HeedPorts() {
  const auto heed = [&](int line, std::vector<Bound>& bounds, const std::vector<Bound>& others, double wish,
                        const auto& neighbours, int sign) {
    if (_isHeld[line]) return;
    double bound = bounds[line].At(1);
    const auto narrow = [&](double to) { bound = sign > 0 ? std::max(bound, to) : std::min(bound, to); };
    const double other = others[line].At(1);
    // The wish stops at the opposite bound: between 10 and 30, a lower wish of 25 gives 25, and
    // one of 40 gives 30.
    narrow(sign > 0 ? std::min(wish, other) : std::max(wish, other));
    for (const auto& next : neighbours[line])
      if (!_isHeld[next.line]) narrow(bounds[next.line].At(1) + sign * _order.Gap(next.line, line));
    bounds[line] = {bound, 0};
  };
  const std::vector<int>& sorted = _order.Sorted();
  // Lower wishes go first and win, since the second pass stops at the lower bounds already
  // narrowed here.
  for (int line : sorted) heed(line, _lowest, _highest, _lines[line].lowLimit, _order.Below(), 1);
  for (auto line = sorted.rbegin(); line != sorted.rend(); ++line)
    heed(*line, _highest, _lowest, _lines[*line].highLimit, _order.Above(), -1);
}
