// Steps of the tolerant overlay that the operators take rarely or never.
#include <gtest/gtest.h>

#include <vector>

#include "Overlays.h"
#include "PolyOverlayEdgeImprint.h"
#include "PolyOverlayImplicitSegments.h"
#include "PolyOverlayJoinVoxelRunUpdater.h"
#include "PolyOverlayPointChainCollector.h"
#include "PolyOverlayRouting.h"
#include "PolyOverlayTransitivity.h"
#include "QORPolyOverlayTriangulatorN.h"

namespace {

using namespace PolyOverlay;

// The order of the arguments is the order of the corners, so swapping a and b reverses the
// direction of their common side without moving the triangle.
test::Soup OneTriangle(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  test::Soup soup;
  soup.points = {a, b, c};
  soup.triangles = {{0, 1, 2}};
  return soup;
}

// Compares positions exactly, without a tolerance, so callers must pass the same coordinates the
// soup was built from. Returns the first match, or null when the operand has no tip there.
QORPolyOverlayTip* FindTipAt(const QORPolyBodyOverlay& overlay, int operand, const QORMathPoint& position) {
  for (QORPolyOverlayTip* tip : overlay.Tips())
    if (tip->GetOperand()->index == operand && tip->position == position) return tip;
  return nullptr;
}

// The parameter picks how the missing join is derived: true goes through clusters of bars, false
// through transitivity on tips and then on their bars. Both must end in the same overlay.
class TolerantBars : public testing::TestWithParam<bool> {};

TEST_P(TolerantBars, ThatAChainOfSegmentsJoinsAreJoinedDirectly) {
  // Three triangles stand on one side. The last one runs along it the other way.
  const QORMathPoint ends[2] = {{0, 0, 0}, {1, 0, 0}};
  const test::OverlayPtr overlay =
      test::MakeOverlay({test::MakeBody(OneTriangle(ends[0], ends[1], {0, 1, 0})),
                         test::MakeBody(OneTriangle(ends[0], ends[1], {0, 0, 1})),
                         test::MakeBody(OneTriangle(ends[1], ends[0], {0, -1, 0}))});
  QORPolyOverlayBar* bars[3];
  for (const int k : {0, 1, 2}) {
    test::AddAllElements(*overlay->GetOperand(k));
    bars[k] = overlay->GetOperand(k)->faces[0]->GetOrAddBar(1, 2);
  }
  // Looks the tips up anew on each call, so it also finds points that were added after the lambda
  // was made. The result converts to false while the two tips are not joined.
  const auto pointAt = [&](int a, int b, int end) {
    return overlay->FindPoint(FindTipAt(*overlay, a, ends[end]), FindTipAt(*overlay, b, ends[end]));
  };
  // Joins only operands 0-1 and 1-2. The pair 0-2 is left out on purpose, as it is what the step
  // under test has to derive.
  for (const int k : {0, 1}) {
    // The points at both ends must exist before the segment is added, since pointAt only finds
    // points and never creates them.
    for (const QORMathPoint& end : ends)
      FindOrCreateTipTipPoint(*overlay, FindTipAt(*overlay, k, end), FindTipAt(*overlay, k + 1, end));
    QORPolyOverlaySegment* segment = nullptr;
    ASSERT_EQ(overlay->AddSegmentOnElements(bars[k], bars[k + 1], pointAt(k, k + 1, 0), pointAt(k, k + 1, 1),
                                            segment),
              S_OK);
  }

  if (GetParam()) {
    ASSERT_GE(AddImplicitSegments(*overlay, FromBarClusters, false), 0);
  } else {
    // Both calls work on the same list of tips, taken before either of them changes the overlay.
    // Tips go first, so that the joins at the ends are there when the bars between them are
    // handled.
    const std::vector<QORPolyOverlayTip*> tips = overlay->Tips().ToVector();
    ASSERT_GE(AddTransitivityContactsOnTips(*overlay, tips), 0);
    ASSERT_GE(AddTransitivityContactsOnBarsOfTips(*overlay, tips), 0);
  }
  // Two segments were made by hand and 0-2 adds the third. Each of the three pairs has a point at
  // both ends, which gives 3 * 2 = 6.
  EXPECT_EQ(overlay->GetNbSegments(), 3u);
  EXPECT_EQ(overlay->GetNbPoints(), 6u);
  EXPECT_TRUE(pointAt(0, 2, 0) && pointAt(0, 2, 1));
  EXPECT_TRUE(test::IsConsistent(*overlay));
}
INSTANTIATE_TEST_SUITE_P(ByClustersOrTips, TolerantBars, testing::Bool());

TEST(TriangulatorOptions, ATriangulatorClustersTipsOrOnlyTakesThePositionsOfAnother) {
  QORPolyOverlayTriangulatorN::Options options;
  EXPECT_FALSE(options.GetTolerance() || options.GetTipClusterTolerance());
  double distance = 0;
  options.SetTipClusterTolerance(0.5, /*withContactMode=*/false);
  EXPECT_TRUE(options.GetTipClusterTolerance(&distance) && distance == 0.5);
  // Setting the general tolerance switches the tip cluster tolerance off, as the last check shows,
  // so the order of the two setters matters.
  options.SetTolerance({}, 0.25, /*withContactMode=*/true);
  EXPECT_TRUE(options.GetTolerance(&distance) && distance == 0.25);
  EXPECT_FALSE(options.GetTipClusterTolerance());
}

TEST(TolerantSteps, AWholeEdgeIsLaidOnTheTrianglesUnderIt) {
  test::Random random(1);
  // The bottom of the box floats 1e-4 above the sheet, well within the overlaying tolerance of
  // 1e-3, while its top at z = 1 is far out of reach.
  const test::Soup box = test::Box({0, 2, 1e-4}, {4, 3, 1});
  QORPolyBodyOverlayOptions options;
  options.SetDoTolerant(true);
  options.SetOverlayingTolerance(1e-3);
  const test::OverlayPtr overlay = test::MakeOverlay(
      {test::MakeBody(box, test::SidesOfBox(box), true), test::MakeBody(test::Sheet(4, 4, 4, 4, 0, random))},
      options);
  for (const int k : {0, 1}) test::AddAllElements(*overlay->GetOperand(k));
  QORPolyOverlayFace* const ground = overlay->GetOperand(1)->faces[0];
  std::vector<int> triangles;
  for (const int triangle : QORIPolyMeshTriangleIterator(*ground->mesh)) triangles.push_back(triangle);
  EdgeImprint imprint(*overlay);
  for (const QORPolyOverlayEdge* const edge : overlay->GetOperand(0)->edges) {
    // Points pile up in the one overlay from edge to edge, so each edge is judged by its own
    // increase.
    const unsigned nbBefore = overlay->GetNbPoints();
    QORMathPoint ends[2];
    edge->curve->GetVertexPosition(edge->curve->GetFirstVertex(), ends[0]);
    edge->curve->GetVertexPosition(edge->curve->GetLastVertex(), ends[1]);
    imprint.SetEdge(edge->GetPolyEdge(), 0);
    imprint.AddFacePoints(ground, triangles);
    imprint.Finalize();
    // Along the row of vertices under the lower front edge.
    // Only the lower front edge lies over a row of vertices, and only that in the back touches others.
    const bool isLow = ends[0].z + ends[1].z < 0.1, isInFront = ends[0].y + ends[1].y == 4;
    // The lower front edge runs at y = 2 from x = 0 to 4 and gains a point at each of x = 0, 1, 2,
    // 3, 4. Upright and upper edges gain none. The other lower edges are imprinted too, but their
    // counts are not checked.
    if (isInFront || !isLow) {
      EXPECT_EQ(overlay->GetNbPoints(), nbBefore + (isLow ? 5 : 0));
    }
  }
}

TEST(TolerantSteps, AnEditOfAnEdgeAtOneEndConcernsTheBarsAtTheOther) {
  const test::Soup box = test::Box({0, 0, 0}, {4, 4, 4});
  const test::OverlayPtr overlay = test::MakeOverlay({test::MakeBody(box, test::SidesOfBox(box), true)});
  // With voxels of size 1 and edges of length 4, the two ends of an edge lie in different voxels.
  BarVoxelGrid grid(*overlay, QORPolyVoxelPartition(overlay->GetBox(), 1.0));
  const BarKeyFilter anyBar = [](const Bar&) { return true; };
  const BarPriority priority = [](const Bar&) { return 0; };
  const BarPairFilter anyPair = [](const Bar&, const Bar&) { return true; };
  JoinVoxelRunUpdater updater(*overlay, 0.01, anyBar, priority, anyPair, grid);
  QORPolyOverlayEdge* const edge = overlay->GetOperand(0)->edges[0];
  EXPECT_FALSE(updater.HasImpactedTips());
  // The edit is announced at the start vertex only. Preparing must come before reacting, with the
  // same cell and edge, and is what fills the impacted tips.
  updater.PrepareToEditEdgeAtVertex(edge->GetStartVertexCell(), edge);
  EXPECT_TRUE(updater.HasImpactedTips());
  updater.ReactToEditEdgeAtVertex(edge->GetStartVertexCell(), edge);
}

TEST(TolerantSteps, EachWayOfRoutingLeadsAlongTheBarsUnderAnEdge) {
  test::Random random(1);
  const QORMathPoint from(0, 2, 0), to(4, 2, 0);
  // Each route gets a fresh overlay, so that no bars or points left by one can help the next.
  for (const auto route : {RouteByPermanentPath, RouteByGreedyWalk, RouteByShortestPath}) {
    const test::OverlayPtr overlay =
        test::MakeOverlay(OneTriangle(from, to, {2, 2, 1}), test::Sheet(4, 4, 4, 4, 0, random));
    for (const int k : {0, 1}) test::AddAllElements(*overlay->GetOperand(k));
    QORPolyOverlayPoint* const a =
        FindOrCreateTipTipPoint(*overlay, FindTipAt(*overlay, 0, from), FindTipAt(*overlay, 1, from));
    QORPolyOverlayPoint* const b =
        FindOrCreateTipTipPoint(*overlay, FindTipAt(*overlay, 0, to), FindTipAt(*overlay, 1, to));
    ASSERT_TRUE(a && b);

    PointChainCollector collector(*overlay, /*curveSide=*/0);
    // Side 1 is the sheet, because the tip of operand 1 was passed second when the points were
    // made. The route thus walks over the sheet, while side 0 of the collector is the triangle
    // with the edge.
    ASSERT_EQ(route(a->side[1], b->side[1], collector), S_OK);
    ASSERT_EQ(collector.Commit(), S_OK);
    const std::vector<QORPolyOverlayPoint*>& points = collector.GetCommittedPoints();
    // Both ends count, so a way of length 4 over unit cells has 5 points. This is asserted first
    // because the loop below indexes all five.
    ASSERT_EQ(points.size(), 5u);
    for (int x = 0; x < 5; ++x)
      for (const QORPolyCopoint& side : points[x]->side)
        EXPECT_LT(side.GetPosition().DistanceTo(QORMathPoint(x, 2, 0)), 1e-12);
  }
}

}  // namespace
