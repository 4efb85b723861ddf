/*
 * Checks intersections built around a point known beforehand, and a plane fitted to corners of a
 * cube. Two segments, then a segment and a triangle, are made to pass through that point; the
 * result must lie close to it and be exactly the same when ends or corners are given in another
 * order.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "QORPolyConstruction.h"
#include "QORPolyFitPlaneToPointsOper.h"
#include "RandomCases.h"

namespace {

/// A known point, and elements through it that lie ever closer to each other's directions.
TEST(Construction, FindsThePointWhateverTheOrder) {
  test::Random random(8);
  for (int i = 0; i < test::Cases(20000); ++i) {
    // Small whole numbers, halved: all points below are exact.
    const auto whole = [&] {
      return QORMathVector(test::UniformInt(random, -99, 99), test::UniformInt(random, -99, 99),
                           test::UniformInt(random, -99, 99));
    };
    const QORMathPoint crossing = QORMathPoint() + whole() * 0.5;
    // In one case of three b is nearly parallel to a: for a = (1, 0, 0) it is (4096, 1, 0) or
    // (4097, 1, 0).
    const QORMathVector a = whole(), b = i % 3 ? whole() : a * 4096 + QORMathVector(i % 2, 1, 0);
    const QORMathPoint ends[4] = {crossing - a, crossing + a * 2, crossing + b, crossing - b * 4};
    QORMathPoint point, again;
    if ((a ^ b).SquareNorm() == 0) {
      EXPECT_EQ(QORPolyConstruction::ConstructIntersection(ends[0], ends[1], ends[2], ends[3], point),
                E_FAIL);
      continue;
    }
    ASSERT_EQ(QORPolyConstruction::ConstructIntersection(ends[0], ends[1], ends[2], ends[3], point), S_OK);
    EXPECT_LT(point.DistanceTo(crossing), 1e-9 * (1 + a.Norm()));
    QORPolyConstruction::ConstructIntersection(ends[3], ends[2], ends[1], ends[0], again);
    EXPECT_EQ(point, again);

    // A triangle whose plane contains b, cut by the first segment.
    const QORMathVector c = whole();
    // Zero means that the triangle is flat or that a runs parallel to its plane, which leaves no
    // single crossing.
    if (((b ^ c) * a) == 0) continue;
    // The corners average to crossing, so it lies inside the triangle.
    const QORMathPoint corners[3] = {crossing + b + c, crossing - b, crossing - c};
    int order[3] = {0, 1, 2};
    do {
      ASSERT_EQ(QORPolyConstruction::ConstructIntersection(ends[order[0] > 0], ends[order[0] == 0],
                                                           corners[order[0]], corners[order[1]],
                                                           corners[order[2]], point),
                S_OK);
      // Only the first order is sorted, so again is set before it is compared.
      if (std::is_sorted(order, order + 3)) again = point;
      EXPECT_LT(point.DistanceTo(crossing), 1e-9 * (1 + a.Norm()));
      EXPECT_EQ(point, again);
    } while (std::next_permutation(order, order + 3));
  }
}

TEST(Construction, APlaneIsFittedToTheCornersOfACube) {
  // All but two opposite ones, far from the origin.
  const QORMathPoint low(1e6, 2e6, 3e6);
  std::vector<QORMathPoint> points;
  // Leaving out 0 and 7 removes (0, 0, 0) and (1, 1, 1), so the rest lie evenly about that
  // diagonal.
  for (int corner = 1; corner < 7; ++corner)
    points.push_back(low + QORMathVector(corner & 1, corner >> 1 & 1, corner >> 2));
  QORMathPlane plane;
  ASSERT_EQ(QORPolyFitPlaneToPointsOper::Fit(points.data(), 6, plane), S_OK);
  EXPECT_NEAR(std::abs(plane.GetNormal() * QORMathVector(1, 1, 1)), std::sqrt(3), 1e-9);
  EXPECT_LT(plane.GetOrigin().DistanceTo(low + QORMathVector(0.5, 0.5, 0.5)), 1e-9);
  EXPECT_EQ(QORPolyFitPlaneToPointsOper::Fit(points.data(), 0, plane), E_FAIL);
}

}  // namespace
