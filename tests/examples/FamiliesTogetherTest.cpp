// What one family makes, the others have to take. These tests see only what a client sees.

#include <gtest/gtest.h>

#include <cmath>
#include <tuple>
#include <utility>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBVHMinimalDistance.h"
#include "QORPolyBodyArea.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyDistance.h"
#include "QORPolyBodyGeoChecker.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyInclusion.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodySelfIntersector.h"
#include "QORPolyBodySolidOrientationChecker.h"
#include "QORPolyBodyVolume.h"
#include "QORPolyExactBoolean3D.h"
#include "QORSoftwareConfiguration.h"

namespace {

/// The diagonals of opposite sides run the other way, so those of boxes that stand on each other cross.
void AddBox(Mesh& mesh, const QORMathPoint& low, const QORMathPoint& high) {
  const int first = static_cast<int>(mesh.points.size());
  // The three bits of i choose low or high for x, y and z: corner 5 has high x, low y and high z.
  for (int i = 0; i < 8; ++i)
    mesh.points.emplace_back(i & 1 ? high.x : low.x, i & 2 ? high.y : low.y, i & 4 ? high.z : low.z);
  // Each row goes round a side counterclockwise as seen from outside, so both of its triangles
  // face outward. The first row runs from the low corner along y, then along x, and so faces down.
  for (const auto& [a, b, c, d] :
       {std::array{0, 2, 3, 1}, {5, 7, 6, 4}, {0, 1, 5, 4}, {6, 7, 3, 2}, {0, 4, 6, 2}, {3, 7, 5, 1}}) {
    mesh.triangles.push_back({first + a, first + b, first + c});
    mesh.triangles.push_back({first + a, first + c, first + d});
  }
}

/// A bar of 10 x 4 x 4, cut in two from x = 6 to 7, with a cavity of 2 x 2 x 2 around (2, 2, 2).
zul::SharedPtr<QORPolyBody> CutBar() {
  Mesh bar, tools;
  AddBox(bar, {0, 0, 0}, {10, 4, 4});
  // The cutter reaches 1 beyond the bar in y and z, so it goes right through and shares no plane
  // with the long sides. The second tool lies wholly inside and leaves a hollow.
  AddBox(tools, {6, -1, -1}, {7, 5, 5});
  AddBox(tools, {1, 1, 1}, {3, 3, 3});
  return QORPolyExactBoolean3D().Run(QORPolyBoolean::eBooleanSubtraction, *ToPolyMesh(bar), nullptr,
                                     *ToPolyMesh(tools), nullptr);
}

TEST(FamiliesTogether, ResultOfBooleanIsMeasuredAndChecked) {
  const auto result = CutBar();
  ASSERT_TRUE(result);
  const auto rebuilt = MakeBody(GetMesh(*result));
  // Six sides for each of the two pieces and six for the cavity.
  EXPECT_EQ(rebuilt->GetNbFaces(), 18);
  Mesh speck;
  AddBox(speck, {1.25, 1.5, 1.5}, {2.5, 2.5, 2.5});
  const auto inCavity = QORPolyBodyBVHTreeBuilder().Run(MakeBody(speck).get());

  for (const auto& body : {result, rebuilt}) {
    SCOPED_TRACE(body == result ? "as the boolean made it" : "with faces for its planes");
    QORMathPoint center;
    double volume = 0, area = 0;
    EXPECT_EQ(QORPolyBodyVolume().ComputeBodyVolumeAndInertia(*body, center, volume), S_OK);
    // Nine of the ten units of length remain, with a section of 16, and the cavity takes 8.
    EXPECT_NEAR(volume, 9 * 16 - 8, 1e-12);
    EXPECT_EQ(QORPolyBodyArea().ComputeBodyArea(*body, center, area), S_OK);
    // The long sides make 9 * 16, the two pieces have four ends of 16, and the cavity adds six
    // sides of 4.
    EXPECT_NEAR(area, 9 * 16 + 4 * 16 + 24, 1e-12);

    // Starts at 1, so the check has to write the answer itself to pass.
    unsigned char intersects = 1;
    EXPECT_EQ(QORPolyBodySelfIntersector(*body).Check(intersects), S_OK);
    EXPECT_FALSE(intersects);
    EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*body), S_OK);
    EXPECT_EQ(QORPolyBodySolidOrientationChecker().Run(*body), S_OK);
    EXPECT_EQ(QORPolyBodyGeoChecker().FullCheck(*body, 1e-3), S_OK);

    const auto tree = QORPolyBodyBVHTreeBuilder().Run(body.get());
    // Along the axis of the bar: before the cavity, within it, between cavity and cut, within the
    // cut, and beyond it.
    for (const auto& [x, isInside] : {std::pair(0.5, true), {2, false}, {4, true}, {6.5, false}, {8, true}})
      EXPECT_EQ(QORPolyBodyInclusion().IsPointInsidePolyBody({x, 2, 2}, *tree) == S_OK, isInside) << x;

    QORPolyBVHMinimalDistance distance;
    ASSERT_EQ(distance.Run(tree.get(), inCavity.get()), S_OK);
    double square = 0;
    QORMathPoint p, q;
    QORPolyBVHMeasureBetween::DistanceType type;
    distance.GetResult(square, p, q, type);
    // GetResult gives the square. The speck starts at x = 1.25 and the cavity at x = 1; the other
    // walls are 0.5 away.
    EXPECT_NEAR(std::sqrt(square), 0.25, 1e-12);
  }
}

TEST(FamiliesTogether, ResultOfBooleanIsRefinedForItsDistances) {
  constexpr double Longest = 0.5;
  const auto body = CutBar();
  QORPolyBodyDistance distance;
  distance.SetRefinementLimit(Longest);
  ASSERT_EQ(distance.Initialize(body.get(), body.get()), S_OK);
  ASSERT_EQ(distance.Run(), S_OK);
  // The body is compared with itself, so the distances vanish and the refinement shows only in the
  // lengths of the sides, checked below.
  EXPECT_NEAR(distance.GetMax(), 0, 1e-12);

  zul::SharedPtr<QORPolyBody> refined;
  const auto layer = zul::SharedPtr<QORPolyBodyVertexDistanceLayer>::Attach(distance.GetResult());
  ASSERT_EQ(layer->GetPolyBody(refined), S_OK);
  const Mesh mesh = GetMesh(*refined);
  for (const auto& corners : mesh.triangles)
    for (int k = 0; k < 3; ++k)
      ASSERT_LE(mesh.points[corners[k]].DistanceTo(mesh.points[corners[(k + 1) % 3]]), Longest);
}

/// Where one block stands on another, the diagonals of their slanted sides cross but for rounding.
/// An arm in metres: the length that counts as nothing must be small beside the finger, not the arm.
TEST(FamiliesTogether, TheSmallestPartChoosesTheTolerances) {
  std::vector<Mesh> parts(2);
  AddBox(parts[0], {0, 0, 0}, {0.1, 0.1, 2});
  AddBox(parts[1], {0, 0, 2}, {0.01, 0.01, 2.03});
  // The finger is 0.03 tall, so the resolution may be 3e-5 at most. The arm alone, passed below as
  // the first part only, keeps the default.
  EXPECT_LE(GetTolerance(parts).GetResolution(), 0.03 / 1000);
  EXPECT_EQ(GetTolerance({parts.data(), 1}).GetResolution(), QORGetDefaultTolerance().GetResolution());
}

TEST(FamiliesTogether, BlocksThatShareCornersHealWithAndWithoutLids) {
  Mesh blocks;
  // All four blocks meet at (3, 5, 6). The second and third share a side, as do the third and
  // fourth; the first touches the second and the fourth along an edge only. Above the first block
  // a space of 3 x 5 x 5 stays open.
  AddBox(blocks, {0, 0, 0}, {3, 5, 6});
  AddBox(blocks, {0, 5, 6}, {3, 11, 11});
  AddBox(blocks, {3, 5, 6}, {6, 11, 11});
  AddBox(blocks, {3, 0, 6}, {6, 5, 11});
  JoinEqualPoints(blocks);
  QORPolyBodyHealingWithOverlayOptions options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  options.SetContactMode(QORPolyBodyHealingWithOverlayOptions::ContactExactConformity);
  options.SetBuildExternalHullVolumes(true);
  options.SetTouchingVolumesMode(QORPolyBodyHealingWithOverlayOptions::KeepAllTouchingVolumes);
  for (int angle = 0; angle < 15; ++angle) {
    const double c = std::cos(angle), s = std::sin(angle);
    Mesh slanted = blocks;
    for (auto& [x, y, z] : slanted.points) {
      // The pair is complete before tie assigns it, so the new y is computed from the old x. The
      // next line does the same for y and z.
      std::tie(x, y) = std::pair(c * x - s * y, s * x + c * y);
      std::tie(y, z) = std::pair(c * y - s * z, s * y + c * z);
    }
    const auto body = QORPolyBody::New();
    body->MakeFace(ToPolyMesh(slanted).get());
    for (const bool withLids : {false, true}) {
      options.SetFillTheHoles(withLids);
      QORPolyBodyHealingWithOverlay healing(&options);
      EXPECT_EQ(healing.Run(*body, nullptr, 0), S_OK);
      const auto solid = healing.GetResult(nullptr);
      ASSERT_TRUE(solid);
      // The volumes of the four blocks, which turning does not change. Lids must not add the open
      // space of 75 above the first block.
      EXPECT_NEAR(GetVolume(GetMesh(*solid)), 90 + 90 + 90 + 75, 1e-9) << angle << withLids;
    }
  }
}

}  // namespace
