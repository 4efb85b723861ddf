/*
 * Small hand-made cases whose results binary floating point holds exactly, so squares, positions
 * and weights are compared with ==. A call succeeds when the foot of the perpendicular, or the
 * crossing, lies within the shapes, borders included.
 */
#include <gtest/gtest.h>

#include "QORPolyExactArithmetic.h"
#include "QORPolySqDistanceMinIn.h"

namespace {

namespace In = Poly::SqDistanceMin::In;

TEST(DistanceWithin, BordersCountAndWhatLiesBeyondOrParallelDoesNot) {
  const QORPolyExactArithmetic exact(QORPolyExactArithmetic::Floating);
  const QORMathPoint a(0, 0, 0), b(4, 0, 0), c(0, 4, 0);
  double square = 0, t = 0, u = 0, w[3] = {};

  EXPECT_TRUE(In::PointSegment(exact, {1, 3, 4}, a, b, square, t) && square == 25 && t == 0.25);
  EXPECT_TRUE(In::PointSegment(exact, {4, 1, 0}, a, b, square, t) && t == 1);
  // The foot misses the segment by 1e-300, which would be lost if it were rounded against the
  // length 4.
  EXPECT_FALSE(In::PointSegment(exact, {-1e-300, 1, 0}, a, b, square, t));
  EXPECT_FALSE(In::PointSegment(exact, c, a, a, square, t));

  // The foot (1, 3, 0) is on the edge from b to c, since 1 + 3 = 4, so a weighs nothing. The
  // square distance, 2 * 2, just meets the limit of 4.
  EXPECT_TRUE(In::PointTriangle(exact, {1, 3, -2}, a, b, c, square, w[0], w[1], w[2], 4));
  EXPECT_TRUE(square == 4 && w[0] == 0 && w[1] == 0.25 && w[2] == 0.75);
  EXPECT_FALSE(In::PointTriangle(exact, {1, 3, -2}, a, b, c, square, w[0], w[1], w[2], 3.9));
  EXPECT_FALSE(In::PointTriangle(exact, {1, 3.5, 0}, a, b, c, square, w[0], w[1], w[2], 4));

  // Seen along z the segments cross at x = 3, three quarters along both.
  EXPECT_TRUE(In::SegmentSegment(exact, a, b, {0, -3, 3}, {4, 1, 3}, square, t, u) && square == 9 &&
              t == 0.75 && u == 0.75);
  EXPECT_FALSE(In::SegmentSegment(exact, a, b, {1, 1, 3}, {1, 2, 3}, square, t, u));
  EXPECT_FALSE(In::SegmentSegment(exact, a, b, {0, 1, 0}, {4, 1, 0}, square, t, u));

  EXPECT_TRUE(In::SegmentTriangle(exact, {1, 2, 1}, {1, 2, -3}, a, b, c, t, w[0], w[1], w[2]));
  EXPECT_TRUE(t == 0.25 && w[0] == 0.25 && w[1] == 0.25 && w[2] == 0.5);
  EXPECT_FALSE(In::SegmentTriangle(exact, {1, 1, 0}, {2, 1, 0}, a, b, c, t, w[0], w[1], w[2]));
}

}  // namespace
