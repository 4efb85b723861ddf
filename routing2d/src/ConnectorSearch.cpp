#include "ConnectorSearch.h"

#include <algorithm>
#include <cmath>
#include <utility>

using namespace Poly::Routing;

namespace {

/// What a bend costs: as much as the tolerance, so that it only decides between equal lengths.
constexpr int BendCost = 8;

/// When a way without crossings is not found after so many states, it would lead through half of a large
/// drawing and be harder to follow than a crossing.
constexpr std::size_t MostOrderedStates = 50000;

}  // namespace

void ConnectorSearch::CostTable::Clear() {
  _entries.assign(1024, {});
  _count = 0;
}

ConnectorSearch::CostTable::Entry& ConnectorSearch::CostTable::Find(std::uint64_t key) {
  const std::size_t last = _entries.size() - 1;
  std::size_t at = (key * 0x9E3779B97F4A7C15u >> 32) & last;
  while (_entries[at].key != Free && _entries[at].key != key) at = (at + 1) & last;
  return _entries[at];
}

ConnectorSearch::Length& ConnectorSearch::CostTable::operator[](std::uint64_t key) {
  Entry* entry = &Find(key);
  if (entry->key == key) return entry->cost;
  if (2 * ++_count > _entries.size()) {
    const std::vector<Entry> before = std::exchange(_entries, std::vector<Entry>(2 * _entries.size()));
    for (const Entry& old : before)
      if (old.key != Free) Find(old.key) = old;
    entry = &Find(key);
  }
  entry->key = key;
  return entry->cost;
}

ConnectorSearch::ConnectorSearch(RoutingGrid& grid) : _grid(grid) {
  double extent = 0;
  for (int axis = 0; axis < 2; ++axis)
    if (grid.Cells(axis)) extent = std::max(extent, grid.At(axis, grid.Cells(axis)) - grid.At(axis, 0));
  _unit = std::max(grid.Tolerance(), extent * 1e-9) / BendCost;
  for (int axis = 0; axis < 2; ++axis)
    for (int k = 0; k <= grid.Cells(axis); ++k)
      if (grid.Cells(axis)) _at[axis].push_back(Units(axis, grid.At(axis, k)));
}

ConnectorSearch::Length ConnectorSearch::Units(int axis, double value) const {
  return std::llround((value - _grid.At(axis, 0)) / _unit);
}

ConnectorSearch::Target ConnectorSearch::ToUnits(const PortGate& gate, int direction) const {
  const int axis = AxisOf(gate.out);
  return {direction,
          gate.front,
          gate.first,
          gate.last,
          Units(axis, gate.side),
          Units(1 - axis, gate.low),
          Units(1 - axis, gate.high)};
}

void ConnectorSearch::Narrow(Target& gate, Length low, Length high) {
  if (gate.low == gate.high) return;
  gate.low = std::min(std::max(gate.low, low), high);
  gate.high = std::max(std::min(gate.high, high), gate.low);
}

CellRoute ConnectorSearch::Run(std::vector<PortGate> starts, std::vector<PortGate> ends, bool throughBoxes,
                               CellTracks* tracks) {
  _throughBoxes = throughBoxes;
  _tracks = tracks;
  _starts = std::move(starts), _ends = std::move(ends);
  _states.clear();
  _open = {};
  _best.Clear();
  _targets.clear();
  for (const PortGate& end : _ends) _targets.push_back(ToUnits(end, Opposite(end.out)));
  for (auto& cells : _portCells) cells.clear();
  for (const auto* gates : {&_starts, &_ends})
    for (const PortGate& gate : *gates) {
      auto &ahead = _portCells[AxisOf(gate.out)], &aside = _portCells[1 - AxisOf(gate.out)];
      ahead.push_back(gate.front);
      // Beside a box that is no obstacle, a way back runs right next to the way out.
      aside.insert(aside.end(), {gate.first - 1, gate.first, gate.last, gate.last + 1});
    }
  if (_targets.empty()) return {};

  Start();
  while (!_open.empty() && !(_tracks && _states.size() > MostOrderedStates)) {
    const int index = _open.top().state;
    _open.pop();
    if (_states[index].isComplete) {
      CellRoute route = Extract(index);
      return !_tracks || Remember(route, index) ? route : CellRoute();
    }
    Finish(index);
    if (!_states[index].isTurned) Turn(index);
    Advance(index);
  }
  return {};
}

void ConnectorSearch::Start() {
  for (std::size_t k = 0; k < _starts.size(); ++k) {
    const PortGate& gate = _starts[k];
    const int axis = AxisOf(gate.out);
    for (int cell = gate.first; cell <= gate.last; ++cell) {
      Target from = ToUnits(gate, gate.out);
      Narrow(from, _at[1 - axis][cell], _at[1 - axis][cell + 1]);
      CellLabel state;
      state.cell[axis] = gate.front, state.cell[1 - axis] = cell;
      state.direction = gate.out;
      state.region = 0;
      state.low = from.low, state.high = from.high;
      state.along = from.side;
      state.cost = 0;
      state.gate = static_cast<int>(k);
      if (!_tracks) {
        Open(state);
        continue;
      }
      const int back = Opposite(gate.out);
      const CellTracks::RoutingCell& here = _tracks->At(state.cell);
      for (int place = here.Begin(back); place <= here.End(back); ++place)
        if (CellTracks::Exit exit{back, {gate.low, gate.high}}; _tracks->Fits(state.cell, place, exit)) {
          state.range = exit.range;
          state.region = here.regions[place];
          Open(state);
        }
    }
  }
}

void ConnectorSearch::Open(const CellLabel& state) {
  if (!state.isComplete) {
    // Ways that come to a cell along different edges of it are not comparable: each may be the shorter one
    // later.
    const int axis = AxisOf(state.direction), across = 1 - axis;
    const bool isLow = state.low == _at[across][state.cell[across]];
    const bool isNear = state.along == _at[axis][state.cell[axis]];
    std::uint64_t key = state.region;
    key = key * _at[0].size() + state.cell[0];
    key = key * _at[1].size() + state.cell[1];
    key = key << 6 | state.direction << 4 | state.isFirst << 3 | state.isTurned << 2 | isLow << 1 | isNear;
    Length& known = _best[key];
    if (known <= state.cost) return;
    known = state.cost;
  }
  const Length left = state.isComplete ? 0 : LeastRest(state);
  _open.push({state.cost + left, left, static_cast<int>(_states.size())});
  _states.push_back(state);
}

/// The straight distance to the nearest target, and the bends without which no way can get there.
ConnectorSearch::Length ConnectorSearch::LeastRest(const CellLabel& state) const {
  const int axis = AxisOf(state.direction);
  Length least = std::numeric_limits<Length>::max();
  for (const Target& target : _targets) {
    const int entry = AxisOf(target.direction);
    // Where the way stands on both axes.
    Length low[2], high[2];
    low[axis] = high[axis] = state.along;
    low[1 - axis] = state.low, high[1 - axis] = state.high;
    const Length aside = std::max({Length{0}, target.low - high[1 - entry], low[1 - entry] - target.high});
    const bool isRising = SignOf(target.direction) > 0;
    const Length ahead = isRising ? target.side - high[entry] : low[entry] - target.side;
    int bends = 2;
    if (state.direction == target.direction) {
      // Within the target's cells the line before this one only has to be a little longer.
      const int cell = state.cell[1 - axis];
      const bool isInLine = aside == 0 || (!state.isFirst && target.first <= cell && cell <= target.last);
      bends = ahead < 0 ? 4 : isInLine ? 0 : 2;
    }
    if (axis != entry) bends = ahead < 0 ? 3 : 1;
    least = std::min(least, aside + std::abs(ahead) + bends * BendCost);
  }
  return least;
}

void ConnectorSearch::Finish(int index) {
  const CellLabel state = _states[index];
  const int axis = AxisOf(state.direction), across = state.cell[1 - axis];
  for (std::size_t k = 0; k < _targets.size(); ++k) {
    Target target = _targets[k];
    if (AxisOf(target.direction) != axis || target.front != state.cell[axis] || target.first > across ||
        target.last < across)
      continue;
    const bool isReturn = target.direction != state.direction;
    if (isReturn && state.previous >= 0 && _tracks) continue;
    Narrow(target, _at[1 - axis][across], _at[1 - axis][across + 1]);
    const Length aside = std::max({Length{0}, target.low - state.high, state.low - target.high});
    CellLabel complete = state;
    complete.previous = index;
    complete.gate = static_cast<int>(k);
    complete.isComplete = true;
    complete.jog = 0;
    complete.cost += aside + std::abs(target.side - state.along);
    if (isReturn || (state.isFirst && aside > 0)) {
      complete.jog = target.low + target.high >= state.low + state.high ? 1 : -1;
      complete.cost += 2 * BendCost;
    }
    if (!_tracks || KeepsOrder(complete)) Open(complete);
  }
}

/// Where the ends of a way meet the sides of their boxes, as its first and last cell see it.
std::array<CellTracks::Exit, 2> ConnectorSearch::ExitsOf(const PortGate& start, const PortGate& end,
                                                         bool isStraight) {
  std::array<CellTracks::Exit, 2> exits{
      {{Opposite(start.out), {start.low, start.high}}, {Opposite(end.out), {end.low, end.high}}}};
  if (isStraight)
    exits[0].range = exits[1].range = {std::max(start.low, end.low), std::min(start.high, end.high)};
  return exits;
}

const ConnectorSearch::CellLabel& ConnectorSearch::FirstOf(const CellLabel& label) const {
  const CellLabel* first = &label;
  while (first->previous >= 0) first = &_states[first->previous];
  return *first;
}

bool ConnectorSearch::KeepsOrder(const CellLabel& complete) const {
  const CellLabel& first = FirstOf(complete);
  auto [start, end] = ExitsOf(_starts[first.gate], _ends[complete.gate], complete.isFirst && !complete.jog);
  if (complete.jog) return _tracks->FindPlace(complete.cell, complete.region, end) >= 0;
  if (complete.isFirst) {
    if (_tracks->FindPlace(first.cell, first.region, start) < 0) return false;
    end.range = start.range;
  }
  // The port also holds the last line, which came here without knowing that.
  const CellLabel* bend = &_states[complete.previous];
  while (!bend->isTurned && bend->previous >= 0) bend = &_states[bend->previous];
  GridCell cell = bend->cell;
  int region = bend->region;
  return _tracks->Follow(cell, region, end, complete.cell[AxisOf(complete.direction)]) &&
         _tracks->FindPlace(cell, region, end) >= 0;
}

void ConnectorSearch::Turn(int index) {
  for (int sign : {1, -1}) {
    CellLabel state = _states[index];
    const Length along = sign > 0 ? state.high : state.low;
    state.direction = DirectionOf(1 - AxisOf(state.direction), sign);
    state.low = state.high = state.along;
    state.along = along;
    state.range = {};
    state.cost += BendCost;
    state.previous = index;
    state.isFirst = false;
    state.isTurned = true;
    state.jog = 0;
    Open(state);
  }
  if (_states[index].previous < 0 && !_tracks) Return(index);
}

/// In front of a box that is no obstacle the way may turn round and go through it.
void ConnectorSearch::Return(int index) {
  CellLabel state = _states[index];
  const int axis = AxisOf(state.direction), across = state.cell[1 - axis];
  GridCell box = state.cell;
  box[axis] -= SignOf(state.direction);
  if (!_throughBoxes && _grid.Blocked().Has(box)) return;
  // Back beside the way out, where there is more room.
  const Length low = _at[1 - axis][across], high = _at[1 - axis][across + 1];
  state.jog = state.low - low < high - state.high ? 1 : -1;
  state.direction = Opposite(state.direction);
  state.cost += 2 * BendCost;
  state.previous = index;
  state.isFirst = false;
  state.isTurned = true;
  Open(state);
}

int ConnectorSearch::NextPortCell(int axis, int from, int sign) const {
  int next = sign > 0 ? _grid.Cells(axis) : -1;
  for (int cell : _portCells[axis])
    if ((cell - from) * sign >= 0 && (next - cell) * sign > 0) next = cell;
  return next;
}

void ConnectorSearch::Advance(int index) {
  CellLabel state = _states[index];
  const int axis = AxisOf(state.direction), sign = SignOf(state.direction), across = state.cell[1 - axis];
  int& at = state.cell[axis];
  const auto nearer = [&](int a, int b) { return (a - b) * sign < 0 ? a : b; };

  int wall = sign > 0 ? _grid.Cells(axis) : -1;
  int stop = NextPortCell(axis, at + sign, sign);
  if (!_throughBoxes) {
    wall = _grid.Blocked().Along(axis).Ahead(across, at + sign, sign);
    stop = nearer(stop, _grid.Bends(state.direction).Ahead(across, at + sign, sign));
  }
  if (nearer(stop, wall) == wall) return;

  if (_tracks) {
    CellTracks::Exit exit{state.direction, state.range};
    if (!_tracks->Follow(state.cell, state.region, exit, stop)) return;
    state.range = exit.range;
  }
  at = stop;
  const Length along = _at[axis][sign > 0 ? at : at + 1];
  state.cost += std::abs(along - state.along);
  state.along = along;
  state.previous = index;
  state.isTurned = false;
  state.jog = 0;
  Open(state);
}

CellRoute ConnectorSearch::Extract(int index) const {
  CellRoute route;
  const CellLabel& complete = _states[index];
  route.end = _ends[complete.gate];
  int state = complete.previous;
  for (; state >= 0; state = _states[state].previous) {
    const int direction = _states[state].direction;
    if (route.lines.empty() || AxisOf(route.lines.back().direction) != AxisOf(direction))
      route.lines.push_back({direction, _states[state].cell[1 - AxisOf(direction)]});
    if (_states[state].previous < 0) {
      route.start = _starts[_states[state].gate];
    } else if (_states[state].jog) {
      const int axis = AxisOf(direction);
      route.lines.push_back({DirectionOf(1 - axis, _states[state].jog), _states[state].cell[axis]});
    }
  }
  std::reverse(route.lines.begin(), route.lines.end());
  if (complete.jog) {
    const RouteLine last = route.lines.back();
    route.lines.push_back({DirectionOf(1 - AxisOf(last.direction), complete.jog), route.end.front});
    route.lines.push_back({Opposite(route.end.out), last.cell});
  }
  return route;
}

bool ConnectorSearch::Remember(CellRoute& route, int index) {
  const CellLabel& first = FirstOf(_states[index]);
  const auto [start, end] = ExitsOf(route.start, route.end, route.lines.size() == 1);
  if (!_tracks->Add(route, first.region, start, end)) return false;
  GridCell cell = first.cell;
  for (std::size_t k = 0; k < route.lines.size(); ++k) {
    const int axis = AxisOf(route.lines[k].direction);
    _grid.AllowBendsAlong(axis, cell);
    if (k + 1 < route.lines.size()) cell[axis] = route.lines[k + 1].cell;
  }
  return true;
}

double ConnectorSearch::CostAt(GridCell cell, int region) const {
  // What a way that has come as far as this label costs when it enters the cell; -1 when it does not.
  const auto costThrough = [&](const CellLabel& label) -> Length {
    if (label.isComplete) {
      const PortGate& end = _ends[label.gate];
      GridCell box = label.cell;
      box[AxisOf(end.out)] -= SignOf(end.out);
      return cell == box && region == 0 ? label.cost : -1;
    }
    // Between the last bend or stop and this one the way passed cells without stopping.
    const int axis = AxisOf(label.direction);
    const CellLabel& from = label.previous < 0 || label.isTurned ? label : _states[label.previous];
    const auto [first, last] = std::minmax(from.cell[axis], label.cell[axis]);
    if (label.region != region || label.cell[1 - axis] != cell[1 - axis] || cell[axis] < first ||
        cell[axis] > last)
      return -1;
    if (cell == from.cell) return from.cost;
    return from.cost +
           std::abs(_at[axis][SignOf(label.direction) > 0 ? cell[axis] : cell[axis] + 1] - from.along);
  };
  double least = -1;
  for (const CellLabel& label : _states) {
    const Length cost = costThrough(label);
    if (cost < 0) continue;
    const PortGate& start = _starts[FirstOf(label).gate];
    const double behind = _grid.Lines()->Middle(AxisOf(start.out), start.front - SignOf(start.out));
    const double length = cost * _unit + std::abs(start.side - behind);
    if (least < 0 || length < least) least = length;
  }
  return least;
}
