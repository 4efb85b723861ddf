/*
 * Divides a box into a grid and finds the cells for a point, a ball's surrounding block or a
 * segment. SetBox turns the counts into cells per unit of length, on which GetIndex and thus all
 * queries rest; the constructor that takes counts leaves this step to the caller.
 */
#include "QORPolyBaseSpatialPartitionOper.h"

#include <algorithm>
#include <vector>

QORPolyBaseSpatialPartitionOper::QORPolyBaseSpatialPartitionOper(int nbX, int nbY, int nbZ)
    : _counts{nbX, nbY, nbZ} {
  for (int& count : _counts) count = std::clamp(count, 1, MostCells);
}

QORPolyBaseSpatialPartitionOper::QORPolyBaseSpatialPartitionOper(const QORMathBox& box, double width) {
  width = std::max(width, box.GetDiagonal().Norm() / MostCells);
  for (int axis = 0; axis < 3; ++axis) {
    const double count = width > 0 ? box.GetDiagonal()[axis] / width : 1;  // 0: squares of lengths vanish
    // Rounding down keeps cells at least as wide as asked: a length of 10 with width 3 gives 3
    // cells of 3.33.
    _counts[axis] = count > 1 ? static_cast<int>(std::min<double>(count, MostCells)) : 1;
  }
  SetBox(box);
}

void QORPolyBaseSpatialPartitionOper::SetBox(const QORMathBox& box) {
  _box = box;
  for (int axis = 0; axis < 3; ++axis) {
    const double size = box.GetDiagonal()[axis];
    // Along a flat axis the density 0 sends each coordinate to cell 0.
    _density[axis] = size > 0 ? _counts[axis] / size : 0;
  }
}

int QORPolyBaseSpatialPartitionOper::GetIndex(double coordinate, int axis) const {
  const double index = (coordinate - _box.GetLow()[axis]) * _density[axis];
  // Limited before the cast, so that far coordinates cannot overflow. The upper face belongs to
  // the last cell: with 5 cells over 0 to 10, coordinate 10 gives 5 and becomes 4.
  return index > 0 ? static_cast<int>(std::min<double>(index, _counts[axis] - 1)) : 0;
}

bool QORPolyBaseSpatialPartitionOper::GetCellFromPoint(const QORMathPoint& point, CellIndex& cell) const {
  if (!_box.IsContaining(point)) return false;
  for (int axis = 0; axis < 3; ++axis) cell[axis] = GetIndex(point[axis], axis);
  return true;
}

bool QORPolyBaseSpatialPartitionOper::GetCells(const QORMathPoint& point, double radius, CellIndex& low,
                                               CellIndex& high) const {
  // Written this way, the test also turns down a radius that is not a number.
  if (!(radius >= 0) || !_box.IsContaining(point, radius)) return false;
  for (int axis = 0; axis < 3; ++axis) {
    low[axis] = GetIndex(point[axis] - radius, axis);
    high[axis] = GetIndex(point[axis] + radius, axis);
  }
  return true;
}

auto QORPolyBaseSpatialPartitionOper::GetBarCellsFromPoints(const QORMathPoint& p,
                                                            const QORMathPoint& q) const
    -> QORRawColl<CellIndex> {
  // Between two crossings with the walls of cells the segment stays in one of them.
  std::vector<double> crossings{0, 1};
  for (int axis = 0; axis < 3; ++axis) {
    if (_density[axis] == 0 || p[axis] == q[axis]) continue;
    const auto [first, last] = std::minmax({GetIndex(p[axis], axis), GetIndex(q[axis], axis)});
    // Indices are clamped to the grid, so for a segment that starts or ends outside, these walls
    // include the box's own faces.
    for (int wall = first; wall <= last + 1; ++wall) {
      const double t = (_box.GetLow()[axis] + wall / _density[axis] - p[axis]) / (q[axis] - p[axis]);
      if (t > 0 && t < 1) crossings.push_back(t);
    }
  }
  std::ranges::sort(crossings);

  QORRawColl<CellIndex> cells;
  const auto add = [&](const QORMathPoint& point) {
    CellIndex cell;
    if (GetCellFromPoint(point, cell) && (cells.IsEmpty() || cells[cells.Size()] != cell)) cells.Append(cell);
  };
  // The ends are added by themselves, since one on a wall may belong to a cell that no piece runs
  // through.
  add(p);
  // The middle of a piece is clear of the walls, where rounding could pick the wrong side:
  // crossings 0, 0.25 and 1 are probed at 0.125 and 0.625. Pieces outside the box add nothing.
  for (std::size_t i = 1; i < crossings.size(); ++i)
    add(p + (q - p) * ((crossings[i - 1] + crossings[i]) / 2));
  add(q);
  return cells;
}
