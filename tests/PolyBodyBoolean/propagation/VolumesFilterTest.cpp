/*
 * Checks which volumes the filter takes away when it is given a least thickness, a least volume or
 * a ratio of volumes. Each test builds an overlay, has the propagator compute the numbers of all
 * operands, sets one criterion and runs the filter. The result is read from the triangles that are
 * still enabled, by their shadow or area, or from what the faces still know of their volumes.
 */
#include "Overlays.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumesFilterOperator.h"
#include "QORPolyOverlayWNPropagator.h"
#include "QORSoftwareConfiguration.h"

namespace test {
namespace {

/// The shadow of what is left of a solid, which is flat along z, after the thin volumes have gone.
double GetShadowOfRest(const Soup& flat, bool keepsOneLayer) {
  const OverlayPtr overlay = MakeOverlay(flat, Box({5, 5, 5}, {7, 7, 7}));
  EXPECT_EQ(QORPolyOverlayWNPropagator(*overlay, nullptr).ComputeAllOperands(), S_OK);
  QORMapOfIntToInt representatives;
  PolyOverlay::VolumesFilterOperator filter(*overlay, representatives);
  filter.SetMinThickness(0.1);
  filter.SetSplitIsolatedVolumeShell(keepsOneLayer);
  EXPECT_EQ(filter.Run(), S_OK);
  double shadow = 0;
  for (const PolyOverlay::Triangle& key : PolyOverlay::OverlayFaceIterator(*overlay)) {
    const QORPolyOverlayFace* const face = overlay->GetFace(key.cellId);
    // Triangles that the filter took away are still met by the iterator, so they have to be
    // skipped here.
    if (!PolyOverlay::IsTriangleEnabled(face, key.triangle)) continue;
    QORMathPoint p[3];
    PolyOverlay::GetTrianglePositions(*overlay, key, p);
    // Half the z part of the cross product is the area of the triangle seen along z. Two layers
    // that both stayed would count twice. The box of operand 1 is left out.
    if (face->operand->index == 0) shadow += std::abs(((p[1] - p[0]) ^ (p[2] - p[0])).z) / 2;
  }
  return shadow;
}

TEST(VolumesFilter, AFlatShellMayKeepOneOfItsLayers) {
  Soup lens = Sphere({0, 0, 0}, 1, 8);
  double shadow = 0;
  for (QORMathPoint& point : lens.points) point.z *= 0.01;
  // A quarter and not a half, because the upper and the lower layer of the lens cover the same
  // shadow and only one of them should stay.
  for (std::size_t t = 0; t < lens.triangles.size(); ++t)
    shadow +=
        std::abs(((lens.Corner(t, 1) - lens.Corner(t, 0)) ^ (lens.Corner(t, 2) - lens.Corner(t, 0))).z) / 4;
  EXPECT_EQ(GetShadowOfRest(lens, false), 0);
  EXPECT_NEAR(GetShadowOfRest(lens, true), shadow, 1e-12);
  EXPECT_EQ(GetShadowOfRest(Box({0, 0, 0}, {2, 3, 0.01}), false), 0);
  // One layer of the 2 by 3 box has a shadow of 6. Its upright sides add nothing.
  EXPECT_NEAR(GetShadowOfRest(Box({0, 0, 0}, {2, 3, 0.01}), true), 6, 1e-12);
}

TEST(VolumesFilter, ASmallLumpThatTouchesALargeOneGoes) {
  // Welding joins the first two boxes at their common corner (1, 1, 0). The third one stays apart.
  const Soup lumps =
      Welded(Together({Box({0, 0, 0}, {1, 1, 1}), Box({1, 1, 0}, {4, 4, 3}), Box({7, 7, 7}, {8, 8, 8})}));
  // The surfaces are 6, 54 and 6. The touching cube has 1/27, or about 0.037, of the volume of its
  // neighbour: less than 0.5, so it goes, but more than 0.01, so it stays. The lone cube is as
  // small but stays in both cases, as it is not measured against the large one.
  for (const auto& [ratio, area] : {std::pair(0.5, 54 + 6), {0.01, 54 + 6 + 6}}) {
    const OverlayPtr overlay = MakeOverlay({MakeBody(lumps)});
    AddAllElements(*overlay->GetOperand(0));
    ASSERT_EQ(QORPolyOverlayWNPropagator(*overlay, nullptr).Run(), S_OK);
    ASSERT_EQ(QORPolyOverlayWNPropagator(*overlay, nullptr).ComputeAllOperands(), S_OK);
    QORMapOfIntToInt representatives;
    PolyOverlay::VolumesFilterOperator filter(*overlay, representatives);
    filter.SetVolumesRatio(ratio, /*singleCluster=*/false);
    ASSERT_EQ(filter.Run(), S_OK);
    double kept = 0;
    for (const PolyOverlay::Triangle& key : PolyOverlay::OverlayFaceIterator(*overlay))
      if (PolyOverlay::IsTriangleEnabled(overlay->GetFace(key.cellId), key.triangle))
        kept += PolyOverlay::GetTriangleArea(*overlay, key);
    EXPECT_NEAR(kept, area, 1e-12);
  }
}

TEST(VolumesFilter, FacesForgetAVolumeThatHasGone) {
  // The volumes are 64 and 0.5, so a least volume of 1 removes only the second.
  const Soup large = Box({0, 0, 0}, {4, 4, 4}), small = Box({5, 0, 0}, {5.5, 1, 1});
  QORPolyBodyOverlayOptions options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  const OverlayPtr overlay = MakeOverlay(
      {MakeBody(large, SidesOfBox(large), true), MakeBody(small, SidesOfBox(small), true)}, options);
  ASSERT_EQ(QORPolyOverlayWNPropagator(*overlay, nullptr).Run(), S_OK);
  ASSERT_EQ(QORPolyOverlayWNPropagator(*overlay, nullptr).ComputeAllOperands(), S_OK);
  QORMapOfIntToInt representatives;
  PolyOverlay::VolumesFilterOperator filter(*overlay, representatives);
  filter.SetMinVolume(1);
  ASSERT_EQ(filter.Run(), S_OK);
  for (const int operand : {0, 1})
    for (const QORPolyOverlayFace* const face : overlay->GetOperand(operand)->faces) {
      // The faces of the removed volume are still listed in their operand, but they have no volume
      // on either side and no jump.
      EXPECT_EQ(face->filiation[0] != 0 || face->filiation[1] != 0, operand == 0);
      EXPECT_EQ(face->jump[operand] != 0, operand == 0);
    }
}

}  // namespace
}  // namespace test
