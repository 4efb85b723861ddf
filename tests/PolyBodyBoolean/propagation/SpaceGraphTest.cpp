#include <gtest/gtest.h>

#include "PolyOverlaySpaceGraph.h"

namespace {

using PolyOverlay::SpaceGraph;
using PolyOverlay::Windings;

/// Each sheet bounds the solid of one operand, which lies in front of it.
SpaceGraph MakeGraph(std::initializer_list<int> operandOfSheet) {
  std::vector<Windings> jumps;
  for (const int operand : operandOfSheet) jumps.emplace_back().Add(operand, 1);
  return SpaceGraph(std::move(jumps));
}

SpaceGraph::Crossing Into(int sheet) { return SpaceGraph::Cross(sheet, false); }
SpaceGraph::Crossing OutOf(int sheet) { return SpaceGraph::Cross(sheet, true); }
SpaceGraph::Crossing Near(SpaceGraph::Crossing crossing) {
  crossing.liesOnNext = true;
  return crossing;
}

TEST(SpaceGraph, ALineTellsWhichSolidLiesInWhich) {
  SpaceGraph graph = MakeGraph({0, 1, 1});  // a box, one in it and one above it
  graph.AddLine({Into(0), Into(1), OutOf(1), OutOf(0), Into(2), OutOf(2)});
  graph.Solve();
  EXPECT_EQ(graph.GetNumbers(3).Get(0), 1);
  EXPECT_EQ(graph.GetNumbers(3).Get(1), 1);
  EXPECT_EQ(graph.GetNumbers(5).Get(0), 0);
  const unsigned regions[] = {1, 2, 2, 3, 1, 4};
  for (int side = 0; side < 6; ++side) EXPECT_EQ(graph.GetRegion(side), regions[side]) << side;
  EXPECT_FALSE(graph.HasContradiction() || graph.HasOverlap() || graph.HasBorder());
}

/// Two boxes stand on each other. Their common walls, 1 and 2, cross by rounding.
TEST(SpaceGraph, WallsThatLieOnEachOtherAreMetInAnOrderThatIsPossible) {
  const auto solve = [](bool isInDoubt) {
    SpaceGraph graph = MakeGraph({0, 0, 0, 0});
    const auto add = [&](SpaceGraph::Crossing first, SpaceGraph::Crossing second) {
      graph.AddTurn({Into(0), isInDoubt ? Near(first) : first, second, OutOf(3)}, 0.1);
    };
    add(OutOf(1), Into(2));
    add(Into(2), OutOf(1));
    graph.AddLine({Into(0), Near(Into(2)), OutOf(1), OutOf(3)});
    graph.Solve();
    return graph;
  };
  EXPECT_TRUE(solve(false).HasContradiction());
  const SpaceGraph graph = solve(true);
  EXPECT_FALSE(graph.HasContradiction() || graph.HasOverlap());
  EXPECT_EQ(graph.GetRegion(2), graph.GetRegion(4));  // the gap between them
}

/// The floors 0 and 1 of two boxes lie on each other but for rounding. Around their common bar the second one
/// is lower, and where a line meets them it may be higher.
TEST(SpaceGraph, FloorsThatHaveChangedPlacesAreNoticed) {
  for (const bool haveChanged : {false, true}) {
    SpaceGraph graph = MakeGraph({0, 1, 0, 1});
    graph.AddTurn({Into(1), Into(0), OutOf(2), OutOf(3)});
    graph.AddLine({Into(haveChanged ? 0 : 1), Into(haveChanged ? 1 : 0), OutOf(2), OutOf(3)});
    graph.Solve();
    EXPECT_FALSE(graph.HasContradiction());
    EXPECT_EQ(graph.HasMisplacedOperand(), haveChanged);
  }
}

TEST(SpaceGraph, ATornOrTurnedSolidIsNoticed) {
  SpaceGraph torn = MakeGraph({0, 0});
  torn.AddTurn({Into(0), OutOf(1)});
  torn.AddTurn({Into(0)});
  torn.AddLine({Into(0), OutOf(1)});
  torn.Solve();
  EXPECT_TRUE(torn.HasBorder() && !torn.HasContradiction());
  EXPECT_EQ(torn.GetRegion(1), 1U);

  SpaceGraph turned = MakeGraph({0, 0});
  turned.AddTurn({Into(0), Into(1)});
  turned.AddLine({Into(0), Into(1)});
  turned.Solve();
  EXPECT_TRUE(turned.HasContradiction());
}

}  // namespace
