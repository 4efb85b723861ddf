/*
 * Builds pairs of triangles that share an edge or only a corner, and checks that the search for
 * self-intersections makes a patch just for those that are folded onto each other. Each pair is
 * moved at random first, so that no result hangs on the axes.
 */
#include <gtest/gtest.h>

#include "Overlays.h"
#include "PolyHWOContacts.h"
#include "PolyHWOSelfIntersectionObserver.h"
#include "RandomCases.h"

namespace test {
namespace {

using Poly::HWO::SelfIntersectionObserver;

TEST(Folds, TrianglesThatLieOnTheirNeighboursGetAPatch) {
  constexpr double Tolerance = 0.1;
  struct Case {
    const char* name;
    QORMathPoint apex[2];  ///< of the second triangle; on one edge with the first, or at one corner
    bool isFold;
  };
  // The first triangle is (0, 0), (4, 0), (2, 3). A second apex of NoPoint puts the other one on its first
  // edge.
  const QORMathPoint NoPoint(9, 9, 9);
  // Two things make a fold: the second triangle lies over the first, and within the tolerance of
  // 0.1. A height of 0.05 is a fold, and 1 is not. The flat pairs have height 0 but lie beside
  // each other.
  const Case cases[] = {{"folded at an edge", {{2, 2.5, 0.05}, NoPoint}, true},
                        {"folded, and wider", {{7, 3, 0.05}, NoPoint}, true},
                        {"bent at an edge", {{2, 2.5, 1}, NoPoint}, false},
                        {"flat", {{2, -2.5, 0}, NoPoint}, false},
                        {"folded at a corner", {{2, 0.5, 0.05}, {2, 2, 0.05}}, true},
                        {"folded at a corner, and longer", {{6, 2, 0.05}, {6, 4, 0.05}}, true},
                        {"bent at a corner", {{2, 0.5, 1}, {2, 2, 1}}, false},
                        {"side by side at a corner", {{-2, 0.5, 0}, {-2, 2, 0}}, false}};
  Random random(1);
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    Soup soup{{{0, 0, 0}, {4, 0, 0}, {2, 3, 0}, one.apex[0], one.apex[1]}, {{0, 1, 2}, {0, 3, 4}}};
    // The second triangle runs through the common edge from 1 to 0, against the first, so both
    // look the same way when they are unfolded.
    if (one.apex[1] == NoPoint) {
      soup.points.pop_back();
      soup.triangles[1] = {1, 0, 3};
    }
    QORPolyBodyOverlayOptions options;
    options.SetDoTolerant(true);
    options.SetOverlayingTolerance(Tolerance);
    const OverlayPtr overlay = MakeOverlay({MakeBody(Moved(soup, RandomMotion(random)))}, options);
    ASSERT_EQ(AddContactsFromSelfIntersectionChecker(*overlay, SelfIntersectionObserver::Clearances, nullptr,
                                                     nullptr),
              S_OK);
    EXPECT_EQ(overlay->GetNbPatches(), one.isFold ? 1u : 0u);
    EXPECT_TRUE(IsConsistent(*overlay));
  }
}

}  // namespace
}  // namespace test
