/*
 * Checks which pairs of triangles the search for self-intersections compares, and what it adds to
 * the overlay. Collect builds a tree over operand 1 and searches that operand alone, so both tests
 * pass the body they examine as the second one to MakeOverlay. The result is read from the points
 * and segments that the overlay holds afterwards.
 */
#include "Overlays.h"
#include "PolyHWOSelfIntersectionObserver.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlaySelfIntersections.h"

namespace test {
namespace {

using Observer = Poly::HWO::SelfIntersectionObserver;

HRESULT Collect(QORPolyBodyOverlay& overlay, unsigned mode, bool accept = true) {
  const auto tree = PolyOverlay::BuildOperandBVHTree(overlay, 2, 1);
  return PolyOverlay::CollectSelfIntersections(
      overlay, 1, *tree, [&](const QORBVHNodeConst&, const QORBVHNodeConst&) { return accept; }, mode,
      nullptr, nullptr);
}

TEST(SelfIntersections, OnlyTheTrianglesOfOneFaceOfOneOperandAreCompared) {
  const Soup box = Box({0, 0, 0}, {4, 4, 4}), corner = Box({1, 2, 3}, {5, 6, 7});
  const Soup crossing = Together({box, corner});
  std::vector<int> twoFaces(crossing.triangles.size());
  // The triangles after those of the first box go to face 1, the others keep face 0.
  std::fill(twoFaces.begin() + static_cast<int>(box.triangles.size()), twoFaces.end(), 1);

  // The cubes meet in ten segments, each between its own pair of triangles.
  const auto overlay = MakeOverlay({MakeBody(crossing), MakeBody(crossing)});
  // This has to run before the search that accepts, as both fill the same overlay.
  ASSERT_EQ(Collect(*overlay, Observer::Intersections, /*accept=*/false), S_OK);
  EXPECT_EQ(overlay->GetNbPoints(), 0u);
  ASSERT_EQ(Collect(*overlay, Observer::Intersections), S_OK);
  EXPECT_EQ(overlay->GetNbSegments(), 10u);
  for (const QORPolyOverlaySegment* segment : overlay->Segments())
    for (const QORPolyCosegment& side : segment->side) EXPECT_EQ(side.support->GetOperand()->index, 1);

  // Here the crossing boxes belong to different faces, and operand 0 repeats one of them, so
  // neither kind of pair may yield a point.
  const auto parted = MakeOverlay({MakeBody(box), MakeBody(crossing, twoFaces)});
  ASSERT_EQ(Collect(*parted, Observer::Intersections), S_OK);
  EXPECT_EQ(parted->GetNbPoints(), 0u);
}

TEST(SelfIntersections, TrianglesThatNearlyCoverEachOtherAreJoinedOnRequest) {
  const double tolerance = 0.01;
  Random random(1);
  const Soup sheet = Sheet(10, 10, 10, 10, 0, random);
  // The copy lies 0.005 above the sheet, half of the tolerance: they do not meet, but each vertex
  // has a partner close enough to join.
  const Soup above = Moved(sheet, QORMathTransformation(QORMathVector(0, 0, tolerance / 2)));
  QORPolyBodyOverlayOptions options;
  options.SetOverlayingTolerance(tolerance);
  for (const unsigned mode : {Observer::Intersections, Observer::Clearances}) {
    const auto overlay =
        MakeOverlay({MakeBody(Box({0, 0, 0}, {1, 1, 1})), MakeBody(Together({sheet, above}))}, options);
    ASSERT_EQ(Collect(*overlay, mode), S_OK);
    EXPECT_EQ(overlay->GetNbPoints(), mode == Observer::Clearances ? sheet.points.size() : 0);
  }
}

}  // namespace
}  // namespace test
