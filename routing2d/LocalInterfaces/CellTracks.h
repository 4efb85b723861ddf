#pragma once

#include <limits>
#include <unordered_map>

#include "CellSet.h"

class PlanMirror;

/// Keeps the connectors that share a grid cell side by side in one order, so that none crosses another.
///
/// Around each cell the steps of the connectors to its neighbours are listed counter-clockwise. The
/// connectors divide the cell into regions; two places between steps belong to one region, and have its
/// number, when no connector separates them. Region 0 holds the place before the first and after the last
/// step.
class CellTracks {
 public:
  /// Between which coordinates a line can lie that has to reach a port, and any other line.
  struct Range {
    double low = -std::numeric_limits<double>::infinity(), high = std::numeric_limits<double>::infinity();
  };
  struct RouteStep {
    int direction;  ///< in which the neighbour lies
    int passage;    ///< one number for the two steps by which a connector enters and leaves the cell
    bool leaves;    ///< the connector runs in this direction, and not back
    Range range;
  };
  struct RoutingCell {
    std::vector<RouteStep> steps;
    std::vector<int> regions{0};     ///< of the place before each step, and after the last one
    int Begin(int direction) const;  ///< position of the first step in this direction, or where it would be
    int End(int direction) const;
  };

  CellTracks(int columns, int rows) : _columns(columns), _rows(rows), _used(columns, rows) {}
  /// The same connectors as the mirror shows them.
  CellTracks Mirrored(const PlanMirror& mirror) const;

  const RoutingCell& At(GridCell cell) const;

  /// A line that leaves a cell; at the ends of a connector, in the direction of the box.
  struct Exit {
    int direction;
    Range range;
  };
  /// Whether a line can use this place without crossing those that are there.
  bool Fits(GridCell cell, int place, Exit exit) const;
  /// The place by which a line leaves this region of the cell, -1 when there is none.
  int FindPlace(GridCell cell, int region, Exit exit) const;
  /// Moves a way straight on to the cell with this index, and to the region in which it arrives there. False
  /// when it would have to cross a connector.
  bool Follow(GridCell& cell, int& region, Exit exit, int to) const;

  /// Adds a connector that runs through these cells, the first and the last of which belong to the boxes of
  /// its ports; it starts in this region of the second one. Its passages have consecutive numbers, of which
  /// the first is returned. `endIsAbove` tells the order of the two ports where the connector returns to the
  /// side from which it came.
  int Add(const std::vector<GridCell>& cells, int region, Exit start, Exit end, bool endIsAbove);

 private:
  long long KeyOf(GridCell cell) const { return static_cast<long long>(cell[0]) * _rows + cell[1]; }
  static void Renumber(RoutingCell& cell);

  int _columns, _rows;
  int _passages = 0;
  CellSet _used;  ///< through which connectors run
  std::unordered_map<long long, RoutingCell> _cells;
};
