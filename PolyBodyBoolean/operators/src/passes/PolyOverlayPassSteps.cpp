/*
 * Provides the steps from which the passes over an overlay are put together: joining vertices that
 * lie close, cutting triangles along their contacts, and tidying up afterwards. The steps share a
 * ContactCondition, which holds the overlay, the tolerances, the pass index and an optional
 * cluster manager, and most of the merging works on an ElementsList of what has changed. Joined
 * tips become points first; these then go to a decimator, a resolver or PostProcessContacts, which
 * breaks long chains before clusters are moved together. The cluster manager is switched off while
 * points are added or removed, and on again for the post-processing.
 */
#include "PolyOverlayPassSteps.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayClusterTransitivityKillerByAttraction.h"
#include "PolyOverlayConformalPointOperator.h"
#include "PolyOverlayContactCondition.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementsConditions.h"
#include "PolyOverlayElementsList.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayLevels.h"
#include "PolyOverlayMarks.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlayTipMerging.h"
#include "PolyOverlayTipPointResolver.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyOverlayClusterManager.h"
#include "QORPolyOverlayContactDetector.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayQMDecimator.h"
#include "QORPolyOverlayTipKDTree.h"
#include "QORPolyOverlayTriangulatorN.h"
#include "QORPolyOverlayTriangulatorPostProcess.h"
#include "QORPolyOverlayValenceDecimator.h"

namespace PolyOverlay {
namespace {

using PostProcess = QORPolyOverlayTriangulatorN::PostProcess;
using Triangulator = QORPolyOverlayTriangulatorN;

bool IsActive(const ContactCondition& pass, OverlayLevel change) {
  return pass.overlay->GetOptions().IsOverlayChangeActive(change);
}

/// Returns how far vertices that the shape does not need may lie from what is left, or 0 if all are to stay.
double GetFlatness(const QORPolyBodyOverlay& overlay, double resolution) {
  // A resolution of 0.01 gives a flatness of 0.001.
  constexpr double ShareOfResolution = 0.1;
  const QORPolyBodyOverlayOptions& options = overlay.GetOptions();
  return options.IsOverlayChangeActive(OverlayLevel::Decimation8) && !options.DoDisableDecimation()
             ? ShareOfResolution * resolution
             : 0;
}

/// The tips of the clusters that reach farther than the distance from the place where they are to meet.
std::vector<QORPolyOverlayTip*> FindWideClusters(const ContactCondition& pass, double distance) {
  std::vector<QORPolyOverlayTip*> tips;
  Marks visited;
  KeySet<QORPolyOverlayTip*> cluster;
  for (const QORPolyOverlayPoint* point : pass.overlay->Points()) {
    const std::array<QORPolyOverlayTip*, 2> ends = GetTipsOfPoint(point);
    // A point whose tips are at one place does not start a cluster. If the cluster is spread out,
    // another of its points joins tips that lie apart and leads to it. The marks keep a cluster
    // from being expanded once for each of its points.
    if (!ends[0] || !ends[1] || ends[0]->position == ends[1]->position || visited.Has(ends[0])) continue;
    cluster.RemoveAll();
    cluster.Insert(ends[0]);
    ExpandTipClusterByContacts(cluster);
    for (const QORPolyOverlayTip* member : cluster) visited.Set(member);
    const QORMathPoint target =
        pass.clusterPosition ? pass.clusterPosition(cluster) : GetReferenceTipPosition(cluster);
    // One tip that is too far away is enough to put the whole cluster on the list.
    if (std::any_of(cluster.begin(), cluster.end(), [&](const QORPolyOverlayTip* tip) {
          return tip->position.DistanceTo(target) > distance;
        }))
      tips.insert(tips.end(), cluster.begin(), cluster.end());
  }
  return tips;
}

/// Where bars are shorter than the tolerance, contacts chain tips that lie far apart, and to bring these to
/// one place would crush the body. Such chains are cut into short pieces; the next search finds what touches
/// there after all.
HRESULT BreakLongChains(const ContactCondition& pass) {
  constexpr double MostTolerances = 3;
  QORPolyBodyOverlay& overlay = *pass.overlay;
  // The larger of the two counts: a tolerance of 0.01 and a resolution of 0.002 give a limit of
  // 0.03.
  const double limit = MostTolerances * std::max(pass.overlayingTolerance, pass.resolution);
  const std::vector<QORPolyOverlayTip*> tips = FindWideClusters(pass, limit);
  // S_FALSE says that no chain was too long. It is no failure, so PostProcessContacts goes on.
  if (tips.empty()) return S_FALSE;

  if (pass.clusterManager) pass.clusterManager->Deactivate();
  // Points that alone span more than the limit go first, compared by squares. The operator below
  // deals with chains of shorter ones.
  for (QORPolyOverlayPoint* point : overlay.Points())
    if (point->IsBetweenTips() && point->GetCopointSquareDistance() > limit * limit)
      overlay.RemovePoint(point);
  HRESULT code =
      Poly::Overlay::ClusterTransitivityKillerByAttractionMaxValenceOperator(overlay, pass.clusterManager)
          .Run(pass.overlayingTolerance);
  // Done even if the operator has failed, so that the manager is not left switched off.
  if (pass.clusterManager) pass.clusterManager->ActivateTipClusters();
  // A tip that stays where it is counts as moved, so that its triangles are searched again.
  for (QORPolyOverlayTip* tip : tips)
    if (SUCCEEDED(code)) code = overlay.SetTipPosition(tip, QORMathPoint(tip->position));
  return code;
}

/// Returns true if `PostProcessContacts` looks at the added points alone.
bool WorksOnAddedPoints(const ContactCondition& pass, const Poly::Overlay::ElementsList& elements) {
  // PostProcessContacts picks its path by this, and ForgetSettledPoints decides by it what to
  // drop. Both have to use the same test, or points would be forgotten that nobody has processed.
  return pass.clusterManager && elements.recordsPoints &&
         pass.overlay->GetArithmetic()->GetMode() != QORPolyExactArithmetic::IntegerGrid;
}

// Callers have switched the manager off, and find it off again afterwards, even on failure.
HRESULT PostProcessWhileTracking(const ContactCondition& pass, Poly::Overlay::ElementsList& elements) {
  if (pass.clusterManager) pass.clusterManager->ActivateTipClusters();
  const HRESULT code = PostProcessContacts(pass, elements);
  if (pass.clusterManager) pass.clusterManager->Deactivate();
  return code;
}

HRESULT MergeJoinedTips(const ContactCondition& pass, Poly::Overlay::ElementsList& elements,
                        std::span<QORPolyOverlayPoint* const> points, double distance) {
  // Later passes go straight to the post-processing. The first pass has three ways: the decimator
  // alone if Decimation9 is active, otherwise the resolver where there is a tolerance, or a plain
  // merge where the tolerance is 0. The last two are followed by the post-processing.
  if (pass.passIndex > 0) return PostProcessWhileTracking(pass, elements);
  if (IsActive(pass, OverlayLevel::Decimation9)) {
    QORPolyOverlayValenceDecimator decimator(*pass.overlay, points, elements.tipsToProcess);
    decimator.reach = distance;
    return decimator.Run();
  }
  if (pass.overlayingTolerance != 0) {
    const HRESULT code = TipPointResolver(*pass.overlay, points, elements.tipsToProcess).Run();
    return FAILED(code) ? code : PostProcessWhileTracking(pass, elements);
  }
  // Tips at exactly one place form no chains that would have to be broken.
  KeySet<QORPolyOverlayPoint*> work;
  for (QORPolyOverlayPoint* point : points) work.Insert(point);
  const HRESULT code = MergeMatchingTips(*pass.overlay, work);
  return FAILED(code) ? code : PostProcessWhileTracking(pass, elements);
}

}  // namespace

// A resolution of 0 means that none is given, and the scale of the box takes its place.
double GetResolutionOrDefault(const ContactCondition& pass) {
  return pass.resolution != 0 ? pass.resolution : GetBoxScale(*pass.overlay);
}

// Joins changed tips to others within a distance, merges them and makes the contacts that remain
// permanent. An empty condition lets every pair through. The cluster manager is not switched on
// again at the end, so a caller that needs it has to do so.
HRESULT MergeTooClosePoints(const ContactCondition& pass, Poly::Overlay::ElementsList& elements,
                            const Poly::Overlay::ElementsConditions::TipPairCondition& condition) {
  QORPolyBodyOverlay& overlay = *pass.overlay;
  if (pass.clusterManager) pass.clusterManager->Deactivate();
  const bool isFirstPass = pass.passIndex == 0;
  // The first pass joins within the overlaying tolerance, later ones only within the resolution.
  // The two settings of the joiner below change with the pass as well.
  const double distance = isFirstPass ? pass.overlayingTolerance : pass.resolution;
  Poly::Overlay::ConformalPointOperator joiner(overlay, elements.changedTips, elements.tipsToProcess,
                                               distance);
  if (condition) joiner.SetFilter(condition);
  joiner.SetSelectTips(!isFirstPass);
  joiner.SetKeepExistingPoints(!isFirstPass);

  std::vector<QORPolyOverlayPoint*> points;
  // A tree that exists already is used as it is; only a missing one is built.
  HRESULT code = GetTipKDTree(overlay) ? S_OK : BuildTipKDTree(overlay);
  if (SUCCEEDED(code)) code = joiner.GetConformalPoints(*GetTipKDTree(overlay), points);
  if (SUCCEEDED(code)) code = MergeJoinedTips(pass, elements, points, distance);
  if (FAILED(code)) return code;
  // Reached only on success. After a failure the lists still hold what was to be processed.
  elements.tipsToProcess.RemoveAll();
  elements.addedPoints.RemoveAll();
  ResetPointPositions(overlay);
  return overlay.UpgradeContactsAsPermanent({});
}

// Gathers the tips around each changed tip into a star: every member is tied directly to the
// centre, and a tip that has been taken neither joins a second star nor becomes a centre. That
// keeps chains from forming. With a radius of 1 and tips at 0, 0.8 and 1.6, each its own
// reference, the first takes the second, and the third stays apart although it is within 0.8 of
// the second.
HRESULT MergeKnots(const ContactCondition& pass, Poly::Overlay::ElementsList& elements,
                   const Poly::Overlay::ElementsConditions::TipPairCondition& condition, double radius) {
  QORPolyBodyOverlay& overlay = *pass.overlay;
  if (pass.clusterManager) pass.clusterManager->Deactivate();
  HRESULT code = GetTipKDTree(overlay) ? S_OK : BuildTipKDTree(overlay);
  KeySet<Tip> taken, centres;
  std::vector<QORPolyOverlayPoint*> points;
  std::vector<std::pair<Tip, double>> near;
  // The older vertices come first and stay where they are. If the new ones took their places, the triangles
  // around them could be cut once more beside the former places, and so on for ever.
  std::vector<Tip> tips(elements.changedTips.begin(), elements.changedTips.end());
  std::sort(tips.begin(), tips.end());
  for (const Tip& changed : tips) {
    // Tips that are joined for good share one reference key, and so count as one here.
    const Tip centre = GetPermanentRefKey(overlay, changed);
    QORMathPoint position;
    // After a failure the remaining tips are passed over, and the code is returned at the end.
    if (FAILED(code) || taken.Insert(centre) != S_OK || FAILED(GetTipPosition(overlay, centre, position)))
      continue;
    near.clear();
    code = GetTipKDTree(overlay)->FindTipsInRadius(position, radius, near);
    // Sorted by key, so that the result does not depend on the order in which the tree returns the
    // tips.
    std::sort(near.begin(), near.end());
    for (const auto& entry : near) {
      const Tip other = GetPermanentRefKey(overlay, entry.first);
      // The condition is asked before the tip is taken, so a tip that it refuses stays free for
      // another centre. The centre itself is also found in the radius, but it has been taken
      // already.
      if (FAILED(code) || (condition && !condition(centre, other)) || taken.Insert(other) != S_OK) continue;
      QORPolyOverlayPoint* point = nullptr;
      // With any code other than S_OK the point is not collected, while the tip stays taken. Only
      // a failure ends the search.
      if ((code = overlay.AddPointBetweenTips(centre, other, point)) != S_OK) continue;
      // The point gets the place of the centre, not one halfway between the two tips.
      point->SetPosition(position);
      points.push_back(point);
      centres.Insert(centre);
    }
  }
  if (SUCCEEDED(code)) code = QORPolyOverlayValenceDecimator(overlay, points, centres).Run();
  return FAILED(code) ? code : overlay.UpgradeContactsAsPermanent({});
}

HRESULT SetUpFirstPassDetector(const ContactCondition& pass, QORPolyOverlayContactDetector& detector) {
  detector.SetTolerance(pass.overlayingTolerance);
  detector.SkipVertexProximity = true;
  detector.ComputeOrientation = false;
  // The first flag is set where the options do not accept non-manifold elements.
  detector.SetFlags(!pass.overlay->GetOptions().AcceptNonManifoldElement(), false);
  return S_OK;
}

// Works through the cases from the most special to the general, and returns as soon as the rest
// does not apply. What is not set here keeps the default of the triangulator.
Triangulator::Options GetTriangulatorOptions(const ContactCondition& pass) {
  const QORPolyBodyOverlayOptions& given = pass.overlay->GetOptions();
  Triangulator::Options options;
  if (given.DoDisableIterativeConvergence()) {
    // No search follows that could find the patches again.
    options.triangleContactMode = Triangulator::IntersectionsWithCompletion;
    options.runPrePass = !IsActive(pass, OverlayLevel::IteratifImplicitGeo);
    return options;
  }
  // Tolerant and exact overlays ask different switches; if the one that applies is off, the
  // intersections are completed here too.
  if (!IsActive(pass, given.DoTolerant() ? OverlayLevel::TolerantNoTriInternalConstruction
                                         : OverlayLevel::ActivateIterativeOverlay))
    options.triangleContactMode = Triangulator::IntersectionsWithCompletion;
  options.SetFlagA(IsActive(pass, OverlayLevel::IterativePermanentMigration));
  options.SetFlagB(options.GetFlagA());
  if (!IsActive(pass, OverlayLevel::Decimation7)) return options;
  // Only the first pass of a tolerant overlay may flatten and move within the tolerance. A
  // tolerance of 0.01 allows 0.02 if Transitivity2Tol is active. All other passes that get here
  // transfer nothing.
  if (given.DoTolerant() && pass.passIndex == 0) {
    options.flatness = GetFlatnessOfCut(pass);
    options.SetTolerance(pass.clusterPosition,
                         pass.overlayingTolerance * (IsActive(pass, OverlayLevel::Transitivity2Tol) ? 2 : 1),
                         true);
  } else {
    options.transferMode = Triangulator::NoTransfer;
  }
  return options;
}

double GetFlatnessOfCut(const ContactCondition& pass) {
  constexpr double ShareOfTolerance = 0.1;
  // The two shares multiply: a tolerance of 0.1 becomes a resolution of 0.01 and then a flatness
  // of 0.001, a hundredth of the tolerance.
  return GetFlatness(*pass.overlay, ShareOfTolerance * pass.overlayingTolerance);
}

unsigned GetNewTipLimit(const QORPolyBodyOverlay& overlay) {
  // Two for each point are its own. Where lines of contact cross in a triangle, the elements that they come
  // from mostly meet as well, and so have points there.
  constexpr unsigned MostPerPoint = 5, LeastPoints = 2000;
  // 100 points count as 2000 and allow 10000 new tips, while 3000 points allow 15000.
  return MostPerPoint * std::max(static_cast<unsigned>(overlay.GetNbPoints()), LeastPoints);
}

HRESULT CutAlongContacts(const ContactCondition& pass, const Triangulator::Options& options,
                         const Triangulator::TipPosition* tipPosition) {
  Triangulator triangulator(*pass.overlay, nullptr);
  triangulator.options = options;
  // A smaller limit from the caller stays in force. The count of points is taken now, before the
  // contacts are processed.
  triangulator.options.newTipLimit = std::min(options.newTipLimit, GetNewTipLimit(*pass.overlay));
  triangulator.Initialize(pass.clusterManager);
  const HRESULT code = triangulator.ProcessContacts(
      nullptr, pass.debug, IsActive(pass, OverlayLevel::IterativePermanentMigration));
  return FAILED(code) ? code : triangulator.Triangulate(tipPosition, nullptr, pass.debug);
}

// Takes one of three ways once long chains are broken: without a manager everything is merged and
// reconciled, with one the whole overlay is processed, or just the added points where
// WorksOnAddedPoints allows it.
HRESULT PostProcessContacts(const ContactCondition& pass, Poly::Overlay::ElementsList& elements) {
  QORPolyBodyOverlay& overlay = *pass.overlay;
  // Has to come first, as the steps below bring clusters together. With a tolerance of 0 no chains
  // are broken.
  if (const HRESULT code = pass.overlayingTolerance != 0 ? BreakLongChains(pass) : S_OK; FAILED(code))
    return code;
  const Triangulator::ClusterPosition* position = pass.clusterPosition ? &pass.clusterPosition : nullptr;
  if (!pass.clusterManager)
    return PostProcess::MergeAndReconcile(overlay, nullptr, position, pass.debug, true);
  if (!WorksOnAddedPoints(pass, elements))
    return PostProcess::Run(overlay, nullptr, pass.clusterManager, position, pass.debug,
                            !overlay.GetOptions().DoIterativeRemoveThinTriangles());

  // Copies the set anew at each call, so that the last step gets the points as they are listed by
  // then.
  const auto addedPoints = [&] {
    return std::vector(elements.addedPoints.begin(), elements.addedPoints.end());
  };
  HRESULT code = PostProcess::OptimizeCollectedTips(addedPoints(), position, pass.clusterManager);
  if (SUCCEEDED(code))
    code = PostProcess().OptimizeTipsCluster(overlay, nullptr, pass.clusterManager, pass.debug);
  // Contacts on degenerated elements go before implicit elements are added, so that none are
  // derived from them.
  if (SUCCEEDED(code)) code = RemoveContactsOnDegeneratedElements(overlay);
  return FAILED(code) ? code : AddImplicitElements(overlay, addedPoints());
}

void ForgetSettledPoints(const ContactCondition& pass, const Poly::Overlay::ElementsList& elements,
                         Poly::Overlay::ElementsList& allElements) {
  if (WorksOnAddedPoints(pass, elements)) allElements.ForgetAddedPoints(elements);
}

// The flag and the position are cleared together. A flag left behind would stand for a position
// that is gone.
void ResetPointPositions(QORPolyBodyOverlay& overlay) {
  for (QORPolyOverlayPoint* point : overlay.Points()) {
    point->flags &= ~QORPolyOverlayPoint::OwnPosition;
    point->position = {};
  }
}

HRESULT RemoveNeedlessVertices(QORPolyBodyOverlay& overlay, double resolution) {
  const double flatness = GetFlatness(overlay, resolution);
  // S_FALSE tells the caller that nothing was to be removed, which is not a failure.
  return flatness > 0 ? QORPolyOverlayQMDecimator(overlay, flatness, flatness).Run() : S_FALSE;
}

// The operand with the fewest triangles comes first, and equal counts are ordered by index. If
// operands 0, 1 and 2 have 50, 20 and 50 triangles, the result is 1, 0, 2.
std::vector<int> SortOperandsBySize(const QORPolyBodyOverlay& overlay) {
  std::vector<std::pair<int, int>> sizes;
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands()) {
    int count = 0;
    for (const QORPolyOverlayFace* face : operand->faces) count += CountFaceTriangles(face);
    sizes.emplace_back(count, operand->index);
  }
  std::sort(sizes.begin(), sizes.end());
  std::vector<int> indices;
  for (const auto& size : sizes) indices.push_back(size.second);
  return indices;
}

}  // namespace PolyOverlay
