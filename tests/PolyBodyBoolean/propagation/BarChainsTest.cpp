/*
 * Checks how bars that meet at a node are linked into paths, first by pairs and then by the solver
 * for the nodes left open, and how two chains become one.
 */
#include <gtest/gtest.h>

#include "QORPolyOverlayGraphBarChains.h"

namespace {

using Solver = QORPolyOverlayGraph::LinkAmbiguitiesSolver;

/// A path from node 1 to node 5 that has a loop, through the nodes 3 and 4, at node 2.
TEST(BarChains, APathGoesStraightOnWhereALoopLeavesIt) {
  QORPolyBarGraph graph;
  for (int i = 0, node = 0; i < 5; ++i) ASSERT_EQ(graph.AddNode(node), S_OK);
  int bars[5], count = 0;
  for (const auto& [from, to] : {std::pair(1, 2), {2, 3}, {3, 4}, {4, 2}, {2, 5}})
    ASSERT_EQ(graph.AddBar(from, to, bars[count++]), S_OK);
  ASSERT_EQ(PolyOverlay::LinkPairsOfBars(graph, [](int) { return true; }), S_OK);
  EXPECT_EQ(PolyOverlay::GetLinkedBar(graph, 2, bars[0]), 0);
  // All nodes lie on the x axis with 3, 4 and 5 on the same side of 2, so directions cannot tell
  // the bars apart there.
  ASSERT_EQ(Solver().Run(graph, [](int node) { return QORMathPoint(node, 0, 0); }), S_OK);
  EXPECT_EQ(PolyOverlay::GetLinkedBar(graph, 2, bars[0]), bars[4]);
  EXPECT_EQ(PolyOverlay::GetLinkedBar(graph, 2, bars[1]), bars[3]);
}

TEST(BarChains, MergeOnlyWhereBothEnd) {
  QORPolyOverlayGraph::BarChain first{{1, 2}, {1, 2}, 3}, second{{4, 2}, {5, 6}, 4};
  EXPECT_EQ(Solver::MergeChains(first, 4, second), E_FAIL);
  // The end at node 2 gives way to the far end of the second chain, and the lengths add up: 3 + 4
  // = 7.
  EXPECT_EQ(Solver::MergeChains(first, 2, second), S_OK);
  EXPECT_TRUE(first.endNode[1] == 4 && first.endBar[1] == 5 && first.length == 7);
}

}  // namespace
