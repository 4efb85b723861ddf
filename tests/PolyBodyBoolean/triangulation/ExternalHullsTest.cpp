/*
 * Checks on hand-built and random solids that an overlay's outer hulls enclose the right volume
 * and that its triangles group into the right patches. The hull tests pass a triangle soup through
 * VolumeOfHulls, which prepares an overlay, runs the extraction and measures what the resulting
 * winding numbers enclose. Turning triangles at random beforehand shows that the result does not
 * rest on the input's orientation. The patch tests compare patch numbers directly, and volumes
 * once the orientation has been reconciled.
 */
#include <gtest/gtest.h>

#include "Measures.h"
#include "Overlays.h"
#include "PolyHWOExternalHulls.h"
#include "PolyHWOPatches.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayNonManifoldElements.h"
#include "PolyOverlayShapes.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyOverlayExactConformity.h"
#include "RandomCases.h"

namespace {

using namespace PolyOverlay;
using namespace Poly::HWO;

// Swapping two corners reverses a triangle but leaves its points and neighbours alone. The soup is
// a copy, while the generator is shared, so each call turns another selection.
test::Soup WithTrianglesTurnedAtRandom(test::Soup soup, test::Random& random) {
  for (auto& corners : soup.triangles)
    if (random() % 2) std::swap(corners[0], corners[1]);
  return soup;
}

/// The volume that the triangles enclose when each counts as often as `weight` says.
template <class Weight>
double WeightedVolume(const QORPolyBodyOverlay& overlay, const Weight& weight) {
  // The contributions are signed: a weight of -1 makes a reversed triangle count as if it were
  // turned back, and a weight of 0 leaves it out.
  double volume = 0;
  for (const Triangle& key : OverlayFaceIterator(overlay))
    volume += weight(overlay.GetFace(key.cellId), key.triangle) * GetTriangleVolumeContribution(overlay, key);
  return volume;
}

// The order matters: the intersections are resolved first, then the non-manifold elements are
// added, and only then are the hulls extracted.
double VolumeOfHulls(const test::Soup& soup, const HullOptions& options = {}, HRESULT expected = S_OK) {
  const auto overlay = test::MakeOverlay({test::MakeBody(soup)});
  InitializeMultiplicities(*overlay, true);
  EXPECT_EQ(QORPolyOverlayExactConformity(*overlay).Run(), S_OK);
  AddNonManifoldElements(*overlay);
  // Clears the numbers that the volume below is weighted with, so that what is measured comes from
  // the extraction alone.
  for (const Triangle& key : OverlayFaceIterator(*overlay))
    SetTriangleFirstWN(overlay->GetFace(key.cellId), key.triangle, 0, 0);
  EXPECT_EQ(ExtractExternalHulls(*overlay, options, nullptr, nullptr), expected);
  return WeightedVolume(*overlay,
                        [](auto* face, int triangle) { return GetTriangleFirstWN(face, triangle, 0); });
}

TEST(ExternalHulls, EncloseTheUnionHoweverTheTrianglesTurn) {
  test::Random random(1);
  for (int run = 0; run < test::Cases(30); ++run) {
    const test::Soup hull = test::RandomHull(random, 4);
    EXPECT_NEAR(VolumeOfHulls(WithTrianglesTurnedAtRandom(hull, random)), test::Volume(hull), 1e-12) << run;
    const test::Soup crossing =
        test::Together({test::Box({0, 0, 0}, {4, 4, 4}), test::Box({1, 2, 3}, {5, 6, 7})});
    const test::Soup turned =
        test::Moved(WithTrianglesTurnedAtRandom(crossing, random), test::RandomMotion(random));
    // Each box holds 64 and they share 3 * 2 * 1 = 6, so the union holds 64 + 64 - 6 = 122. The
    // wider tolerance allows for the rounding of the random motion.
    EXPECT_NEAR(VolumeOfHulls(turned), 122, 1e-9) << run;
  }
}

TEST(ExternalHulls, OfTwoThatTouchOnlyTheLargerStays) {
  // The cubes share only the corner (1, 1, 1). By default the smaller one is dropped and S_FALSE
  // tells so; with the second option set both stay, 1 + 8 = 9, and the result is S_OK.
  const test::Soup touching =
      test::Together({test::Box({0, 0, 0}, {1, 1, 1}), test::Box({1, 1, 1}, {3, 3, 3})});
  EXPECT_NEAR(VolumeOfHulls(touching, {}, S_FALSE), 8, 1e-12);
  EXPECT_NEAR(VolumeOfHulls(touching, {0, true}), 9, 1e-12);
  const test::Soup rodAtCube =
      test::Together({test::Box({0, 0, 0}, {1, 1, 10}), test::Box({1, 1, 10}, {6, 6, 15})});
  EXPECT_NEAR(VolumeOfHulls(rodAtCube, {}, S_FALSE), 125, 1e-10) << "the rod is longer than the cube";
  // Turned by 0.8 about z, the rod of volume 100 has an axis-parallel box of about 70 * 72 * 1,
  // more than the 14 * 14 * 10 of the block. The block of volume 1000 must stay all the same, so
  // the box cannot be the measure.
  const test::Soup slanted =
      test::Moved(test::Together({test::Box({0, 0, 0}, {100, 1, 1}), test::Box({-10, -10, 0}, {0, 0, 10})}),
                  QORMathTransformation(0.8, QORMathLine(QORMathPoint(), QORMathVector(0, 0, 1))));
  EXPECT_NEAR(VolumeOfHulls(slanted, {}, S_FALSE), 1000, 1e-9) << "the box of the rod is larger";
}

TEST(Patches, OfFourAtABarThoseThatTurnAlikeArePaired) {
  // Two sheets that cross along the y-axis; their normals are +z and +x. Two triangles lie in each quadrant.
  const test::Soup sheets{
      {{0, 0, 0},
       {0, 1, 0},
       {1, 0, 0},
       {1, 1, 0},
       {-1, 0, 0},
       {-1, 1, 0},
       {0, 0, 1},
       {0, 1, 1},
       {0, 0, -1},
       {0, 1, -1}},
      {{0, 2, 3}, {0, 3, 1}, {4, 0, 1}, {4, 1, 5}, {0, 1, 7}, {0, 7, 6}, {8, 9, 1}, {8, 1, 0}}};
  const auto overlay = test::MakeOverlay({test::MakeBody(sheets)});
  ASSERT_EQ(AddNonManifoldElements(*overlay), S_OK);
  for (const Triangle& key : OverlayFaceIterator(*overlay))
    SetTriangleFirstWN(overlay->GetFace(key.cellId), key.triangle, 1, 0);
  // Without winding, the bar from point 0 to point 1 ends every patch, because four triangles meet
  // there. With it, the halves x > 0 and z > 0 join, as they run along that bar in opposite
  // directions, and so do the other two halves.
  for (const bool useWinding : {false, true}) {
    TrianglePatchLayerLocal layer(*overlay);
    ASSERT_EQ(CreatePatches(*overlay, CellPredicate(), FacePredicate(), useWinding, layer, true), S_OK);
    EXPECT_EQ(layer.GetNbPatches(), useWinding ? 2u : 4u);
    std::vector<int> patches;
    for (const Triangle& key : OverlayFaceIterator(*overlay)) patches.push_back(layer.GetPatchOf(key));
    EXPECT_EQ(patches,
              useWinding ? std::vector({0, 0, 1, 1, 0, 0, 1, 1}) : std::vector({0, 0, 1, 1, 2, 2, 3, 3}));
    Triangle seed;
    ASSERT_TRUE(layer.GetSeed(1, seed));
    EXPECT_EQ(layer.GetPatchOf(seed), 1);
  }
}

// Ball and box are separate closed shells, so there are two patches although neighbouring
// triangles of the ball may be turned against each other.
TEST(Patches, AreShellsAndTurnOneWayAfterTheyAreReconciled) {
  test::Random random(2);
  const test::Soup ball = test::Sphere({0, 0, 0}, 1, 16);
  const auto overlay =
      test::MakeOverlay(WithTrianglesTurnedAtRandom(ball, random), test::Box({3, 0, 0}, {4, 1, 1}));
  std::shared_ptr<ITrianglesPatches> layer;
  ASSERT_EQ(GetPatchCPMB(*overlay, layer, false), S_OK);
  EXPECT_EQ(layer->GetNbPatches(), 2u);
  std::size_t count = 0;
  layer->Visit(0, [&](const Triangle&) { return ++count ? S_OK : E_FAIL; });
  EXPECT_EQ(count, ball.triangles.size());

  ASSERT_EQ(ReconcileOrientation(*overlay, FacePredicate(), nullptr, nullptr), S_OK);
  const auto ofBall = [](auto* face, int t) {
    return face->operand->index == 0 ? GetTriangleOrientation(face, t) : 0;
  };
  // Reconciling may leave the whole ball facing inwards or outwards, hence the absolute value. A
  // single triangle left the wrong way would change the sum.
  EXPECT_NEAR(std::abs(WeightedVolume(*overlay, ofBall)), test::Volume(ball), 1e-12);
  // Here no operand is filtered out, so the triangles of the box have to count 0, or its volume of
  // 1 would show in the sum.
  const auto jumpOfBall = [](auto* face, int t) { return GetTriangleFirstWN(face, t, 0); };
  EXPECT_NEAR(std::abs(WeightedVolume(*overlay, jumpOfBall)), test::Volume(ball), 1e-12);
}

}  // namespace
