/*
 * Brings the tips that an overlay's points join to common positions and then merges or optimizes
 * them. Run relies on a cluster manager to know which tips belong together, while
 * MergeAndReconcile follows the contacts and merges tips point by point. Both snap positions
 * first, so that the merging steps start from tips that already coincide, and both remove contacts
 * on degenerated elements after merging. Inside a stage the steps report failure by throwing, and
 * the stage turns that into an HRESULT.
 */
#include "QORPolyOverlayTriangulatorPostProcess.h"

#include <algorithm>
#include <array>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayCommonSupports.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayOrderings.h"
#include "PolyOverlayStageRuns.h"
#include "PolyOverlayTipClusters.h"
#include "PolyOverlayTipMerging.h"
#include "PolyOverlayTrackers.h"
#include "QORAssert.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayClusterManager.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangulatorN.h"

using namespace PolyOverlay;
using namespace Poly::Overlay::Debug;
using Poly::ThrowIfFailed;
using PostProcess = QORPolyOverlayTriangulatorN::PostProcess;
using ClusterPosition = QORPolyOverlayTriangulatorN::ClusterPosition;

namespace {

// A null operand means no restriction. Otherwise both sides must belong to it, so a point between
// two operands is rejected.
bool IsWithin(const QORPolyOverlayPoint* point, const QORPolyOverlayOperand* operand) {
  return !operand ||
         (point->side[0].support->GetOperand() == operand && point->side[1].support->GetOperand() == operand);
}

// The comparison is exact, without a tolerance, so a cluster counts as closed only when its tips
// hold identical coordinates.
bool JoinsTipsApart(const QORPolyOverlayPoint* point) {
  const std::array<QORPolyOverlayTip*, 2> tips = GetTipsOfPoint(point);
  return tips[0] && tips[1] && tips[0]->position != tips[1]->position;
}

/// Moves the cluster of each point whose tips are still apart. Without a manager it is found through the
/// points.
void SnapClusters(std::span<QORPolyOverlayPoint* const> points, const QORPolyOverlayOperand* operand,
                  const ClusterPosition* position, const QORPolyOverlayClusterManager* manager) {
  KeySet<QORPolyOverlayTip*> cluster;
  for (const QORPolyOverlayPoint* point : points) {
    // Tested afresh for each point, because moving one cluster closes its other points too. If A-B
    // and B-C are points of one cluster, handling A-B also moves C, and B-C is then skipped.
    if (!JoinsTipsApart(point) || !IsWithin(point, operand)) continue;
    const std::array<QORPolyOverlayTip*, 2> tips = GetTipsOfPoint(point);
    cluster.RemoveAll();
    if (manager) manager->GetTrackedElements(tips[0]).FillSet(cluster);
    // Both ends go in even when the manager has filled the set, so this point is closed whatever
    // the manager tracks. Without a manager they are the seeds of the expansion.
    for (QORPolyOverlayTip* tip : tips) cluster.Insert(tip);
    if (!manager) ExpandTipClusterByContacts(cluster, operand);
    // Both a null pointer and an empty function select the reference position.
    const QORMathPoint target =
        position && *position ? (*position)(cluster) : GetReferenceTipPosition(cluster);
    SetTipsPosition(cluster, target);
  }
  // A point closed early could be opened again by a later cluster that shares just some of its
  // tips, hence the check over all points at the end.
  QOR_ASSERT(std::ranges::none_of(points, [&](const QORPolyOverlayPoint* point) {
    return JoinsTipsApart(point) && IsWithin(point, operand);
  }));
}

// Catches what the steps throw, so the tip-bar map is released and the debug stage is closed after
// a failure as well.
template <class Steps>
HRESULT RunStage(QORPolyBodyOverlay& overlay, QORPolyOverlayDebug* debug, Steps&& steps) {
  if (debug) debug->BeginStage(eGeneral, ePostProcessContacts);
  const HRESULT code = Poly::CodeOf(steps);
  overlay.ReleaseTipBarMap();
  if (debug) debug->EndStage(eGeneral, ePostProcessContacts, &overlay, code);
  return code;
}

}  // namespace

// The missing manager is refused before the stage begins, so no stage is left open. A manager that
// only tracks switches on the permissive merge test.
HRESULT PostProcess::Run(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand,
                         const ClusterManager& manager, const ClusterPosition* position,
                         QORPolyOverlayDebug* debug, bool markCollapsedTriangles) {
  if (!manager) return E_FAIL;
  const PostProcess process{manager->IsTrackingOnly(), markCollapsedTriangles};
  return RunStage(overlay, debug, [&] {
    ReconcileTipPositionsAndNormal(overlay, operand, position, manager);
    ThrowIfFailed(process.OptimizeTipsCluster(overlay, operand, manager, debug));
    // Optimizing can collapse elements, so their contacts are removed only afterwards, and the
    // remaining contacts are completed last.
    ThrowIfFailed(RemoveContactsOnDegeneratedElements(overlay));
    ThrowIfFailed(CompleteTipContacts(overlay, CloseBarContacts));
  });
}

HRESULT PostProcess::MergeAndReconcile(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand,
                                       const ClusterPosition* position, QORPolyOverlayDebug* debug,
                                       bool permissiveMerge) {
  return RunStage(overlay, debug, [&] {
    ReconcileTipPositionsAndNormal(overlay, operand, position, nullptr);
    // Comes before the merge, unlike in Run, because MergeTipsOnSameCell finds its candidates
    // among the points.
    if (!operand) ThrowIfFailed(CompleteTipContacts(overlay, CloseBarContacts));
    ThrowIfFailed(PostProcess{permissiveMerge, true}.MergeTipsOnSameCell(overlay, operand));
    ThrowIfFailed(RemoveContactsOnDegeneratedElements(overlay));
  });
}

void PostProcess::ReconcileTipPositionsAndNormal(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand,
                                                 const ClusterPosition* position,
                                                 const ClusterManager& manager) {
  SnapClusters(overlay.Points().ToVector(), operand, position, manager.get());
}

// Snaps just the given points, whatever their operand, and opens no stage. It insists on a manager
// instead of falling back to the contacts.
HRESULT PostProcess::OptimizeCollectedTips(std::span<QORPolyOverlayPoint* const> points,
                                           const ClusterPosition* position, const ClusterManager& manager) {
  if (!manager) return E_FAIL;
  return Poly::CodeOf([&] { SnapClusters(points, nullptr, position, manager.get()); });
}

// Tips of different operands never merge. In permissive mode one shared cell, or a face as the
// cell of either tip, is enough; two tips on different cells that are not faces still need a
// common support.
bool PostProcess::AreTipsMergeable(QORPolyOverlayTip* a, QORPolyOverlayTip* b) const {
  if (a->GetOperand() != b->GetOperand()) return false;
  if (permissiveMerge && (a->cell == b->cell || a->cell->AsFace() || b->cell->AsFace())) return true;
  return GetFirstCommonSupport(a, b) != nullptr;
}

// Works in two passes: the first queues a representative of each cluster worth optimizing, the
// second gathers each cluster again, since optimizing an earlier one may have changed it.
HRESULT PostProcess::OptimizeTipsCluster(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand,
                                         const ClusterManager& manager, QORPolyOverlayDebug*) const {
  if (!manager) return E_FAIL;
  KeySet<QORPolyOverlayElement*> pending;
  KeySet<QORPolyOverlayTip*> members;
  // The manager keeps no cluster for two tips that are joined only to each other.
  const auto gatherMembers = [&](QORPolyOverlayTip* tip) {
    manager->GetTrackedElements(tip).FillSet(members);
    if (members.Size() == 1) ExpandTipClusterByContacts(members);
  };
  for (QORPolyOverlayTip* tip : overlay.Tips()) {
    if (operand && tip->GetOperand() != operand) continue;
    gatherMembers(tip);
    // Three or more tips qualify untested, a pair must be mergeable, and a single tip has nothing
    // to merge with.
    if (members.Size() > 2 || (members.Size() == 2 && AreTipsMergeable(members[0], members[1])))
      pending.Insert(std::min(members[0], members[1], ElementLess));
  }

  // Must live as long as the loop below, which changes tips while pending still refers to others.
  // For the same reason the loop takes the first entry anew each time instead of iterating.
  const TipTracker tracker(overlay, pending, false);
  while (!pending.IsEmpty()) {
    QORPolyOverlayTip* representative = pending[0]->AsTip();
    // Removed before the work starts, so the loop moves on even if the cluster stays as it is.
    pending.Remove(representative);
    gatherMembers(representative);
    std::vector<QORPolyOverlayTip*> tips(members.begin(), members.end());
    // A cluster can reach into the other operand, whose tips must stay untouched when the call is
    // limited to one.
    if (operand)
      std::erase_if(tips, [&](const QORPolyOverlayTip* tip) { return tip->GetOperand() != operand; });
    const HRESULT code = markCollapsedTriangles ? OptimizeTipClusterAndUpdate(overlay, tips)
                                                : OptimizeTipCluster(overlay, tips);
    if (FAILED(code)) return code;
  }
  return S_OK;
}

HRESULT PostProcess::MergeTipsOnSameCell(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand) const {
  // The tips must differ, since a point may have the same tip on both sides once its tips are
  // merged.
  const auto isMergeable = [&](QORPolyOverlayPoint* point) {
    const std::array<QORPolyOverlayTip*, 2> tips = GetTipsOfPoint(point);
    return tips[0] && tips[1] && tips[0] != tips[1] && IsWithin(point, operand) &&
           AreTipsMergeable(tips[0], tips[1]);
  };
  KeySet<QORPolyOverlayPoint*> points;
  for (QORPolyOverlayPoint* point : overlay.Points()) {
    // A point in range that does not join two tips fails the call before anything is merged.
    if (IsWithin(point, operand) && !point->IsBetweenTips()) return E_FAIL;
    if (isMergeable(point)) points.Insert(point);
  }
  return MergeMatchingTips(overlay, points, isMergeable);
}
