#pragma once

#include "QORPolySpatialPartition2D.h"

/// The numbers of the cells that a triangle touches when it is widened by a distance on all sides: none is
/// missed, a few more may come.
class QOR_EXPORT QORPolySpatialPartitionTrianglePixelIter2D {
 public:
  QORPolySpatialPartitionTrianglePixelIter2D(const QORPolySpatialPartition2D&, const QORMathPoint2D&,
                                             const QORMathPoint2D&, const QORMathPoint2D&, double width);

  void Begin();
  bool End() const { return _row > _lastRow; }
  int operator*() const { return _row * _partition.GetNbColumns() + _column; }
  QORPolySpatialPartitionTrianglePixelIter2D& operator++();

 private:
  void StartRow();

  QORPolySpatialPartition2D _partition;
  QORMathPoint2D _corners[3];
  double _width;
  double _slack;  ///< covers the rounding of the limits
  int _row = 0, _lastRow = -1, _column = 0, _lastColumn = 0;
};
