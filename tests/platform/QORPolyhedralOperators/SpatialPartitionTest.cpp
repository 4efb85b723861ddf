/*
 * Checks that the partition makes one cell of a box whose size, 1e-300, underflows to zero when
 * squared.
 */
#include <gtest/gtest.h>

#include "QORPolyBaseSpatialPartitionOper.h"

namespace {

TEST(SpatialPartition, ABoxWhoseSizeHasNoSquareIsOneCell) {
  const QORMathPoint low, high(1e-300, 1e-300, 1e-300);
  QORMathBox box;
  box.AddInside(low);
  box.AddInside(high);
  EXPECT_EQ(QORPolyBaseSpatialPartitionOper(box, 0).GetBarCellsFromPoints(low, high).Size(), 1);
}

}  // namespace
