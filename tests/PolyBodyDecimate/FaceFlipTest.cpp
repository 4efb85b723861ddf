/*
 * Turns one of two separate sheets over in a bar graph and checks that the other one stays as it
 * is. The graph is built from a body, the flip starts from a single bar and spreads over its
 * connected sheet, and an observer collects the bars it touches. Signed areas then show which way
 * each sheet faces.
 */
#include "QORPolyBodyBarGraphFaceFlip.h"

#include <algorithm>

#include "QORPolyBodyBarGraph.h"
#include "QORPolyBodyBarGraphBuilder.h"
#include "Shapes.h"

namespace {

TEST(FaceFlip, TurnsOneSheetOverAndTellsItsBars) {
  // Two squares of 3 x 3 cells, one above the other, whose triangles look up.
  test::Random unused(0);
  const test::Soup lower = test::Sheet(1, 1, 3, 3, 0, unused);
  const test::Soup upper = test::Moved(lower, QORMathTransformation(QORMathVector(0, 0, 1)));
  QORPolyBodyBarGraph graph;
  ASSERT_EQ(QORPolyBodyBarGraphBuilder().Run(*test::MakeBody(test::Together({lower, upper})), nullptr,
                                             nullptr, graph),
            S_OK);
  std::vector<int> barsAbove;
  for (int bar = 1; bar <= graph.GetMaxBarIndex(); ++bar)
    if (graph.GetPosition(graph.Node0(bar)).z == 1) barsAbove.push_back(bar);
  // A sheet has 12 bars along x, 12 along y and 9 diagonals.
  ASSERT_EQ(barsAbove.size(), 33u);

  struct Recorder : QORPolyBodyBarGraphFaceFlip::Observer {
    std::vector<int> bars;
    void ReactToFlipBar(int bar) override { bars.push_back(bar); }
  } recorder;
  const int first = barsAbove[7];
  EXPECT_EQ(QORPolyBodyBarGraphFaceFlip::Flip(graph, first, &recorder), S_OK);
  recorder.bars.push_back(first);  // the only one that is not told
  std::sort(recorder.bars.begin(), recorder.bars.end());
  EXPECT_EQ(recorder.bars, barsAbove);

  double area[2] = {};  // signed, seen from above
  graph.ForEachTriangle([&](const QORPolyBodyBarGraph::Triangle& triangle) {
    const auto [a, b, c] = triangle.nodes;
    const QORMathPoint p = graph.GetPosition(a);
    // The comparison picks the sheet: index 1 for z = 1, otherwise 0.
    area[p.z == 1] += ((graph.GetPosition(b) - p) ^ (graph.GetPosition(c) - p)).z / 2;
  });
  EXPECT_NEAR(area[0], 1, 1e-12);
  EXPECT_NEAR(area[1], -1, 1e-12);

  int ends[2], wire;
  for (int& node : ends) ASSERT_EQ(graph.AddFaceNode(1, node), S_OK);
  // A bar between two new nodes, without a triangle. There is nothing to turn over, so Flip
  // answers S_FALSE and tells the observer nothing.
  ASSERT_EQ(graph.AddFaceBar(0, 0, ends[0], ends[1], 0, wire), S_OK);
  recorder.bars.clear();
  EXPECT_EQ(QORPolyBodyBarGraphFaceFlip::Flip(graph, wire, &recorder), S_FALSE);
  EXPECT_TRUE(recorder.bars.empty());
}

}  // namespace
