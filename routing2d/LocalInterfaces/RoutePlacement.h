#pragma once

#include "ConnectorSearch.h"
#include "LineSpacing.h"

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

  RoutePlacement(const RoutingGrid& grid, Settings settings) : _grid(grid), _settings(settings) {}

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
    int cell;          ///< in which it lies, across its direction
    double low, high;  ///< where it may lie; both are the position once it is placed
    double position = 0;
  };
  struct Interval {
    int first, last;  ///< cells
    double low, high, gapLow, gapHigh;
  };

  const Route& RouteOf(int line) const { return _routes[_lines[line].route]; }
  bool IsFirst(int line) const { return line == RouteOf(line).firstLine; }
  bool IsLast(int line) const {
    return line + 1 == static_cast<int>(_lines.size()) || _lines[line + 1].route != _lines[line].route;
  }
  /// The line that goes on at this end (+1: at its higher coordinates), -1 at a port.
  int NextAt(int line, int end) const;
  /// To which side the connector leaves the line at this end; 0 at a port.
  int TurnAt(int line, int end) const;
  /// -1 or +1 when the line is shorter, or no worse, the lower or higher it lies.
  int Push(int line) const;

  Interval FreeInterval(int line) const;
  SpacedLine Describe(int line, const Interval& interval) const;
  int CompareAt(int a, int b, int end) const;
  int Compare(int a, int b) const;
  void Place(int axis, bool spaced, bool settled);

  const RoutingGrid& _grid;
  Settings _settings;
  std::vector<Route> _routes;
  std::vector<Line> _lines;
};
