#include <gtest/gtest.h>

#include "Overlays.h"
#include "PolyOverlayContactOperator.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlaySearchTrees.h"
#include "QORPolyOverlayTriangleKDTree.h"
#include "QORSoftwareConfiguration.h"

namespace {

using namespace PolyOverlay;

constexpr double Tolerance = 1e-3;

test::Soup OneTriangle(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  test::Soup soup;
  soup.points = {a, b, c};
  soup.triangles = {{0, 1, 2}};
  return soup;
}

const test::Soup Ground = OneTriangle({0, 0, 0}, {6, 0, 0}, {0, 6, 0});

TEST(TolerantContacts, EachPairOfNearFeaturesGivesOnePointAndOverlapsComeInOrder) {
  const double h = 0.4 * Tolerance;
  const struct {
    const char* name;
    test::Soup other;
    unsigned points, segments, patches;
    bool opposite = false;
  } cases[] = {
      {"corner at corner", OneTriangle({-h, 0, h}, {-3, 0, 1}, {-3, 1, 1}), 1, 0, 0},
      {"corner above the inside", OneTriangle({1, 1, h}, {1, 0, 2}, {2, 1, 2}), 1, 0, 0},
      {"too high", OneTriangle({1, 1, 3 * h}, {1, 0, 2}, {2, 1, 2}), 0, 0, 0},
      {"edge passes edge", OneTriangle({2, -h, -1}, {2, -h, 1}, {2, -3, 0}), 1, 0, 0},
      {"pierced", OneTriangle({1, 1, -1}, {1, 1, 1}, {2, 2, 1}), 2, 1, 0},
      {"standing on it", OneTriangle({1, 1, h}, {9, 1, -h}, {2, 2, 1}), 2, 1, 0},
      {"hexagon", OneTriangle({4, 4, h}, {-2, 4, -h}, {4, -2, h}), 6, 6, 1},
      {"hexagon upside down", OneTriangle({4, 4, h}, {4, -2, h}, {-2, 4, h}), 6, 6, 1, true},
  };
  for (const bool atLatestLevel : {false, true})
    for (const auto& given : cases) {
      SCOPED_TRACE(given.name);
      QORPolyBodyOverlayOptions options;
      if (atLatestLevel)
        options.SetSoftwareConfiguration(
            zul::SharedPtr<QORSoftwareConfiguration>::Attach(new QORSoftwareConfiguration).get());
      const auto overlay = test::MakeOverlay(Ground, given.other, options);
      BuildKDTrees(*overlay, Tolerance);
      const auto tolerantly = [](QORPolyOverlayContactDetector& detector) {
        detector.SetTolerance(Tolerance);
        return S_OK;
      };
      ASSERT_GE(Poly::Overlay::TriangleContactOperator(*overlay).GetContacts(
                    OperandFaceCellIterator(overlay->GetOperand(0)), *GetTriangleKDTree(*overlay), tolerantly,
                    Tolerance),
                0);
      EXPECT_EQ(overlay->GetNbPoints(), given.points);
      EXPECT_EQ(overlay->GetNbSegments(), given.segments);
      for (const QORPolyOverlayPoint* point : overlay->Points())
        EXPECT_LE(point->GetCopointSquareDistance(), Tolerance * Tolerance);
      if (given.patches == 0) continue;
      ASSERT_EQ(overlay->GetNbPatches(), 1u);
      EXPECT_EQ(((*overlay->Patches().begin())->flags & QORPolyOverlayPatch::Opposite) != 0, given.opposite);
      // In a wrong order some segments would be diagonals, which lie on no bar.
      for (const QORPolyOverlaySegment* segment : overlay->Segments())
        EXPECT_TRUE(segment->GetSupport(0)->IsBar() || segment->GetSupport(1)->IsBar());
    }
}

}  // namespace
