#pragma once

#include <functional>
#include <optional>
#include <set>
#include <tuple>

#include "QORMathPoint2D.h"
#include "RoutingGrid.h"

namespace Poly::Routing {

/// Parts connectors that lie on each other because ports hold them in line.
///
/// Such a connector leaves its port as before, but moves aside before it meets the other one, if it can to
/// the side to which it turns anyway. That takes two more bends and no length. Nothing else moves.
class PortJogs {
 public:
  using Polyline = std::vector<QORMathPoint2D>;

  /// The distances are those that connectors keep, where there is room, from each other and from boxes.
  PortJogs(const RoutingGrid& grid, std::vector<Polyline>& connectors, double distance, double boxDistance);
  /// Connectors to which `mayCross` does not apply get no jog that crosses another one.
  void Run(const std::function<bool(std::size_t)>& mayCross);

 private:
  struct Segment {
    int axis;
    double position;  ///< across its direction
    double from, to;
    int connector;
    int number;

    bool operator<(const Segment& other) const {
      return std::tie(position, connector, number) < std::tie(other.position, other.connector, other.number);
    }
    bool Overlaps(double low, double high) const { return from < high && low < to; }
  };
  /// Something from which a line should keep this distance.
  struct Obstacle {
    double at, distance;
  };

  std::vector<Segment> SegmentsOf(int connector) const;
  void Replace(int connector, Polyline line);
  std::vector<Segment> FindTwins(const Segment& segment) const;
  std::size_t CountTwins(int connector) const;
  std::size_t CountCrossings(int connector) const;
  double FindWall(int axis, double from, double to, double at, int side) const;
  std::optional<double> FindPlace(int axis, double from, double to, Obstacle start, Obstacle end) const;
  std::optional<Polyline> MoveAside(const Polyline& line, double meeting, int side) const;
  void Part(int connector, bool atStart, bool mayCross);

  const RoutingGrid& _grid;
  std::vector<Polyline>& _connectors;
  double _distance, _boxDistance;
  std::array<std::set<Segment>, 2> _segments;  ///< by axis
};

}  // namespace Poly::Routing
