/*
 * Cuts the plane along the borders of the boxes into cells of uneven size, and marks which cells
 * are blocked, lie under several active boxes, or are too near a corner for a port. The
 * constructor does this once, from a list whose first box is the root; the ring of cells around
 * the root is blocked, so that scans for the next wall end there. FindBends then derives from the
 * walls where bends are allowed, and has to run before single bends are added. Gates turns a port
 * into the runs of cells through which a connector may leave its box.
 */
#include "RoutingGrid.h"

#include <algorithm>
#include <set>

using namespace Poly::Routing;

namespace {

/// Keeps what lies inside [low, high], and adds the outer ring.
std::vector<double> ClipLines(const std::set<double>& candidates, double low, double high) {
  // Both ends belong to the result. A root from 0 to 10 with a box from 2 to 5 gives 0, 2, 5, 10,
  // and with the ring -1, 0, 2, 5, 10, 11. Cell k lies between lines k and k + 1, so these are
  // five cells.
  std::vector<double> lines(candidates.lower_bound(low), candidates.upper_bound(high));
  if (lines.empty()) return lines;
  lines.insert(lines.begin(), lines.front() - 1.0);
  lines.push_back(lines.back() + 1.0);
  return lines;
}

/// Coordinates of a box by axis and end.
std::array<std::array<double, 2>, 2> Extents(const QORMathBox2D& box) {
  return {{{box.xmin, box.xmax}, {box.ymin, box.ymax}}};
}

/// Where the corner limits of a side start: those of the left, right, top and bottom side.
constexpr int CornerIndex[] = {0, 2, 4, 6};

}  // namespace

// The list must not be empty, as its first box is taken for the root.
RoutingGrid::RoutingGrid(const std::vector<Box>& boxes, double tolerance)
    : _tolerance(tolerance), _lines(std::make_shared<GridLines>(MakeLines(boxes, tolerance))) {
  // The marks get their sizes only below, so they must not be looked up in a grid that is too
  // large.
  if (IsTooLarge()) return;
  const int columns = Cells(0), rows = Cells(1);
  _blocked = CellSet(columns, rows);
  _crowded = _corner = BitLines(rows, columns);
  if (!columns || !rows) return;

  MarkRoot(boxes.front());
  for (std::size_t k = 1; k < boxes.size(); ++k) {
    // An inactive box blocks nothing, but its ports still have to keep away from its corners.
    if (boxes[k].isActive) MarkBox(boxes[k]);
    MarkCorners(boxes[k]);
  }
}

GridLines RoutingGrid::MakeLines(const std::vector<Box>& boxes, double tolerance) {
  GridLines lines;
  const auto root = Extents(boxes.front().geometry);
  for (int axis = 0; axis < 2; ++axis) {
    std::set<double> candidates;
    for (const Box& box : boxes) {
      const auto extents = Extents(box.geometry);
      for (double value : extents[axis]) {
        // A value within the tolerance of an earlier line adds none. With a tolerance of 0.1 and a
        // line at 2, the value 2.05 searches from 1.95 on and finds 2. The root comes first, so
        // its borders win over those of boxes that nearly touch them.
        const auto near = candidates.lower_bound(value - tolerance);
        if (near == candidates.end() || *near > value + tolerance) candidates.insert(value);
      }
    }
    lines.at[axis] = ClipLines(candidates, root[axis][0], root[axis][1]);
  }
  return lines;
}

// Compares with the tolerance, since a border of the box may have been merged into a line nearby.
// With lines at -1, 0, 2, 5, 10, 11 a box from 2 to 5 gets cell 2 alone. The bounds 1 and Cells -
// 2 keep boxes off the ring, and leave a box outside the root with first > last. The search skips
// the first line, so the grid must have cells.
RoutingGrid::Range RoutingGrid::CellsOf(const Box& box) const {
  Range range;
  if (box.isRoot) return {{0, 0}, {Cells(0) - 1, Cells(1) - 1}};
  const auto extents = Extents(box.geometry);
  for (int axis = 0; axis < 2; ++axis) {
    const auto& at = _lines->at[axis];
    // The first cell whose far line, and the last whose near line, lies inside the box.
    const auto first = std::upper_bound(at.begin() + 1, at.end(), extents[axis][0] + _tolerance);
    const auto last = std::lower_bound(at.begin(), at.end(), extents[axis][1] - _tolerance);
    range.first[axis] = std::max(1, static_cast<int>(first - at.begin()) - 1);
    range.last[axis] = std::min(Cells(axis) - 2, static_cast<int>(last - at.begin()) - 1);
  }
  return range;
}

void RoutingGrid::MarkRoot(const Box& root) {
  const auto extents = Extents(root.geometry);
  const auto& limits = root.corners;
  // By axis along which the ring runs: the sides at its low and at its high end across.
  constexpr int Sides[2][2] = {{QORPoly2DRouting::Bottom, QORPoly2DRouting::Top},
                               {QORPoly2DRouting::Left, QORPoly2DRouting::Right}};
  for (int axis = 0; axis < 2; ++axis)
    for (int end = 0; end < 2; ++end) {
      const int corner = CornerIndex[Sides[axis][end]];
      for (int k = 0; k < Cells(axis); ++k) {
        GridCell cell;
        cell[axis] = k;
        cell[1 - axis] = end ? Cells(1 - axis) - 1 : 0;
        _blocked.Set(cell);
        // A cell belongs to the corner if it ends before the limit does: with the border at 0, a
        // limit of 2 and a tolerance of 0.1, the cell from 0 to 2 does, one from 0 to 5 does not.
        // Even limits of 0 mark the four corners of the ring.
        if (extents[axis][0] + limits[corner] + _tolerance > At(axis, k + 1) ||
            At(axis, k) > extents[axis][1] - limits[corner + 1] - _tolerance)
          _corner.Set(cell[1], cell[0]);
      }
    }
}

void RoutingGrid::MarkBox(const Box& box) {
  const Range range = CellsOf(box);
  if (range.IsEmpty()) return;
  for (int row = range.first[1]; row <= range.last[1]; ++row) {
    BitLines& blocked = _blocked.Along(0);
    // Has to come before the row is blocked, or each box would crowd its own cells. The counter
    // follows the words of 64 cells: columns 70 to 130 begin in word 1 and end in word 2.
    _crowded.ForRange(row, range.first[0], range.last[0],
                      [&, word = range.first[0] >> 6](std::uint64_t& bits, std::uint64_t mask) mutable {
                        bits |= blocked.Word(row, word++) & mask;
                      });
    blocked.ForRange(row, range.first[0], range.last[0], [](auto& bits, auto mask) { bits |= mask; });
  }
  // Blocked cells are kept by rows and by columns. Both must agree, since scans run along either
  // axis.
  for (int column = range.first[0]; column <= range.last[0]; ++column)
    _blocked.Along(1).ForRange(column, range.first[1], range.last[1],
                               [](auto& bits, auto mask) { bits |= mask; });
}

void RoutingGrid::MarkCorners(const Box& box) {
  const Range range = CellsOf(box);
  const auto& limits = box.corners;
  // This only saves time: with limits of 0 no cell of the range passes the tests below, as each
  // ends beyond the low border and begins before the high one by more than the tolerance.
  if (std::all_of(limits.begin(), limits.end(), [](double limit) { return limit == 0; })) return;
  const QORMathBox2D& b = box.geometry;
  for (int column = range.first[0]; column <= range.last[0]; ++column)
    for (int row = range.first[1]; row <= range.last[1]; ++row) {
      // Whether the cell lies within the clearance at the low or high end of the side with these limits.
      const auto atLow = [&](int axis, double end, int limit) {
        return end + limits[limit] + _tolerance > At(axis, axis ? row + 1 : column + 1);
      };
      const auto atHigh = [&](int axis, double end, int limit) {
        return At(axis, axis ? row : column) > end - limits[limit] - _tolerance;
      };
      // A corner needs both conditions, or the cells along the whole side would be lost to ports.
      // Limits 0 and 1 are those of the left side, 2 and 3 of the right, 4 and 5 of the top, 6 and
      // 7 of the bottom.
      if ((atLow(0, b.xmin, 6) && atLow(1, b.ymin, 0)) || (atLow(0, b.xmin, 4) && atHigh(1, b.ymax, 1)) ||
          (atHigh(0, b.xmax, 7) && atLow(1, b.ymin, 2)) || (atHigh(0, b.xmax, 5) && atHigh(1, b.ymax, 3)))
        _corner.Set(row, column);
    }
}

std::pair<double, double> RoutingGrid::WallsBeside(int axis, GridCell cell) const {
  const int across = 1 - axis;
  const BitLines& blocked = _blocked.Along(across);
  return {At(across, blocked.Previous(cell[axis], cell[across]) + 1),
          At(across, blocked.Next(cell[axis], cell[across]))};
}

void RoutingGrid::AllowBends(int direction, int across, int first, int last) {
  for (int k = first; k <= last; ++k) _bends[direction].Set(k, across);
}

// Opens the whole free stretch through the cell, from wall to wall, to both directions across it.
void RoutingGrid::AllowBendsAlong(int axis, GridCell cell) {
  const BitLines& blocked = _blocked.Along(axis);
  const int line = cell[1 - axis];
  const int first = blocked.Previous(line, cell[axis]) + 1, last = blocked.Next(line, cell[axis]) - 1;
  for (int sign : {-1, 1}) AllowBends(DirectionOf(1 - axis, sign), line, first, last);
}

void RoutingGrid::FindBends() {
  const int columns = Cells(0), rows = Cells(1);
  // Starts anew: bends that were added before are lost.
  for (int direction = 0; direction < 4; ++direction)
    _bends[direction] = AxisOf(direction) == 0 ? BitLines(rows, columns) : BitLines(columns, rows);
  for (int axis = 0; axis < 2; ++axis) {
    const BitLines& blocked = _blocked.Along(axis);
    // With cells 0, 4 and 9 blocked, the stretches are 1 to 3 and 5 to 8. Cell last + 1 is a wall,
    // so the next stretch begins at last + 2 at the earliest.
    for (int line = 1; line + 1 < Cells(1 - axis); ++line)
      for (int first = 1, last; first + 1 < Cells(axis); first = last + 2) {
        last = blocked.Next(line, first) - 1;
        // A stretch opens to a direction if a blocked cell touches it from behind, seen in that
        // direction. Next to the ring, the ring is that wall.
        for (int sign : {-1, 1})
          if (blocked.Next(line - sign, first) <= last)
            AllowBends(DirectionOf(1 - axis, sign), line, first, last);
      }
  }
}

std::vector<PortGate> RoutingGrid::Gates(const QORPoly2DOrthogonalRoutingPort& port, const Box& box,
                                         const Reach& reach, bool evenBlocked) const {
  std::vector<PortGate> gates;
  if (!Cells(0) || !Cells(1)) return gates;
  const Range range = CellsOf(box);
  if (range.IsEmpty()) return gates;
  const auto extents = Extents(box.geometry);
  const auto behavior = port.GetBehavior();

  for (int side = QORPoly2DRouting::Left; side <= QORPoly2DRouting::Bottom; ++side) {
    if (port.GetBoxSide() != side && port.GetBoxSide() != QORPoly2DRouting::AnySide) continue;
    const int outside = OutOfSide(side), axis = AxisOf(outside), along = 1 - axis;
    const int border = SignOf(outside) > 0 ? range.last[axis] : range.first[axis];

    PortGate gate;
    // Ports of the root sit on the ring and lead inwards, those of other boxes lead away from the
    // box.
    gate.out = box.isRoot ? Opposite(outside) : outside;
    gate.front = border + SignOf(gate.out);
    if (gate.front < 0 || gate.front >= Cells(axis)) continue;
    gate.side = At(axis, SignOf(gate.out) > 0 ? gate.front : border);

    // The point runs counter-clockwise, that is downwards on the left and backwards on the top.
    const double low = extents[along][0], high = extents[along][1];
    const bool backwards = side == QORPoly2DRouting::Left || side == QORPoly2DRouting::Top;
    const auto coordinateOf = [&](double t) {
      return backwards ? high - t * (high - low) : low + t * (high - low);
    };
    const double point = coordinateOf(port.GetPoint());
    double from = low + box.corners[CornerIndex[side]];
    double to = high - box.corners[CornerIndex[side] + 1];
    if (behavior == QORPoly2DRouting::Fixed) from = to = point;
    if (behavior == QORPoly2DRouting::Preferred) {
      const double nearest = std::max(from, std::min(to, point));
      gate.preferred = nearest;
      // On a backwards side the larger t has the smaller coordinate, so the two ends of the reach
      // need sorting. The nearest point stays in the range even where the corner limits have
      // pushed it out of reach.
      const auto [lowest, highest] = std::minmax({coordinateOf(reach.first), coordinateOf(reach.last)});
      from = std::max({from, nearest - reach.distance, std::min(lowest, nearest)});
      to = std::min({to, nearest + reach.distance, std::max(highest, nearest)});
    }

    const auto usable = [&](int k) {
      GridCell cell, front;
      cell[axis] = border, front[axis] = gate.front;
      cell[along] = front[along] = k;
      if (_corner.Has(cell[1], cell[0]) || _crowded.Has(cell[1], cell[0])) return false;
      if (!evenBlocked && _blocked.Has(front)) return false;
      if (behavior != QORPoly2DRouting::Fixed) return At(along, k) <= to && At(along, k + 1) >= from;
      // A fixed point on a grid line fits the cells on both sides of it.
      return At(along, k) - _tolerance <= point && point <= At(along, k + 1) + _tolerance;
    };
    for (int k = range.first[along]; k <= range.last[along]; ++k) {
      if (!usable(k)) continue;
      gate.first = k;
      while (k < range.last[along] && usable(k + 1)) ++k;
      gate.last = k;
      gate.low = from, gate.high = to;
      if (behavior != QORPoly2DRouting::Fixed) {
        gate.low = std::max(from, At(along, gate.first)), gate.high = std::min(to, At(along, gate.last + 1));
        // This happens if the corner limits overlap: on a side from 0 to 10, limits of 7 give from
        // = 7 and to = 3.
        if (gate.low > gate.high) continue;
      }
      gates.push_back(gate);
    }
  }
  return gates;
}
