/*
 * Checks, on random pairs of triangles whose hubs nearly coincide, that MeetsOnlyAtHub does not
 * say yes while the rim of one triangle lies within the given distance of the other.
 */
#include "PolyHubView.h"

#include <gtest/gtest.h>

#include "QORPolyMathGeoDistanceUtil.h"
#include "RandomCases.h"

namespace {

using Triangle = Poly::HubView::Triangle;

/// From the side opposite to the hub to the other triangle.
double GetDistanceFromRim(const Triangle& triangle, const Triangle& other) {
  return std::sqrt(
      QORPolyMathGeoDistanceUtil::SqDistanceMin_SegmentTriangle({triangle[1], triangle[2]}, other.data()));
}

TEST(HubView, TrianglesThatAreSaidToMeetOnlyAtTheirHubsAreFarApartAtTheirRims) {
  test::Random random(7);
  const auto somewhere = [&](double size) {
    return QORMathVector{test::Uniform(random, -size, size), test::Uniform(random, -size, size),
                         test::Uniform(random, -size, size)};
  };
  int nbApart = 0;
  for (int i = 0; i < 20000; ++i) {
    // Even rounds use 0, where the hubs coincide, odd ones 0.05. The hubs then differ by at most
    // 0.025 on an axis, so by less than 0.0434 in all, which is within the distance.
    const double distance = i % 2 * 0.05;
    const QORMathPoint hub(4, 5, 6), otherHub = hub + somewhere(distance / 2);
    const Triangle first = {hub, hub + somewhere(1), hub + somewhere(1)};
    const Triangle second = {otherHub, otherHub + somewhere(2), otherHub + somewhere(2)};
    const auto a = Poly::HubView::Create({&first, 1}), b = Poly::HubView::Create({&second, 1});
    ASSERT_TRUE(a && b);
    if (!a->MeetsOnlyAtHub(*b, distance)) continue;
    ++nbApart;
    ASSERT_GT(GetDistanceFromRim(first, second), distance) << i;
    ASSERT_GT(GetDistanceFromRim(second, first), distance) << i;
  }
  // Without this bound, a MeetsOnlyAtHub that always answers no would pass.
  EXPECT_GT(nbApart, 4000);
}

}  // namespace
