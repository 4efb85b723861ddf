#include "QORPolySpatialPartitionTrianglePixelIter2D.h"

#include <cmath>

QORPolySpatialPartitionTrianglePixelIter2D::QORPolySpatialPartitionTrianglePixelIter2D(
    const QORPolySpatialPartition2D& partition, const QORMathPoint2D& a, const QORMathPoint2D& b,
    const QORMathPoint2D& c, double width)
    : _partition(partition), _corners{a, b, c}, _width(width) {
  double largest = 0;
  for (const QORMathPoint2D& corner : _corners)
    largest = std::max({largest, std::fabs(corner.x), std::fabs(corner.y)});
  _slack = 1e-14 * largest;
  Begin();
}

void QORPolySpatialPartitionTrianglePixelIter2D::Begin() {
  const auto [low, high] = std::minmax({_corners[0].y, _corners[1].y, _corners[2].y});
  _row = _partition.GetRow(low - _width - _slack);
  _lastRow = _partition.GetRow(high + _width + _slack);
  StartRow();
}

QORPolySpatialPartitionTrianglePixelIter2D& QORPolySpatialPartitionTrianglePixelIter2D::operator++() {
  if (++_column > _lastColumn) {
    ++_row;
    if (!End()) StartRow();
  }
  return *this;
}

/// The columns between the lowest and the highest x that the triangle has near this row.
void QORPolySpatialPartitionTrianglePixelIter2D::StartRow() {
  // Twice the slack of the rows, so that the triangle reaches into each of them.
  const double reach = _width + 2 * _slack;
  const double size = _partition.GetCellSize(), bottom = _partition.GetOrigin().y + _row * size;
  // Border rows also stand for what lies outside the grid.
  const double low = _row == 0 ? -INFINITY : bottom - reach;
  const double high = _row == _partition.GetNbRows() - 1 ? INFINITY : bottom + size + reach;
  QORMathBox2D reached;
  for (int side = 0; side < 3; ++side) {
    const QORMathPoint2D &a = _corners[side], &b = _corners[(side + 1) % 3];
    if (low <= a.y && a.y <= high) reached.AddInside(a);
    for (const double y : {low, high})
      if ((a.y < y) != (b.y < y)) reached.AddInside(a + (b - a) * ((y - a.y) / (b.y - a.y)));
  }
  _column = _partition.GetColumn(reached.xmin - reach);
  _lastColumn = _partition.GetColumn(reached.xmax + reach);
}
