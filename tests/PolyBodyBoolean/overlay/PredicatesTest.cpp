/*
 * Compares the predicates on plain points with their implicit counterparts, which take exact point
 * handles. A table of segment pairs and a full grid of small integer points check both forms
 * against the same expected values. A point with a coordinate that no double can hold then shows
 * where the exact form and its rounded approximation part.
 */
#include <gtest/gtest.h>

#include <sstream>
#include <tuple>

#include "PolyExactLinePlanePoint.h"
#include "PolyExactShiftedZPoint.h"
#include "PolyOverlayPredicates.h"

namespace {

using namespace PolyOverlay;
using Handle = QORPolyOverlayExactPoint;

TEST(OverlayPredicates, SegmentsMeetAlikeInBothForms) {
  // A result of 0 covers more than a miss at x = 5: the segment that starts inside a1-a2 at x = 1
  // gives it too.
  const struct {
    QORMathPoint b1, b2;
    int expected;
  } cases[] = {{{1, -1, 0}, {1, 1, 0}, 1}, {{1, 0, 0}, {1, 1, 0}, 0},  {{0, 0, 0}, {1, 0, 0}, 2},
               {{0, 0, 0}, {-1, 0, 0}, 1}, {{4, 0, 0}, {0, 0, 0}, 2},  {{3, 0, 0}, {5, 0, 0}, 2},
               {{0, 0, 1}, {4, 0, 1}, 0},  {{5, -1, 0}, {5, 1, 0}, 0}, {{2, 0, 0}, {2, 0, 0}, 1}};
  const QORMathPoint a1(0, 0, 0), a2(4, 0, 0);
  for (const auto& c : cases) {
    EXPECT_EQ(IntersectSegments2D(a1, a2, c.b1, c.b2), c.expected) << c.b1 << c.b2;
    EXPECT_EQ(ImplicitIntersectSegments2D(Handle(a1), Handle(a2), Handle(c.b1), Handle(c.b2)), c.expected);
  }
}

TEST(OverlayPredicates, OnAGridBothFormsFollowTheirFormulas) {
  std::vector<QORMathPoint> grid;
  // Counts through x, then y, then z; i = 14 gives (2, 1, 1).
  for (int i = 0; i < 27; ++i) grid.emplace_back(i % 3, i / 3 % 3, i / 9);
  const auto signOf = [](double value) { return (value > 0) - (value < 0); };
  const auto isLower = [](const QORMathPoint& p, const QORMathPoint& q) {
    return std::tie(p.z, p.y, p.x) < std::tie(q.z, q.y, q.x);
  };
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  const QORMathPoint apex(0.5, 0.25, 7);
  // The loops cover all 27 * 27 * 27 triples, among them equal and collinear points. With such
  // small integers the formulas below have no rounding error.
  for (const QORMathPoint& a : grid)
    for (const QORMathPoint& b : grid)
      for (const QORMathPoint& c : grid) {
        const Handle p(a), q(b), r(c);
        const QORMathVector normal = (b - a) ^ (c - a), toA = a - b, toC = c - b;
        ASSERT_EQ(OrientationYZ(a, b, c), signOf(normal.x));
        ASSERT_EQ(ImplicitOrientationYZ(p, q, r), signOf(normal.x));
        ASSERT_EQ(OrientationZX(a, b, c), signOf(normal.y));
        ASSERT_EQ(ExactOrientation3D(arithmetic, a, b, c, apex), signOf(normal * (apex - a)));

        const bool isOneLine = normal.z == 0;
        // Seen from b, a positive product puts a and c on the same side, so the two bars overlap.
        // Zero or less puts b between them or on one of them: for x = 0, 1, 2 it is -1.
        const double along = toA.x * toC.x + toA.y * toC.y;
        ASSERT_EQ(IsCollinearOverlap2D(a, b, c), isOneLine && along > 0) << a << b << c;
        ASSERT_EQ(ImplicitIsCollinearOverlap2D(p, q, r), isOneLine && along > 0) << a << b << c;
        ASSERT_EQ(IsPointOnSegment2D(b, a, c), isOneLine && along <= 0) << a << b << c;
        ASSERT_EQ(ImplicitIsPointOnSegment2D(q, p, r), isOneLine && along <= 0) << a << b << c;

        ASSERT_EQ(ImplicitCompareXY(p, q), a.x != b.x ? signOf(a.x - b.x) : signOf(a.y - b.y));
        // The grid has no duplicates, so equal points are the same object.
        ASSERT_EQ(ArePointsEqual3D(a, b), &a == &b);
        const QORMathPoint* const corners[3] = {&a, &b, &c};
        int lowest = 0;
        // On a tie the later corner wins, so three equal points give 2.
        for (const int corner : {1, 2})
          if (!isLower(*corners[lowest], *corners[corner])) lowest = corner;
        ASSERT_EQ(LowestCornerZYX(a, b, c), lowest);
      }
}

TEST(OverlayPredicates, AnExactPointLiesOnAnEdgeThatItsRoundingMisses) {
  const QORMathPoint a(0, 0, 0), b(3, 1, 0), c(0, 3, 0);
  // The line from a to b meets the plane x = 1 at (1, 1/3, 0). As a double, 1/3 comes out slightly
  // too small, which puts the approximation below the edge and outside the triangle.
  const Poly::Exact::LinePlanePoint third(a, b, QORMathPoint(1, 0, 0), QORMathPoint(1, 1, 0),
                                          QORMathPoint(1, 0, 1));
  const Handle corners[3] = {Handle(a), Handle(b), Handle(c)}, point(&third);
  int edge = -1;
  EXPECT_EQ(ImplicitLocateInTriangle2D(corners[0], corners[1], corners[2], point, &edge), OnTriangleEdge);
  EXPECT_EQ(edge, 0);
  EXPECT_EQ(LocateInTriangle2D(a, b, c, third.GetApproximation()), OutsideTriangle);
  EXPECT_TRUE(ImplicitAreCollinear3D(corners[0], point, corners[1]));
  EXPECT_TRUE(ImplicitIsInTriangleBox2D(point, corners[0], corners[1], corners[2]));
  EXPECT_EQ(ImplicitOrientationZX(Handle(a), Handle({0, 0, 1}), point), 1);
  EXPECT_EQ(ImplicitLowestCornerZYX(corners), 0);

  const auto below = Poly::Exact::CreateShiftedZPoint(point, 2.5);
  EXPECT_EQ(ImplicitOrientation3D(corners[0], corners[1], corners[2], Handle(below.get())), -1);
  EXPECT_TRUE(ImplicitArePointsEqual2D(point, Handle(below.get())));
  // The two points differ in z alone, so they agree only in the projection that drops z.
  for (const auto& [axis, areEqual] :
       {std::pair(ProjectionXY, true), {ProjectionYZ, false}, {ProjectionZX, false}})
    EXPECT_EQ(ImplicitArePointsEqualProjected(point, Handle(below.get()), axis), areEqual);
  // There is no projection with the number 3, so equality is denied.
  EXPECT_FALSE(ImplicitArePointsEqualProjected(point, Handle(below.get()), 3));
  std::ostringstream text;
  below->Print(text);
  EXPECT_TRUE(text.str().ends_with(" , z=2.5"));
}

}  // namespace
