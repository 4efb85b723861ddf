#pragma once

#include "CellRoute.h"

namespace Poly::Routing {

/// Turns a plan over about none, one or both axes, and what was found in it back again.
///
/// Among equally good ways and orders, search and placement take the one that comes first from the left or
/// from below. A plan and its mirror images are turned to the same side before, so they are drawn alike.
class PlanMirror {
 public:
  /// For the plan on this grid; no axis is turned over until `Weigh` says so.
  explicit PlanMirror(const RoutingGrid& grid);

  /// On each axis the first box or port that lies off the middle decides.
  void Weigh(const QORMathBox2D& box, const QORMathBox2D& root);
  void Weigh(const QORPoly2DOrthogonalRoutingPort& port);

  bool Flips(int axis) const { return _side[axis] > 0; }
  /// Of a coordinate, a cell or a direction along the axis: the one in the mirror.
  double Coordinate(int axis, double value) const { return Flips(axis) ? -value : value; }
  int Index(int axis, int cell) const { return Flips(axis) ? _cells[axis] - 1 - cell : cell; }
  int Direction(int direction) const { return Flips(AxisOf(direction)) ? Opposite(direction) : direction; }

  GridCell Of(GridCell cell) const { return {Index(0, cell[0]), Index(1, cell[1])}; }
  QORMathBox2D Of(const QORMathBox2D& box) const;
  GridLines Of(GridLines lines) const;
  PortGate Of(PortGate gate) const;
  CellRoute Of(CellRoute route) const;

 private:
  void Weigh(int axis, double offset);

  GridCell _cells;  ///< how many the grid has
  double _tolerance;
  std::array<int, 2> _side{};  ///< by axis: -1 or +1 where the plan leans to, 0 while it is even
};

}  // namespace Poly::Routing
