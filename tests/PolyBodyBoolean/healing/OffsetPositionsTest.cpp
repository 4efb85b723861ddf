#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

#include "Overlays.h"
#include "PolyHWONormalGeoLayer.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"

namespace test {
namespace {

/// How far the first corner of the first triangle moves along the surface for a distance of 1, and how long
/// its normal is.
std::pair<double, double> GetOffset(const Soup& soup, const std::vector<int>& faces) {
  const OverlayPtr overlay = MakeOverlay({MakeBody(soup, faces)});
  const auto layer = Poly::HWO::NormalGeoLayer::Create(*overlay);
  const PolyOverlay::Triangle first = *PolyOverlay::OverlayFaceIterator(*overlay).begin();
  PolyOverlay::Tip tips[3];
  EXPECT_EQ(PolyOverlay::GetTriangleTipHandles(*overlay, first, tips), S_OK);
  QORMathPoint position;
  QORMathVector normal;
  EXPECT_EQ(layer->GetOffsetPosition(first, tips[0], 1, position, normal), S_OK);
  return {(position - soup.Corner(0, 0)).Norm(), normal.Norm()};
}

/// The borders and faces at a corner all move by the distance, but a spike does not shoot out, and a needle
/// does not move along its sides.
TEST(OffsetPositions, ReachTheMitreOfAllButSharpCorners) {
  const auto toRadians = [](double degrees) { return degrees * std::numbers::pi / 180; };
  for (const auto& [degrees, reach] : {std::pair(90.0, std::sqrt(2.0)), {60, 2}, {30, 3}, {1, 3}, {0.5, 0}}) {
    const double angle = toRadians(degrees);
    const Soup sheet{{{0, 0, 0}, {1, 0, 0}, {std::cos(angle), std::sin(angle), 0}}, {{0, 1, 2}}};
    EXPECT_NEAR(GetOffset(sheet, {0}).first, reach, 1e-9) << degrees;
  }
  for (const auto& [degrees, length] : {std::pair(90, std::sqrt(2.0)), {60, 2}, {15, 5}}) {
    const double half = toRadians(degrees) / 2;
    const Soup roof{
        {{0, 0, 0}, {1, 0, 0}, {0, std::sin(half), -std::cos(half)}, {0, -std::sin(half), -std::cos(half)}},
        {{0, 1, 2}, {1, 0, 3}}};
    EXPECT_NEAR(GetOffset(roof, {0, 1}).second, length, 1e-9) << degrees;
  }
}

}  // namespace
}  // namespace test
