/*
 * Scatters random triangles, gives every tenth random point a partner within the distance, and
 * checks that the search reports all of these corners and few others. It does so near the origin
 * and far away from it.
 */
#include "PolyHWOCloseTips.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "Overlays.h"
#include "RandomCases.h"

namespace {

using namespace PolyOverlay;

TEST(CloseTips, AreFoundWhereverTheyLieAndFewOthersWithThem) {
  constexpr double Distance = 1e-6;
  test::Random random(1);
  for (const double farAway : {0.0, 1e9}) {
    test::Soup soup;
    for (int i = 0; i < 6000; ++i) {
      const QORMathPoint point{farAway + test::Uniform(random, -1, 1), test::Uniform(random, -1, 1),
                               test::Uniform(random, -1, 1)};
      soup.points.push_back(point);
      if (i % 10) continue;
      const QORMathVector way{test::Uniform(random, -1, 1), test::Uniform(random, -1, 1),
                              test::Uniform(random, -1, 1)};
      // At 1e9 neighbouring doubles are about 1.2e-7 apart, so this distance of 8e-7 changes by
      // rounding but stays below 1e-6.
      soup.points.push_back(point + way.Normalized() * (0.8 * Distance));
    }
    const int nbPoints = static_cast<int>(soup.points.size());
    for (int i = 0; i + 2 < nbPoints; i += 3) soup.triangles.push_back({i, i + 1, i + 2});

    const auto overlay = test::MakeOverlay({test::MakeBody(soup)});
    const std::vector<Tip> close = Poly::HWO::CollectCloseTips(*overlay, Distance);
    std::size_t nbClose = 0;
    for (int i = 0; i < nbPoints; ++i) {
      // A partner directly follows its point, so only neighbours in the list are compared.
      const bool hasNeighbour =
          (i > 0 && soup.points[i].DistanceTo(soup.points[i - 1]) <= Distance) ||
          (i + 1 < nbPoints && soup.points[i].DistanceTo(soup.points[i + 1]) <= Distance);
      nbClose += hasNeighbour;
      const auto isThis = [&](const Tip& tip) { return tip.vertex == i + 1; };
      ASSERT_TRUE(!hasNeighbour || std::any_of(close.begin(), close.end(), isThis)) << i;
    }
    EXPECT_GT(nbClose, 1000u);
    // The 600 pairs give about 1200 close points, so some 1320 tips may be returned.
    EXPECT_LT(close.size(), 1.1 * nbClose);
  }
}

}  // namespace
