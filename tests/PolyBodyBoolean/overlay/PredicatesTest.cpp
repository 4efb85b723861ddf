#include <gtest/gtest.h>

#include <sstream>

#include "PolyExactLinePlanePoint.h"
#include "PolyExactShiftedZPoint.h"
#include "PolyOverlayPredicates.h"

namespace {

using namespace PolyOverlay;
using Handle = QORPolyOverlayExactPoint;

TEST(OverlayPredicates, SegmentsMeetAlikeInBothForms) {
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

TEST(OverlayPredicates, AnExactPointLiesOnAnEdgeThatItsRoundingMisses) {
  const QORMathPoint a(0, 0, 0), b(3, 1, 0), c(0, 3, 0);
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
  for (const auto& [axis, areEqual] :
       {std::pair(ProjectionXY, true), {ProjectionYZ, false}, {ProjectionZX, false}})
    EXPECT_EQ(ImplicitArePointsEqualProjected(point, Handle(below.get()), axis), areEqual);
  EXPECT_FALSE(ImplicitArePointsEqualProjected(point, Handle(below.get()), 3));
  std::ostringstream text;
  below->Print(text);
  EXPECT_TRUE(text.str().ends_with(" , z=2.5"));
}

}  // namespace
