// This is an A* search: the queue holds the ways found so far. The one that may become the cheapest goes on
// first, by its cost so far and the least that is still to come. A cost is a length plus the prices of bends
// and of missing distances (`CellLabel::Cost`). The nodes of the search are *labels*. A label says that a way
// has come to a cell in some direction, and where its last line lies there: between `low` and `high` across
// its direction, and at `along` in its direction. All three are whole numbers of units, so that equal ways
// have exactly equal lengths.
//
// Only a few labels are needed in a large drawing, because a line that touches nothing can be moved until it
// does: ways turn where they have just met the edge of an obstacle, or exactly in front of a port. So the
// time of a search grows with the edges that it meets, and not with the cells of the grid. Real lines keep a
// distance from what they touch. That is the business of `RoutePlacement`; here it only shows in what a
// corner costs. Only the line of a port cannot keep off a box. Where it would pass too near, the way *steps
// aside* within a cell: it goes on in the same direction, beside that line.
//
// `Run` searches up to three times: for the cheapest way at all, for the cheapest one that crosses no earlier
// connector, and for one that costs less as soon as missing distances count.

#include "ConnectorSearch.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

using namespace Poly::Routing;

namespace {

/// How many units a tolerance has. More of them only make the units finer: what a bend costs is set in `Run`.
constexpr int UnitsInTolerance = 8;

/// What a line that touches a box costs beyond its length, as a multiple of that; where only a part of its
/// distance is missing, it costs that part. So a detour that keeps the distance may be three times as long.
constexpr double TouchingCost = 2;

/// How many times as much as the cheapest way one may cost that avoids all crossings. A connector that winds
/// further through the drawing is harder to follow than one that crosses others, and leaves so little room to
/// those that come later that these cross as often as if it had done so itself.
constexpr int MostWinding = 5;

/// After so many steps the search for such a way ends, too. Drawings of 300 boxes need fewer; without an end
/// one connector would take seconds in those of a thousand.
constexpr std::size_t MostOrderedStates = 250000;

/// How many hairs wide the narrowest cell is that is no slit. Coordinates count in whole hairs, so that a box
/// that moves by less does not decide between equal ways.
constexpr int HairsInSlit = 16;

/// In multiples of such a number most drawings keep their symmetry.
double PowerOfTwoBelow(double value) { return std::exp2(std::floor(std::log2(value))); }

/// Whether a cell, counted along the side of a gate, lies in front of it.
bool Covers(const PortGate& gate, int cell) { return gate.first <= cell && cell <= gate.last; }

/// Whether a straight line leads from this cell to the gate.
bool IsAhead(const PortGate& gate, GridCell cell) {
  const int entry = AxisOf(gate.out);
  return Covers(gate, cell[1 - entry]) && (cell[entry] - gate.front) * SignOf(gate.out) >= 0;
}

/// Whether no straight line leads from one gate to the other, although they face each other.
bool AreOutOfLine(const PortGate& a, const PortGate& b) { return a.low > b.high || b.low > a.high; }

}  // namespace

void ConnectorSearch::LabelTable::Clear() {
  _entries.assign(1024, {});
  _count = 0;
}

ConnectorSearch::LabelTable::Entry& ConnectorSearch::LabelTable::Find(std::uint64_t key) {
  const std::size_t last = _entries.size() - 1;
  std::size_t at = (key * 0x9E3779B97F4A7C15u >> 32) & last;
  while (_entries[at].key != Free && _entries[at].key != key) at = (at + 1) & last;
  return _entries[at];
}

int& ConnectorSearch::LabelTable::operator[](std::uint64_t key) {
  Entry* entry = &Find(key);
  if (entry->key == key) return entry->label;
  if (2 * ++_count > _entries.size()) {
    const std::vector<Entry> before = std::exchange(_entries, std::vector<Entry>(2 * _entries.size()));
    for (const Entry& old : before)
      if (old.key != Free) Find(old.key) = old;
    entry = &Find(key);
  }
  entry->key = key;
  return entry->label;
}

ConnectorSearch::ConnectorSearch(RoutingGrid& grid) : _grid(grid) {
  for (int axis = 0; axis < 2; ++axis)
    if (grid.Cells(axis)) _extent = std::max(_extent, grid.At(axis, grid.Cells(axis)) - grid.At(axis, 0));
  _unit = PowerOfTwoBelow(std::max(grid.Tolerance(), _extent * 1e-9) / UnitsInTolerance);
}

/// Rounds the grid's lines, for a search to which a hair makes no difference.
void ConnectorSearch::MeasureGrid(double hair) {
  const double precision = std::max(_unit, PowerOfTwoBelow(hair));
  if (precision == _precision) return;
  _precision = precision;
  for (int axis = 0; axis < 2; ++axis) {
    _at[axis].clear();
    for (int k = 0; _grid.Cells(axis) && k <= _grid.Cells(axis); ++k)
      _at[axis].push_back(Units(axis, _grid.At(axis, k)));
  }
}

/// Between which coordinates, within this cell along its side, a way meets a gate.
std::pair<ConnectorSearch::Length, ConnectorSearch::Length> ConnectorSearch::PlaceOf(const Gate& gate,
                                                                                     int cell) const {
  const std::vector<Length>& at = _at[1 - AxisOf(gate.out)];
  return {std::clamp(gate.lowAt, at[cell], at[cell + 1]), std::clamp(gate.highAt, at[cell], at[cell + 1])};
}

ConnectorSearch::Length ConnectorSearch::Units(int axis, double value) const {
  return std::llround((value - _grid.At(axis, 0)) / _precision) * std::llround(_precision / _unit);
}

std::vector<ConnectorSearch::Gate> ConnectorSearch::Measure(const std::vector<PortGate>& gates) const {
  std::vector<Gate> measured;
  for (const PortGate& gate : gates) {
    const int axis = AxisOf(gate.out);
    measured.push_back({gate, Units(axis, gate.side), Units(1 - axis, gate.low), Units(1 - axis, gate.high)});
  }
  return measured;
}

CellRoute ConnectorSearch::Run(const std::vector<PortGate>& starts, const std::vector<PortGate>& ends,
                               bool throughBoxes, double boxDistance, double slit, CellTracks* tracks) {
  _throughBoxes = throughBoxes;
  _boxDistance = boxDistance;
  _overhang = std::llround(std::min(boxDistance, _extent) / _unit);
  // A bend costs at least a tolerance, so that it decides between ways of equal length.
  _bendCost = std::max<Length>(UnitsInTolerance, _overhang);
  MeasureGrid(slit / HairsInSlit);
  _lengths.clear();
  _tracks = tracks;
  _starts = Measure(starts), _ends = Measure(ends);
  // Ports that are in line but for a rounding error are joined by a straight line.
  for (const Gate& start : _starts)
    for (Gate& end : _ends)
      if (start.IsFixed() && end.IsFixed() && end.out == Opposite(start.out) &&
          std::abs(end.low - start.low) <= _grid.Tolerance())
        end.low = end.high = start.low;
  for (auto& cells : _portCells) cells.clear();
  for (const auto* gates : {&_starts, &_ends})
    for (const PortGate& gate : *gates) {
      auto &ahead = _portCells[AxisOf(gate.out)], &aside = _portCells[1 - AxisOf(gate.out)];
      ahead.push_back(gate.front);
      // A way through the box of its port passes next to the port's own cells.
      aside.insert(aside.end(), {gate.first - 1, gate.first, gate.last, gate.last + 1});
    }

  int found = FindWay();
  if (found < 0) return {};
  if (_tracks && !_states[found].jog) {
    CellRoute wide = Extract(found);
    wide.LeaveSlits(_grid, slit, 1);
    if (const int label = Trace(wide, found); label >= 0) found = label;
  }
  CellRoute route = Extract(found);
  if (!_tracks) route.LeaveSlits(_grid, slit);
  return !_tracks || Remember(route, found) ? route : CellRoute();
}

/// Returns the label that completes the way to take, or -1.
int ConnectorSearch::FindWay() {
  _heedsDistance = false;
  _keepsOffPorts = _throughBoxes;
  _mostCost = std::numeric_limits<Length>::max();
  if (CellTracks* tracks = std::exchange(_tracks, nullptr)) {
    const int shortest = Search();
    _tracks = tracks;
    if (shortest < 0) return -1;
    _mostCost = MostWinding * _states[shortest].Cost();
  }
  int found = Search();
  // Boxes can lie over each other so that only a way through a port's own cells is left.
  if (found < 0 && _keepsOffPorts) _keepsOffPorts = false, found = Search();
  if (found < 0) return -1;
  found = BendLate(found);
  if (_throughBoxes || !(_boxDistance > 0) || _states[found].jog) return found;

  // If it passes too near to boxes, another one may cost less in all.
  _heedsDistance = true;
  const int heeding = Trace(Extract(found), found);
  if (heeding < 0 || _states[heeding].Cost() <= _states[found].Cost()) return found;
  _mostCost = std::min(_mostCost, _states[heeding].Cost() - 1);
  std::vector<CellLabel> before = std::move(_states);
  // Such a way may turn in a circle only to come to the other side of its row.
  if (const int better = Search(); better >= 0 && !Extract(better).TurnsInACircle()) return BendLate(better);
  _states = std::move(before);
  return found;
}

/// Returns the label that completes the best way, or -1.
int ConnectorSearch::Search() {
  _states.clear();
  _open = {};
  _latest.Clear();
  if (_ends.empty()) return -1;
  Start();
  while (!_open.empty() && _open.top().total <= _mostCost &&
         !(_tracks && _states.size() > MostOrderedStates)) {
    const int index = _open.top().state;
    _open.pop();
    if (_states[index].isComplete) return index;
    Finish(index);
    if (!_states[index].isLast) _states[index].isTurned ? StepAside(index) : Turn(index);
    Advance(index);
  }
  return -1;
}

void ConnectorSearch::Start() {
  for (std::size_t k = _starts.size(); k-- > 0;) {
    const Gate& gate = _starts[k];
    const int axis = AxisOf(gate.out);
    for (int cell = gate.last; cell >= gate.first; --cell) {
      CellLabel state;
      state.cell[axis] = gate.front, state.cell[1 - axis] = cell;
      state.direction = gate.out;
      state.region = 0;
      std::tie(state.low, state.high) = PlaceOf(gate, cell);
      state.along = gate.sideAt;
      state.length = state.price = 0;
      state.gate = static_cast<int>(k);
      state.range = state.room = {gate.low, gate.high};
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

void ConnectorSearch::Open(CellLabel state) {
  if (!state.isComplete) {
    std::uint64_t key = state.region;
    key = key * _at[0].size() + state.cell[0];
    key = key * _at[1].size() + state.cell[1];
    key = key << 5 | state.direction << 3 | state.isFirst << 2 | state.isLast << 1 | state.isTurned;
    // A way that costs more may still be needed: where it stands elsewhere in the cell it may be the shorter
    // one later, and its last line may have more freedom.
    int& latest = _latest[key];
    for (int k = latest; k >= 0; k = _states[k].rival)
      if (const CellLabel& rival = _states[k];
          rival.Cost() <= state.Cost() && rival.low == state.low && rival.along == state.along &&
          rival.range.Contains(state.range) && rival.room.Contains(state.room))
        return;
    state.rival = std::exchange(latest, static_cast<int>(_states.size()));
  }
  const Length left = state.isComplete ? 0 : LeastRest(state);
  _open.push({state.Cost() + left, left, static_cast<int>(_states.size())});
  _states.push_back(state);
}

/// The straight distance to the nearest end, and the bends without which no way can get there.
ConnectorSearch::Length ConnectorSearch::LeastRest(const CellLabel& state) const {
  const int axis = AxisOf(state.direction);
  // Where the way stands on both axes.
  Length low[2], high[2];
  low[axis] = high[axis] = state.along;
  low[1 - axis] = state.low, high[1 - axis] = state.high;
  const auto distance = [&](int along, Length from, Length to) {
    return std::max({Length{0}, from - high[along], low[along] - to});
  };
  Length least = std::numeric_limits<Length>::max();
  for (const Gate& end : _ends) {
    const int entry = AxisOf(end.out), into = Opposite(end.out);
    const bool isPast = SignOf(into) > 0 ? low[entry] > end.sideAt : high[entry] < end.sideAt;
    int bends = 2;
    if (axis != entry) bends = isPast ? 3 : 1;
    if (state.direction == into) {
      const bool leadsThere = state.isLast || (state.isFirst && Covers(end, state.cell[1 - entry]));
      bends = isPast ? 4 : leadsThere ? 0 : 2;
    }
    const Length rest = distance(entry, end.sideAt, end.sideAt) +
                        distance(1 - entry, PlaceOf(end, end.first).first, PlaceOf(end, end.last).second);
    least = std::min(least, rest + bends * _bendCost);
  }
  return least;
}

void ConnectorSearch::Finish(int index) {
  const CellLabel state = _states[index];
  const int axis = AxisOf(state.direction);
  for (std::size_t k = _ends.size(); k-- > 0;) {
    const Gate& end = _ends[k];
    if (AxisOf(end.out) != axis || end.front != state.cell[axis] || !Covers(end, state.cell[1 - axis]))
      continue;
    // A way turns back into its end when the ports lie side by side, and when it came through the end's box.
    const PortGate& start = _starts[FirstOf(state).gate];
    const bool isFirstCell = state.previous < 0, turnsBack = end.out == state.direction;
    const bool leadsThere = state.isLast || (state.isFirst && !AreOutOfLine(start, end));
    if (turnsBack ? !isFirstCell && (_tracks || state.isTurned) : !leadsThere) continue;
    CellLabel complete = Completed(index, static_cast<int>(k));
    if (turnsBack) {
      complete.jog = end.low + end.high >= start.low + start.high ? 1 : -1;
      const auto [low, high] = PlaceOf(end, state.cell[1 - axis]);
      complete.price += 2 * _bendCost + std::max({Length{0}, low - state.high, state.low - high});
    }
    if (!_tracks || KeepsOrder(complete)) Open(complete);
  }
}

/// The label at the end of its way, in front of this gate.
ConnectorSearch::CellLabel ConnectorSearch::Completed(int index, int gate) const {
  const CellLabel& last = _states[index];
  const Gate& end = _ends[gate];
  const int axis = AxisOf(last.direction);
  // A way without bends has not known yet that its end holds it, too.
  CellLabel complete = last.isFirst ? FirstOf(last) : last;
  complete.room = complete.room.Common({end.low, end.high});
  Pass(complete, last.cell[axis]);
  GoOn(complete, end.sideAt);
  complete.region = last.region;
  complete.range = last.range;
  complete.previous = index;
  complete.gate = gate;
  complete.isTurned = false;
  complete.isComplete = true;
  complete.jog = 0;
  return complete;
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
  if (!complete.isFirst) {
    end.range = complete.range;
    return _tracks->FindPlace(complete.cell, complete.region, end) >= 0;
  }
  // A way without bends has not known yet that its end holds it, too.
  if (_tracks->FindPlace(first.cell, first.region, start) < 0) return false;
  end.range = start.range;
  GridCell cell = first.cell;
  int region = first.region;
  return _tracks->Follow(cell, region, end, complete.cell[AxisOf(complete.direction)]) &&
         _tracks->FindPlace(cell, region, end) >= 0;
}

/// Adds what it costs that a line misses a part of its distance from the boxes beside it, over this length
/// within its cell. Of the places that are left to the line, it keeps those where that part is least.
void ConnectorSearch::HeedBoxes(CellLabel& label, Length length) const {
  if (!_heedsDistance || length == 0) return;
  const auto [low, high] = _grid.WallsBeside(AxisOf(label.direction), label.cell);
  double nearest = std::min(_boxDistance, (high - low) / 2);
  const CellTracks::Range place = label.room, best{low + nearest, std::max(low + nearest, high - nearest)};
  label.room = place.Common(best);
  if (label.room.IsEmpty()) {
    const double at = place.low > best.high ? place.low : place.high;
    label.room = {at, at};
    nearest = std::clamp(std::min(at - low, high - at), 0.0, _boxDistance);
  }
  const double missing = 1 - nearest / _boxDistance;
  label.price += std::llround(TouchingCost * missing * static_cast<double>(length));
}

/// Adds what it costs that the line of this label reaches beyond the place where its way turns, in this
/// direction: the line across keeps off what the way touches there. That of a port stays between the ends of
/// its place, and keeps off these, too.
void ConnectorSearch::HeedCorner(CellLabel& label, int direction, const Gate* port) const {
  if (!_heedsDistance) return;
  const int axis = AxisOf(direction), sign = SignOf(direction);
  const GridCell corner = label.cell;
  Length from = label.along, rest = port ? std::min(_overhang, (port->highAt - port->lowAt) / 2) : _overhang;
  while (rest > 0 && !_grid.Blocked().Has(label.cell)) {
    const Length to = _at[axis][label.cell[axis] + (sign > 0)], size = std::abs(to - from);
    HeedBoxes(label, std::min(rest, size));
    rest -= size;
    from = to;
    label.cell[axis] += sign;
  }
  label.cell = corner;
}

/// Takes a line on to this coordinate of its cell.
void ConnectorSearch::GoOn(CellLabel& label, Length along) const {
  const Length length = std::abs(along - label.along);
  label.length += length;
  label.along = along;
  HeedBoxes(label, length);
}

/// Moves a label straight on to the cell with this index, whatever connectors are in its way.
void ConnectorSearch::Pass(CellLabel& label, int to) const {
  const int axis = AxisOf(label.direction), sign = SignOf(label.direction);
  int& cell = label.cell[axis];
  while (cell != to) {
    const int next = _heedsDistance ? cell + sign : to;
    GoOn(label, _at[axis][sign > 0 ? next : next + 1]);
    cell = next;
  }
}

/// The label turned to the lower (-1) or higher (+1) cells across its direction: where it stands or, to run
/// straight into an end, at the port.
ConnectorSearch::CellLabel ConnectorSearch::Turned(int index, int sign, const Gate* end) const {
  CellLabel state = _states[index];
  const int axis = AxisOf(state.direction), across = 1 - axis;
  // Whether a line at this x (axis 0) or y (axis 1) touches that side of its cell, or that end of its port.
  const auto touches = [&](int axisOfPlace, Length place, int side, const Gate* port) {
    return place == _at[axisOfPlace][state.cell[axisOfPlace] + (side > 0)] ||
           (port && place == (side > 0 ? port->highAt : port->lowAt));
  };
  if (end) {
    const auto [low, high] = PlaceOf(*end, state.cell[axis]);
    GoOn(state, std::clamp(state.along, low, high));
  }
  if (!end || touches(axis, state.along, -SignOf(state.direction), end))
    HeedCorner(state, state.direction, end);
  const Length along = sign > 0 ? state.high : state.low;
  state.direction = DirectionOf(across, sign);
  state.low = state.high = state.along;
  state.along = along;
  state.range = state.room = end ? CellTracks::Range{end->low, end->high} : CellTracks::Range{};
  state.price += _bendCost;
  if (const CellLabel& step = _states[index]; step.isTurned) {
    const CellLabel& before = _states[step.previous];
    // Between two ports, the step is as long as they are out of line, which is counted when it turns. A line
    // that no port holds lies up to a whole distance away.
    if (!end || !before.isFirst) state.price += _overhang;
    if (!end && SignOf(step.direction) > 0) state.room.low = before.room.high;
    if (!end && SignOf(step.direction) < 0) state.room.high = before.room.low;
  }
  state.previous = index;
  state.isFirst = false;
  state.isLast = end;
  state.isTurned = true;
  state.jog = 0;
  const Gate* start = _states[index].isFirst ? &_starts[_states[index].gate] : nullptr;
  if (touches(across, along, sign, start)) HeedCorner(state, Opposite(state.direction), start);
  return state;
}

/// The label moved straight on to the cell with this index; none when connectors are in its way.
std::optional<ConnectorSearch::CellLabel> ConnectorSearch::Moved(int index, int to) const {
  CellLabel state = _states[index];
  const int axis = AxisOf(state.direction);
  if (state.cell[axis] == to) return state;
  if (_tracks) {
    GridCell cell = state.cell;
    CellTracks::Exit exit{state.direction, state.range};
    if (!_tracks->Follow(cell, state.region, exit, to)) return std::nullopt;
    state.range = exit.range;
  }
  Pass(state, to);
  state.previous = index;
  state.isTurned = false;
  state.jog = 0;
  return state;
}

void ConnectorSearch::Turn(int index) {
  for (int sign : {1, -1}) Open(Turned(index, sign));
  const GridCell cell = _states[index].cell;
  for (const Gate& end : _ends)
    if (AxisOf(end.out) != AxisOf(_states[index].direction) && IsAhead(end, cell))
      Open(Turned(index, -SignOf(end.out), &end));
  if (_states[index].previous < 0 && !_tracks) Return(index);
}

/// Lets a way that has just turned go on beside its last line, in the same direction: from the cell in front
/// of its start or, in any cell, straight into an end.
void ConnectorSearch::StepAside(int index) {
  const CellLabel step = _states[index], before = _states[step.previous];
  if (before.isTurned || AxisOf(before.direction) == AxisOf(step.direction)) return;
  const int sign = SignOf(before.direction);
  if (before.previous < 0 && _heedsDistance) Open(Turned(index, sign));
  for (const Gate& end : _ends) {
    const bool isBeside =
        SignOf(step.direction) > 0 ? end.low > before.room.high : end.high < before.room.low;
    if (isBeside && end.out == Opposite(before.direction) && IsAhead(end, step.cell))
      Open(Turned(index, sign, &end));
  }
}

/// In front of a box that is no obstacle the way may turn round and go through it.
void ConnectorSearch::Return(int index) {
  CellLabel state = _states[index];
  const int axis = AxisOf(state.direction), across = state.cell[1 - axis];
  GridCell box = state.cell;
  box[axis] -= SignOf(state.direction);
  if (_keepsOffPorts || (!_throughBoxes && _grid.Blocked().Has(box))) return;
  // Back beside the way out, where there is more room.
  const Length low = _at[1 - axis][across], high = _at[1 - axis][across + 1];
  state.jog = state.low - low < high - state.high ? 1 : -1;
  state.direction = Opposite(state.direction);
  state.price += 2 * _bendCost;
  state.previous = index;
  state.isFirst = false;
  state.isTurned = true;
  Open(state);
  state.isLast = true;
  for (const Gate& end : _ends)
    if (Opposite(end.out) == state.direction && Covers(end, across)) Open(state);
}

int ConnectorSearch::NextPortCell(int axis, int from, int sign) const {
  int next = sign > 0 ? _grid.Cells(axis) : -1;
  for (int cell : _portCells[axis])
    if ((cell - from) * sign >= 0 && (next - cell) * sign > 0) next = cell;
  return next;
}

/// The next cell in this direction that no way can enter.
int ConnectorSearch::NextWall(GridCell from, int direction) const {
  const int axis = AxisOf(direction), sign = SignOf(direction);
  if (!_throughBoxes) return _grid.Blocked().Along(axis).Ahead(from[1 - axis], from[axis] + sign, sign);
  int next = sign > 0 ? _grid.Cells(axis) : -1;
  if (!_keepsOffPorts) return next;
  for (const auto* gates : {&_starts, &_ends})
    for (const PortGate& gate : *gates) {
      const int entry = AxisOf(gate.out);
      GridCell first, last;  // of the port's own cells
      first[entry] = last[entry] = gate.front - SignOf(gate.out);
      first[1 - entry] = gate.first, last[1 - entry] = gate.last;
      if (from[1 - axis] < first[1 - axis] || from[1 - axis] > last[1 - axis]) continue;
      const int cell = sign > 0 ? first[axis] : last[axis];
      if ((cell - from[axis]) * sign > 0 && (next - cell) * sign > 0) next = cell;
    }
  return next;
}

void ConnectorSearch::Advance(int index) {
  const CellLabel& state = _states[index];
  const int axis = AxisOf(state.direction), sign = SignOf(state.direction), next = state.cell[axis] + sign;
  const auto nearer = [&](int a, int b) { return (a - b) * sign < 0 ? a : b; };
  int stop = NextPortCell(axis, next, sign);
  if (!_throughBoxes && !state.isLast)
    stop = nearer(stop, _grid.Bends(state.direction).Ahead(state.cell[1 - axis], next, sign));
  const int wall = NextWall(state.cell, state.direction);
  if (nearer(stop, wall) == wall) return;
  if (const auto moved = Moved(index, stop)) Open(*moved);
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

/// Of equal ways the one that bends late is taken: each line between two others of the same direction moves
/// towards the end as far as that is free. Returns the label that completes this way.
int ConnectorSearch::BendLate(int complete) {
  int found = complete;
  if (_states[complete].jog) return found;
  CellRoute route = Extract(complete);
  std::vector<RouteLine>& lines = route.lines;
  for (std::size_t k = lines.size() - 1; k-- > 1;) {
    const RouteLine &before = lines[k - 1], &after = lines[k + 1];
    if (before.direction != after.direction) continue;
    const int axis = AxisOf(after.direction), sign = SignOf(after.direction), home = lines[k].cell;
    if (k + 2 < lines.size() && lines[k + 2].cell == home) continue;  // the way steps aside from this line
    GridCell corner;
    corner[axis] = home, corner[1 - axis] = before.cell;
    const auto canLieAt = [&](int cell) {
      corner[axis] = lines[k].cell = cell;
      const int wall = NextWall(corner, lines[k].direction);
      const int label = (wall - after.cell) * SignOf(lines[k].direction) > 0 ? Trace(route, complete) : -1;
      if (label < 0 || _states[label].Cost() > _states[complete].Cost()) return false;
      found = label;
      return true;
    };
    const int wall = NextWall(corner, after.direction);
    const int goal = k + 2 < lines.size() ? lines[k + 2].cell - sign : route.end.front;
    int cell = (goal - wall) * sign < 0 ? goal : wall - sign;
    while (cell != home && !canLieAt(cell)) cell -= sign;
    lines[k].cell = cell;
  }
  return found;
}

/// Labels a way between the same gates as the complete one with this label. Returns the label that completes
/// it, or -1 when connectors are in its way.
int ConnectorSearch::Trace(const CellRoute& route, int complete) {
  const std::size_t count = _states.size();
  const auto add = [this](const CellLabel& label) {
    _states.push_back(label);
    return static_cast<int>(_states.size()) - 1;
  };
  int last = static_cast<int>(&FirstOf(_states[complete]) - _states.data());
  std::optional<CellLabel> moved;
  for (std::size_t k = 0; k < route.lines.size(); ++k) {
    const bool isLast = k + 1 == route.lines.size();
    if (k > 0)
      last = add(
          Turned(last, SignOf(route.lines[k].direction), isLast ? &_ends[_states[complete].gate] : nullptr));
    moved = Moved(last, isLast ? route.end.front : route.lines[k + 1].cell);
    if (!moved) break;
    last = add(*moved);
  }
  if (moved) {
    const CellLabel end = Completed(last, _states[complete].gate);
    if (!_tracks || KeepsOrder(end)) return add(end);
  }
  _states.erase(_states.begin() + count, _states.end());
  return -1;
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

double ConnectorSearch::LengthAt(GridCell cell, int region) {
  if (_lengths.empty()) FindLengths();
  const auto found = _lengths.find({cell[0], cell[1], region});
  return found == _lengths.end() ? -1 : found->second * _unit;
}

/// Finds for each cell how long the shortest way is that has come there.
void ConnectorSearch::FindLengths() {
  // What is told counts whole cells, from the middle of the port's own one on. Finds by how much it is more
  // than the length of each label. Labels come after the previous one of their way.
  std::vector<Length> more(_states.size());
  for (std::size_t k = 0; k < _states.size(); ++k) {
    const CellLabel& label = _states[k];
    const int axis = AxisOf(label.direction), sign = SignOf(label.direction);
    if (label.previous < 0) {
      more[k] = SizeOf(axis, label.cell[axis] - sign) / 2;
    } else {
      const CellLabel& before = _states[label.previous];
      more[k] = more[label.previous];
      if (label.isTurned) more[k] -= std::abs(label.low - before.along);
      if (label.isTurned && before.isFirst)
        more[k] += std::abs(label.along - _at[axis][label.cell[axis] + (sign < 0)]);
    }
    const auto tell = [&](GridCell cell, int region, Length length) {
      length += more[k];
      const auto [entry, isNew] = _lengths.try_emplace({cell[0], cell[1], region}, length);
      if (!isNew) entry->second = std::min(entry->second, length);
    };
    if (label.isComplete) {
      const PortGate& end = _ends[label.gate];
      GridCell box = label.cell;
      box[AxisOf(end.out)] -= SignOf(end.out);
      tell(box, 0, label.length);
      continue;
    }
    // Between the last bend or stop and this one the way passed cells without stopping.
    const CellLabel& from = label.previous < 0 || label.isTurned ? label : _states[label.previous];
    GridCell cell = from.cell;
    tell(cell, label.region, from.length);
    while (cell != label.cell) {
      cell[axis] += sign;
      tell(cell, label.region,
           from.length + std::abs(_at[axis][sign > 0 ? cell[axis] : cell[axis] + 1] - from.along));
    }
  }
}
