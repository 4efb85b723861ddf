/*
 * Stitches one bar of a triangle to one bar of another and counts the points and segments that
 * this adds to their overlay. The bars alone decide the result, as each case moves only the second
 * one. Each case runs at two software levels and must give the same counts at both.
 */
#include <gtest/gtest.h>

#include <cstdint>

#include "Overlays.h"
#include "PolyOverlayStitchBarPair.h"
#include "QORPolyOverlayReclassifier.h"
#include "QORSoftwareConfiguration.h"

namespace {

using PolyOverlay::Bar;

/// A triangle stands on each bar, on another side of it.
TEST(Stitching, BarsMeetWhereTheyComeWithinTheTolerance) {
  // Near is 0.05 and Far 0.2, one on each side of the tolerance of 0.1.
  constexpr double Tolerance = 0.1, Near = Tolerance / 2, Far = 2 * Tolerance;
  const struct {
    const char* name;
    QORMathPoint start, end;  ///< the other bar runs from (0, 0, 0) to (4, 0, 0)
    unsigned nbPoints, nbSegments;
  } cases[] = {{"across", {2, -1, Near}, {2, 1, Near}, 1, 0},
               {"across, too far", {2, -1, Far}, {2, 1, Far}, 0, 0},
               {"along the middle", {1, 0, Near}, {3, 0, Near}, 2, 1},
               {"beside the whole", {4, 0, Near}, {0, 0, Near}, 2, 1},
               {"beyond the end", {2, 0, Near}, {6, 0, Near}, 2, 1},
               {"end to end", {4, 0, Near}, {8, 0, Near}, 1, 0}};
  for (const std::int16_t level : {0, INT16_MAX})
    for (const auto& [name, start, end, nbPoints, nbSegments] : cases) {
      SCOPED_TRACE(testing::Message() << name << ", level " << level);
      QORPolyBodyOverlayOptions options;
      options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>(level).get());
      options.SetDoTolerant(true);
      options.SetOverlayingTolerance(Tolerance);
      // The third corners go 3 down and 3 up, so that the triangles come near each other only at
      // their bars.
      const test::Soup first{{{0, 0, 0}, {4, 0, 0}, {2, 0, -3}}, {{0, 1, 2}}},
          second{{start, end, start + (end - start) / 2 + QORMathVector(0, 0, 3)}, {{0, 1, 2}}};
      const auto overlay = test::MakeOverlay(first, second, options);
      // Bars count vertices from 1 and soups from 0: 1 and 2 are the start and end given above.
      const Bar bars[] = {Bar(overlay->GetOperand(0)->faces[0], 1, 2),
                          Bar(overlay->GetOperand(1)->faces[0], 1, 2)};
      PolyOverlay::StitchBarPair(
          *overlay, Tolerance, QORPolyOverlayReclassifier(options),
          [](const Bar&, const Bar&) { return true; }, bars[0], bars[1]);
      EXPECT_EQ(overlay->GetNbPoints(), nbPoints);
      EXPECT_EQ(overlay->GetNbSegments(), nbSegments);
    }
}

}  // namespace
