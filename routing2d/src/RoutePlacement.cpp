#include "RoutePlacement.h"

#include <algorithm>
#include <cmath>

int RoutePlacement::Add(Route route) {
  route.firstLine = static_cast<int>(_lines.size());
  for (const RouteLine& line : route.cells.lines)
    _lines.push_back({static_cast<int>(_routes.size()), line.direction, line.cell, 0, 0});
  _routes.push_back(std::move(route));
  return static_cast<int>(_routes.size()) - 1;
}

std::vector<double> RoutePlacement::Positions(int route) const {
  std::vector<double> positions;
  for (std::size_t k = 0; k < _routes[route].cells.lines.size(); ++k)
    positions.push_back(_lines[_routes[route].firstLine + k].position);
  return positions;
}

void RoutePlacement::Run() {
  for (std::size_t k = 0; k < _lines.size(); ++k) {
    Line& line = _lines[k];
    const Interval interval = FreeInterval(static_cast<int>(k));
    line.low = interval.low, line.high = interval.high;
    line.position =
        std::clamp(_grid.Lines()->Middle(1 - AxisOf(line.direction), line.cell), line.low, line.high);
  }
  const bool spaced = _settings.mode >= QORPoly2DRouting::SpacedConnectors;
  // A line's neighbours tell how long it is. So the horizontal lines are placed by the cells that they cross,
  // then the vertical ones between them, and then both again with their true lengths.
  Place(0, spaced, false);
  Place(1, spaced, true);
  if (!spaced) return;
  Place(0, spaced, true);
  Place(1, spaced, true);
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

/// Where the line can lie without touching a box or leaving its ports, as long as its neighbours stay.
RoutePlacement::Interval RoutePlacement::FreeInterval(int index) const {
  const Line& line = _lines[index];
  const Route& route = RouteOf(index);
  const PortGate &start = route.cells.start, &end = route.cells.end;
  const int across = 1 - AxisOf(line.direction);
  const BitLines& blocked = _grid.Blocked().Along(across);

  const int from = IsFirst(index) ? start.front : _lines[index - 1].cell;
  const int to = IsLast(index) ? end.front : _lines[index + 1].cell;
  int first = 0, last = _grid.Cells(across) - 1;
  for (int k = std::min(from, to); k <= std::max(from, to); ++k) {
    if (blocked.Has(k, line.cell)) {  // only ways through boxes come here
      first = last = line.cell;
      break;
    }
    first = std::max(first, blocked.Previous(k, line.cell) + 1);
    last = std::min(last, blocked.Next(k, line.cell) - 1);
  }

  const double gap = std::max(_settings.boxDistance, _settings.connectorDistance);
  Interval interval{first, last, _grid.At(across, first), _grid.At(across, last + 1), gap, gap};
  const auto attach = [&](const PortGate& gate) {
    interval.first = std::max(interval.first, gate.first), interval.last = std::min(interval.last, gate.last);
    interval.low = std::max(interval.low, gate.low), interval.high = std::min(interval.high, gate.high);
    if (gate.low == gate.high) interval.low = interval.high = gate.low;
  };
  if (IsFirst(index)) attach(start);
  if (IsLast(index)) attach(end);
  // The line next to that of a port stays in front of the port's side.
  const auto keepInFront = [&](const PortGate& gate, double height) {
    if (SignOf(gate.out) > 0) {
      interval.first = std::max(interval.first, gate.front);
      interval.low = std::max(interval.low, gate.side);
      interval.gapLow = std::max(gap, gate.side + 2 * height - interval.low);
    } else {
      interval.last = std::min(interval.last, gate.front);
      interval.high = std::min(interval.high, gate.side);
      interval.gapHigh = std::max(gap, interval.high - gate.side + 2 * height);
    }
  };
  if (!IsFirst(index) && IsFirst(index - 1)) keepInFront(start, route.startHeight);
  if (!IsLast(index) && IsLast(index + 1)) keepInFront(end, route.endHeight);
  if (interval.low > interval.high) interval.low = interval.high = (interval.low + interval.high) / 2;
  return interval;
}

SpacedLine RoutePlacement::Describe(int index, const Interval& interval) const {
  const Line& line = _lines[index];
  const Route& route = RouteOf(index);
  SpacedLine spaced{interval.low, interval.high, interval.gapLow, interval.gapHigh, 0, 0, 0, 0, Push(index)};
  if (IsFirst(index)) spaced.thickness = route.startWidth;
  if (IsLast(index)) spaced.thickness = std::max(spaced.thickness, route.endWidth);
  spaced.position = std::clamp(line.position, interval.low, interval.high);
  return spaced;
}

/// Whether line a lies above b (+1) or below (-1) when both run side by side towards this end and are not to
/// cross there: follows the two connectors until they part.
int RoutePlacement::CompareAt(int a, int b, int end) const {
  int factor = 1;
  for (;;) {
    const int nextA = NextAt(a, end), nextB = NextAt(b, end), turnA = TurnAt(a, end), turnB = TurnAt(b, end);
    if (nextA < 0 || nextB < 0 || turnA != turnB) return factor * (turnA ? turnA : -turnB);
    // Both turn to the same side. The one that turns first lies on that side.
    const Line &lineA = _lines[nextA], &lineB = _lines[nextB];
    const bool aIsLower = lineA.high <= lineB.low, bIsLower = lineB.high <= lineA.low;
    if (aIsLower != bIsLower) return factor * (aIsLower == (end > 0) ? turnA : -turnA);
    factor *= -end * turnA;
    a = nextA, b = nextB, end = turnA;
  }
}

int RoutePlacement::Compare(int a, int b) const {
  const Line &lineA = _lines[a], &lineB = _lines[b];
  if (lineA.route == lineB.route) {
    if (std::abs(a - b) == 2) return SignOf(_lines[(a + b) / 2].direction) * (a < b ? -1 : 1);
    return lineA.position != lineB.position ? (lineA.position < lineB.position ? -1 : 1) : (a < b ? -1 : 1);
  }
  // Connectors that have to cross do so at one end of their common way, the same one for all its lines.
  const int end = SignOf((a < b ? lineA : lineB).direction);
  int result = CompareAt(a, b, end);
  if (!result) result = CompareAt(a, b, -end);
  if (!result) result = Push(a) - Push(b);
  return result ? result : a - b;
}

void RoutePlacement::Place(int axis, bool spaced, bool settled) {
  std::vector<int> indices;
  std::vector<Interval> intervals;
  std::vector<SpacedLine> lines;
  const double distance = _settings.connectorDistance;
  for (int k = 0; k < static_cast<int>(_lines.size()); ++k) {
    if (AxisOf(_lines[k].direction) != axis) continue;
    indices.push_back(k);
    intervals.push_back(FreeInterval(k));
    lines.push_back(Describe(k, intervals.back()));
    SpacedLine& line = lines.back();
    if (!spaced) {
      const double offset = std::min(_settings.boxDistance, (line.high - line.low) / 2);
      line.position = line.push < 0   ? line.low + offset
                      : line.push > 0 ? line.high - offset
                                      : (line.low + line.high) / 2;
      continue;
    }
    const PortGate &start = RouteOf(k).cells.start, &end = RouteOf(k).cells.end;
    if (settled) {
      const double from = IsFirst(k) ? start.side : _lines[k - 1].position;
      const double to = IsLast(k) ? end.side : _lines[k + 1].position;
      line.from = std::min(from, to) - distance * 0.499, line.to = std::max(from, to) + distance * 0.499;
    } else {
      const int from = IsFirst(k) ? start.front : _lines[k - 1].cell;
      const int to = IsLast(k) ? end.front : _lines[k + 1].cell;
      line.from = _grid.At(axis, std::min(from, to)), line.to = _grid.At(axis, std::max(from, to) + 1);
    }
  }
  if (spaced) {
    const auto order = [&](int a, int b) { return Compare(indices[a], indices[b]); };
    LineSpacing(lines, std::max(distance, _grid.Tolerance()), _settings.grouped, order).Run();
  }

  for (std::size_t k = 0; k < indices.size(); ++k) {
    Line& line = _lines[indices[k]];
    line.position = line.low = line.high = lines[k].position;
    const auto& at = _grid.Lines()->at[1 - axis];
    const int cell = static_cast<int>(std::upper_bound(at.begin(), at.end(), line.position) - at.begin()) - 1;
    line.cell = std::clamp(cell, intervals[k].first, intervals[k].last);
  }
}
