/*
 * Works on a way stored as lines that alternate between the axes. Each line keeps only its cell
 * across its direction, so it ends where its neighbours lie, and the port gates close the chain.
 * The methods shift lines out of narrow cells, test for jogs and loops, and expand the way into
 * cells or, given coordinates, into points.
 */
#include "CellRoute.h"

#include <algorithm>
#include <utility>

using namespace Poly::Routing;

void CellRoute::LeaveSlits(const RoutingGrid& grid, double width, int first) {
  const int count = static_cast<int>(lines.size());
  for (int k = first; k < count; ++k) {
    const int axis = AxisOf(lines[k].direction), across = 1 - axis, home = lines[k].cell;
    const auto isSlit = [&](int cell) { return grid.At(across, cell + 1) - grid.At(across, cell) < width; };
    if (!isSlit(home)) continue;
    const auto [from, to] =
        std::minmax(k > 0 ? lines[k - 1].cell : start.front, k + 1 < count ? lines[k + 1].cell : end.front);
    const auto isInFront = [](const PortGate& gate, int cell) {
      return gate.first <= cell && cell <= gate.last;
    };
    const auto canLieAt = [&, from = from, to = to](int cell) {
      if (cell < 0 || cell >= grid.Cells(across) || grid.Blocked().Along(axis).Next(cell, from) <= to)
        return false;
      if ((k == 0 && !isInFront(start, cell)) || (k + 1 == count && !isInFront(end, cell))) return false;
      // The lines next to it keep their directions.
      if ((k == 1 && (cell - start.front) * SignOf(start.out) < 0) ||
          (k + 2 == count && (cell - end.front) * SignOf(end.out) < 0))
        return false;
      // The neighbour between these two lines must keep its direction and some length: with
      // `other` at 4 and home at 6, cell 5 gives 1 * 2 and passes, cell 4 gives 0 and fails.
      for (const int other : {k - 2, k + 2})
        if (other >= 0 && other < count && (cell - lines[other].cell) * (home - lines[other].cell) <= 0)
          return false;
      return true;
    };
    for (const int side : {-1, 1}) {
      // Walks over further slits but not past a cell where the line cannot lie; if neither side
      // offers a wide cell, the line stays home.
      int cell = home + side;
      while (canLieAt(cell) && isSlit(cell)) cell += side;
      if (!canLieAt(cell)) continue;
      lines[k].cell = cell;
      break;
    }
  }
}

// True if a line has no length in cells because both its neighbours lie in this same cell.
bool CellRoute::StepsAsideIn(GridCell cell) const {
  for (std::size_t k = 1; k + 1 < lines.size(); ++k) {
    const int axis = AxisOf(lines[k].direction);
    if (lines[k].cell == cell[1 - axis] && lines[k - 1].cell == cell[axis] && lines[k + 1].cell == cell[axis])
      return true;
  }
  return false;
}

bool CellRoute::TurnsInACircle() const {
  const int count = static_cast<int>(lines.size());
  const auto cellsOf = [&](int line) {
    const int from = line > 0 ? lines[line - 1].cell : start.front;
    const int to = line + 1 < count ? lines[line + 1].cell : end.front;
    return std::pair(std::min(from, to), std::max(from, to));
  };
  // Adjacent lines share a corner and those two apart are parallel, so a crossing needs at least
  // three.
  for (int k = 3; k < count; ++k)
    for (int other = k - 3; other >= 0; --other) {
      const auto [first, last] = cellsOf(k);
      const auto [otherFirst, otherLast] = cellsOf(other);
      const int row = lines[k].cell, otherRow = lines[other].cell;
      if (AxisOf(lines[k].direction) != AxisOf(lines[other].direction)) {
        // Strict comparisons leave out lines that merely meet in an end cell.
        if (first < otherRow && otherRow < last && otherFirst < row && row < otherLast) return true;
      } else if (lines[k].direction == lines[other].direction && row == otherRow) {
        if (first < otherLast && otherFirst < last) return true;
      }
    }
  return false;
}

std::vector<GridCell> CellRoute::Cells() const {
  GridCell cell;
  const int axis = AxisOf(start.out);
  // Starts one cell behind the gate, on the box's side: with `front` 5 and an outward direction of
  // +1, at 4. The end mirrors this.
  cell[axis] = start.front - SignOf(start.out);
  cell[1 - axis] = lines.front().cell;
  std::vector<GridCell> cells{cell};
  const auto walk = [&](int along, int goal) {
    while (cell[along] != goal) {
      cell[along] += cell[along] < goal ? 1 : -1;
      cells.push_back(cell);
    }
  };
  walk(axis, start.front);
  for (std::size_t k = 0; k < lines.size(); ++k)
    walk(AxisOf(lines[k].direction), k + 1 < lines.size() ? lines[k + 1].cell : end.front);
  walk(AxisOf(end.out), end.front - SignOf(end.out));
  return cells;
}

// Gives one point more than positions, which must not be empty. With a first line along x,
// positions {3, 8} and sides 1 and 10 give (1,3), (8,3), (8,10).
std::vector<QORMathPoint2D> CellRoute::Polyline(const std::vector<double>& positions) const {
  std::vector<QORMathPoint2D> points;
  for (std::size_t k = 0; k <= positions.size(); ++k) {
    const bool isStart = k == 0, isEnd = k == positions.size();
    const int axis = AxisOf(lines[isStart ? 0 : k - 1].direction);
    QORMathPoint2D point;
    point[axis] = isStart ? start.side : isEnd ? end.side : positions[k];
    point[1 - axis] = positions[isStart ? 0 : k - 1];
    points.push_back(point);
  }
  // A line without length lets its neighbours become one.
  for (std::size_t k = 1; k < points.size() && points.size() > 2;) {
    if (points[k] != points[k - 1]) {
      ++k;
      continue;
    }
    // Inside, both equal points go, since the lines around them are collinear; at an end one stays
    // as the port's point.
    const bool atEnd = k == 1 || k + 1 == points.size();
    points.erase(points.begin() + (k - 1), points.begin() + (atEnd ? k : k + 1));
    // Steps back because the points now adjacent may be equal too.
    k = std::max<std::size_t>(1, k - 1);
  }
  return points;
}
