/*
 * Intersects pairs of triangles and checks the barycentric weights of the points found. Each point
 * has a code that names the edges it lies on, and weights on both triangles; the weights must fit
 * the code and lead to one place in space. Random triangles come from a small grid, where touching
 * and degenerate cases are common, and from planes that differ by rounding. Fixed triangles with a
 * common edge show how coplanar pairs are reported.
 */
#include <gtest/gtest.h>

#include <random>

#include "QORPolyTriangleIntersector.h"

namespace {

/// Checks that the weights of every point fit its code and give the same place on both triangles.
int ExpectOnePlace(const QORMathPoint triangles[2][3]) {
  QORPolyTriangleIntersector intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
  // Asked for before Intersect, since the weights are read from its result.
  intersector.ComputeBarycentricCoordinates();
  intersector.Intersect(triangles[0], triangles[1]);
  int count = 0;
  const QORPolyIntersectionPoint* points = intersector.GetIntersectionPoints(count);
  for (int i = 0; i < count; ++i) {
    QORMathPoint place[2];
    for (int side = 0; side < 2; ++side) {
      const double* weights = intersector.GetBarycentricCoordinates(i, side);
      EXPECT_NEAR(weights[0] + weights[1] + weights[2], 1, 3e-16);
      for (int k = 0; k < 3; ++k) {
        // Bit i stands for the edge from corner i to the next, so the edge opposite corner k has
        // bit (k + 1) % 3. A point on corner 0 has bits 0 and 2, and weights 1 and 2 must be
        // exactly 0.
        const bool isOnOppositeEdge = points[i].GetEdges(side) >> (k + 1) % 3 & 1;
        EXPECT_TRUE(isOnOppositeEdge ? weights[k] == 0 : weights[k] > 0);
        place[side] = place[side] + triangles[side][k] * weights[k];
      }
    }
    EXPECT_LT(place[0].DistanceTo(place[1]), 3e-15);
  }
  return count;
}

TEST(IntersectionWeights, GiveOnePlaceOnBothTrianglesOfASmallGrid) {
  std::mt19937 random(1);
  int nbPoints = 0;
  for (int run = 0; run < 20000; ++run) {
    QORMathPoint triangles[2][3];
    // In even runs z is 1 throughout, so both triangles share a plane; odd runs spread z over 0 to
    // 2.
    for (auto& triangle : triangles)
      for (QORMathPoint& p : triangle)
        p = QORMathPoint(random() % 4, random() % 4, run % 2 ? random() % 3 : 1);
    nbPoints += ExpectOnePlace(triangles);
  }
  EXPECT_GT(nbPoints, 10000);
}

TEST(IntersectionWeights, StayRightWherePlanesDifferByRoundingOnly) {
  std::mt19937 random(2);
  std::uniform_real_distribution<double> coordinate(-1, 1);
  int nbPoints = 0;
  for (int run = 0; run < 5000; ++run) {
    QORMathPoint triangles[2][3];
    for (auto& triangle : triangles)
      for (QORMathPoint& p : triangle) {
        p = {coordinate(random), coordinate(random), 0};
        // Rounding of z moves the corners slightly off the common plane.
        p.z = 0.3 * p.x - 0.7 * p.y;
      }
    nbPoints += ExpectOnePlace(triangles);
  }
  EXPECT_GT(nbPoints, 1000);
}

TEST(IntersectionWeights, TrianglesOfOnePlaneTellHowTheyTurnOrAreIgnored) {
  QORPolyTriangleIntersector intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
  const QORMathPoint a(0, 0, 0), b(2, 0, 2), c(0, 2, 0);
  // Both triangles have the edge from a to b. The fourth point is in the plane z = x on the side
  // of c, so they overlap; with y = -3 it is on the other side and they share the edge alone.
  EXPECT_EQ(intersector.Intersect(a, b, c, {1, 3, 1}), QORPolyTriangleIntersector::Overlap);
  EXPECT_EQ(intersector.GetRelativeOrientation(), 1);
  EXPECT_EQ(intersector.Intersect(a, b, c, {1, -3, 1}), QORPolyTriangleIntersector::OneSegment);
  EXPECT_EQ(intersector.GetRelativeOrientation(), -1);
  intersector.IgnoreCoplanarTriangles();
  EXPECT_EQ(intersector.Intersect(a, b, c, {1, 3, 1}), QORPolyTriangleIntersector::Nothing);
  EXPECT_EQ(intersector.Intersect(a, b, c, {1, 3, 2}), QORPolyTriangleIntersector::OneSegment);
  EXPECT_EQ(intersector.GetKind(), QORPolyTriangleIntersector::InTwoPlanes);
}

}  // namespace
