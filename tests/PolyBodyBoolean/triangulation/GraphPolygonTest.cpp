/*
 * Checks how an edge of the cluster graph enters the polygon of a triangle that already holds a
 * bar. Four tips are placed in one triangle, two of them are joined by a bar and the other two
 * only in the graph, and then the polygon is built and searched for the expected bars.
 */
#include "Overlays.h"
#include "PolyOverlayCoordinates.h"
#include "PolyOverlayCrossingSearch.h"
#include "PolyOverlayGraphPolygon.h"
#include "PolyOverlayTipPoints.h"
#include "QORPolyBarIter2D.h"
#include "QORPolyOverlayClusterGraph.h"
#include "QORPolyPolygon2D.h"

namespace test {
namespace {

/// The graph joins two tips across a bar that the triangle has already.
TEST(GraphPolygon, ABarIsSplitAtATipAndLeftOutWhereItCrosses) {
  // In the triangle's plane the graph edge runs from (2, 2) to (4, 2), and the present bar goes
  // down from (3, 4) at x = 3. It ends either at (3, 2), on the edge, or at (3, 1), beyond it.
  for (const bool endsOnTheWay : {true, false}) {
    const OverlayPtr overlay = MakeOverlay({MakeBody({{{0, 0, 0}, {8, 0, 0}, {0, 8, 0}}, {{0, 1, 2}}})});
    AddAllElements(*overlay->GetOperand(0));
    QORPolyOverlayTriangle* const triangle = overlay->GetOperand(0)->faces[0]->GetTriangle(1);
    // The weights belong to the three corners and add up to 1, so putTip(0.25, 0.25) lies at (2,
    // 2). The tip must also be added to the triangle as a point, not just to the overlay.
    const auto putTip = [&](double x, double y) {
      const double weights[3] = {1 - x - y, x, y};
      QORPolyOverlayTip* tip = nullptr;
      QORPolyOverlayPoint* link = nullptr;
      overlay->AddTip(QORPolyOverlayTip(triangle->cell, PolyOverlay::WeightedVertexSum(triangle, weights)),
                      tip);
      PolyOverlay::AddPointOnElement(*overlay, tip, triangle, true, weights, link);
      return tip;
    };
    QORPolyOverlayTip* const left = putTip(0.25, 0.25);
    QORPolyOverlayTip* const right = putTip(0.5, 0.25);
    QORPolyOverlayTip* const top = putTip(0.375, 0.5);
    QORPolyOverlayTip* const bottom = putTip(0.375, endsOnTheWay ? 0.25 : 0.125);
    QORPolyOverlayBar* present = nullptr;
    ASSERT_EQ(PolyOverlay::GetOrAddBarBetweenTips(*overlay, top, bottom, present, triangle, true), S_OK);

    QORPolyOverlayClusterGraph graph(*overlay, nullptr);
    ASSERT_EQ(graph.Initialisation(), S_OK);
    graph.AddEdge(graph.GetNode(left), graph.GetNode(right));
    PolyOverlay::CrossingSearch search(*overlay->GetArithmetic(), 0.05);
    PolyOverlay::BuildTrianglePolygonFromGraph(*overlay, triangle, graph, search);

    // The polygon may hold a bar in either direction, so both are accepted.
    const auto areJoined = [&](const QORPolyOverlayTip* a, const QORPolyOverlayTip* b) {
      for (QORPolyBarIter2D bars(*triangle->polygon); !bars.End(); ++bars) {
        const auto* const start = Poly::GetAttribute<QORPolyOverlayTip>(Poly::StartVertex(*bars));
        const auto* const end = Poly::GetAttribute<QORPolyOverlayTip>(Poly::EndVertex(*bars));
        if ((start == a && end == b) || (start == b && end == a)) return true;
      }
      return false;
    };
    EXPECT_TRUE(areJoined(top, bottom));
    // The direct bar is absent in both cases: it is split into two at the bottom tip, or left out
    // because it would cross.
    EXPECT_FALSE(areJoined(left, right));
    EXPECT_EQ(areJoined(left, bottom), endsOnTheWay);
    EXPECT_EQ(areJoined(bottom, right), endsOnTheWay);
  }
}

}  // namespace
}  // namespace test
