/*
 * Checks where a cluster of tips is placed, when exact positions can be had, and how normals at a
 * corner are computed. The first test works on one tetrahedron, whose overlay must switch to exact
 * arithmetic before exact positions are available. The second uses a cube twice, as a mesh with
 * normals and as a body split into sides.
 */
#include <gtest/gtest.h>

#include "Overlays.h"
#include "PolyOverlayTipGeometry.h"
#include "QORPolyExactArithmetic.h"

namespace {

using namespace PolyOverlay;

TEST(TipGeometry, AClusterLiesOnAPointBetweenItsTipsElseOnItsMiddleTip) {
  const auto overlay =
      test::MakeOverlay({test::MakeBody(test::Tetrahedron({0, 0, 0}, {4, 0, 0}, {1, 1, 0}, {0, 0, 9}))});
  QORPolyOverlayFace* face = overlay->GetOperand(0)->faces[0];
  QORPolyOverlayTip* const tips[] = {face->GetOrAddTip(1), face->GetOrAddTip(2), face->GetOrAddTip(3)};
  // The tip at (1, 1, 0) is the nearest to the others, at distances √2 and √10, while those two
  // are 4 apart.
  EXPECT_EQ(GetPositionFromTipsCluster(tips), QORMathPoint(1, 1, 0));
  QORPolyOverlayPoint* point = nullptr;
  ASSERT_EQ(overlay->AddPointOnElements(tips[0], tips[1], point), S_OK);
  point->SetPosition({2, 0, 0});
  EXPECT_EQ(GetPositionFromTipsCluster(tips), QORMathPoint(2, 0, 0));

  HRESULT status = S_OK;
  GetExactPosition(tips[1], &status);
  EXPECT_EQ(status, E_FAIL);
  overlay->SwitchToExactArithmetic();
  EXPECT_EQ(GetExactPosition(tips[1], &status).Get().GetApproximation(), QORMathPoint(4, 0, 0));
  EXPECT_EQ(GetFlooredTolerance(*overlay, false), overlay->GetOptions().GetReclassificationTolerance());
}

TEST(TipGeometry, TheFacesAtACornerWeighAlikeAndATurnedNormalIsRepaired) {
  const test::Soup cube = test::Box({0, 0, 0}, {1, 1, 1});
  const auto mesh = test::MakeMesh(cube, true);
  // At the cube's corner in the origin this normal points inwards, the reverse of what the repair
  // must give.
  mesh->GetVertexNormalLayer()->Set(1, QORMathVector(1, 1, 1).Normalized());
  const auto withNormals = QORPolyBody::New();
  withNormals->MakeFace(mesh.get());
  const auto overlay = test::MakeOverlay({withNormals, test::MakeBody(cube, test::SidesOfBox(cube))});
  ASSERT_EQ(cube.points[0], QORMathPoint());
  const QORMathVector outwards = QORMathVector(-1, -1, -1).Normalized();

  QORMathVector normal;
  QORPolyOverlayFace* face = overlay->GetOperand(0)->faces[0];
  ASSERT_EQ(RepairFaceNormals(face), S_OK);
  face->normals->Get(1, normal);
  EXPECT_LT((normal - outwards).Norm(), 1e-15);
  ASSERT_EQ(ComputeMeshVertexNormal(1, *mesh, *mesh->GetVertexNormalLayer()), S_OK);
  mesh->GetVertexNormalLayer()->Get(1, normal);
  EXPECT_LT((normal - outwards).Norm(), 1e-15);

  for (const QORPolyOverlayVertex* corner : overlay->GetOperand(1)->vertices) {
    ComputeTipNormal(normal, *overlay, Tip(corner, 0));
    // Counting one of the three sides twice would give (2, 1, 1) against (1, 1, 1), a cosine of
    // 0.943, and fail this bound.
    EXPECT_GT(normal * (corner->position - QORMathPoint(0.5, 0.5, 0.5)).Normalized(), 0.98);
  }
}

}  // namespace
