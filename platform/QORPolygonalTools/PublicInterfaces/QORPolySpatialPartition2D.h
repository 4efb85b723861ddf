#pragma once

#include "QORExport.h"
#include "QORMathBox2D.h"

/// A grid of square cells over a box; arithmetic only, nothing is stored in the cells.
///
/// Cell number k lies in column k % GetNbColumns() and row k / GetNbColumns(). Points outside the box, and
/// those on its upper borders, belong to the nearest cell. A grid has at most 2^20 cells: where more are
/// asked, they are larger.
class QOR_EXPORT QORPolySpatialPartition2D {
 public:
  QORPolySpatialPartition2D(const QORMathBox2D& box, double cellSize);
  /// With this many cells along the longer side, over the box widened by the margin.
  QORPolySpatialPartition2D(const QORMathBox2D& box, unsigned cellsAlong, double margin);

  int GetNbColumns() const { return _columns; }
  int GetNbRows() const { return _rows; }
  double GetCellSize() const { return _size; }
  const QORMathPoint2D& GetOrigin() const { return _origin; }
  int GetColumn(double x) const { return Find(x - _origin.x, _columns); }
  int GetRow(double y) const { return Find(y - _origin.y, _rows); }

 private:
  int Find(double distance, int count) const {
    const double place = distance / _size;
    return place > 0 ? static_cast<int>(std::min(place, count - 1.0)) : 0;
  }

  QORMathPoint2D _origin;
  double _size;
  int _columns = 1, _rows = 1;
};
