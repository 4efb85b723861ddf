#pragma once

#include "QORPolySpatialPartitionTrianglePixelIter2D.h"

/// The numbers of the cells that a bar passes through, each once: none is missed, a few more may come. So two
/// bars that meet always share a cell.
class QORPolySpatialPartitionBarPixelIter2D : public QORPolySpatialPartitionTrianglePixelIter2D {
 public:
  QORPolySpatialPartitionBarPixelIter2D(const QORPolySpatialPartition2D& partition,
                                        const QORMathPoint2D& start, const QORMathPoint2D& end)
      : QORPolySpatialPartitionTrianglePixelIter2D(partition, start, end, end, 0) {}
};
