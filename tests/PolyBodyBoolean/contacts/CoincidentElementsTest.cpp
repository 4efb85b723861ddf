/*
 * Checks how contacts between elements that lie on one another are completed. The tests built on
 * Flags join bars or tips by hand, call one function that must derive the remaining segments or
 * patches, and compare their number with the pairs that coincide. The last test deletes a face
 * before the tips are optimized, and asks only for success.
 */
#include "Overlays.h"
#include "PolyOverlayCoincidentElements.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayTipClusters.h"
#include "QORPolyOverlayOperandEditor.h"

namespace test {
namespace {

using PolyOverlay::CompleteTriangleFromClusterOfBars;
using PolyOverlay::IntersectCoincidentTriangles;
using PolyOverlay::MakeBarsCoincident;

/// A body of one triangle that begins with the bar from (0, 0, 0) to (4, 0, 0), or with its reverse.
Soup Flag(const QORMathPoint& apex, bool reversed) {
  const QORMathPoint a(0, 0, 0), b(4, 0, 0);
  return {{reversed ? b : a, reversed ? a : b, apex}, {{0, 1, 2}}};
}

// Keeps, for the operand made from each soup, its triangle and the bar between that triangle's
// first two corners, under the index of the soup. The pointers lead to elements of the overlay, so
// they are of use only as long as it lives.
struct Flags {
  explicit Flags(const std::vector<Soup>& soups) {
    std::vector<zul::SharedPtr<QORPolyBody>> bodies;
    for (const Soup& soup : soups) bodies.push_back(MakeBody(soup));
    overlay = MakeOverlay(bodies);
    for (const QORPolyOverlayOperand* const operand : overlay->GetOperands()) {
      AddAllElements(*operand);
      QORPolyOverlayFace* const face = *operand->faces.begin();
      // Triangles of a face are numbered from 1, and each soup here has just one.
      triangles.push_back(face->GetTriangle(1));
      bars.push_back(face->GetBar(triangles.back()->vertex[0], triangles.back()->vertex[1]));
    }
  }

  OverlayPtr overlay;
  std::vector<QORPolyOverlayTriangle*> triangles;
  std::vector<QORPolyOverlayBar*> bars;
};

TEST(CoincidentElements, BarsOfAClusterShareAllContacts) {
  // The fourth triangle holds the line of the bars in its inside.
  Flags flags({Flag({0, 3, 0}, false),
               Flag({0, 0, 3}, true),
               Flag({0, -3, 0}, false),
               {{{-9, -9, 9}, {9, -9, 9}, {0, 9, -9}}, {{0, 1, 2}}}});
  QORPolyBodyOverlay& overlay = *flags.overlay;
  QORPolyOverlayBar *const first = flags.bars[0], *const second = flags.bars[1], *const third = flags.bars[2];
  QORPolyOverlayTriangle* const across = flags.triangles[3];

  QORPolyOverlaySegment* segment = nullptr;
  std::vector<QORPolyOverlayBar*> cluster;
  ASSERT_EQ(MakeBarsCoincident(overlay, first, second, segment, &cluster), S_OK);
  EXPECT_EQ(cluster, (std::vector{first, second}));
  EXPECT_EQ(overlay.GetNbSegments(), 1u);
  // The second bar is reversed, so its first tip lies on the last tip of the first bar. Each end
  // of the segment must join the tips that share a place, not those of equal index.
  for (const QORPolyOverlayPoint* const end : {segment->begin, segment->end})
    EXPECT_EQ(end->side[0].support->AsTip()->position, end->side[1].support->AsTip()->position);

  // At y = 0 the fourth triangle spans x = -4.5 to 4.5, so both ends of the bar, at 0 and 4, fall
  // inside it. It has no corners there; each point therefore joins a tip to a projected place on
  // the triangle.
  QORPolyOverlayPoint* ends[2];
  for (const int i : {0, 1}) {
    QORPolyOverlayPoint prototype;
    prototype.side[0].SetSupport(second->GetTip(i));
    prototype.side[1].SetSupport(across);
    prototype.side[1].ProjectOnSupport(second->end[i]);
    ASSERT_EQ(overlay.AddPoint(prototype, ends[i]), S_OK);
  }
  ASSERT_EQ(overlay.AddSegmentOnElements(second, across, ends[0], ends[1], segment), S_OK);

  // Only the second bar was given a segment with the triangle by hand, and the third is now joined
  // to the first. The call has to carry these contacts through the whole cluster.
  ASSERT_EQ(MakeBarsCoincident(overlay, third, first, segment, &cluster), S_OK);
  EXPECT_EQ(cluster, (std::vector{third, first, second}));
  // Three bars make 3 pairs, and each bar has a segment with the triangle: 3 + 3 = 6.
  EXPECT_EQ(overlay.GetNbSegments(), 6u);
  for (const QORPolyOverlayBar* const bar : cluster) {
    EXPECT_TRUE(PolyOverlay::FindLinkingContact(bar, across));
    for (const QORPolyOverlayBar* const other : cluster)
      EXPECT_EQ(PolyOverlay::FindLinkingContact(bar, other) != nullptr, bar != other);
  }
  EXPECT_TRUE(IsConsistent(overlay));
  EXPECT_LT(MakeBarsCoincident(overlay, first, nullptr, segment), 0);
}

TEST(CoincidentElements, EqualTrianglesAreJoinedOnceAPair) {
  const QORMathPoint apex(1, 3, 0);
  // The fourth triangle lies in the plane of the others and inside them, but shares only two
  // corners with them.
  Flags flags({Flag(apex, false), Flag(apex, true), Flag(apex, false), Flag({1, 2, 0}, false)});
  QORPolyBodyOverlay& overlay = *flags.overlay;
  QORPolyOverlaySegment* segment = nullptr;
  for (const int i : {1, 2, 3})
    ASSERT_EQ(MakeBarsCoincident(overlay, flags.bars[0], flags.bars[i], segment), S_OK);
  const auto apexOf = [&](int i) {
    return flags.triangles[i]->GetFace()->GetTip(flags.triangles[i]->vertex[2]);
  };
  QORPolyOverlayPoint* point = nullptr;
  for (const auto& [i, j] : {std::pair(0, 1), std::pair(1, 2), std::pair(0, 2)})
    ASSERT_EQ(overlay.AddPointOnElements(apexOf(i), apexOf(j), point), S_OK);

  IntersectCoincidentTriangles(overlay, flags.triangles);
  // The equal triangles form the pairs 0-1, 1-2 and 0-2, with one patch each.
  EXPECT_EQ(overlay.GetNbPatches(), 3u);
  for (const QORPolyOverlayPatch* const patch : overlay.Patches())
    for (const QORPolyCopatch& side : patch->side) EXPECT_NE(side.support, flags.triangles[3]);
  EXPECT_TRUE(IsConsistent(overlay));
}

TEST(CoincidentElements, TrianglesFollowFromThePointsAtTheirCorners) {
  const Soup flag = Flag({1, 3, 0}, false);
  Flags flags({flag, flag, Flag({1, 2, 0}, false)});
  QORPolyBodyOverlay& overlay = *flags.overlay;
  QORPolyOverlayPoint* point = nullptr;
  const auto tipOf = [&](int i, int corner) {
    return flags.triangles[i]->GetFace()->GetTip(flags.triangles[i]->vertex[corner]);
  };
  for (int corner = 0; corner < 3; ++corner)
    ASSERT_EQ(overlay.AddPointOnElements(tipOf(0, corner), tipOf(1, corner), point), S_OK);
  for (int corner = 0; corner < 2; ++corner)
    ASSERT_EQ(overlay.AddPointOnElements(tipOf(0, corner), tipOf(2, corner), point), S_OK);

  // So far there are points but no segments, and without implicit segments no triangle can be
  // completed.
  ASSERT_GE(CompleteTriangleFromClusterOfBars(overlay, /*addImplicitSegments=*/false), S_OK);
  EXPECT_EQ(overlay.GetNbPatches(), 0u);
  ASSERT_GE(CompleteTriangleFromClusterOfBars(overlay, /*addImplicitSegments=*/true), S_OK);
  // Triangles 0 and 1 share three bars, 0 and 2 share one, which makes 3 + 1 = 4 segments. Only
  // the first pair has all its bars joined and gets a patch.
  EXPECT_EQ(overlay.GetNbSegments(), 4u);
  ASSERT_EQ(overlay.GetNbPatches(), 1u);
  for (const QORPolyOverlayPatch* const patch : overlay.Patches())
    for (const QORPolyCopatch& side : patch->side) EXPECT_NE(side.support, flags.triangles[2]);
}

TEST(TipClusters, AnEdgeWithoutFacesIsPassedOver) {
  // The two triangles are faces of their own that meet in vertex 0 alone, so one can be deleted
  // while the other still uses that corner.
  const Soup bow = {{{0, 0, 0}, {4, 0, 0}, {0, 4, 0}, {-4, 0, 0}, {0, -4, 0}}, {{0, 1, 2}, {0, 3, 4}}};
  const OverlayPtr overlay = MakeOverlay({MakeBody(bow, {0, 1}), MakeBody(Flag({1, 3, 0}, false))});
  const QORPolyOverlayOperand& operand = *overlay->GetOperand(0);
  AddAllElements(operand);
  QORPolyOverlayCell* face = *operand.faces.begin();
  ASSERT_TRUE(SUCCEEDED(QORPolyOverlayOperandEditor::DeleteCell(face, false)));
  EXPECT_TRUE(SUCCEEDED(PolyOverlay::OptimizeTipCluster(*overlay, overlay->Tips().ToVector())));
}

}  // namespace
}  // namespace test
