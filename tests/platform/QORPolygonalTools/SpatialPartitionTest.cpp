/*
 * Checks that the cells listed for a triangle come once each, lie in the grid and include those of
 * random points in the widened triangle, and that the grid keeps its number of cells in bounds for
 * extreme sizes.
 */
#include <gtest/gtest.h>

#include <set>

#include "QORPolySpatialPartitionTrianglePixelIter2D.h"
#include "RandomCases.h"

namespace {

TEST(SpatialPartition2D, TrianglesListEveryCellThatTheyReach) {
  test::Random random(1);
  const auto point = [&](double low, double high) {
    return QORMathPoint2D{test::Uniform(random, low, high), test::Uniform(random, low, high)};
  };
  for (int round = 0; round < test::Cases(5000); ++round) {
    const QORPolySpatialPartition2D partition(QORMathBox2D(point(0, 5), point(0, 5)),
                                              test::Uniform(random, 0.05, 1));
    // The corners range beyond the box, which lies within 0 to 5, and in every third round b
    // equals a, so the triangle shrinks to a line.
    const QORMathPoint2D a = point(-1, 6), b = round % 3 ? point(-1, 6) : a, c = point(-1, 6);
    const double width = round % 4 ? test::Uniform(random, 0, 1) : 0;
    std::set<int> cells;
    for (QORPolySpatialPartitionTrianglePixelIter2D cell(partition, a, b, c, width); !cell.End(); ++cell) {
      EXPECT_TRUE(cells.insert(*cell).second) << "a cell came twice";
      EXPECT_TRUE(*cell >= 0 && *cell < partition.GetNbColumns() * partition.GetNbRows());
    }
    for (int sample = 0; sample < 50; ++sample) {
      // Since v is at most 1 - u, the point stays in the triangle. The shift is at most 0.7 *
      // width along both axes, a length of about 0.99 * width, just within the margin.
      const double u = test::Uniform(random, 0, 1), v = test::Uniform(random, 0, 1 - u);
      const QORMathPoint2D p =
          a + (b - a) * u + (c - a) * v + QORMathVector2D(1, 1) * test::Uniform(random, -0.7, 0.7) * width;
      ASSERT_TRUE(cells.count(partition.GetRow(p.y) * partition.GetNbColumns() + partition.GetColumn(p.x)))
          << round;
    }
  }
}

TEST(SpatialPartition2D, SizesAndLimits) {
  const QORMathBox2D box({0, 0}, {2, 1});
  const QORPolySpatialPartition2D byCount(box, 20, 0.0);
  EXPECT_EQ(byCount.GetNbColumns(), 20);
  EXPECT_EQ(byCount.GetNbRows(), 10);
  EXPECT_EQ(byCount.GetColumn(2), 19) << "the upper border lies in the last cell";
  // Tiny, zero and negative sizes must not lead to countless cells, yet the columns must still
  // span the box's width of 2.
  for (const double size : {1e-300, 0.0, -1.0, 1e300}) {
    const QORPolySpatialPartition2D partition(box, size);
    EXPECT_LE(double(partition.GetNbColumns()) * partition.GetNbRows(), 1 << 20);
    EXPECT_GE(partition.GetNbColumns() * partition.GetCellSize(), 2);
  }
  EXPECT_EQ(QORPolySpatialPartition2D(QORMathBox2D(), 1.0).GetNbColumns(), 1);
}

}  // namespace
