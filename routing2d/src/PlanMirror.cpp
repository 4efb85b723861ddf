/*
 * Decides for each axis to which side a plan leans, and carries boxes, grid lines, gates and
 * routes over into the mirrored plan. The `Weigh` methods gather the evidence, and the first clear
 * offset on an axis settles it, so the order of their calls matters. The `Of` methods then convert
 * coordinates, directions and cell indices alike, and need the sides to be settled before.
 */
#include "PlanMirror.h"

#include <algorithm>
#include <cmath>
#include <utility>

using namespace Poly::Routing;

PlanMirror::PlanMirror(const RoutingGrid& grid)
    : _cells{grid.Cells(0), grid.Cells(1)}, _tolerance(grid.Tolerance()) {}

void PlanMirror::Weigh(int axis, double offset) {
  if (!_side[axis] && std::abs(offset) > _tolerance) _side[axis] = offset > 0 ? 1 : -1;
}

void PlanMirror::Weigh(const QORMathBox2D& box, const QORMathBox2D& root) {
  // Compares sums of the ends, which is twice the offset of the centres: a box from 2 to 6 in a
  // root from 0 to 20 gives 8 - 20 = -12.
  Weigh(0, (box.xmin + box.xmax) - (root.xmin + root.xmax));
  Weigh(1, (box.ymin + box.ymax) - (root.ymin + root.ymax));
}

void PlanMirror::Weigh(const QORPoly2DOrthogonalRoutingPort& port) {
  if (port.GetBoxSide() == QORPoly2DRouting::AnySide) return;
  const int out = OutOfSide(port.GetBoxSide()), along = (out + 1) % 4;  // the point runs counter-clockwise
  Weigh(AxisOf(out), SignOf(out));
  if (port.GetBehavior() != QORPoly2DRouting::Free)
    Weigh(AxisOf(along), SignOf(along) * (port.GetPoint() - 0.5));
}

QORMathBox2D PlanMirror::Of(const QORMathBox2D& box) const {
  return QORMathBox2D({Coordinate(0, box.xmin), Coordinate(1, box.ymin)},
                      {Coordinate(0, box.xmax), Coordinate(1, box.ymax)});
}

GridLines PlanMirror::Of(GridLines lines) const {
  for (int axis = 0; axis < 2; ++axis) {
    for (double& value : lines.at[axis]) value = Coordinate(axis, value);
    // Mirroring turns the order round, and this restores it.
    if (Flips(axis)) std::reverse(lines.at[axis].begin(), lines.at[axis].end());
  }
  return lines;
}

PortGate PlanMirror::Of(PortGate gate) const {
  const int axis = AxisOf(gate.out), along = 1 - axis;
  gate.out = Direction(gate.out);
  gate.front = Index(axis, gate.front);
  gate.side = Coordinate(axis, gate.side);
  if (!Flips(along)) return gate;
  // The ends swap roles as well as being mirrored: a range from 2 to 5 becomes -5 to -2.
  gate.first = Index(along, std::exchange(gate.last, Index(along, gate.first)));
  gate.low = -std::exchange(gate.high, -gate.low);
  if (gate.preferred) gate.preferred = -*gate.preferred;
  return gate;
}

CellRoute PlanMirror::Of(CellRoute route) const {
  // The cell of a line is counted across its direction, hence the other axis.
  for (RouteLine& line : route.lines)
    line = {Direction(line.direction), Index(1 - AxisOf(line.direction), line.cell)};
  route.start = Of(route.start), route.end = Of(route.end);
  return route;
}
