/*
 * Joins bars that lie close together and repeats this until the overlay is conformal.
 * StitchInPartition finds contacts through a voxel grid; MakeOverlayConformal then runs passes
 * that split bars at the contacts, triangulate again and merge tips, with an updater looking for
 * new contacts between passes. Each pass first picks one target position for each cluster of
 * touching tips, and both triangulation and post process read it from `_targets`. Both entry
 * points return E_FAIL without a grid.
 */
#include "QORPolyOverlayBarStitcher.h"

#include "PolyComparePoints.h"
#include "PolyExceptionHR.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayCurveRegularizer.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayElementsList.h"
#include "PolyOverlayFlatTriangleClusters.h"
#include "PolyOverlayJoinVoxelRunUpdater.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayTipInsertion.h"
#include "PolyOverlayVoxels.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayClusterManager.h"
#include "QORPolyOverlayTriangulatorPostProcess.h"

using namespace PolyOverlay;
using Triangulator = QORPolyOverlayTriangulatorN;

namespace {

// Reaching this limit is a failure, as is MostPassesWithoutNewPlace, whereas MostIdlePasses ends
// the run with success.
constexpr int MostPasses = 1000;
/// A corner that touches a seam between its points, but for rounding, is found and dropped again in each
/// pass.
constexpr int MostIdlePasses = 3;
/// Passes that come to rest put vertices at new places, but for the last two or three. Others go in circles,
/// cut the same bar at the same place for ever, and leave a flat triangle there each time.
constexpr int MostPassesWithoutNewPlace = 10;
/// Where many bars lie within the tolerance of each other, each hands its tips to all others without end.
constexpr unsigned MostTipsPerPoint = 4;

}  // namespace

QORPolyOverlayBarStitcher::QORPolyOverlayBarStitcher(QORPolyBodyOverlay& overlay)
    : tolerance(overlay.GetOptions().GetOverlayingTolerance()),
      _overlay(overlay),
      _priority([](const Bar& bar) { return static_cast<int>(bar.cellId); }),
      _pairFilter(std::not_equal_to<Bar>()) {
  SetBarFilter([&overlay](const Bar& bar) { return HasFewerThanTwoUnkeptTrianglesAround(overlay, bar); });
  QORMathBox box;
  const double size = GetVoxelSize(overlay, box);
  InitPartition(size, box);
}

// A size that is zero, negative or NaN keeps the present grid. Voxels are at least as large as the
// tolerance: with a size of 0.002 and a tolerance of 0.01 they measure 0.01, and the box is
// inflated by 0.1.
void QORPolyOverlayBarStitcher::InitPartition(double voxelSize, QORMathBox box) {
  constexpr double MarginInTolerances = 10;
  if (!(voxelSize > 0)) return;
  box.Inflate(MarginInTolerances * tolerance);
  _grid =
      std::make_unique<BarVoxelGrid>(_overlay, QORPolyVoxelPartition(box, std::max(voxelSize, tolerance)));
}

// Bars of zero length on a one-sided triangle stay out, whatever the given filter says.
void QORPolyOverlayBarStitcher::SetBarFilter(BarKeyFilter filter) {
  _barFilter = [&overlay = _overlay, filter = std::move(filter)](const Bar& bar) {
    return filter(bar) && !IsZeroLengthBarOnOneSidedTriangle(overlay, bar);
  };
}

HRESULT QORPolyOverlayBarStitcher::StitchInPartition(std::span<const Bar> bars, bool withinSet) {
  if (!_grid) return E_FAIL;
  return Poly::CodeOf([&] { _grid->StitchBars(bars, _pairFilter, tolerance, withinSet); });
}

HRESULT QORPolyOverlayBarStitcher::MakeOverlayConformal(QORPolyOverlayDebug* debug) {
  return _grid ? Poly::CodeOf([&] { RunPasses(debug); }) : E_FAIL;
}

// Ends quietly when no tips are impacted or after three idle passes in a row; running out of
// passes or of new places throws.
void QORPolyOverlayBarStitcher::RunPasses(QORPolyOverlayDebug* debug) {
  JoinVoxelRunUpdater updater(_overlay, tolerance, _barFilter, _priority, _pairFilter, *_grid);
  unsigned nbPoints = 0;
  Places places;
  for (int pass = 0, nbIdle = 0, nbWithoutNewPlace = 0; pass < MostPasses; ++pass) {
    const unsigned nbPlaces = places.Size();
    const bool hasChanged = RunPass(updater, places, debug);
    if (!updater.HasImpactedTips()) return;
    // A pass is idle if no triangle changed and the overlay has as many points as at the end of
    // the pass before.
    nbIdle = !hasChanged && _overlay.GetNbPoints() == nbPoints ? nbIdle + 1 : 0;
    if (nbIdle == MostIdlePasses) return;
    // `places` gathers positions over all passes, so an unchanged size means that this pass put
    // tips only where some had been before.
    nbWithoutNewPlace = places.Size() == nbPlaces ? nbWithoutNewPlace + 1 : 0;
    if (nbWithoutNewPlace == MostPassesWithoutNewPlace) break;
    // The count is taken before Update adds contacts. Points that Update finds and the next pass
    // drops again therefore leave it equal, and that pass counts as idle.
    nbPoints = _overlay.GetNbPoints();
    updater.Update();
  }
  Poly::ThrowExceptionHR(E_FAIL);
}

// Returns whether triangles changed. The change list must exist before the first step, since it
// gathers what the whole pass does.
bool QORPolyOverlayBarStitcher::RunPass(JoinVoxelRunUpdater& updater, Places& places,
                                        QORPolyOverlayDebug* debug) {
  Poly::Overlay::ElementsList changes(_overlay);
  const auto clusters = std::make_shared<QORPolyOverlayClusterManager>(_overlay, true);
  Triangulator triangulator(_overlay, clusters);
  triangulator.options.triangleContactMode = Triangulator::IntersectionsWithCompletion;
  triangulator.options.SetFlagC();
  // The limit follows the size of the overlay at the start of the pass: 500 points allow 2000
  // tips.
  triangulator.options.newTipLimit = MostTipsPerPoint * _overlay.GetNbPoints();

  updater.suspended = true;
  Poly::ThrowIfFailed(triangulator.ProcessContacts(nullptr, debug, false));
  triangulator.ResetClusterManager();
  updater.suspended = false;
  RegularizeAndReconcile();

  updater.RemoveBarsBeforeTriangulation();
  const Triangulator::ClusterPosition clusterPosition = [this](auto tips) {
    return GetClusterPosition(tips);
  };
  // A tip without a target stays where it is.
  const Triangulator::TipPosition tipPosition = [this](const QORPolyOverlayTip& tip) {
    const QORMathPoint* const target = _targets.Find(tip.serial);
    return target ? *target : tip.position;
  };
  updater.suspended = true;
  Poly::ThrowIfFailed(triangulator.Triangulate(&tipPosition, nullptr, debug));
  updater.suspended = false;
  Poly::ThrowIfFailed(
      Triangulator::PostProcess::Run(_overlay, nullptr, clusters, &clusterPosition, debug, true));
  clusters->Deactivate();
  Poly::ThrowIfFailed(_overlay.UpgradeContactsAsPermanent({}));
  for (const Tip& tip : changes.changedTips)
    if (QORMathPoint place; SUCCEEDED(GetTipPosition(_overlay, tip, place))) places.Insert(place);
  if (changes.changedTriangles.IsEmpty()) return false;
  Poly::ThrowIfFailed(SettleChangedTriangles(_overlay, changes));
  return true;
}

// The order matters: the regularizer supplies the ranks for the choice, and the point chains must
// be reconciled before clusters are collected from them. Old targets are dropped because they
// belong to the pass before.
void QORPolyOverlayBarStitcher::RegularizeAndReconcile() {
  QORMapOfPtrToInt ranks;
  CurveRegularizer(_overlay, _priority).Run(ranks);
  ReconcilePointChains(_overlay);

  _targets.RemoveAll();
  KeySet<QORPolyOverlayTip*> tips;
  KeySet<QORPolyOverlayPoint*> points;
  for (QORPolyOverlayTip* tip : _overlay.Tips()) {
    // Once a cluster has a target, all its tips are found here and skipped, so it is not collected
    // again.
    if (!tip->points || _targets.Contains(tip->serial)) continue;
    CollectTipContactCluster(tip, tips, points);
    if (const QORPolyCopoint* const chosen = ChooseRepresentative(points, ranks))
      for (const QORPolyOverlayTip* member : tips)
        _targets.Insert(member->serial, chosen->support->AsTip()->position);
  }
}

// Looks only at points between tips that are not explicit links. If all their tips share one
// position, the first side will do, and without such points the result is null.
const QORPolyCopoint* QORPolyOverlayBarStitcher::ChooseRepresentative(
    std::span<QORPolyOverlayPoint* const> points, const QORMapOfPtrToInt& ranks) const {
  Poly::SmallVector<const QORPolyCopoint*, 16> sides;
  for (const QORPolyOverlayPoint* point : points)
    if (!point->IsExplicitLink() && point->IsBetweenTips())
      for (const QORPolyCopoint& side : point->side) sides.push_back(&side);
  const auto isElsewhere = [&](const QORPolyCopoint* side) {
    return side->support->AsTip()->position != sides[0]->support->AsTip()->position;
  };
  if (std::none_of(sides.begin(), sides.end(), isElsewhere)) return sides.empty() ? nullptr : sides[0];

  const QORPolyCopoint* chosen = nullptr;
  int best = 0;
  // The lowest rank wins, and the first side among equals: of ranks 4, 2, 2 the second side is
  // taken.
  for (const QORPolyCopoint* side : sides)
    if (const int* const rank = ranks.Find(side); rank && (!chosen || *rank < best)) {
      chosen = side;
      best = *rank;
    }
  if (chosen) return chosen;
  // Without ranks the lowest priority number decides. Equal ones are settled by position, so that
  // the choice does not hang on the order of the points.
  for (const QORPolyCopoint* side : sides) {
    const int priority = GetPriorityIdOfElement(_priority, side->support);
    if (!chosen || priority < best ||
        (priority == best && Poly::CompareLeftRight(side->GetPosition(), chosen->GetPosition()) < 0)) {
      chosen = side;
      best = priority;
    }
  }
  return chosen;
}

// Tips of one contact cluster share their target, so the first one found serves for all. Expects
// at least one tip.
QORMathPoint QORPolyOverlayBarStitcher::GetClusterPosition(std::span<QORPolyOverlayTip* const> tips) const {
  for (const QORPolyOverlayTip* tip : tips)
    if (const QORMathPoint* const target = _targets.Find(tip->serial)) return *target;
  return tips.front()->position;
}

HRESULT PolyOverlay::SettleChangedTriangles(QORPolyBodyOverlay& overlay,
                                            Poly::Overlay::ElementsList& changes) {
  return Poly::CodeOf([&] {
    // Merging works on a copy, because it may itself add to the list of changed triangles.
    KeySet<Triangle> copy = changes.changedTriangles;
    Poly::ThrowIfFailed(MergeTipsOfDegeneratedTriangles(overlay, copy));
    for (Triangle triangle; changes.changedTriangles.GetOneElement(triangle) == S_OK;) {
      // The triangle leaves the list before it is handled, so if handling changes it again, it can
      // come back for another turn.
      changes.changedTriangles.Remove(triangle);
      MakeDegenerateTrianglesPermanent(overlay, triangle, false);
    }
  });
}
