/*
 * Compares a k-d tree that grows point by point with a plain search over the points inserted so
 * far, and then searches it from several threads while it grows. A search is made by constructing
 * a visitor: its constructor starts the walk, the tree calls back for the points it meets, and the
 * value returned is the limit for the rest of the walk. The result is then read from the visitor's
 * limit or count.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <thread>

#include "QORDynamicKDTree.h"
#include "RandomCases.h"

namespace {

struct Point : QORDynamicKDTreePoint {
  std::vector<double> coordinates;
  const double& operator[](int index) const override { return coordinates[index]; }
  unsigned Dimension() const override { return static_cast<unsigned>(coordinates.size()); }
  double SquareDistanceTo(const std::vector<double>& place) const {
    double sum = 0;
    for (std::size_t i = 0; i < place.size(); ++i) sum += std::pow(coordinates[i] - place[i], 2);
    return sum;
  }
};

/// Takes all points within a distance, or only ever nearer ones.
struct Near : QORDynamicKDTree::Visitor {
  // The members are set before the body runs, so the walk may call Visit from here. The place is
  // held by reference and must outlive the visitor.
  Near(const QORDynamicKDTree& tree, const std::vector<double>& place, double square, bool nearest)
      : place(place), limit(square), nearest(nearest) {
    tree.VisitNear(place.data(), square, *this);
  }
  double Visit(QORDynamicKDTreePoint& point, const double*) override {
    const double square = static_cast<Point&>(point).SquareDistanceTo(place);
    // The tree may sum the distance in another way than this code does, so a relative error of
    // 1e-12 is let through.
    EXPECT_LE(square, limit * (1 + 1e-12));
    ++count;
    // With nearest set the limit shrinks to the distance just met, so the last limit is the
    // smallest distance. Otherwise it stays and count tells how many points were within it.
    return nearest ? limit = square : limit;
  }
  const std::vector<double>& place;
  double limit;
  bool nearest;
  int count = 0;
};

/// Random points, points in increasing order along all axes, and points that are nearly all the same: the
/// last two are those that turn a careless tree into a list.
std::vector<Point> MakePoints(int kind, int dimension, int count) {
  test::Random random(9);
  std::vector<Point> points(count);
  for (int i = 0; i < count; ++i)
    for (int k = 0; k < dimension; ++k)
      points[i].coordinates.push_back(kind == 0   ? test::Uniform(random, -9, 9)
                                      : kind == 1 ? i
                                                  : test::UniformInt(random, 0, 1));
  return points;
}

TEST(DynamicKDTree, FindsTheSamePointsAsBruteForce) {
  test::Random random(3);
  const int count = test::Cases(20000);
  for (const int kind : {0, 1, 2})
    for (const int dimension : {1, 3, 7}) {
      std::vector<Point> points = MakePoints(kind, dimension, count);
      QORDynamicKDTree tree(dimension);
      for (int i = 0; i < count; ++i) {
        ASSERT_EQ(tree.Insert(points[i], points[i].coordinates.data()), S_OK);
        // A plain search after each insertion would take too long, so the tree is checked at sizes
        // 18, 518, 1018 and so on.
        if (i % 500 != 17) continue;
        std::vector<double> place;
        // Ordered points run from 0 to i on all axes, so the range of places grows with them.
        for (int k = 0; k < dimension; ++k) place.push_back(test::Uniform(random, -9, kind == 1 ? i : 9));
        double nearest = HUGE_VAL;
        for (int k = 0; k <= i; ++k) nearest = std::min(nearest, points[k].SquareDistanceTo(place));
        int within = 0;
        for (int k = 0; k <= i; ++k) within += points[k].SquareDistanceTo(place) <= 2 * nearest;
        // Equality can be exact, because both sides come from the same SquareDistanceTo.
        ASSERT_EQ(Near(tree, place, HUGE_VAL, true).limit, nearest);
        ASSERT_EQ(Near(tree, place, 2 * nearest, false).count, within);
      }
    }
  const double nan = std::nan("");
  Point point;
  EXPECT_EQ(QORDynamicKDTree(1).Insert(point, &nan), E_INVALIDARG);
}

// Points in order make whole subtrees anew, below the feet of those who search them.
TEST(DynamicKDTree, ThreadsFindEveryPointThatWasThereBefore) {
  const int count = test::Cases(20000);
  std::vector<Point> points = MakePoints(1, 2, count);
  QORDynamicKDTree tree(2);
  std::atomic<int> nbInserted = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < 3; ++t)
    threads.emplace_back([&, t] {
      test::Random random(t);
      while (nbInserted < count) {
        // Until the first point is in there is no valid index to draw, as the range would be 0 to
        // -1.
        if (nbInserted == 0) continue;
        const int known = test::UniformInt(random, 0, nbInserted - 1);
        // The ordered points all differ, so a distance of 0 means that this very point was found.
        ASSERT_EQ(Near(tree, points[known].coordinates, HUGE_VAL, true).limit, 0);
      }
    });
  for (Point& point : points) {
    ASSERT_EQ(tree.Insert(point, point.coordinates.data()), S_OK);
    // Counting comes after Insert has returned: a thread that reads n may then rely on points 0 to
    // n - 1 being in the tree.
    ++nbInserted;
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
