// Steps of the tolerant overlay that the operators take rarely or never.
#include <gtest/gtest.h>

#include <vector>

#include "Overlays.h"
#include "PolyOverlayImplicitSegments.h"
#include "PolyOverlayPointChainCollector.h"
#include "PolyOverlayRouting.h"

namespace {

using namespace PolyOverlay;

test::Soup OneTriangle(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  test::Soup soup;
  soup.points = {a, b, c};
  soup.triangles = {{0, 1, 2}};
  return soup;
}

QORPolyOverlayTip* FindTipAt(const QORPolyBodyOverlay& overlay, int operand, const QORMathPoint& position) {
  for (QORPolyOverlayTip* tip : overlay.Tips())
    if (tip->GetOperand()->index == operand && tip->position == position) return tip;
  return nullptr;
}

TEST(TolerantSteps, BarsThatAChainOfSegmentsJoinsAreJoinedDirectly) {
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
  const auto pointAt = [&](int a, int b, int end) {
    return overlay->FindPoint(FindTipAt(*overlay, a, ends[end]), FindTipAt(*overlay, b, ends[end]));
  };
  for (const int k : {0, 1}) {
    for (const QORMathPoint& end : ends)
      FindOrCreateTipTipPoint(*overlay, FindTipAt(*overlay, k, end), FindTipAt(*overlay, k + 1, end));
    QORPolyOverlaySegment* segment = nullptr;
    ASSERT_EQ(overlay->AddSegmentOnElements(bars[k], bars[k + 1], pointAt(k, k + 1, 0), pointAt(k, k + 1, 1),
                                            segment),
              S_OK);
  }

  ASSERT_GE(AddImplicitSegments(*overlay, FromBarClusters, false), 0);
  EXPECT_EQ(overlay->GetNbSegments(), 3u);
  EXPECT_EQ(overlay->GetNbPoints(), 6u);
  EXPECT_TRUE(pointAt(0, 2, 0) && pointAt(0, 2, 1));
  EXPECT_TRUE(test::IsConsistent(*overlay));
}

TEST(TolerantSteps, EachWayOfRoutingLeadsAlongTheBarsUnderAnEdge) {
  test::Random random(1);
  const QORMathPoint from(0, 2, 0), to(4, 2, 0);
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
    ASSERT_EQ(route(a->side[1], b->side[1], collector), S_OK);
    ASSERT_EQ(collector.Commit(), S_OK);
    const std::vector<QORPolyOverlayPoint*>& points = collector.GetCommittedPoints();
    ASSERT_EQ(points.size(), 5u);
    for (int x = 0; x < 5; ++x)
      for (const QORPolyCopoint& side : points[x]->side)
        EXPECT_LT(side.GetPosition().DistanceTo(QORMathPoint(x, 2, 0)), 1e-12);
  }
}

}  // namespace
