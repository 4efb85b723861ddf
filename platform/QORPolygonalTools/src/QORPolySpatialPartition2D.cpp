/*
 * Lays a grid of square cells over a box. The cell size comes from the caller, directly or as a
 * number of cells along the longer side, and grows where needed so that the grid never has more
 * than `MaxCells` cells.
 */
#include "QORPolySpatialPartition2D.h"

#include <cmath>

namespace {

constexpr double MaxCells = 1 << 20;

double LongerSide(const QORMathBox2D& box) {
  return box.IsEmpty() ? 0.0 : std::max(box.xmax - box.xmin, box.ymax - box.ymin);
}
QORMathBox2D Widen(QORMathBox2D box, double margin) {
  if (!box.IsEmpty()) box.Inflate(margin);
  return box;
}

}  // namespace

// The margin is added before the division. A 10 by 4 box without margin and 5 cells along gives
// size 2, hence 5 columns and 2 rows. Zero cells count as one.
QORPolySpatialPartition2D::QORPolySpatialPartition2D(const QORMathBox2D& box, unsigned cellsAlong,
                                                     double margin)
    : QORPolySpatialPartition2D(Widen(box, margin),
                                LongerSide(Widen(box, margin)) / std::max(cellsAlong, 1u)) {}

QORPolySpatialPartition2D::QORPolySpatialPartition2D(const QORMathBox2D& box, double cellSize)
    : _size(cellSize) {
  const double longer = LongerSide(box);
  // Written as a negation so that NaN is caught as well. An empty, pointlike or infinite box
  // leaves the numbers of rows and columns at their initial values.
  if (!(longer > 0 && std::isfinite(longer))) {
    if (!box.IsEmpty()) _origin = {box.xmin, box.ymin};
    if (!(_size > 0)) _size = 1;
    return;
  }
  _origin = {box.xmin, box.ymin};
  const double width = box.xmax - box.xmin, height = box.ymax - box.ymin;
  // Reads `_size` afresh at each call, so the loop below sees it grow. A side of length zero still
  // gets one cell. Rounding up can exceed the limit even at the least size, which is why that loop
  // is there.
  const auto count = [&](double side) { return std::max(1.0, std::ceil(side / _size)); };
  // The least size that the limit allows, for a thin box and for a wide one.
  _size = std::max({_size > 0 ? _size : 0.0, longer / MaxCells, std::sqrt(width / MaxCells * height)});
  while (count(width) * count(height) > MaxCells) _size *= 1.01;
  // The product is within the limit by now, so both numbers fit an int.
  _columns = static_cast<int>(count(width));
  _rows = static_cast<int>(count(height));
}
