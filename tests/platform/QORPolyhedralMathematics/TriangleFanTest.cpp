/*
 * Checks Poly::TriangleFan, which holds triangles around one middle point as pairs of point
 * numbers, against exact rational clipping. The first test feeds it random fans, clips the
 * triangles that FindSideBySide returns pair by pair, and wants a fan that GoesAroundOnce accepts
 * to be returned whole. The second builds fans whose answer follows from their angles, then folds
 * them by swapping two points and undoes that.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>

#include "PolyTriangleFan.h"
#include "RandomCases.h"
#include "RationalClipping.h"

namespace {

/// Point 0 is the middle, the others lie around it: number i in the direction of its angle.
std::vector<QORMathPoint> PlaceAround(const std::vector<double>& angles, double height,
                                      test::Random& random) {
  std::vector<QORMathPoint> points{{0.25, 0.5, 1}};
  for (const double angle : angles) {
    const double x = std::cos(angle), y = std::sin(angle), length = test::Uniform(random, 1, 3);
    // The first two coordinates come from (x, y) by a linear map of determinant 3, so the angles
    // keep their order of turning. With height 0 all points lie in one oblique plane through the
    // middle, otherwise on a cone around it.
    points.push_back(points[0] + QORMathVector(x + 2 * y, y - x, x + y + height) * length);
  }
  return points;
}

/// Whether two triangles at the middle have anything in common but their common corners.
bool DoCross(const std::vector<QORMathPoint>& points, const Poly::TriangleFan& fan, int i, int j) {
  const auto at = [&](int t) {
    const QORMathPoint corners[] = {points[0], points[fan.begins[t]], points[fan.ends[t]]};
    return rational::Triangle(corners);
  };
  const rational::Triangle a = at(i), b = at(j);
  std::size_t nbShared = 1;
  // The middle is shared in any case. Triangles 1-2 and 2-3 also share point 2, so nbShared is 2
  // and the clipped polygon may only be the common edge with its two ends.
  for (const int p : {fan.begins[i], fan.ends[i]}) nbShared += p == fan.begins[j] || p == fan.ends[j];
  return rational::Clip({a.corners.begin(), a.corners.end()}, b).size() != nbShared;
}

TEST(TriangleFan, ProvesOnlyWhatAllPairsTell) {
  test::Random random(5);
  int nbClosed = 0, nbOpen = 0, nbRefused = 0;
  for (int run = 0; run < test::Cases(3000); ++run) {
    SCOPED_TRACE(run);
    const int n = test::UniformInt(random, 2, 9);
    std::vector<QORMathPoint> points;
    if (run % 3 == 0) {  // few positions, so that nearly all is degenerate
      const int thickness = test::UniformInt(random, 0, 1);
      for (int i = 0; i <= n; ++i)
        points.emplace_back(test::UniformInt(random, -2, 2), test::UniformInt(random, -2, 2),
                            test::UniformInt(random, 0, thickness));
      points[0] = {0, 0, 0};
    } else {  // in turn, up to three times around
      std::vector<double> angles(n);
      for (int i = 0; i < n; ++i) angles[i] = i * test::UniformInt(random, 1, 3) * 2 * M_PI / n;
      points = PlaceAround(angles, test::UniformInt(random, 0, 1), random);
    }
    Poly::TriangleFan fan;
    for (int i = 1; i <= n; ++i)
      if (test::UniformInt(random, 0, 9)) fan.Add(i, i % n + 1);
    const std::vector<int> proven = fan.FindSideBySide(points, points[0]);
    // Only what was proven is checked; an empty answer is accepted here, even for triangles that
    // do not cross.
    for (const int i : proven)
      for (const int j : proven) EXPECT_TRUE(i == j || !DoCross(points, fan, i, j)) << i << " " << j;
    (proven.empty() ? nbRefused : nbOpen) += 1;

    Poly::TriangleFan sorted = fan;
    if (!sorted.GoesAroundOnce(points, points[0])) continue;
    ++nbClosed;
    EXPECT_EQ(proven.size(), fan.begins.size());
  }
  EXPECT_TRUE(nbClosed > 0 && nbOpen > nbClosed && nbRefused > 0)
      << nbClosed << " " << nbOpen << " " << nbRefused;
}

TEST(TriangleFan, KnowsSoundFans) {
  test::Random random(6);
  constexpr int N = 40;
  for (const double height : {0.0, 0.5})
    for (const double around : {1.0, 3.0, 5.0, 2 * M_PI}) {
      SCOPED_TRACE(around);
      std::vector<double> angles(N);
      for (int i = 0; i < N; ++i) angles[i] = around * i / N;
      std::vector<QORMathPoint> points = PlaceAround(angles, height, random);
      const bool isClosed = around > 6;
      Poly::TriangleFan fan;
      // Only 2 pi exceeds 6, so isClosed adds triangle 40, from point 40 back to point 1; the open
      // fans have 39.
      for (int i = 1; i < N + isClosed; ++i) fan.Add(i, i % N + 1);
      EXPECT_EQ(fan.FindSideBySide(points, points[0]).size(), fan.begins.size());
      // A point that steps back behind others folds the fan.
      std::swap(points[N / 2], points[N / 2 + 3]);
      EXPECT_TRUE(fan.FindSideBySide(points, points[0]).empty());
      EXPECT_FALSE(fan.GoesAroundOnce(points, points[0]));
      std::swap(points[N / 2], points[N / 2 + 3]);
      EXPECT_EQ(fan.GoesAroundOnce(points, points[0]), isClosed);
    }
}

}  // namespace
