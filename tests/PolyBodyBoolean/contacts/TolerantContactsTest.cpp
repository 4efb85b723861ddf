/*
 * Finds contacts between triangles that miss each other by less than a tolerance, and checks what
 * is made of them. The first test goes the whole way from search trees through the contact
 * operator to points, segments and patches in an overlay. The second drives the detector alone and
 * reads its record. The last builds a patch border by hand from joined points and segments, splits
 * it into simple cycles and looks for a path along the segments.
 */
#include <gtest/gtest.h>

#include "Overlays.h"
#include "PolyOverlayContactOperator.h"
#include "PolyOverlayContactRecord.h"
#include "PolyOverlayCurves.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayPatchCycles.h"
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
  // Two offsets of h at right angles make 0.57 of the tolerance and still count as contact, while
  // the 3 * h of the case that is too high makes 1.2 of it.
  const double h = 0.4 * Tolerance;
  // In the hexagon cases the sides x = 4, y = 4 and x + y = 2 cut the three corners off the ground
  // triangle. What is left has the corners (2, 0), (4, 0), (4, 2), (2, 4), (0, 4) and (0, 2),
  // hence 6 points, 6 segments and 1 patch.
  const struct {
    const char* name;
    test::Soup other;
    unsigned points, segments, patches;
    bool opposite = false;
  } cases[] = {
      {"corner at corner", OneTriangle({-h, 0, h}, {-3, 0, 1}, {-3, 1, 1}), 1, 0, 0},
      {"corner at corner, and another one inside", OneTriangle({0, 0, h}, {1, 1, h}, {-1, -1, 2}), 2, 1, 0},
      {"edge at edge", OneTriangle({0, 0, h}, {6, 0, h}, {1, -2, 1}), 2, 1, 0},
      {"edge at edge, folded back", OneTriangle({0, 0, h}, {6, 0, h}, {1, 1, h}), 3, 3, 1},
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
      // The trees have to be there before GetTriangleKDTree is dereferenced below.
      BuildKDTrees(*overlay, Tolerance);
      const auto tolerantly = [](QORPolyOverlayContactDetector& detector) {
        detector.SetTolerance(Tolerance);
        return S_OK;
      };
      // Any success code will do, not just S_OK: failures are negative.
      ASSERT_GE(Poly::Overlay::TriangleContactOperator(*overlay).GetContacts(
                    OperandFaceCellIterator(overlay->GetOperand(0)), *GetTriangleKDTree(*overlay), tolerantly,
                    Tolerance),
                0);
      EXPECT_EQ(overlay->GetNbPoints(), given.points);
      EXPECT_EQ(overlay->GetNbSegments(), given.segments);
      for (const QORPolyOverlayPoint* point : overlay->Points())
        EXPECT_LE(point->GetCopointSquareDistance(), Tolerance * Tolerance);
      // The check of bars holds for borders of patches only. The segment of the pierced case runs
      // from (1, 1, 0) to (1.5, 1.5, 0) through the inside of both triangles.
      if (given.patches == 0) continue;
      ASSERT_EQ(overlay->GetNbPatches(), 1u);
      EXPECT_EQ(((*overlay->Patches().begin())->flags & QORPolyOverlayPatch::Opposite) != 0, given.opposite);
      // In a wrong order some segments would be diagonals, which lie on no bar.
      for (const QORPolyOverlaySegment* segment : overlay->Segments())
        EXPECT_TRUE(segment->GetSupport(0)->IsBar() || segment->GetSupport(1)->IsBar());
    }
}

TEST(TolerantContacts, WithoutOrderingTheCornersOfAnOverlapComeAsTheyAreFound) {
  const double h = 0.4 * Tolerance;
  const auto overlay = test::MakeOverlay(Ground, OneTriangle({4, 4, h}, {-2, 4, -h}, {4, -2, h}));
  QORPolyOverlayContactDetector detector(*overlay);
  detector.SetTolerance(Tolerance);
  for (const bool isOrdered : {true, false}) {
    for (const int side : {0, 1}) {
      TriangleGeometryRecord triangle;
      const PolyOverlay::Triangle key(overlay->GetOperand(side)->faces[0], 1);
      ASSERT_EQ(FillGeometryRecord(*overlay, key, triangle), S_OK);
      ASSERT_EQ(detector.SetSide(side, triangle), S_OK);
    }
    // One detector serves both rounds, so the switch is set each time, and the sides are given
    // anew before it.
    detector.SetNoPolygonOrdering(!isOrdered);
    ContactRecord record;
    ASSERT_EQ(detector.ComputeContact(record), S_OK);
    EXPECT_EQ(record.points.size(), 6u);
    // Both rounds find the six corners of the hexagon, but only the ordered one also tells how the
    // triangles face each other.
    EXPECT_EQ(record.flags, isOrdered ? ContactRecord::SameOrientation : 0u);
  }
}

/// Five vertices of a sheet, each on a point with a vertex of a second sheet.
struct JoinedSheets {
  JoinedSheets() {
    test::Random random(1);
    const test::Soup sheet = test::Sheet(4, 4, 4, 4, 0, random);
    overlay = test::MakeOverlay(sheet, sheet);
    // Both operands are the same sheet, so tip i of one lies exactly on tip i of the other. Tips
    // count from 1.
    for (int i = 0; i < 5; ++i) overlay->AddPointOnElements(GetTip(0, i), GetTip(1, i), points[i]);
  }
  QORPolyOverlayFace* GetFace(int operand) const { return overlay->GetOperand(operand)->faces[0]; }
  QORPolyOverlayTip* GetTip(int operand, int i) const { return GetFace(operand)->GetOrAddTip(i + 1); }

  test::OverlayPtr overlay;
  QORPolyOverlayPoint* points[5] = {};
};

TEST(TolerantContacts, ABorderLikeAnEightBecomesTwoPatchesAndHasAShortestWayThrough) {
  const JoinedSheets sheets;
  // The patch stays outside the overlay, so the two patches counted after the split are those that
  // the split has added.
  QORPolyOverlayPatch eight;
  for (const int k : {0, 1}) eight.side[k].support = sheets.GetFace(k)->GetOrAddTriangle(1);
  // The loops 0, 1, 2 and 2, 3, 4 share point 2, where four segments meet. In a simple cycle only
  // two meet at a point.
  for (const auto& [from, to] : {std::pair(0, 1), {1, 2}, {2, 0}, {2, 3}, {3, 4}, {4, 2}}) {
    QORPolyOverlaySegment* segment = nullptr;
    ASSERT_EQ(sheets.overlay->AddSegmentOnElements(eight.GetSupport(0), eight.GetSupport(1),
                                                   sheets.points[from], sheets.points[to], segment),
              S_OK);
    eight.InsertSegment(segment);
  }
  EXPECT_FALSE(IsSimplePatchCycle(eight));
  ASSERT_EQ(SplitPatchIntoCycles(*sheets.overlay, eight), S_OK);
  EXPECT_EQ(sheets.overlay->GetNbPatches(), 2u);
  for (const QORPolyOverlayPatch* patch : sheets.overlay->Patches()) EXPECT_TRUE(IsSimplePatchCycle(*patch));

  std::vector<QORPolyOverlayPoint*> path;
  ASSERT_EQ(GetShortestPathBetweenPoints(sheets.points[1], sheets.points[3], path), S_OK);
  // Point 2 is the only link between the loops, and going by 0 or 4 would be a detour.
  EXPECT_EQ(path, (std::vector{sheets.points[1], sheets.points[2], sheets.points[3]}));
}

}  // namespace
