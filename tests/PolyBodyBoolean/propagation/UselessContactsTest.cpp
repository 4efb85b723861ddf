/*
 * Checks which contacts between operands are removed when a filter accepts only some of the
 * triangles around them. Both tests start from two cubes whose bars on a common edge are joined by
 * one segment. They then call the removal with different filters and flags and count the segments
 * that are left.
 */
#include "Overlays.h"
#include "PolyOverlayCoincidentElements.h"
#include "PolyOverlayUselessContacts.h"

namespace test {
namespace {

/// Two cubes that touch along an edge, with all records, and the segment that joins their bars there.
struct TouchingCubes {
  TouchingCubes() : overlay(MakeOverlay(Box({0, 0, 0}, {1, 1, 1}), Box({1, 1, 0}, {2, 2, 1}))) {
    for (const int operand : {0, 1}) {
      AddAllElements(*overlay->GetOperand(operand));
      // The list holds the bars of both operands once the second has its records, hence the test
      // of the operand. Each cube has one bar on the line x = 1, y = 1.
      for (QORPolyOverlayBar* const bar : overlay->Bars())
        if (bar->GetOperand()->index == operand && bar->end[0].x == 1 && bar->end[0].y == 1 &&
            bar->end[1].x == 1 && bar->end[1].y == 1)
          bars[operand] = bar;
    }
    EXPECT_EQ(PolyOverlay::AddConformalSegment(*overlay, bars[0], bars[1], between), S_OK);
  }

  OverlayPtr overlay;
  QORPolyOverlayBar* bars[2] = {};
  QORPolyOverlaySegment* between = nullptr;
};

TEST(UselessContacts, AContactNeedsAcceptedTrianglesOnBothSides) {
  const auto isOfFirst = [](const QORPolyOverlayFace* face, int) { return face->operand->index == 0; };
  const auto any = [](const QORPolyOverlayFace*, int) { return true; };
  TouchingCubes cubes;
  EXPECT_EQ(PolyOverlay::RemoveNotUsefulConformalContacts(*cubes.overlay, any, false), S_OK);
  // The calls share one overlay, so those that must keep the segment come before the one that
  // removes it.
  EXPECT_EQ(PolyOverlay::RemoveNotUsefulConformalContacts(*cubes.overlay, isOfFirst, true), S_OK);
  EXPECT_EQ(cubes.overlay->GetNbSegments(), 1u);
  EXPECT_EQ(PolyOverlay::RemoveNotUsefulConformalContacts(*cubes.overlay, isOfFirst, false), S_OK);
  EXPECT_EQ(cubes.overlay->GetNbSegments(), 0u);
  EXPECT_EQ(cubes.overlay->GetNbPoints(), 0u);
}

TEST(UselessContacts, ABarIsJudgedByItsOwnTriangles) {
  TouchingCubes cubes;
  QORPolyOverlaySegment* own = nullptr;
  ASSERT_EQ(cubes.overlay->GetOrAddSegmentOfBar(cubes.bars[0], own), S_OK);
  ASSERT_TRUE(own->IsSingleSided());
  const auto any = [](const QORPolyOverlayFace*, int) { return true; };
  EXPECT_EQ(PolyOverlay::RemoveNotUsefulConformalContacts(*cubes.overlay, any, true), S_OK);
  EXPECT_EQ(cubes.overlay->GetNbSegments(), 1u);
  // Of two segments one is left, and the bar of the second cube still has it. So the joining
  // segment has stayed and the single-sided one has gone.
  EXPECT_NE(cubes.bars[1]->segments, nullptr);
}

}  // namespace
}  // namespace test
