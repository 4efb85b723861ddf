#include <algorithm>
#include <cmath>

#include "RoutePlacement.h"

using namespace Poly::Routing;

// Lines keep the order in which their ways were found. A long row of lines side by side may then have no room
// although each of them alone would have some elsewhere in its channel. Such a line leaves the row.

/// What speaks against the place of a line.
struct RoutePlacement::Conflicts {
  int crossings = 0;
  int disorder = 0;  ///< crossings of connectors that keep an order
  int faults = 0;    ///< it crosses its own connector; it or a neighbour looks like one with another line
};

DrawnSegment RoutePlacement::SegmentOf(int line) const {
  const auto [from, to] = EndsOf(line);
  return {AxisOf(_lines[line].direction),
          _lines[line].position,
          std::min(from, to),
          std::max(from, to),
          _lines[line].route,
          line};
}

RoutePlacement::Conflicts RoutePlacement::FindConflicts(int line, const DrawnSegments& drawn) const {
  Conflicts conflicts;
  for (int k = IsFirst(line) ? line : line - 1; k <= (IsLast(line) ? line : line + 1); ++k) {
    const DrawnSegment segment = SegmentOf(k);
    drawn.VisitCrossing(segment, [&](const DrawnSegment& other) {
      const bool isOwn = other.connector == segment.connector;
      if (isOwn && std::abs(other.number - k) == 1) return;
      ++conflicts.crossings;
      conflicts.disorder += AreOrdered(other.number, line);
      conflicts.faults += isOwn;
    });
    const double near = LeastShare * _settings.connectorDistance;
    drawn.VisitBetween(segment.axis, segment.position - near, segment.position + near,
                       [&](const DrawnSegment& other) {
                         conflicts.faults +=
                             other.connector != segment.connector && other.Overlaps(segment.from, segment.to);
                       });
  }
  return conflicts;
}

/// Returns the places in which a line has more room than now, best first, and the share of its distances that
/// it has now.
std::vector<double> RoutePlacement::FindPlaces(int line, const ChannelInterval& interval,
                                               const SpacedLine& spaced, const DrawnSegments& drawn,
                                               double& share) const {
  struct Obstacle {
    double at, distance;
  };
  const double distance = _settings.connectorDistance, boxDistance = _settings.boxDistance;
  const DrawnSegment own = SegmentOf(line);
  const double low = std::max(interval.low, interval.lowCorner - boxDistance);
  const double high = std::min(interval.high, interval.highCorner + boxDistance);
  std::vector<Obstacle> obstacles{{low, std::max(interval.low + spaced.lowGap, interval.lowCorner) - low}};
  drawn.VisitBetween(own.axis, low - distance, high + distance, [&](const DrawnSegment& other) {
    if (other.number != line && other.Overlaps(own.from - distance, own.to + distance))
      obstacles.push_back({other.position, distance});
  });
  obstacles.push_back({high, high - std::min(interval.high - spaced.highGap, interval.highCorner)});

  share = own.position < low || own.position > high ? 0 : 1;
  for (const Obstacle& obstacle : obstacles)
    if (obstacle.distance > 0)
      share = std::min(share, std::abs(obstacle.at - own.position) / obstacle.distance);

  struct Place {
    double position, share;
  };
  constexpr double Exact = 1e-6, LeastGain = 0.1;
  std::vector<Place> places;
  if (share > 1 - Exact) return {};
  // For each gap, what reaches farthest into it from below and from above.
  std::vector<Obstacle> below = obstacles, above = obstacles;
  for (std::size_t k = 1; k < obstacles.size(); ++k)
    if (below[k - 1].at + below[k - 1].distance > below[k].at + below[k].distance) below[k] = below[k - 1];
  for (std::size_t k = obstacles.size() - 1; k-- > 0;)
    if (above[k + 1].at - above[k + 1].distance < above[k].at - above[k].distance) above[k] = above[k + 1];
  for (std::size_t k = 1; k < obstacles.size(); ++k) {
    const Obstacle &before = below[k - 1], &after = above[k];
    const double room = after.at - before.at, needed = before.distance + after.distance;
    const double part = room < needed ? room / needed : 1;
    if (room <= 0 || part < std::min(1.0, share + LeastGain)) continue;
    const double first = before.at + part * before.distance, last = after.at - part * after.distance;
    places.push_back({std::clamp(own.position, first, std::max(first, last)), part});
  }
  std::stable_sort(places.begin(), places.end(), [&](const Place& a, const Place& b) {
    return a.share != b.share ? a.share > b.share
                              : std::abs(a.position - own.position) < std::abs(b.position - own.position);
  });
  std::vector<double> positions;
  for (const Place& place : places) positions.push_back(place.position);
  return positions;
}

/// Moves a line to the best place where it crosses no more than now. One without room may cross more, and
/// leave the order of the tracks, if its place has faults: what is only too near to a box is no worse than a
/// crossing.
bool RoutePlacement::LeaveCrowd(int line, const ChannelInterval& interval, const SpacedLine& spaced,
                                DrawnSegments& drawn) {
  double share;
  const std::vector<double> places = FindPlaces(line, interval, spaced, drawn, share);
  if (places.empty()) return false;
  const double home = _lines[line].position;
  const int first = IsFirst(line) ? line : line - 1, last = IsLast(line) ? line : line + 1;
  const auto move = [&](double position) {
    for (int k = first; k <= last; ++k) drawn.Erase(SegmentOf(k));
    _lines[line].position = position;
    for (int k = first; k <= last; ++k) drawn.Insert(SegmentOf(k));
  };
  // The lines next to it keep their directions.
  const auto turnsBack = [&](double position) {
    for (const int other : {line - 2, line + 2})
      if (other >= 0 && other < static_cast<int>(_lines.size()) &&
          _lines[other].route == _lines[line].route &&
          (position - _lines[other].position) * (home - _lines[other].position) <= 0)
        return true;
    return false;
  };
  const Conflicts before = FindConflicts(line, drawn);
  for (const double position : places) {
    if (turnsBack(position)) continue;
    move(position);
    const Conflicts after = FindConflicts(line, drawn);
    const bool crossesMore = after.crossings > before.crossings || after.disorder > before.disorder;
    if (after.faults <= before.faults && (!crossesMore || (share < LeastShare && before.faults > 0)))
      return true;
  }
  move(home);
  return false;
}

/// Answers whether any line has moved.
bool RoutePlacement::LeaveCrowds() {
  DrawnSegments drawn;
  for (int k = 0; k < static_cast<int>(_lines.size()); ++k) drawn.Insert(SegmentOf(k));
  bool hasMoved = false;
  for (int axis = 0; axis < 2; ++axis) {
    Parallels parallels = Collect(axis, Order::Positions);
    for (std::size_t i = 0; i < parallels.indices.size(); ++i) {
      const int line = parallels.indices[i];
      SpacedLine& spaced = parallels.lines[i];
      if (!spaced.IsMovable() || !LeaveCrowd(line, parallels.intervals[i], spaced, drawn)) continue;
      spaced.position = _lines[line].position;
      hasMoved = true;
    }
    Store(axis, parallels);
  }
  return hasMoved;
}
