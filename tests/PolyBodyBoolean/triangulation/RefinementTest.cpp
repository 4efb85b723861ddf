/*
 * Checks the operations that refine and simplify the mesh of an overlay: Delaunay refinement,
 * collapsing of short bars and splitting of a bar at its middle. Each test builds an overlay from
 * a small solid, runs one operation on it and reads the changed mesh back as a welded soup or
 * through iterators. What must survive is a closed surface with nearly the same volume, and an
 * overlay whose elements still agree with its meshes.
 */
#include <optional>

#include "Overlays.h"
#include "PolyOverlayCollapseOperator.h"
#include "PolyOverlayContactTriangleRefiner.h"
#include "PolyOverlayDelaunayRefiner.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTipFaceCellIterator.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "QORPolyTriangleUtil.h"
#include "QORPolyVertexMarkLayer.h"

namespace test {
namespace {

using PolyOverlay::TriangleAnalysis;

// Collects the keys up front, so that an operation that changes the triangles does not disturb the
// iteration. The set has to be taken anew afterwards.
PolyOverlay::KeySet<PolyOverlay::Triangle> GetTriangles(const QORPolyBodyOverlay& overlay) {
  PolyOverlay::KeySet<PolyOverlay::Triangle> keys;
  for (const PolyOverlay::Triangle& key : PolyOverlay::OverlayFaceIterator(overlay)) keys.Insert(key);
  return keys;
}

// Equal points are joined, so that triangles of different faces share corners and the result can
// be tested for being manifold.
Soup SoupOf(const OverlayPtr& overlay) { return Welded(ToSoup(*overlay->GetOperand(0)->editable)); }

TEST(DelaunayRefiner, LeavesNoBadTriangleAndTheSameSolid) {
  constexpr double WorstAspect = 20;
  const Soup bar = Box({0, 0, 0}, {16, 1, 2});
  const OverlayPtr overlay = MakeOverlay({MakeBody(bar, SidesOfBox(bar), true)});
  PolyOverlay::DelaunayRefiner refiner(*overlay);
  // Only triangles beyond the limit get their aspect as cost. The others get -1, which marks them
  // as good enough.
  const auto getCost = [&](const PolyOverlay::Triangle&, const TriangleAnalysis& analysis) {
    const double aspect = PolyOverlay::DelaunayRefiner::GetAspectCost(analysis);
    return aspect > WorstAspect ? aspect : -1;
  };
  refiner.SetCostFunction(getCost);
  refiner.Run(GetTriangles(*overlay), 20);
  double worst = 0;
  // These are the triangles after the run, so the ones that were created on the way are measured
  // too.
  for (const PolyOverlay::Triangle& key : GetTriangles(*overlay)) {
    const std::optional<TriangleAnalysis> analysis = refiner.AnalyseTriangle(key);
    ASSERT_TRUE(analysis);
    worst = std::max(worst, PolyOverlay::DelaunayRefiner::GetAspectCost(*analysis));
  }
  EXPECT_LE(worst, WorstAspect);
  const Soup refined = SoupOf(overlay);
  EXPECT_TRUE(IsManifold(refined));
  EXPECT_NEAR(Volume(refined), 32, 1e-12);
  // The box measures 16 * 1 * 2, so its volume is 32 and its sides have the areas 16, 32 and 2,
  // twice each. The limit on the count below keeps the refiner from simply splitting on and on.
  EXPECT_NEAR(Area(refined), 2 * (16 + 32 + 2), 1e-12);
  EXPECT_LT(refined.triangles.size(), 200u);
  EXPECT_TRUE(IsConsistent(*overlay));
}

/// The long side of the thin triangle is a shallow ridge, so no flip there keeps the surface just as it is.
TEST(DelaunayRefiner, LeavesNoThinTriangleAtARidgeLowerThanTheTolerance) {
  // The triangle of the points 0, 4 and 1 has a base of 20 and only this height. The roof falls by
  // 1 over 5 beside it, so a flip across the long side moves the surface a little, which the
  // tolerance of 0.1 permits.
  constexpr double Thickness = 5e-4;
  const Soup roof = {
      {{-10, 0, 0}, {10, 0, 0}, {0, 5, -1}, {0, -5, -1}, {0, -Thickness, 0}, {0, 0, -5}},
      {{0, 1, 2}, {0, 4, 1}, {0, 3, 4}, {3, 1, 4}, {0, 2, 5}, {2, 1, 5}, {1, 3, 5}, {3, 0, 5}}};
  QORPolyBodyOverlayOptions options;
  options.SetDoTolerant(true);
  options.SetOverlayingTolerance(0.1);
  const OverlayPtr overlay = MakeOverlay({MakeBody(roof, std::vector<int>(8, 0), true)}, options);
  PolyOverlay::DelaunayRefiner refiner(*overlay);
  refiner.SetCostFunction([](const PolyOverlay::Triangle&, const TriangleAnalysis& analysis) {
    constexpr double WorstAspect = 1e6;
    const double aspect = PolyOverlay::DelaunayRefiner::GetAspectCost(analysis);
    return aspect > WorstAspect ? aspect : -1;
  });
  refiner.Run(GetTriangles(*overlay), 10);
  const Soup refined = SoupOf(overlay);
  EXPECT_TRUE(IsManifold(refined));
  // The surface may shift by about the height of the thin triangle, so the volume may change by
  // that height times the area.
  EXPECT_NEAR(Volume(refined), Volume(roof), Thickness * Area(roof));
  for (std::size_t t = 0; t < refined.triangles.size(); ++t) {
    int side = 0;
    EXPECT_GT(QORPolyTriangleUtil::GetTriangleSqThickness(refined.Corner(t, 0), refined.Corner(t, 1),
                                                          refined.Corner(t, 2), side),
              Thickness * Thickness);
  }
}

TEST(CollapseOperator, TakesShortBarsButClosesNoTube) {
  // The length limit is passed on as a square. All bars of the mesh are offered, the long ones
  // too, so it is the operator that has to choose.
  const auto collapse = [](const Soup& soup, double length) {
    const OverlayPtr overlay = MakeOverlay({MakeBody(soup, FacesByDirection(soup), true)});
    PolyOverlay::KeySet<PolyOverlay::Bar> bars;
    for (const PolyOverlay::Triangle& key : GetTriangles(*overlay)) {
      int corners[3];
      QORPolyOverlayFace* const face = overlay->GetFace(key.cellId);
      face->mesh->GetTriangle(key.triangle, corners);
      for (int i = 0; i < 3; ++i)
        bars.Insert(PolyOverlay::MakeBarKey(face, corners[i], corners[(i + 1) % 3]));
    }
    PolyOverlay::CollapseOperator(*overlay, true, length * length).Run(bars);
    EXPECT_TRUE(IsConsistent(*overlay));
    return SoupOf(overlay);
  };
  // Each of these has one corner beside another one.
  Soup ball = Sphere({0, 0, 0}, 1, 8);
  // Moves one corner to about 2.2e-4 from its neighbour, far below the limit of 1e-2. Each such
  // bar takes its two triangles with it, so the three collapses remove 6.
  for (const int triangle : {10, 200, 400}) {
    const auto& corners = ball.triangles[triangle];
    ball.points[corners[0]] = ball.points[corners[1]] + QORMathVector(1e-4, 2e-4, 0);
  }
  const Soup collapsed = collapse(ball, 1e-2);
  EXPECT_TRUE(IsManifold(collapsed));
  EXPECT_EQ(collapsed.triangles.size(), ball.triangles.size() - 6);
  EXPECT_NEAR(Volume(collapsed), Volume(ball), 1e-3);

  // The bars around the tube are about 1.7e-3 long and so below the limit, but they form a ring of
  // three that bounds no triangle. Collapsing one would pinch the tube shut, so the count must not
  // change.
  const Soup tube = Torus({0, 0, 0}, 1, 1e-3, 12, 3);
  EXPECT_EQ(collapse(tube, 1e-2).triangles.size(), tube.triangles.size());
}

TEST(SplitBarAtMidpoint, ReachesBothFacesAtAnEdge) {
  const Soup box = Box({0, 0, 0}, {2, 2, 2});
  const OverlayPtr overlay = MakeOverlay({MakeBody(box, SidesOfBox(box), true)});
  QORPolyOverlayEdge* const edge = overlay->GetOperand(0)->edges[0];
  // The bar spans the whole edge of length 2, from its first vertex to its last, so the new tip
  // lies at distance 1 and comes after the start.
  QORPolyOverlayBar* const bar =
      edge->GetOrAddBar(edge->curve->GetFirstVertex(), edge->curve->GetLastVertex());
  QORPolyOverlayTip *const start = bar->GetTip(0), *middle = nullptr;
  ASSERT_EQ(PolyOverlay::SplitBarAtMidpoint(bar, middle), S_OK);
  EXPECT_EQ(middle->position.DistanceTo(start->position), 1);
  // The bar had one triangle in each of the two faces, and the split halves both.
  EXPECT_EQ(PolyOverlay::TipTriangleIterator(middle).size(), 4u);
  EXPECT_EQ(PolyOverlay::CompareAlongEdge(edge, middle, start), 1);
  EXPECT_TRUE(IsConsistent(*overlay));

  for (const bool isMarked : {true, false}) {
    ASSERT_EQ(PolyOverlay::SetTipVertexMark(start, isMarked), S_OK);
    int nbMarked = 0;
    // A corner of the box belongs to three faces, each with a vertex of its own in its own mesh.
    // Marking the tip has to reach all three, and so has taking the mark away.
    for (const PolyOverlay::FaceVertex& place : PolyOverlay::TipFaceCellIterator(start))
      nbMarked += QORPolyVertexMarkLayer::IsVertexMarked(*place.face->mesh, place.vertex);
    EXPECT_EQ(nbMarked, isMarked ? 3 : 0);
  }
}

}  // namespace
}  // namespace test
