/*
 * Compares nearest-point searches in a static k-d tree with a plain loop, under a filter on
 * positions and a limit on the square distance.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "QOR3DPointSetKDTree.h"
#include "RandomCases.h"

namespace {

// On a coarse grid many points coincide and many are equally near.
TEST(PointTree, FindsTheNearestOfThosePointsThatAreAccepted) {
  test::Random random(12);
  for (int round = 0; round < test::Cases(300); ++round) {
    const auto coordinate = [&] {
      return round % 2 ? test::UniformInt(random, 0, 6) : test::Uniform(random, -1e5, 1e5);
    };
    std::vector<QORMathPoint> points(test::UniformInt(random, 0, 500));
    for (QORMathPoint& point : points) point = QORMathPoint(coordinate(), coordinate(), coordinate());
    const QOR3DPointSetKDTree tree(points, test::UniformInt(random, 1, 12));
    for (int query = 0; query < 50; ++query) {
      const QORMathPoint to(coordinate(), coordinate(), coordinate());
      const int part = test::UniformInt(random, 1, 3);
      // A third of the queries have a limit that can exclude many points or, at 0, all of them,
      // and then the answer is -1.
      const double limit = query % 3 ? 1e30 : std::pow(coordinate(), 2);
      int expected = -1;
      double expectedSquare = limit;
      // The strict comparison keeps the first of equally near points, so the tree must give the
      // lowest position too.
      for (int i = 0; i < static_cast<int>(points.size()); i += part)
        if (points[i].SquareDistanceTo(to) < expectedSquare)
          expectedSquare = points[i].SquareDistanceTo(to), expected = i;
      // Goes in as the limit and comes out as the square found, or unchanged if nothing was.
      double square = limit;
      EXPECT_EQ(tree.FindNearest(to, square, [&](int position) { return position % part == 0; }), expected);
      EXPECT_EQ(square, expectedSquare);
    }
  }
  EXPECT_EQ(QOR3DPointSetKDTree(std::vector{QORMathPoint(std::nan(""), 0, 0)}).GetTree(), nullptr);
}

}  // namespace
