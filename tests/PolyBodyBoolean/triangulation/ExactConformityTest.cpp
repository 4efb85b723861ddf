/*
 * Checks that the exact conformity stage cuts operands until their triangles meet only in common
 * corners, without changing their shape. The check does not rely on the stage itself: it reads all
 * triangles with their exact corners and clusters, and looks for edges that meet another triangle
 * elsewhere. Random boxes cover the general case. The other tests look at the observer, doubled
 * triangles, operands tied beforehand, normals of new vertices and the mode that cuts coplanar
 * faces only at borders.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "Measures.h"
#include "Overlays.h"
#include "PolyOverlayConsistency.h"
#include "PolyOverlayExactVertexCache.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentMerge.h"
#include "PolyOverlayPredicates.h"
#include "PolyOverlayTriangleState.h"
#include "QORBVHTree.h"
#include "QORPolyMeshNormalComputer.h"
#include "QORPolyOverlayExactConformity.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace {

using namespace PolyOverlay;
using Handle = QORPolyOverlayExactPoint;

// A triangle as the conflict check needs it: exact corners for the predicates, the reference tip
// of each corner to tell whether two corners are tied, and a box from the rounded positions that
// rules out distant pairs cheaply.
struct ExactTriangle {
  Handle corners[3];
  Tip clusters[3];
  QORMathBox box;
};

std::vector<ExactTriangle> ReadTriangles(const QORPolyBodyOverlay& overlay) {
  std::vector<ExactTriangle> triangles;
  for (const Triangle& key : OverlayFaceIterator(overlay)) {
    ExactTriangle& triangle = triangles.emplace_back();
    int vertices[3];
    QORMathPoint p[3];
    GetTriangleVerticesAndPositions(overlay, key, vertices, p);
    GetTriangleReferenceTipHandles(overlay, key, triangle.clusters);
    for (int k = 0; k < 3; ++k)
      overlay.GetFace(key.cellId)->exact->GetExactPosition(vertices[k], triangle.corners[k]);
    triangle.box = QORMathBox(p[0], p[1], p[2]);
  }
  return triangles;
}

/// Returns true if the edge from corner k of a meets b anywhere but in corners of the same cluster.
bool IsEdgeInConflict(const ExactTriangle& a, int k, const ExactTriangle& b) {
  const Handle &p = a.corners[k], &q = a.corners[(k + 1) % 3], *t = b.corners;
  int turn = 0;
  // The triangle is projected along an axis, which may reverse its sense. Multiplying by the turn
  // makes a side that is not negative for all three edges mean inside or on the border.
  const unsigned axis = ImplicitFindProjectionOrientation(t[0], t[1], t[2], &turn);
  const auto sideOfEdge = [&](int e, const Handle& x) {
    return turn * ImplicitProjectedOrientation(t[e], t[(e + 1) % 3], x, axis);
  };
  const int sideOfP = ImplicitOrientation3D(t[0], t[1], t[2], p),
            sideOfQ = ImplicitOrientation3D(t[0], t[1], t[2], q);
  // The start of the edge lies in b, border included, and is not tied to a corner of b. The end
  // needs no test here, because it is the start of the next edge of a.
  if (sideOfP == 0 && sideOfEdge(0, p) >= 0 && sideOfEdge(1, p) >= 0 && sideOfEdge(2, p) >= 0 &&
      std::find(b.clusters, b.clusters + 3, a.clusters[k]) == b.clusters + 3)
    return true;
  // Notes which signs occur among the three edges of b as seen along the line from p to q, at
  // index 0, 1 or 2 for -1, 0 or 1.
  bool hasSide[3] = {};
  for (int e = 0; e < 3; ++e) {
    const Handle &r = t[e], &s = t[(e + 1) % 3];
    hasSide[1 + ImplicitOrientation3D(p, q, r, s)] = true;
    // Within one plane the two edges cross only if each has its ends strictly on both sides of the
    // other. A corner that merely touches is left to the test above, for this edge or with a and b
    // exchanged.
    if (sideOfP == 0 && sideOfQ == 0 && sideOfEdge(e, p) * sideOfEdge(e, q) < 0 &&
        ImplicitProjectedOrientation(p, q, r, axis) * ImplicitProjectedOrientation(p, q, s, axis) < 0)
      return true;
  }
  // The edge passes through the plane of b, and does so within b unless both signs occur. Signs 1,
  // 1, 0 mean that it meets the border, which is a conflict too; 1, -1, 1 mean that it passes
  // beside b.
  return sideOfP * sideOfQ < 0 && !(hasSide[0] && hasSide[2]);
}

// Takes each pair in both orders, since the check tries only the edges of the first triangle
// against the second. One crossing can thus be counted several times, and only the difference
// between zero and more has a meaning.
int CountConflicts(const QORPolyBodyOverlay& overlay) {
  const std::vector<ExactTriangle> triangles = ReadTriangles(overlay);
  int count = 0;
  for (const ExactTriangle& a : triangles)
    for (const ExactTriangle& b : triangles)
      for (int k = 0; k < 3 && &a != &b && a.box.IsIntersecting(b.box); ++k)
        count += IsEdgeInConflict(a, k, b);
  return count;
}

// Corners are whole numbers from 0 to 4, so two such boxes often share planes, edges or corners,
// which are the hard cases for cutting.
test::Soup RandomGridBox(test::Random& random) {
  QORMathPoint low, high;
  for (int axis = 0; axis < 3; ++axis) {
    low[axis] = test::UniformInt(random, 0, 2);
    high[axis] = low[axis] + test::UniformInt(random, 1, 2);
  }
  return test::Box(low, high);
}

TEST(ExactConformity, LeavesNoCrossingAndKeepsTheShapeOfEveryOperand) {
  test::Random random(1);
  // Of four runs one has two boxes on the grid, one has three, one turns the second box out of the
  // grid, and one moves all boxes alike, so that common planes remain only up to rounding.
  for (int run = 0; run < test::Cases(48); ++run) {
    std::vector<test::Soup> soups = {RandomGridBox(random), RandomGridBox(random)};
    if (run % 4 == 1) soups.push_back(RandomGridBox(random));
    if (run % 4 == 2) soups[1] = test::Moved(soups[1], test::RandomMotion(random));
    // The motion is drawn in every run but applied only in each fourth.
    if (const auto motion = test::RandomMotion(random); run % 4 == 3)
      for (test::Soup& soup : soups) soup = test::Moved(soup, motion);
    std::vector<zul::SharedPtr<QORPolyBody>> bodies;
    for (const test::Soup& soup : soups)
      bodies.push_back(run % 3 ? test::MakeBody(soup, test::FacesByDirection(soup), true)
                               : test::MakeBody(soup));
    const auto overlay = test::MakeOverlay(bodies);

    ASSERT_EQ(QORPolyOverlayExactConformity(*overlay).Run(), S_OK) << run;
    std::ostringstream report;
    ASSERT_TRUE(CheckBookkeeping(*overlay, report)) << report.str();
    ASSERT_TRUE(overlay->AreAllPointsConformal());
    ASSERT_EQ(CountConflicts(*overlay), 0) << run;
    for (std::size_t i = 0; i < soups.size(); ++i) {
      const test::Soup cut = test::ToSoup(*overlay->GetOperand(static_cast<int>(i))->editable);
      // Cutting may split triangles but not move the surface, so area and volume have to stay, for
      // each operand by itself.
      EXPECT_NEAR(test::Area(cut), test::Area(soups[i]), 1e-12) << run;
      EXPECT_NEAR(test::Volume(cut), test::Volume(soups[i]), 1e-12) << run;
    }
  }
}

TEST(ExactConformity, TwoShiftedCubesGetTenTiedVerticesAndTheObserverHearsOfThem) {
  struct Counter : QORPolyOverlayExactConformity::Observer {
    // Counts the tips in the clusters, not the clusters: a point tied between both cubes counts
    // twice, once for the surface of each.
    void ReactToMergedTips(int, const KeySet<QORPolyOverlayTip*>& tips) override { nbTips += tips.Size(); }
    void ReactToNewTriangle(const QORPolyOverlayCell&, int, int, int) override { ++nbPieces; }
    int nbTips = 0, nbPieces = 0;
  };
  const auto overlay = test::MakeOverlay(
      {test::MakeBody(test::Box({0, 0, 0}, {4, 4, 4})), test::MakeBody(test::Box({1, 2, 3}, {5, 6, 7}))});
  const auto counter = std::make_shared<Counter>();
  QORPolyOverlayExactConformity conformity(*overlay);
  conformity.AddObserver(counter);
  conformity.SetOperandFilter([](int a, int b) { return a != b; });
  zul::SharedPtr<QORBVHTree> first, second;
  ASSERT_EQ(conformity.Run(first, second), S_OK);
  EXPECT_TRUE(first && second);
  // Each new vertex of a closed surface adds two triangles.
  EXPECT_EQ(OverlayFaceIterator(*overlay).size(), 24u + 2 * counter->nbTips);
  // A cut triangle is replaced, so more pieces are made than the total grows by. A triangle split
  // in three gives 3 pieces but only 2 more triangles.
  EXPECT_GT(counter->nbPieces, 2 * counter->nbTips);
  EXPECT_EQ(CountConflicts(*overlay), 0);
}

TEST(ExactConformity, TrianglesOnTheSameVerticesBecomeOneThatCountsTwice) {
  const test::Soup cube = test::Box({0, 0, 0}, {1, 1, 1});
  const auto overlay = test::MakeOverlay({test::MakeBody(test::Welded(test::Together({cube, cube})))});
  ASSERT_EQ(QORPolyOverlayExactConformity(*overlay).Run(), S_OK);
  const std::vector<Triangle> triangles = OverlayFaceIterator(*overlay);
  // The two cubes have 24 triangles on the same 8 vertices after welding. Each pair becomes one
  // triangle whose winding number is 2.
  EXPECT_EQ(triangles.size(), 12u);
  for (const Triangle& key : triangles) EXPECT_EQ(GetTriangleFirstWNOfOwnOperand(*overlay, key), 2);
}

TEST(ExactConformity, OperandsThatAreTiedAlreadyAreCutAlikeAndKeepTheirDirections) {
  const test::Soup cube = test::Box({0, 0, 0}, {4, 4, 4});
  const auto overlay = test::MakeOverlay({test::MakeBody(cube), test::MakeBody(test::Reversed(cube)),
                                          test::MakeBody(test::Box({1, 2, 3}, {5, 6, 7}))});
  std::vector<QORPolyOverlayTip*> tips;
  // Ties each corner of the cube to the same corner of its reversed copy. The vertices of these
  // meshes are numbered from 1.
  for (int vertex = 1; vertex <= 8; ++vertex) {
    for (int operand : {0, 1}) tips.push_back(overlay->GetOperand(operand)->faces[0]->GetOrAddTip(vertex));
    ASSERT_GE(MergePermanentCluster(*overlay, tips.end()[-2], tips.back()), 0);
  }
  ASSERT_GE(AddImplicitElementsOnTips(*overlay, tips), 0);
  QORPolyOverlayExactConformity conformity(*overlay);
  // Operand 1 is in no accepted pair, so it can get its cuts only through its ties with operand 0.
  conformity.SetOperandFilter([](int a, int b) { return a != 1 && b != 1; });
  ASSERT_EQ(conformity.Run(), S_OK);
  EXPECT_EQ(CountConflicts(*overlay), 0);
  // The volume is -4 * 4 * 4, so the copy still has its reversed direction after being cut along
  // with operand 0.
  EXPECT_NEAR(test::Volume(test::ToSoup(*overlay->GetOperand(1)->editable)), -64, 1e-12);
  EXPECT_EQ(overlay->GetNbPatches(), OperandFaceCellIterator(overlay->GetOperand(1)).size());
}

TEST(ExactConformity, NewVerticesGetNormalsOfUnitLength) {
  std::vector<zul::SharedPtr<QORPolyBody>> balls;
  // The centres are about 0.9 apart and the radius is 1, so the balls cut each other and get new
  // vertices.
  for (const int i : {0, 1}) {
    const auto mesh = test::MakeMesh(test::Sphere({0.9 * i, 0.01 * i, 0.02 * i}, 1, 4), true);
    QORPolyMeshNormalComputer::ComputeVertexNormals(*mesh);
    balls.emplace_back(QORPolyBody::New())->MakeFace(mesh.get());
  }
  const auto overlay = test::MakeOverlay(balls);
  ASSERT_EQ(QORPolyOverlayExactConformity(*overlay).Run(), S_OK);
  ASSERT_GT(overlay->GetNbPoints(), 0u);
  for (const Tip& tip : OverlayTipIterator(*overlay)) {
    QORMathVector normal;
    ASSERT_EQ(overlay->GetFace(tip.cellId)->normals->Get(tip.vertex, normal), S_OK);
    // The mean of two different unit vectors is shorter than 1, so a normal that is only
    // interpolated would fail here.
    ASSERT_NEAR(normal.Norm(), 1, 1e-6);
  }
}

TEST(ExactConformity, InBorderModeFacesOfOnePlaneAreCutOnlyWhereTheirOverlapEnds) {
  std::size_t nbTriangles[2];
  for (const bool bordersOnly : {false, true}) {
    // Seeded anew for each mode, so that both cut the same sheets and their numbers of triangles
    // can be compared.
    test::Random random(2);
    const test::Soup fine =
        test::Moved(test::Sheet(4, 4, 5, 5, 0, random), QORMathTransformation(QORMathVector(1, 1.1, 0)));
    const auto overlay =
        test::MakeOverlay({test::MakeBody(test::Sheet(6, 6, 3, 3, 0, random)), test::MakeBody(fine)});
    QORPolyOverlayExactConformity conformity(*overlay);
    conformity.SetCoplanarConstraintMode(bordersOnly);
    ASSERT_EQ(conformity.Run(), S_OK);
    nbTriangles[bordersOnly] = OverlayFaceIterator(*overlay).size();
    // In border mode the bars of the two sheets still cross inside the overlap, so conflicts must
    // be left; in the other mode there must be none.
    EXPECT_EQ(CountConflicts(*overlay) == 0, !bordersOnly);
  }
  EXPECT_LT(nbTriangles[1], nbTriangles[0]);
}

}  // namespace
