#pragma once

#include <unordered_map>

#include "CellSet.h"

/// Keeps the connectors that share a grid cell side by side in one order, so that none crosses another.
///
/// Around each cell the steps of the connectors to its neighbours are listed counter-clockwise. The
/// connectors divide the cell into regions; two places between steps belong to one region, and have its
/// number, when no connector separates them. Region 0 holds the place before the first and after the last
/// step.
class CellTracks {
 public:
  struct Step {
    int direction;     ///< in which the neighbour lies
    int passage;       ///< one number for the two steps by which a connector enters and leaves the cell
    bool leaves;       ///< the connector runs in this direction, and not back
    double low, high;  ///< where it meets a port's side; only for steps to a box
  };
  struct Cell {
    std::vector<Step> steps;
    std::vector<int> regions{0};     ///< of the place before each step, and after the last one
    int Begin(int direction) const;  ///< position of the first step in this direction, or where it would be
    int End(int direction) const;
    /// The place on this side that belongs to the region, -1 when the region does not touch the side. Only at
    /// a box, where connectors may return to the side from which they came, can there be a second one.
    int Place(int direction, int region) const;
  };

  CellTracks(int columns, int rows) : _rows(rows), _used(columns, rows) {}

  /// Cells through which connectors run.
  const CellSet& Used() const { return _used; }
  const Cell& At(GridCell cell) const;

  /// The region in which a way arrives that leaves this region of the cell; -1 when it cannot go there.
  int Follow(GridCell cell, int region, int direction) const;
  /// Where a connector ends: the direction of the box, and between which coordinates of its side.
  struct Port {
    int direction;
    double low, high;
  };
  /// Whether a connector to this port can use the place without crossing those that are there.
  bool FitsPort(GridCell cell, int place, Port port) const;
  /// The place by which a connector in this region reaches the port, -1 when there is none.
  int PortPlace(GridCell cell, int region, Port port) const;

  /// Adds a connector that runs through these cells, the first and the last of which belong to the boxes of
  /// its ports; it starts in this region of the second one. Its passages have consecutive numbers, of which
  /// the first is returned. `endIsAbove` tells the order of the two ports where the connector returns to the
  /// side from which it came.
  int Add(const std::vector<GridCell>& cells, int region, Port start, Port end, bool endIsAbove);

 private:
  static void Renumber(Cell& cell);

  int _rows;
  int _passages = 0;
  CellSet _used;
  std::unordered_map<long long, Cell> _cells;
};
