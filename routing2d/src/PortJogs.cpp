#include "PortJogs.h"

#include <algorithm>
#include <cmath>
#include <utility>

using namespace Poly::Routing;

PortJogs::PortJogs(const RoutingGrid& grid, std::vector<Polyline>& connectors, WayOf wayOf, double distance,
                   double boxDistance)
    : _grid(grid),
      _connectors(connectors),
      _wayOf(std::move(wayOf)),
      _distance(distance),
      _boxDistance(std::max(distance, boxDistance)) {
  for (std::size_t k = 0; k < connectors.size(); ++k)
    for (const Segment& segment : SegmentsOf(static_cast<int>(k))) _segments.Insert(segment);
}

/// A later connector gives way to the earlier ones, unless only these can.
void PortJogs::Run() {
  for (std::size_t connector = _connectors.size(); connector-- > 0;)
    for (const bool atStart : {true, false}) Part(static_cast<int>(connector), atStart);
}

void PortJogs::Replace(int connector, Polyline line) {
  for (const Segment& segment : SegmentsOf(connector)) _segments.Erase(segment);
  _connectors[connector] = std::move(line);
  for (const Segment& segment : SegmentsOf(connector)) _segments.Insert(segment);
}

// ---- what is in the way

/// Returns the segments of other connectors that look like one line with this one, but for those that fixed
/// ports hold at the same point of a box. Where it lies on the side of a box, that counts in each cell.
std::vector<PortJogs::Segment> PortJogs::FindTwins(const Segment& segment) const {
  const auto haveSamePort = [&](const Segment& other) {
    const Polyline &a = _connectors[segment.connector], &b = _connectors[other.connector];
    const auto isFixed = [&](int connector, bool atStart) {
      const CellRoute& way = _wayOf(connector);
      return (atStart ? way.start : way.end).IsFixed();
    };
    for (const bool atStartA : {true, false})
      for (const bool atStartB : {true, false})
        if (segment.number == (atStartA ? 0 : static_cast<int>(a.size()) - 2) &&
            other.number == (atStartB ? 0 : static_cast<int>(b.size()) - 2) &&
            isFixed(segment.connector, atStartA) && isFixed(other.connector, atStartB) &&
            (atStartA ? a.front() : a.back()).DistanceTo(atStartB ? b.front() : b.back()) <=
                _grid.Tolerance())
          return true;
    return false;
  };
  const double near = LeastShare * _distance;
  std::vector<Segment> twins;
  _segments.VisitBetween(segment.axis, segment.position - near, segment.position + near,
                         [&](const Segment& other) {
                           if (other.connector != segment.connector &&
                               other.Overlaps(segment.from, segment.to) && !haveSamePort(other))
                             twins.push_back(other);
                         });
  const std::vector<double>& lines = _grid.Lines()->at[segment.axis];
  auto end = std::upper_bound(lines.begin(), lines.end(), segment.from + _grid.Tolerance());
  for (; end != lines.end() && *std::prev(end) < segment.to - _grid.Tolerance(); ++end)
    for (const int side : {-1, 1}) {
      const double from = *std::prev(end), wall = FindWall(segment.axis, from, *end, segment.position, side);
      if (std::abs(wall - segment.position) <= _grid.Tolerance())
        twins.push_back({segment.axis, wall, from, *end, Box, 0});
    }
  return twins;
}

std::size_t PortJogs::CountTwins(int connector) const {
  std::size_t count = 0;
  for (const Segment& segment : SegmentsOf(connector)) count += FindTwins(segment).size();
  return count;
}

std::size_t PortJogs::CountCrossings(int connector) const {
  std::size_t count = 0;
  for (const Segment& segment : SegmentsOf(connector))
    _segments.VisitCrossing(segment, [&](const Segment& other) { count += other.connector != connector; });
  return count;
}

/// Returns where a line along this axis that moves from `at` to the lower (-1) or higher (+1) side meets a
/// box.
double PortJogs::FindWall(int axis, double from, double to, double at, int side) const {
  const auto cellAt = [&](int along, double value, int next) {
    const std::vector<double>& lines = _grid.Lines()->at[along];
    const double inside = value + next * _grid.Tolerance();
    const int cell =
        static_cast<int>(std::upper_bound(lines.begin(), lines.end(), inside) - lines.begin()) - 1;
    return std::clamp(cell, 0, _grid.Cells(along) - 1);
  };
  const int across = 1 - axis, home = cellAt(across, at, side);
  const BitLines& blocked = _grid.Blocked().Along(across);
  double wall = side * std::numeric_limits<double>::infinity();
  for (int k = cellAt(axis, from, 1), last = cellAt(axis, to, -1); k <= last; ++k) {
    if (blocked.Has(k, home)) return at;
    const double next =
        side > 0 ? _grid.At(across, blocked.Next(k, home)) : _grid.At(across, blocked.Previous(k, home) + 1);
    wall = side > 0 ? std::min(wall, next) : std::max(wall, next);
  }
  return wall;
}

/// Returns the place for a line along this axis, between two obstacles, that is nearest to the first one and
/// keeps all distances. Without room for these it lies where there is most.
std::optional<double> PortJogs::FindPlace(int axis, double from, double to, Obstacle start,
                                          Obstacle end) const {
  const int side = start.at < end.at ? 1 : -1;
  const double wall = FindWall(axis, from, to, start.at, side);
  if ((end.at - wall) * side > 0) end = {wall, _boxDistance};
  std::vector<Obstacle> obstacles{start};
  const auto [low, high] = std::minmax({start.at, end.at});
  _segments.VisitBetween(axis, low, high, [&](const Segment& other) {
    if (other.Overlaps(from, to)) obstacles.push_back({other.position, _distance});
  });
  if (side < 0) std::reverse(obstacles.begin() + 1, obstacles.end());
  obstacles.push_back(end);

  double bestShare = LeastShare;
  std::optional<double> place;
  for (std::size_t k = 1; k < obstacles.size() && bestShare < 1; ++k) {
    const Obstacle &before = obstacles[k - 1], &after = obstacles[k];
    const double share = std::min(1.0, std::abs(after.at - before.at) / (before.distance + after.distance));
    if (share > bestShare) bestShare = share, place = before.at + side * share * before.distance;
  }
  return place;
}

// ---- jogs

/// Returns the line with a jog between its start and the place where it meets another one; none without room
/// on this side. It ends at the last gate.
std::optional<PortJogs::Polyline> PortJogs::MoveAside(const Polyline& line, const PortGate& last,
                                                      Obstacle meeting, int side) const {
  const int axis = line[0].y == line[1].y ? 0 : 1, across = 1 - axis;
  const double start = line[0][axis], turn = line[1][axis], position = line[0][across];
  const bool isStraight = line.size() == 2, isWayOn = !isStraight && (line[2][across] - position) * side > 0;
  // The jog lies near where it is needed.
  const auto [low, high] = std::minmax({position, position + side * meeting.distance});
  const auto jog = FindPlace(across, low, high, meeting, {start, _boxDistance});
  if (!jog) return std::nullopt;
  const auto [from, to] = std::minmax({*jog, turn});
  const Obstacle end = isWayOn ? Obstacle{line[2][across], _distance}
                               : Obstacle{FindWall(axis, from, to, position, side), _boxDistance};
  auto aside = FindPlace(axis, from, to, {position, meeting.distance}, end);
  if (aside && isStraight) aside = std::clamp(*aside, last.low, last.high);
  if (!aside || *aside == position) return std::nullopt;

  Polyline moved(4, line[0]);
  moved[1][axis] = moved[2][axis] = *jog;
  moved[2][across] = moved[3][across] = *aside;
  moved[3][axis] = turn;
  moved.insert(moved.end(), line.begin() + 2, line.end());
  return moved;
}

/// Parts the line of a port from others and from boxes that lie on it, if that is possible.
void PortJogs::Part(int connector, bool atStart) {
  const Polyline before = _connectors[connector];
  const CellRoute& way = _wayOf(connector);
  const bool mayCross = way.passage < 0;
  Polyline line = before;
  if (!atStart) std::reverse(line.begin(), line.end());
  const Segment first = SegmentsOf(connector)[atStart ? 0 : before.size() - 2];
  const PortGate &gate = atStart ? way.start : way.end, &last = atStart ? way.end : way.start;
  // Where the way turns in line with the side of its box, the line of the port has no length.
  if (AxisOf(gate.out) != first.axis || (line.size() == 2 && AxisOf(last.out) != first.axis)) return;
  const std::vector<Segment> twins = FindTwins(first);
  if (twins.empty()) return;

  // Where the line meets the first of them.
  const double start = line[0][first.axis], turn = line[1][first.axis];
  Obstacle meeting{turn, _distance};
  for (const Segment& twin : twins) {
    const double at = turn > start ? std::max(start, twin.from) : std::min(start, twin.to);
    if (std::abs(at - start) < std::abs(meeting.at - start))
      meeting = {at, twin.connector == Box ? _boxDistance : _distance};
  }
  if (meeting.at == start) return;
  const std::size_t count = CountTwins(connector), crossings = mayCross ? 0 : CountCrossings(connector);
  const int onwards = line.size() == 2 || line[2][1 - first.axis] > line[0][1 - first.axis] ? 1 : -1;
  for (const int side : {onwards, -onwards}) {
    std::optional<Polyline> moved = MoveAside(line, last, meeting, side);
    if (!moved) continue;
    if (!atStart) std::reverse(moved->begin(), moved->end());
    Replace(connector, std::move(*moved));
    if (CountTwins(connector) < count && (mayCross || CountCrossings(connector) <= crossings)) return;
    Replace(connector, before);
  }
}
