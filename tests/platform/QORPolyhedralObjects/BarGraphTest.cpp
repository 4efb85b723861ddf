/*
 * Tests the bar graph, in which a bar joins two nodes and has a place in the fan of bars at each
 * of them. Graphs are built from bodies or by hand, and stepping from a bar to its mate and on to
 * the next bar in the fan there must lead around the triangles. Edits by splitting, merging,
 * linking and removing are then checked through the same walks, and an observer keeps its own
 * count of the bars.
 */
#include <gtest/gtest.h>

#include <set>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBarGraphObserver.h"
#include "QORPolyBodyBarGraph.h"
#include "QORPolyBodyBarGraphBuilder.h"

namespace {

/// The loops of the graph have to be the triangles it was made from, and each fan has to turn clockwise.
TEST(BarGraph, LoopsAreTheTriangles) {
  test::Random random(7);
  for (int round = 0; round < test::Cases(60); ++round) {
    test::Soup soup = round % 3 == 0   ? test::Torus({}, 2, 0.5, 8, 5)
                      : round % 3 == 1 ? test::Sheet(1, 1, 5, 4, 0.1, random)
                                       : test::RandomPolyhedron(random, 3);
    // Two solids that touch along an edge need two bars there.
    if (round % 6 == 0)
      soup = test::Welded(test::Together({test::Box({0, 0, 0}, {1, 1, 1}), test::Box({1, 1, 0}, {2, 2, 1})}));
    std::vector<int> faces;
    for (std::size_t t = 0; t < soup.triangles.size(); ++t)
      faces.push_back(static_cast<int>(t * 4 / soup.triangles.size()));
    const auto body = test::MakeBody(soup, faces);
    QORPolyBodyBarGraph graph;
    ASSERT_EQ(QORPolyBodyBarGraphBuilder().Run(*body, nullptr, nullptr, graph), S_OK);
    ASSERT_EQ(graph.GetNbNodes(), static_cast<int>(soup.points.size()));

    const auto at = [&](int node) { return graph.GetPosition(node); };
    using Corners = std::array<std::array<double, 3>, 3>;
    const auto canonical = [](const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
      Corners corners{{{a.x, a.y, a.z}, {b.x, b.y, b.z}, {c.x, c.y, c.z}}};
      // Turning puts the smallest corner first but keeps the direction, so a triangle found the
      // wrong way round does not match.
      std::rotate(corners.begin(), std::min_element(corners.begin(), corners.end()), corners.end());
      return corners;
    };
    std::multiset<std::pair<int, Corners>> expected, found;
    // A triangle is expected three times because the walk below finds it once from each of its
    // corners.
    for (std::size_t t = 0; t < soup.triangles.size(); ++t)
      for (int i = 0; i < 3; ++i)
        expected.insert({faces[t] + 1, canonical(soup.Corner(t, 0), soup.Corner(t, 1), soup.Corner(t, 2))});
    int nbEnds = 0;
    for (int node = 1; node <= graph.GetNbNodes(); ++node)
      for (QORPolyBarGraphNodeBarIterator bars(graph, node); !bars.End(); ++bars, ++nbEnds) {
        if (const int next = bars.NextInFan()) {
          ASSERT_EQ(graph.PreviousBarInFan(node, next), bars.GetBar());
        }
        int face;
        if (!graph.GetAdjacentFace(node, bars.GetBar(), face)) continue;
        // At each mate the next bar in the fan is taken, which leads from node over second and
        // third back to node. The fan at node must then continue with the first bar, or the loop
        // would not close.
        const int second = bars.GetMate(), next = graph.NextBarInFan(second, bars.GetBar());
        const int third = graph.GetMate(next, second), last = graph.NextBarInFan(third, next);
        ASSERT_EQ(graph.GetMate(last, third), node);
        ASSERT_EQ(graph.NextBarInFan(node, last), bars.GetBar());
        found.insert({face, canonical(at(node), at(second), at(third))});
      }
    ASSERT_EQ(found, expected);
    ASSERT_EQ(nbEnds, 2 * graph.GetNbBars());
  }
}

std::vector<int> BarsAt(const QORPolyBarGraph& graph, int node) {
  std::vector<int> bars;
  for (const int bar : QORPolyBarGraphNodeBarIterator(graph, node)) bars.push_back(bar);
  return bars;
}

struct BarCounter final : QORPolyBarGraphObserver {
  HRESULT ReactToAddBar(QORPolyBarGraph&, int, int, int) override { return Count(1); }
  HRESULT PrepareToRemoveBar(QORPolyBarGraph& graph, int bar) override {
    return graph.IsBarValid(bar) ? Count(-1) : E_FAIL;
  }
  HRESULT MoveNode(QORPolyBarGraph&, int node) override {
    lastMoved = node;
    return S_OK;
  }
  HRESULT Count(int change) {
    count += change;
    return S_OK;
  }
  int count = 0, lastMoved = 0;
};

TEST(BarGraph, CollapsesLeaveTriangles) {
  test::Random random(8);
  const test::Soup soup = test::Sphere({}, 1, 5);
  QORPolyBodyBarGraph graph;
  ASSERT_EQ(QORPolyBodyBarGraphBuilder().Run(*test::MakeBody(soup), nullptr, nullptr, graph), S_OK);
  BarCounter counter;
  // The observer hears only of changes, so it needs the count from before its registration.
  counter.count = graph.GetNbBars();
  graph.RegisterObserver(&counter);
  graph.SetPosition(3, graph.GetPosition(3));
  EXPECT_EQ(counter.lastMoved, 3);
  while (graph.GetNbNodes() > 5) {
    int bar = test::UniformInt(random, 1, graph.GetMaxBarIndex()), kept, removed, added;
    if (FAILED(graph.GetBar(bar, kept, removed))) continue;
    std::vector<int> wings;
    for (const int other : BarsAt(graph, kept))
      if (graph.FindBar(graph.GetMate(other, kept), removed)) wings.push_back(graph.GetMate(other, kept));
    // Exactly two nodes may be joined to both ends, one for each triangle at the bar. With more,
    // the collapse would leave double bars that no triangle lies between.
    if (wings.size() != 2) continue;
    // A split, undone by a merge, changes nothing.
    int middle;
    ASSERT_EQ(graph.SplitBar(bar, middle, added), S_OK);
    ASSERT_EQ(graph.MergeNodes(kept, middle), S_OK);

    ASSERT_EQ(graph.MergeNodes(kept, removed), S_OK);
    for (const int wing : wings) {
      QORRawCollint twins;
      graph.FindBars(kept, wing, twins);
      ASSERT_EQ(twins.Size(), 2);
      // Each wing now has two bars to kept, the remains of a triangle that lost a side. MergeBars
      // gets them in the order of the fan at kept, and twins counts from 1.
      if (graph.NextBarInFan(kept, twins[1]) != twins[2]) std::swap(twins[1], twins[2]);
      ASSERT_EQ(graph.MergeBars(kept, twins[1], wing, twins[2]), S_OK);
    }
    // A closed triangulated sphere with n nodes has 3n - 6 bars: 9 for the last 5 nodes.
    ASSERT_EQ(graph.GetNbBars(), 3 * graph.GetNbNodes() - 6);
    ASSERT_EQ(counter.count, graph.GetNbBars());
    for (const int node : QORPolyBarGraphNodeIterator(graph)) {
      ASSERT_EQ(static_cast<int>(BarsAt(graph, node).size()), graph.GetNbBars(node));
      for (const int side : BarsAt(graph, node)) {
        int length = 0, face;
        QORPolyBarGraphNodeBarLoopIterator loop(graph, node, side);
        for (; !loop.End(); ++loop) ++length;
        ASSERT_TRUE(length == 3 && loop.IsClosed() && graph.GetAdjacentFace(node, side, face));
      }
    }
  }
}

TEST(BarGraph, FansFollowLinksAndRemovals) {
  QORPolyBarGraph graph;
  int number;
  for (int i = 0; i < 6; ++i) graph.AddNode(number);
  for (int mate = 2; mate <= 6; ++mate) graph.AddBar(1, mate, number);
  EXPECT_EQ(BarsAt(graph, 1), (std::vector{1, 2, 3, 4, 5}));  // in the order of adding
  // Bar 5 goes behind bar 2, bar 3 behind bar 5, and the last link closes the ring 2, 5, 3. Bars 1
  // and 4 stay single, and the ring is listed at the place of bar 2.
  for (const auto& [bar, after] : {std::pair(2, 5), std::pair(5, 3), std::pair(3, 2)})
    graph.LinkBars(bar, 1, after);
  EXPECT_EQ(BarsAt(graph, 1), (std::vector{1, 2, 5, 3, 4}));
  EXPECT_EQ(graph.RemoveBar(2), S_OK);
  EXPECT_EQ(graph.NextBarInFan(1, 3), 5);
  // After bar 2 is gone, 5 and 3 follow each other in a ring. Unlinking behind bar 5 opens it, so
  // that the fan now begins at bar 3.
  EXPECT_EQ(graph.UnlinkBar(5, 1), S_OK);
  EXPECT_EQ(BarsAt(graph, 1), (std::vector{1, 3, 5, 4}));
  EXPECT_EQ(graph.RemoveNode(4), S_OK);
  EXPECT_EQ(BarsAt(graph, 1), (std::vector{1, 5, 4}));
  EXPECT_EQ(graph.PreviousBarInFan(1, 5), 0);
  EXPECT_EQ(graph.RemoveNode(1), S_OK);
  EXPECT_EQ(graph.GetNbBars(), 0);
  EXPECT_EQ(graph.GetNbNodes(), 4);
  EXPECT_TRUE(QORPolyBarGraphBarIterator(graph).End());
}

}  // namespace
