// A search has told through which cells each connector runs; here its lines get coordinates. The literature
// on orthogonal routing calls this nudging: lines that came to lie on each other are put in an order and
// moved apart.
//
// A line is a straight piece of a connector. It runs *along* one axis and is placed *across*, on the other
// one. `home` is its cell across, as the search has chosen it, `first` and `last` are its cells along. A line
// can move within its `ChannelInterval`, which ends at the next boxes or is held by a port.
//
// The ends of a horizontal line are the positions of vertical ones, and the other way round. So `Run` first
// places all lines along one axis, then those along the other. For that it finds out which lines lie side by
// side and which of them is above (`Compare`), and spreads them over their channel (`LineSpacing`).
// Afterwards `Settle` keeps that order and only moves lines that are too near to something (`LineSettling`),
// again one axis after the other, until nothing moves, at most eight times. What that costs grows with the
// pairs of lines that share a channel.

#include "RoutePlacement.h"

#include <algorithm>
#include <cmath>

#include "LineSettling.h"
#include "LineSpacing.h"
#include "PolyForEachRange.h"
#include "QORAssert.h"
#include "QORTolerance.h"

using namespace Poly::Routing;

int RoutePlacement::Add(Route route) {
  const int index = static_cast<int>(_routes.size());
  const std::vector<RouteLine>& lines = route.cells.lines;
  const PortGate &start = route.cells.start, &end = route.cells.end;
  QOR_ASSERT(!lines.empty() && AxisOf(lines.front().direction) == AxisOf(start.out) &&
             AxisOf(lines.back().direction) == AxisOf(end.out));
  route.firstLine = static_cast<int>(_lines.size());
  int passage = route.cells.passage + 1, from = start.front;
  for (std::size_t k = 0; k < lines.size(); ++k) {
    QOR_ASSERT(k == 0 || AxisOf(lines[k].direction) != AxisOf(lines[k - 1].direction));
    const int sign = SignOf(lines[k].direction), to = k + 1 == lines.size() ? end.front : lines[k + 1].cell;
    Line line{index, lines[k].direction, lines[k].cell, std::min(from, to), std::max(from, to)};
    if (k == 0) (sign > 0 ? line.first : line.last) -= sign;
    if (k + 1 == lines.size()) (sign > 0 ? line.last : line.first) += sign;
    line.passage = passage - sign * from;
    line.cell = line.home;
    const auto hold = [&](const PortGate& gate) {
      line.held = {std::max(line.held.low, gate.low), std::min(line.held.high, gate.high)};
    };
    if (route.cells.passage >= 0 && line.first < line.last)
      line.held = _tracks->RangeOf(FindStep(line, line.first));
    if (k == 0) hold(start);
    if (k + 1 == lines.size()) hold(end);
    line.room = k == 0                  ? CellTracks::Range{start.low, start.high}
                : k + 1 == lines.size() ? CellTracks::Range{end.low, end.high}
                                        : RoomOf(line);
    _lines.push_back(line);
    passage += std::abs(to - from);
    from = lines[k].cell;
  }
  _routes.push_back(std::move(route));
  return index;
}

std::vector<double> RoutePlacement::Positions(int route) const {
  std::vector<double> positions;
  for (std::size_t k = 0; k < _routes[route].cells.lines.size(); ++k)
    positions.push_back(_lines[_routes[route].firstLine + k].position);
  return positions;
}

void RoutePlacement::Run() {
  for (Line& line : _lines) line.position = _grid.Lines()->Middle(1 - AxisOf(line.direction), line.home);
  if (_settings.mode < QORPoly2DRouting::SpacedConnectors) {
    OffsetFromBoxes(0);
    OffsetFromBoxes(1);
    return;
  }
  // A line's neighbours tell how long it is. So the horizontal lines are placed by the cells that they cross,
  // and then the vertical ones between them.
  Space(0, Order::Cells);
  Space(1, Order::Ways);
  Settle();
  constexpr int MostRounds = 2;
  for (int round = 0; round < MostRounds && LeaveCrowds(); ++round) Settle();
}

/// Keeps the order of the lines. Those that move change the lengths of their neighbours, which may then pass
/// too near to something.
void RoutePlacement::Settle() {
  constexpr int LeastPasses = 2, MostPasses = 8;
  bool hasMoved = true;
  for (int pass = 0; pass < LeastPasses || (hasMoved && pass < MostPasses); ++pass)
    hasMoved = Space(pass % 2, Order::Positions);
}

int RoutePlacement::NextAt(int line, int end) const {
  const bool onwards = SignOf(_lines[line].direction) == end;
  if (onwards) return IsLast(line) ? -1 : line + 1;
  return IsFirst(line) ? -1 : line - 1;
}

int RoutePlacement::TurnAt(int line, int end) const {
  const int next = NextAt(line, end);
  if (next < 0) return 0;
  return next > line ? SignOf(_lines[next].direction) : -SignOf(_lines[next].direction);
}

int RoutePlacement::Push(int line) const {
  const int turns = TurnAt(line, -1) + TurnAt(line, 1);
  return (turns > 0) - (turns < 0);
}

/// Returns the first and the last cell that a line crosses between its neighbours, without those of boxes.
std::pair<int, int> RoutePlacement::CellsAlong(int line) const {
  const CellRoute& way = RouteOf(line).cells;
  return std::minmax({IsFirst(line) ? way.start.front : _lines[line - 1].cell,
                      IsLast(line) ? way.end.front : _lines[line + 1].cell});
}

/// Returns where a line can lie without touching a box or leaving its ports, as long as its neighbours stay.
/// While the lines are being placed, the cells count as well where its way was found.
RoutePlacement::ChannelInterval RoutePlacement::FreeInterval(int index, Order order) const {
  const Line& line = _lines[index];
  const Route& route = RouteOf(index);
  const PortGate &start = route.cells.start, &end = route.cells.end;
  const int across = 1 - AxisOf(line.direction);
  const BitLines& blocked = _grid.Blocked().Along(across);

  auto [from, to] = CellsAlong(index);
  const bool heedsWay = order != Order::Positions;
  if (heedsWay && !IsFirst(index))
    from = std::min(from, _lines[index - 1].home), to = std::max(to, _lines[index - 1].home);
  if (heedsWay && !IsLast(index))
    from = std::min(from, _lines[index + 1].home), to = std::max(to, _lines[index + 1].home);
  int first = 0, last = _grid.Cells(across) - 1;
  for (int k = from; k <= to; ++k) {
    if (blocked.Has(k, line.cell)) {  // only ways through boxes come here
      first = last = line.cell;
      break;
    }
    first = std::max(first, blocked.Previous(k, line.cell) + 1);
    last = std::min(last, blocked.Next(k, line.cell) - 1);
  }

  const double low = _grid.At(across, first), high = _grid.At(across, last + 1);
  ChannelInterval interval{first, last, low, high, low, high, low, high, low, high};
  const auto attach = [&](const PortGate& gate) {
    interval.first = std::max(interval.first, gate.first), interval.last = std::min(interval.last, gate.last);
    interval.low = std::max(interval.low, gate.low), interval.high = std::min(interval.high, gate.high);
    if (gate.low == gate.high) interval.low = interval.high = gate.low;
  };
  if (IsFirst(index)) attach(start);
  if (IsLast(index)) attach(end);
  // The line next to that of a port stays in front of the port's side. The bottom of a U is next to both.
  const auto keepInFront = [&](const PortGate& gate, double height) {
    if (SignOf(gate.out) > 0) {
      interval.first = std::max(interval.first, gate.front);
      interval.low = std::max(interval.low, gate.side);
      interval.lowWall = std::max(interval.lowWall, gate.side);
      interval.lowPort = std::max(interval.lowPort, gate.side + 2 * height);
    } else {
      interval.last = std::min(interval.last, gate.front);
      interval.high = std::min(interval.high, gate.side);
      interval.highWall = std::min(interval.highWall, gate.side);
      interval.highPort = std::min(interval.highPort, gate.side - 2 * height);
    }
  };
  if (!IsFirst(index) && IsFirst(index - 1)) keepInFront(start, route.startHeight);
  if (!IsLast(index) && IsLast(index + 1)) keepInFront(end, route.endHeight);
  if (!IsFirst(index)) LeadAwayInTime(index, index - 1, interval);
  if (!IsLast(index)) LeadAwayInTime(index, index + 1, interval);
  if (interval.low > interval.high) interval.low = interval.high = (interval.low + interval.high) / 2;
  if (order == Order::Positions)
    for (const int next : {index - 1, index + 1}) KeepCornerOff(index, next, interval);
  return interval;
}

/// Returns where a line along this axis keeps its distance from the boxes beside this cell, or misses least
/// of it.
CellTracks::Range RoutePlacement::RoomBeside(int axis, GridCell cell) const {
  const auto [low, high] = _grid.WallsBeside(axis, cell);
  const double least = std::min(_settings.boxDistance, (high - low) / 2);
  return {low + least, std::max(low + least, high - least)};
}

/// Returns where a line has this room beside all cells that its way crosses.
CellTracks::Range RoutePlacement::RoomOf(const Line& line) const {
  const int along = AxisOf(line.direction);
  GridCell cell;
  cell[1 - along] = line.home;
  CellTracks::Range room;
  for (cell[along] = line.first; cell[along] <= line.last && !room.IsEmpty(); ++cell[along])
    room = room.Common(RoomBeside(along, cell));
  return room;
}

/// The next line gets longer when this one moves away from it, and may then pass a box that leaves it no
/// room. This one shall lead away before such a box, and not behind.
void RoutePlacement::LeadAwayInTime(int index, int next, ChannelInterval& interval) const {
  const CellTracks::Range room = _lines[next].room;
  if (room.IsEmpty()) return;
  const int along = AxisOf(_lines[next].direction), onwards = SignOf(_lines[next].direction);
  const int sign = next < index ? onwards : -onwards;
  GridCell cell;
  cell[1 - along] = _lines[next].home;
  for (int k = _lines[index].home; interval.first <= k && k <= interval.last; k += sign) {
    cell[along] = k;
    if (!room.Common(RoomBeside(along, cell)).IsEmpty()) continue;
    const double wish = _grid.At(along, sign > 0 ? k : k + 1) - sign * _settings.boxDistance;
    if (sign > 0)
      interval.highCorner = std::min(interval.highCorner, wish);
    else
      interval.lowCorner = std::max(interval.lowCorner, wish);
    return;
  }
}

/// Returns where a line begins and ends, along its direction.
std::pair<double, double> RoutePlacement::EndsOf(int line) const {
  const CellRoute& way = RouteOf(line).cells;
  return {IsFirst(line) ? way.start.side : _lines[line - 1].position,
          IsLast(line) ? way.end.side : _lines[line + 1].position};
}

/// Asks for the distance from boxes that begin a little beyond this end of a line, where it turns.
void RoutePlacement::KeepCornerOff(int index, int next, ChannelInterval& interval) const {
  if (next < 0 || next == static_cast<int>(_lines.size()) || _lines[next].route != _lines[index].route)
    return;
  // Lines that have moved may run the other way than that of their connector.
  const auto [from, to] = EndsOf(index);
  const int end = (next > index) == (to > from) ? 1 : -1;
  const auto [nextFrom, nextTo] = EndsOf(next);
  const int turn = (next > index) == (nextTo > nextFrom) ? 1 : -1;
  const Line& line = _lines[index];
  const int along = AxisOf(line.direction), across = 1 - along;
  const double distance = _settings.boxDistance, reach = _lines[next].position + end * distance;
  for (int k = _lines[next].cell + end; k >= 0 && k < _grid.Cells(along); k += end) {
    if ((_grid.At(along, end > 0 ? k : k + 1) - reach) * end >= 0) return;
    GridCell cell;
    cell[along] = k, cell[across] = line.cell;
    if (!_grid.Blocked().Has(cell)) {
      const auto [low, high] = _grid.WallsBeside(along, cell);
      interval.lowCorner = std::max(interval.lowCorner, low + distance);
      interval.highCorner = std::min(interval.highCorner, high - distance);
      continue;
    }
    // The line leads towards the box, and the next one would run along that. It need not if this one passes
    // the box on the side to which they turn.
    int& past = cell[across];
    while (past >= 0 && past < _grid.Cells(across) && _grid.Blocked().Has(cell)) past += turn;
    const double wish = _grid.At(across, turn > 0 ? past : past + 1) + turn * distance;
    if (turn > 0 && wish <= interval.high) interval.lowCorner = std::max(interval.lowCorner, wish);
    if (turn < 0 && wish >= interval.low) interval.highCorner = std::min(interval.highCorner, wish);
  }
}

SpacedLine RoutePlacement::Describe(int index, const ChannelInterval& interval) const {
  const Line& line = _lines[index];
  const Route& route = RouteOf(index);
  const auto [first, last] = CellsAlong(index);
  SpacedLine spaced{.row = line.home,
                    .first = first,
                    .last = last,
                    .low = interval.low,
                    .high = interval.high,
                    .lowLimit = std::max(interval.lowPort, interval.lowCorner),
                    .highLimit = std::min(interval.highPort, interval.highCorner)};
  if (IsFirst(index)) spaced.thickness = route.startWidth;
  if (IsLast(index)) spaced.thickness = std::max(spaced.thickness, route.endWidth);
  const bool isPreferred =
      (IsFirst(index) && route.cells.start.preferred) || (IsLast(index) && route.cells.end.preferred);
  if (interval.low < interval.high && !isPreferred) spaced.push = TurnAt(index, -1) + TurnAt(index, 1);
  spaced.position = std::clamp(line.position, interval.low, interval.high);
  // As far from the walls of a channel as lines are from each other, so that they share a narrow one evenly.
  // The ends of a port's side only get what these leave, and those of a preferred port nothing.
  const double gap = std::max(_settings.connectorDistance, _settings.boxDistance);
  const double lowGap = std::max(0.0, interval.lowWall + gap - interval.low);
  const double highGap = std::max(0.0, interval.high - interval.highWall + gap);
  const double width = isPreferred ? 0 : interval.high - interval.low;
  spaced.lowGap = std::max(lowGap, std::min(gap, width - highGap));
  spaced.highGap = std::max(highGap, std::min(gap, width - lowGap));
  return spaced;
}

/// Passes over a short piece by which a connector steps aside, since it leaves that in its row of cells.
/// Returns the line beyond it, or -1 if the connector returns there; without such a piece, the line itself.
int RoutePlacement::SkipJog(int line, int end) const {
  const int jog = NextAt(line, end);
  if (jog < 0 || _lines[jog].first < _lines[jog].last) return line;
  const int beyond = jog > line ? jog + 1 : jog - 1;
  return _lines[beyond].direction == _lines[line].direction ? beyond : -1;
}

/// Follows two connectors from lines a and b, which share cells, towards this end until they part. Tells
/// whether a has to lie above b (+1) or below (-1) so that they do not cross there; 0 when it does not
/// matter. Where they do not part, their ports decide.
int RoutePlacement::FindParting(int a, int b, int end) const {
  int factor = 1;
  for (;;) {
    a = SkipJog(a, end), b = SkipJog(b, end);
    if (a < 0 || b < 0) return 0;

    const Line &lineA = _lines[a], &lineB = _lines[b];
    const int endA = end > 0 ? lineA.last : lineA.first, endB = end > 0 ? lineB.last : lineB.first;
    // The one that turns first lies on the side to which it turns.
    const int turnA = TurnAt(a, end), turnB = TurnAt(b, end);
    if (endA != endB) return factor * ((endA - endB) * end < 0 ? turnA : -turnB);
    if (turnA != turnB) return factor * (turnA ? turnA : -turnB);
    if (!turnA) return factor * ComparePorts(a, b);
    factor *= -end * turnA;
    a = NextAt(a, end), b = NextAt(b, end), end = turnA;
  }
}

/// Returns the step in the tracks by which a line runs from this cell to the next one along it.
const CellTracks::RouteStep& RoutePlacement::FindStep(const Line& line, int at) const {
  const int axis = AxisOf(line.direction), direction = DirectionOf(axis, 1);
  GridCell cell;
  cell[axis] = at, cell[1 - axis] = line.home;
  const int passage = line.passage + SignOf(line.direction) * at;
  return *std::ranges::find_if(_tracks->At(cell).steps, [&](const CellTracks::RouteStep& step) {
    return step.passage == passage && step.direction == direction &&
           step.leaves == (line.direction == direction);
  });
}

/// Returns true if two lines meet in one cell only and can have any order there: the lines across keep them
/// apart.
bool RoutePlacement::OnlyTouch(int a, int b) const {
  const Line &lineA = _lines[a], &lineB = _lines[b];
  const int first = std::max(lineA.first, lineB.first), last = std::min(lineA.last, lineB.last);
  return lineA.route != lineB.route && lineA.home == lineB.home && first == last &&
         !CompareInCell(a, b, first, 0);
}

/// Returns the order of two lines that share only this cell: -1 if a lies below b, +1 if above, 0 if it does
/// not matter. Where both turn to the same side and one of them covers the end of the other, it lies on the
/// far side. Where they turn to different sides, ports can hold the lines across so that these two overlap:
/// then each lies on its own side.
int RoutePlacement::CompareInCell(int a, int b, int shared, int depth) const {
  for (int side : {-1, 1}) {
    // The line that leaves to this side, from one of the ends that lie in the cell.
    const auto legAt = [&](int line, int end) {
      const bool isHere = (end > 0 ? _lines[line].last : _lines[line].first) == shared;
      return isHere && TurnAt(line, end) == side ? NextAt(line, end) : -1;
    };
    const auto covers = [&](int line, int leg) {
      for (int end : {-1, 1}) {
        const int own = legAt(line, end);
        if (own >= 0 && Compare(own, leg, depth + 1) != end) return false;
      }
      return true;
    };
    const int legA = std::max(legAt(a, -1), legAt(a, 1)), legB = std::max(legAt(b, -1), legAt(b, 1));
    const auto passes = [&](int line) { return _lines[line].first < shared && shared < _lines[line].last; };
    if (legA >= 0 && passes(b)) return side;
    if (legB >= 0 && passes(a)) return -side;
    if (legA < 0 || legB < 0) continue;
    const bool coversA = covers(b, legA), coversB = covers(a, legB);
    if (coversA != coversB) return coversA ? side : -side;
  }
  for (int end : {-1, 1}) {
    const bool areHere = (end > 0 ? _lines[a].last == shared && _lines[b].first == shared
                                  : _lines[a].first == shared && _lines[b].last == shared);
    const int side = TurnAt(a, end);
    if (areHere && side && TurnAt(b, -end) == -side && ComparePorts(NextAt(a, end), NextAt(b, -end)) == end)
      return side;
  }
  return 0;
}

/// Returns -1 or +1 if ports hold line a below or above line b, else 0.
int RoutePlacement::ComparePorts(int a, int b) const {
  const CellTracks::Range heldA = _lines[a].held, heldB = _lines[b].held;
  return heldB.CanLieBelow(heldA) - heldA.CanLieBelow(heldB);
}

/// Where two lines turn to ports that face each other, each stays on the side of its own port: else the last
/// pieces of the two connectors would lie on each other. Answers that side of a, or 0.
int RoutePlacement::CompareFacingPorts(int a, int b) const {
  if (_lines[a].route == _lines[b].route) return 0;
  // The ports of connectors that keep an order have been compared in their cells.
  const double near = AreOrdered(a, b) ? 0 : _settings.connectorDistance;
  for (int endA : {-1, 1})
    for (int endB : {-1, 1}) {
      const int side = TurnAt(a, endA);
      if (!side || TurnAt(b, endB) != -side) continue;
      const CellTracks::Range portA = _lines[NextAt(a, endA)].held, portB = _lines[NextAt(b, endB)].held;
      if (std::max(portA.high - portB.low, portB.high - portA.low) <= std::max(near, _grid.Tolerance()))
        return side;
    }
  return 0;
}

/// Returns -1 if line a has to lie below line b, and +1 if above, as in the cells where their ways were
/// found; 0 if it does not matter.
int RoutePlacement::Compare(int a, int b, int depth) const {
  const Line &lineA = _lines[a], &lineB = _lines[b];
  if (lineA.route == lineB.route && std::abs(a - b) == 2)
    return SignOf(_lines[(a + b) / 2].direction) * (a < b ? -1 : 1);
  if (lineA.home != lineB.home) return lineA.home < lineB.home ? -1 : 1;

  const int first = std::max(lineA.first, lineB.first), last = std::min(lineA.last, lineB.last);
  int result = 0;
  if (first >= last) {
    // One ends where, or before, the other begins. Lines that turn within one cell may lead back to each
    // other.
    constexpr int MostTurns = 2;
    if (first == last && depth < MostTurns) result = CompareInCell(a, b, first, depth);
    const int end = lineA.first < lineB.first ? 1 : -1;
    const auto turnAt = [&](int line, int at) { return SkipJog(line, at) < 0 ? 0 : TurnAt(line, at); };
    if (!result) result = turnAt(a, end);
    if (!result) result = -turnAt(b, -end);
  } else if (AreOrdered(a, b) && lineA.route != lineB.route) {
    // Steps are listed counter-clockwise: upwards in the east, and backwards in the north.
    result = (&FindStep(lineA, first) < &FindStep(lineB, first)) == (AxisOf(lineA.direction) == 0) ? -1 : 1;
  } else {
    const int low = FindParting(a, b, -1), high = FindParting(a, b, 1);
    // Connectors that have to cross do so only once: at the higher end of what they have in common, unless
    // one of them turns around a box, which has to lie next to it.
    result = low ? low : high;
    if (low * high < 0 && Push(a) != Push(b)) result = Push(a) - Push(b);
  }
  if (result) return result < 0 ? -1 : 1;
  // The earlier one keeps to the right, as seen on its way. So two connectors that run side by side have one
  // order all along, however they turn.
  const Line& earlier = _lines[std::min(a, b)];
  const int right = AxisOf(earlier.direction) == 0 ? -SignOf(earlier.direction) : SignOf(earlier.direction);
  return a < b ? right : -right;
}

RoutePlacement::Parallels RoutePlacement::Collect(int axis, Order order) const {
  Parallels parallels;
  for (int k = 0; k < static_cast<int>(_lines.size()); ++k)
    if (AxisOf(_lines[k].direction) == axis) parallels.indices.push_back(k);
  parallels.intervals.resize(parallels.indices.size());
  parallels.lines.resize(parallels.indices.size());
  Poly::ForEachRange(parallels.indices.size(), 256, [&](std::size_t begin, std::size_t end, unsigned) {
    for (std::size_t i = begin; i < end; ++i) {
      parallels.intervals[i] = FreeInterval(parallels.indices[i], order);
      parallels.lines[i] = Describe(parallels.indices[i], parallels.intervals[i]);
    }
  });
  return parallels;
}

void RoutePlacement::Store(int axis, const Parallels& parallels) {
  const auto& at = _grid.Lines()->at[1 - axis];
  for (std::size_t i = 0; i < parallels.indices.size(); ++i) {
    Line& line = _lines[parallels.indices[i]];
    line.position = parallels.lines[i].position;
    const int cell = static_cast<int>(std::upper_bound(at.begin(), at.end(), line.position) - at.begin()) - 1;
    line.cell = std::clamp(cell, parallels.intervals[i].first, parallels.intervals[i].last);
  }
}

/// Places each line as if there were no other connector.
void RoutePlacement::OffsetFromBoxes(int axis) {
  Parallels parallels = Collect(axis, Order::Ways);
  for (std::size_t i = 0; i < parallels.indices.size(); ++i) {
    const int k = parallels.indices[i];
    SpacedLine& line = parallels.lines[i];
    const double offset = std::min(_settings.boxDistance, (line.high - line.low) / 2);
    line.position = line.push < 0   ? line.low + offset
                    : line.push > 0 ? line.high - offset
                                    : (line.low + line.high) / 2;
    const CellRoute& way = RouteOf(k).cells;
    if (IsFirst(k) && way.start.preferred)
      line.position = std::clamp(*way.start.preferred, line.low, line.high);
    if (IsLast(k) && way.end.preferred) line.position = std::clamp(*way.end.preferred, line.low, line.high);
    if (k < 2 || _lines[k - 2].route != _lines[k].route) continue;
    // The line between this one and the last keeps its direction.
    SpacedLine& last = parallels.lines[i - 1];
    const double sign = SignOf(_lines[k - 1].direction);
    if ((line.position - last.position) * sign < 0)
      last.position = std::clamp(line.position - sign * _settings.boxDistance, last.low, last.high);
  }
  Store(axis, parallels);
}

/// Places the lines side by side. Answers whether any has moved.
bool RoutePlacement::Space(int axis, Order order) {
  Parallels parallels = Collect(axis, order);
  // Lines whose ends come nearer than the least distance count as side by side.
  constexpr double JustBelowHalf = 0.499;  // as each of two lines has this margin
  const double distance = _settings.connectorDistance,
               margin = order == Order::Cells ? 0 : distance * JustBelowHalf;
  for (std::size_t i = 0; i < parallels.indices.size(); ++i) {
    const int k = parallels.indices[i];
    SpacedLine& line = parallels.lines[i];
    if (order != Order::Cells) {
      const auto [from, to] = EndsOf(k);
      line.from = std::min(from, to) - margin, line.to = std::max(from, to) + margin;
    } else {
      line.from = _grid.At(axis, line.first), line.to = _grid.At(axis, line.last + 1);
    }
  }
  const double least = std::max({distance, _grid.Tolerance(), QORGetDefaultTolerance().GetNumericEpsilon()});
  const auto compare = [&](int i, int j) -> LineSide {
    const int a = parallels.indices[i], b = parallels.indices[j];
    // The order of the tracks matters only where the lines themselves overlap, without their margins.
    const double overlap = std::min(parallels.lines[i].to, parallels.lines[j].to) -
                           std::max(parallels.lines[i].from, parallels.lines[j].from);
    const bool keepsOrder = AreOrdered(a, b) && overlap >= 2 * margin;
    // Rather a crossing than two lines that squeeze together where their intervals only just overlap.
    const double roomBelow = parallels.lines[j].high - parallels.lines[i].low;
    const double roomAbove = parallels.lines[i].high - parallels.lines[j].low;
    const bool isNarrow =
        !keepsOrder && std::min(roomBelow, roomAbove) < least && std::max(roomBelow, roomAbove) >= least;
    const int roomySide = roomBelow > roomAbove ? -1 : 1;
    const double difference = parallels.lines[i].position - parallels.lines[j].position;
    if (order == Order::Positions && difference != 0)
      return {isNarrow ? roomySide : difference < 0 ? -1 : 1, !isNarrow};
    // A line that lies on several held ones goes to the same side of all, also of those without an order.
    const bool canMove = parallels.lines[i].IsMovable();
    if (order == Order::Positions && canMove != parallels.lines[j].IsMovable() && !AreOrdered(a, b)) {
      if (const int side = ComparePorts(a, b)) return {side, true};
      return {roomBelow == roomAbove ? (canMove ? 1 : -1) : roomySide, true};
    }
    if (const int side = CompareFacingPorts(a, b)) return {side, true};
    if (isNarrow) return {roomySide, false};
    if (order == Order::Cells && OnlyTouch(a, b)) return {};
    return {Compare(a, b), keepsOrder};
  };
  const LineOrder sides(parallels.lines, least, compare);
  if (order == Order::Positions)
    LineSettling(parallels.lines, sides).Run();
  else
    LineSpacing(parallels.lines, {least, _settings.boxDistance, _settings.grouped}, sides,
                _grid.Lines()->at[1 - axis])
        .Place();
  bool hasMoved = false;
  for (std::size_t i = 0; i < parallels.indices.size(); ++i)
    hasMoved |= std::abs(parallels.lines[i].position - _lines[parallels.indices[i]].position) > 1e-9 * least;
  Store(axis, parallels);
  return hasMoved;
}
