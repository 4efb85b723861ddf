#pragma once

#include "RoutingGrid.h"

/// A straight piece of a connector, in cells of the grid.
struct RouteLine {
  int direction;  ///< in which the connector runs
  int cell;       ///< the row of a horizontal line, the column of a vertical one
};

namespace Poly::Routing {

/// The cells that a connector crosses: lines of alternating axis, from the box of its start to that of its
/// end.
struct CellRoute {
  std::vector<RouteLine> lines;  ///< none when there is no way
  PortGate start, end;
  int passage = -1;  ///< number of its first cell in the tracks, if it is there

  /// Boxes that are a little out of line leave slits of cells between their edges. A line that could lie
  /// beside one as well is there by chance: it moves out of cells that are narrower than this, so that lines
  /// keep their order when a box moves by a hair.
  void LeaveSlits(const RoutingGrid& grid, double width, int first = 0);
  /// Whether two lines of the same direction meet in this cell, with a short one between them.
  bool StepsAsideIn(GridCell cell) const;
  /// Whether two lines run straight through one cell across each other, or the same way along one row.
  bool TurnsInACircle() const;
  /// All cells on the way; the first and the last belong to the boxes.
  std::vector<GridCell> Cells() const;
  /// The corners of the connector when its lines lie at these coordinates.
  std::vector<QORMathPoint2D> Polyline(const std::vector<double>& positions) const;
};

}  // namespace Poly::Routing
