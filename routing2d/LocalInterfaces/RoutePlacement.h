#pragma once

#include "CellRoute.h"
#include "CellTracks.h"
#include "DrawnSegments.h"
#include "LineOrder.h"

namespace Poly::Routing {

/// Turns the cells of all connectors into lines with coordinates.
class RoutePlacement {
 public:
  struct Settings {
    QORPoly2DRouting::ConnectorComputeMode mode;
    double connectorDistance, boxDistance;
    bool grouped;
  };
  struct Route {
    CellRoute cells;
    double startWidth = 0, startHeight = 0, endWidth = 0, endHeight = 0;  ///< of the ports
    int firstLine = 0;                                                    ///< set by `Add`
  };

  /// The tracks may be null; they tell the order of the connectors that they hold.
  RoutePlacement(const RoutingGrid& grid, const CellTracks* tracks, Settings settings)
      : _grid(grid), _tracks(tracks), _settings(settings) {}

  /// Routes are named by the order in which they are added. One that ends where it starts has a single line
  /// and only keeps room for a port without connector.
  int Add(Route route);
  void Run();

  /// Coordinates of the route's lines, across their directions.
  std::vector<double> Positions(int route) const;

 private:
  struct Line {
    int route;
    int direction;
    int home;         ///< cell across its direction in which its way was found
    int first, last;  ///< cells along its direction that the way crosses, with those of the boxes
    int passage = 0;  ///< in cell k along its direction the connector's passage is this + or - k
    int cell = 0;     ///< across, where it lies now
    double position = 0;
    CellTracks::Range held{};  ///< where ports let it lie: its own, and those of the tracks beside it
    CellTracks::Range room{};  ///< where its port holds it or, without one, where it keeps off all boxes
  };
  struct ChannelInterval {
    int first, last;               ///< cells
    double low, high;              ///< between which the line can lie
    double lowWall, highWall;      ///< the next boxes
    double lowPort, highPort;      ///< between which ports want it
    double lowCorner, highCorner;  ///< between which it keeps its distance from boxes beyond its ends
  };

  /// From what the order of lines side by side is taken: their cells with the whole lengths of these, the
  /// ways through the cells, or where the lines lie already.
  enum class Order { Cells, Ways, Positions };

  const Route& RouteOf(int line) const { return _routes[_lines[line].route]; }
  bool IsFirst(int line) const { return line == RouteOf(line).firstLine; }
  bool IsLast(int line) const {
    return line + 1 == static_cast<int>(_lines.size()) || _lines[line + 1].route != _lines[line].route;
  }
  /// Whether the tracks tell the order of two lines.
  bool AreOrdered(int a, int b) const {
    return RouteOf(a).cells.passage >= 0 && RouteOf(b).cells.passage >= 0;
  }
  /// The line that goes on at this end (+1: at its higher coordinates), -1 at a port.
  int NextAt(int line, int end) const;
  /// To which side the connector leaves the line at this end; 0 at a port.
  int TurnAt(int line, int end) const;
  /// -1 or +1 when the line is shorter, or no worse, the lower or higher it lies.
  int Push(int line) const;

  std::pair<int, int> CellsAlong(int line) const;
  ChannelInterval FreeInterval(int line, Order order) const;
  CellTracks::Range RoomBeside(int axis, GridCell cell) const;
  CellTracks::Range RoomOf(const Line& line) const;
  void LeadAwayInTime(int index, int next, ChannelInterval& interval) const;
  std::pair<double, double> EndsOf(int line) const;
  void KeepCornerOff(int line, int next, ChannelInterval& interval) const;
  SpacedLine Describe(int line, const ChannelInterval& interval) const;
  int SkipJog(int line, int end) const;
  int FindParting(int a, int b, int end) const;
  const CellTracks::RouteStep& FindStep(const Line& line, int at) const;
  bool OnlyTouch(int a, int b) const;
  /// `depth` counts the comparisons that led to this one.
  int CompareInCell(int a, int b, int shared, int depth) const;
  int ComparePorts(int a, int b) const;
  int CompareFacingPorts(int a, int b) const;
  int Compare(int a, int b, int depth = 0) const;

  /// The lines along one axis while they are being placed, each under the same index in all three.
  struct Parallels {
    std::vector<int> indices;
    std::vector<ChannelInterval> intervals;
    std::vector<SpacedLine> lines;
  };
  Parallels Collect(int axis, Order order) const;
  void Store(int axis, const Parallels& parallels);
  void OffsetFromBoxes(int axis);
  bool Space(int axis, Order order);
  void Settle();

  struct Conflicts;
  DrawnSegment SegmentOf(int line) const;
  Conflicts FindConflicts(int line, const DrawnSegments& drawn) const;
  std::vector<double> FindPlaces(int line, const ChannelInterval& interval, const SpacedLine& spaced,
                                 const DrawnSegments& drawn, double& share) const;
  bool LeaveCrowd(int line, const ChannelInterval& interval, const SpacedLine& spaced, DrawnSegments& drawn);
  bool LeaveCrowds();

  const RoutingGrid& _grid;
  const CellTracks* _tracks;
  Settings _settings;
  std::vector<Route> _routes;
  std::vector<Line> _lines;
};

}  // namespace Poly::Routing
