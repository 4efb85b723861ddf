#pragma once

#include <functional>
#include <optional>

#include "CellRoute.h"
#include "DrawnSegments.h"
#include "QORMathPoint2D.h"
#include "RoutingGrid.h"

namespace Poly::Routing {

/// Parts connectors that lie on each other, or on the side of a box, because ports hold them in line.
///
/// Such a connector leaves its port as before, but moves aside before it meets the other, if it can to
/// the side to which it turns anyway. That takes two more bends and no length. A straight connector ends
/// beside its line, if the port there lets it. Nothing else moves.
class PortJogs {
 public:
  using Polyline = std::vector<QORMathPoint2D>;

  /// Tells the way of the connector with this index.
  using WayOf = std::function<const CellRoute&(std::size_t)>;

  /// The distances are those that connectors keep, where there is room, from each other and from boxes.
  PortJogs(const RoutingGrid& grid, std::vector<Polyline>& connectors, WayOf wayOf, double distance,
           double boxDistance);
  /// Connectors that keep an order get no jog that crosses another one.
  void Run();

 private:
  /// Something from which a line should keep this distance.
  struct Obstacle {
    double at, distance;
  };

  using Segment = DrawnSegment;
  static constexpr int Box = -1;  ///< in place of a connector, for the side of a box

  std::vector<Segment> SegmentsOf(int connector) const {
    return Routing::SegmentsOf(_connectors[connector], connector);
  }
  void Replace(int connector, Polyline line);
  std::vector<Segment> FindTwins(const Segment& segment) const;
  std::size_t CountTwins(int connector) const;
  std::size_t CountCrossings(int connector) const;
  double FindWall(int axis, double from, double to, double at, int side) const;
  std::optional<double> FindPlace(int axis, double from, double to, Obstacle start, Obstacle end) const;
  std::optional<Polyline> MoveAside(const Polyline& line, const PortGate& last, Obstacle meeting,
                                    int side) const;
  void Part(int connector, bool atStart);

  const RoutingGrid& _grid;
  std::vector<Polyline>& _connectors;
  WayOf _wayOf;
  double _distance, _boxDistance;
  DrawnSegments _segments;
};

}  // namespace Poly::Routing
