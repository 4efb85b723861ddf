
/*
 * Checks that points between tips gather them into clusters, that a position is computed once for
 * a cluster, and that tips of one cluster on the same bar or triangle are fused. The fixture lays
 * two equal spheres over each other and gives them one manager. A test activates the manager,
 * joins tips, and then reads the clusters or lets ProcessPending act on them. Before another round
 * on the same overlay the manager is deactivated and what was added is removed.
 */
#include "Overlays.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayCoordinates.h"
#include "PolyOverlayPositionClusterSave.h"
#include "PolyOverlayTipPoints.h"
#include "PolyOverlayTriangleQueries.h"

namespace test {
namespace {

class ClusterManager : public testing::Test {
 protected:
  ClusterManager() {
    for (const QORPolyOverlayOperand* const operand : overlay->GetOperands()) AddAllElements(*operand);
    tips = overlay->Tips().ToVector();
  }

  void Join(QORPolyOverlayTip* a, QORPolyOverlayTip* b) {
    QORPolyOverlayPoint* point = nullptr;
    overlay->AddPointOnElements(a, b, point);
  }

  QORPolyOverlayTip* PutTip(QORPolyOverlayElement* host, const std::array<double, 3>& weights) {
    QORPolyOverlayTip* tip = nullptr;
    QORPolyOverlayPoint* link = nullptr;
    // The same weights place the tip and describe its link, so the two agree. On a bar the third
    // weight is 0.
    overlay->AddTip(QORPolyOverlayTip(host->cell, PolyOverlay::WeightedVertexSum(host, weights.data())), tip);
    PolyOverlay::AddPointOnElement(*overlay, tip, host, true, weights.data(), link);
    return tip;
  }

  // Members are built in this order: the manager needs the overlay, and tips is filled only after
  // the constructor has added the elements.
  const OverlayPtr overlay = MakeOverlay(Sphere({0, 0, 0}, 1, 2), Sphere({0, 0, 0}, 1, 2));
  const std::shared_ptr<QORPolyOverlayClusterManager> manager =
      std::make_shared<QORPolyOverlayClusterManager>(*overlay, true);
  std::vector<QORPolyOverlayTip*> tips;
};

TEST_F(ClusterManager, ClustersAreTheConnectedGroupsWheneverThePointsCome) {
  Random random(1);
  for (int round = 0; round < Cases(200); ++round) {
    const int nbPoints = 20, activation = UniformInt(random, 0, nbPoints - 1);
    for (int i = 0; i < nbPoints; ++i) {
      // Activate has to find the points made before this moment, while later ones must be taken in
      // as they come.
      if (i == activation) manager->Activate(false);
      QORPolyOverlayTip* const first = tips[random() % tips.size()];
      Join(first, tips[random() % tips.size()]);
    }
    for (QORPolyOverlayTip* const tip : tips) {
      PolyOverlay::KeySet<QORPolyOverlayTip*> group;
      group.Insert(tip);
      PolyOverlay::ExpandTipClusterByContacts(group);
      const PolyOverlay::TrackedTips cluster = manager->GetTrackedElements(tip);
      // Only groups of three or more are tracked, yet Contains has to be right for a pair or a
      // lone tip too.
      ASSERT_EQ(cluster.IsTracked(), group.Size() > 2);
      for (QORPolyOverlayTip* const other : tips) ASSERT_EQ(cluster.Contains(other), group.Contains(other));
    }
    manager->Deactivate();
    for (QORPolyOverlayPoint* const point : overlay->Points()) overlay->RemovePoint(point);
  }
}

TEST_F(ClusterManager, APositionIsComputedOnceUntilItsClusterChanges) {
  int nbCalls = 0;
  Poly::Overlay::PositionClusterSave positions(
      *overlay, manager, [&](std::span<QORPolyOverlayTip* const> members) {
        // The position carries the size of the cluster it was computed for, which gives away a
        // stale one.
        ++nbCalls;
        return QORMathPoint(static_cast<double>(members.size()), 0, 0);
      });
  manager->Activate(false);
  Join(tips[0], tips[1]);
  EXPECT_EQ(positions.GetPosition(tips[1]).x, 2);
  Join(tips[1], tips[2]);
  EXPECT_EQ(positions.GetPosition(tips[0]).x, 3);
  EXPECT_EQ(positions.GetPosition(tips[2]).x, 3);
  // One call for the pair and one for the three; tips[2] gets the position saved when tips[0]
  // asked.
  EXPECT_EQ(nbCalls, 2);
  Join(tips[3], tips[2]);
  EXPECT_EQ(positions.GetPosition(tips[0]).x, 4);
  EXPECT_EQ(positions.MakePositionFunction()(tips[3]).x, 4);
  EXPECT_EQ(manager->GetTrackedElements(tips[3]).CountElements(), 4);
  EXPECT_TRUE(manager->AreTipClustersBuilt());
  manager->Deactivate();
  EXPECT_FALSE(manager->AreTipClustersBuilt());
}

TEST_F(ClusterManager, TipsOfOneClusterOnOneBarOrTriangleBecomeOne) {
  QORPolyOverlayTriangle* const triangle = overlay->GetOperand(0)->faces[0]->GetTriangle(1);
  QORPolyOverlayBar* const bar = PolyOverlay::FindTriangleBar(triangle, 0);
  QORPolyOverlayTip* const foreign = overlay->GetOperand(1)->faces[0]->GetTip(1);
  manager->ActivateTipClusters();
  // The tip in the middle is joined to nothing, but lies between two members of the cluster.
  Join(PutTip(bar, {0.6, 0.4, 0}), foreign);
  QORPolyOverlayTip* const middle = PutTip(bar, {0.5, 0.5, 0});
  Join(PutTip(bar, {0.4, 0.6, 0}), foreign);
  Join(PutTip(triangle, {0.45, 0.45, 0.1}), foreign);

  ASSERT_EQ(manager->ProcessPending(), S_OK);
  // The three tips on the bar and the one inside the triangle have become one, and the middle one
  // is the survivor.
  EXPECT_EQ(overlay->GetNbImplicitTips(), 1u);
  EXPECT_TRUE(middle->IsLive() && PolyOverlay::FindLinkingPoint(middle, foreign));
  EXPECT_TRUE(IsConsistent(*overlay));
}

TEST_F(ClusterManager, TipsOfOneClusterOnTwoSidesOfATriangleGetABarOnRequest) {
  QORPolyOverlayTriangle* const triangle = overlay->GetOperand(0)->faces[0]->GetTriangle(1);
  QORPolyOverlayTip* const foreign = overlay->GetOperand(1)->faces[0]->GetTip(1);
  // The middles of two sides belong to one cluster, so a bar has to join them across the triangle;
  // with tracking only, none is made.
  for (const bool trackingOnly : {true, false}) {
    manager->SetTrackingOnly(trackingOnly);
    manager->Activate(false);
    for (int side = 0; side < 2; ++side)
      Join(PutTip(PolyOverlay::FindTriangleBar(triangle, side), {0.5, 0.5, 0}), foreign);
    Join(PutTip(triangle, {0.4, 0.3, 0.3}), foreign);
    ASSERT_GE(manager->ProcessPending(), 0);
    EXPECT_EQ(overlay->GetNbImplicitBars(), trackingOnly ? 0u : 1u);
    manager->Deactivate();
    // ToVector gives a separate list, so tips can be removed during the loop. The next pass puts
    // its own tips and must not meet these.
    for (QORPolyOverlayTip* const tip : overlay->Tips().ToVector())
      if (tip->IsImplicit()) overlay->RemoveTip(tip);
  }
}

}  // namespace
}  // namespace test
