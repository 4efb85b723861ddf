#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "QORDynamicKDTree.h"
#include "RandomCases.h"

namespace {

struct Point : QORDynamicKDTreePoint {
  std::vector<double> coordinates;
  const double& operator[](int index) const override { return coordinates[index]; }
  unsigned Dimension() const override { return static_cast<unsigned>(coordinates.size()); }
};

/// Walks a subtree, checks every cell against the splits above it, and gives the number of points.
int Walk(const QORDynamicKDTreeNode* node, std::vector<double> low, std::vector<double> high, int depth,
         int& deepest) {
  if (!node) return 0;
  deepest = std::max(deepest, depth);
  const QORDynamicKDTreePoint& point = *node->GetPoint();
  for (std::size_t i = 0; i < low.size(); ++i)
    EXPECT_TRUE(low[i] <= point[static_cast<int>(i)] && point[static_cast<int>(i)] <= high[i]);
  const unsigned axis = node->GetAxis();
  EXPECT_EQ(node->GetLow(), low[axis]);
  EXPECT_EQ(node->GetHigh(), high[axis]);
  const double split = point[static_cast<int>(axis)], old = std::exchange(high[axis], split);
  int count = 1 + Walk(node->GetLowChild(), low, high, depth + 1, deepest);
  high[axis] = old, low[axis] = split;
  return count + Walk(node->GetHighChild(), low, high, depth + 1, deepest);
}

// Random points, points in increasing order along all axes, and points that are nearly all the same: the last
// two are those that turn a careless tree into a list.
TEST(DynamicKDTree, EveryPointLiesInItsCellAndTheTreeStaysFlat) {
  test::Random random(9);
  const int count = test::Cases(40000);
  for (const int kind : {0, 1, 2}) {
    for (const int dimension : {1, 3, 7}) {
      std::vector<Point> points(count);
      QORDynamicKDTree tree(dimension, 3);
      for (int i = 0; i < count; ++i) {
        for (int k = 0; k < dimension; ++k)
          points[i].coordinates.push_back(kind == 0   ? test::Uniform(random, -9, 9)
                                          : kind == 1 ? i
                                                      : test::UniformInt(random, 0, 1));
        ASSERT_EQ(tree.Insert(points[i]), S_OK);
      }
      int found = 0, deepest = 0;
      const double infinite = std::numeric_limits<double>::infinity();
      for (int i = 0; i < tree.GetNbTrees(); ++i)
        found += Walk(tree.GetRoot(i), std::vector<double>(dimension, -infinite),
                      std::vector<double>(dimension, infinite), 1, deepest);
      EXPECT_EQ(found, count);
      EXPECT_LE(deepest, 2 * std::log2(count) + 3);
    }
  }
  Point other;
  EXPECT_TRUE(FAILED(QORDynamicKDTree(2).Insert(other)));
}

}  // namespace
