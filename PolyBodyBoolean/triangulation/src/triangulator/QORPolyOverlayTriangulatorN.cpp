/*
 * Makes the triangulations of an overlay, or of one operand in it, conformal in two stages.
 * `ProcessContacts` merges tips that coincide, splits the bars and handles the contacts of
 * triangles; `Triangulate` then writes the result into the meshes. Both work on the same cluster
 * manager, transfer element and contact operators, which `Initialize` creates and `Clear` drops.
 * `Run` chains the stages and abandons the work if the first one fails. After `Triangulate` all of
 * this state is gone, with or without success, and the next run builds it anew.
 */
#include "QORPolyOverlayTriangulatorN.h"

#include <algorithm>
#include <utility>

#include "PolyExceptionHR.h"
#include "PolyOverlayCoincidentTips.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayPermanentClusterManager.h"
#include "PolyOverlayTipConversion.h"
#include "PolyOverlayTipMerging.h"
#include "PolyOverlayUselessContacts.h"
#include "QORAssert.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayDiagnosis.h"
#include "QORPolyOverlayClusterManager.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangulatorContactOperators.h"
#include "QORPolyOverlayTriangulatorTransferElement.h"
#include "QORPolyOverlayTriangulatorUpdateOperator.h"
#include "QORPolyPolygon2D.h"
#include "QORPolySpatialPartition2D.h"

using namespace PolyOverlay;
using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;
using namespace Poly::Overlay::Debug;

namespace {

/// The grid on which tips at one place of a triangle are looked for.
constexpr unsigned CoincidenceCellsAlong = 65;

/// Returns true if no implicit bar carries a tip between its ends: the first stage has split them all.
bool AreImplicitBarsSplit(const QORPolyBodyOverlay& overlay) {
  // A bar without points has a null list, so testing the pointer is enough.
  return std::ranges::none_of(overlay.Bars().ToVector(),
                              [](const QORPolyOverlayBar* bar) { return bar->IsImplicit() && bar->points; });
}

/// Returns true if every contact in a point within the operand, or within the overlay, joins two tips.
bool ArePointsConformal(const QORPolyBodyOverlay& overlay, const QORPolyOverlayOperand* operand) {
  // Without an operand each point of the overlay is tested; with one, only those with both
  // supports in it. Links between an implicit element and its explicit counterpart are accepted
  // too.
  return std::ranges::all_of(overlay.Points().ToVector(), [&](const QORPolyOverlayPoint* point) {
    const bool isOurs = !operand || (point->GetSupport(0)->GetOperand() == operand &&
                                     point->GetSupport(1)->GetOperand() == operand);
    return !isOurs || point->IsBetweenTips() || point->IsExplicitLink();
  });
}

}  // namespace

QORPolyOverlayTriangulatorN::Options::Options() : tipClusterPosition(GetReferenceTipPosition) {}

// The call switches tolerant tip clustering on, so it has to be switched off after it and not
// before.
void QORPolyOverlayTriangulatorN::Options::SetTolerance(ClusterPosition position, double distance,
                                                        bool withContactMode) {
  tipClusterPosition = std::move(position);
  SetTipClusterTolerance(distance, withContactMode);
  tolerantTipClustering = false;
}

void QORPolyOverlayTriangulatorN::Options::SetTipClusterTolerance(double distance, bool withContactMode) {
  tolerant = true;
  tolerance = distance;
  tolerantTipClustering = true;
  // Makes `SplitBars` disable the queue of pending elements.
  trackPendingElements = false;
  transferMode = withContactMode ? TransferWithAllClusters : TransferWithTipClusters;
  // Only the mode without triangle contacts is raised; one that was already chosen stays.
  if (withContactMode && triangleContactMode == NoTriangleContacts)
    triangleContactMode = IntersectionsWithoutConstruction;
}

// The distance is written even when the result is false, so the caller must look at the result
// before using it. A null pointer just asks for the flag.
bool QORPolyOverlayTriangulatorN::Options::GetTolerance(double* distance) const {
  if (distance) *distance = tolerance;
  return tolerant;
}

bool QORPolyOverlayTriangulatorN::Options::GetTipClusterTolerance(double* distance) const {
  return GetTolerance(distance) && tolerantTipClustering;
}

QORPolyOverlayTriangulatorN::QORPolyOverlayTriangulatorN(
    QORPolyBodyOverlay& overlay, std::shared_ptr<QORPolyOverlayClusterManager> clusterManager)
    : _overlay(overlay) {
  Initialize(std::move(clusterManager));
}

QORPolyOverlayTriangulatorN::QORPolyOverlayTriangulatorN(
    QORPolyOverlayOperand& operand, std::shared_ptr<QORPolyOverlayClusterManager> clusterManager)
    : _overlay(*operand.overlay), _operand(&operand) {
  Initialize(std::move(clusterManager));
}

QORPolyOverlayTriangulatorN::~QORPolyOverlayTriangulatorN() = default;

// Builds the working state from scratch. A manager that is passed in is used, and otherwise one is
// made. After a `Clear` the stages call this with null, so a manager given to the constructor
// serves up to that point and not for later runs.
void QORPolyOverlayTriangulatorN::Initialize(std::shared_ptr<QORPolyOverlayClusterManager> clusterManager) {
  Clear();
  _clusterManager = std::move(clusterManager);
  if (!_clusterManager)
    _clusterManager = std::make_shared<QORPolyOverlayClusterManager>(_overlay, options.clusterManagerFlag);
  // Also applied to a manager from the caller. The flag is read here, so a change to it takes
  // effect at the next `Initialize`.
  _clusterManager->SetTrackingOnly(options.clusterManagerFlag);
  _transferElement = std::make_unique<TransferElement>(_overlay, options, _clusterManager);
  // Made after the transfer element, to which it is given a reference.
  _contactOperators =
      std::make_unique<ContactOperators>(_overlay, _operand, options, _clusterManager, *_transferElement);
}

HRESULT QORPolyOverlayTriangulatorN::ProcessContacts(Observer*, QORPolyOverlayDebug* debug,
                                                     bool skipSubstitution) {
  // The state is missing when an earlier run has finished or was abandoned.
  if (!_contactOperators) Initialize(nullptr);
  if (debug) debug->BeginStage(eGeneral, eSubstituteContact);
  const HRESULT code = Poly::CodeOf([&] {
    RemoveBareElements(_overlay);
    ThrowIfFailed(CompleteElementIncidences(_overlay));
    // Skipping the substitution leaves out just this check; the steps below run either way.
    if (!skipSubstitution) ThrowIfFailed(CheckCopoints(_overlay, _operand));
    if (options.usePermanentClusters) {
      _permanentClusters =
          std::make_shared<Poly::Overlay::PermanentClusterManager>(_overlay, &_clusterManager);
      _contactOperators->SetPermanentClusterManager(_permanentClusters);
    }
    MergeCoincidentTips();
    // Counted after merging, so that several tips at one place weigh as one against the limit.
    if (_overlay.GetNbImplicitTips() > options.newTipLimit) ThrowExceptionHR(E_FAIL);
    SplitBars();
    _contactOperators->ProcessTriangleContacts();
    // Asks the permanent clusters for their own result at the end, so that a failure they report
    // also fails this stage.
    if (_permanentClusters) ThrowIfFailed(_permanentClusters->GetResult());
  });
  QOR_ASSERT(FAILED(code) || AreImplicitBarsSplit(_overlay));
  if (debug) debug->EndStage(eGeneral, eSubstituteContact, &_overlay, code);
  return code;
}

/// Each contact has got tips of its own, so contacts at one place have left several there.
void QORPolyOverlayTriangulatorN::MergeCoincidentTips() {
  // Bars are handled before triangles, and the tips found on them are merged at once, so the
  // search on triangles starts from tips already joined there. An empty set means nothing
  // coincides and the merge is skipped.
  KeySet<QORPolyOverlayPoint*> points;
  ThrowIfFailed(LinkCoincidentTipPointsOnBars(_overlay, _operand, points));
  if (!points.IsEmpty()) ThrowIfFailed(MergeMatchingTips(_overlay, points));

  // The unit square holds any place in a triangle that is given by two of its barycentric weights,
  // as these lie between 0 and 1.
  const QORPolySpatialPartition2D grid(QORMathBox2D({0, 0}, {1, 1}), CoincidenceCellsAlong, 0.0);
  ThrowIfFailed(LinkCoincidentTipPointsOnTriangles(_overlay, _operand, grid, points));
  if (!points.IsEmpty()) ThrowIfFailed(MergeMatchingTips(_overlay, points));
}

void QORPolyOverlayTriangulatorN::SplitBars() {
  // This path leaves the cluster manager inactive; `Triangulate` activates it later if needed.
  if (options.transferMode == NoTransfer) return _contactOperators->SubdivideTriangleBarsWithoutTransfer();
  ThrowIfFailed(options.transferMode == TransferWithTipClusters
                    ? _clusterManager->ActivateTipClusters()
                    : _clusterManager->Activate(options.trackPendingElements));
  if (!options.trackPendingElements) _clusterManager->SetPendingQueueDisabled(true);
  // What the activation has left pending is settled before the bars are split, and what the
  // splitting adds is settled after it.
  ThrowIfFailed(_clusterManager->ProcessPending());
  _contactOperators->SplitBarsWithTransfer();
  ThrowIfFailed(_clusterManager->ProcessPending());
}

HRESULT QORPolyOverlayTriangulatorN::Triangulate(const TipPosition* tipPosition, Observer* observer,
                                                 QORPolyOverlayDebug* debug) {
  // Normally the state left by `ProcessContacts` is still here and is used further. It is created
  // only when this stage is called without it.
  if (!_transferElement) Initialize(nullptr);
  if (debug) debug->BeginStage(eGeneral, eTriangulate);
  const HRESULT code = Poly::CodeOf([&] {
    if (!_clusterManager->IsActive()) ThrowIfFailed(_clusterManager->Activate(false));
    TriangulateAndUpdateOperator(_overlay, _operand, options, *_transferElement, _clusterManager,
                                 _permanentClusters, tipPosition, observer)
        .Run();
  });
  // The meshes of a run that failed may be half edited: nothing walks them any more.
  if (FAILED(code))
    Abandon(code);
  else
    Finish();
  // Checked on success only, as a failed run may leave contacts half processed.
  QOR_ASSERT(FAILED(code) || ArePointsConformal(_overlay, _operand));
  if (debug) debug->EndStage(eGeneral, eTriangulate, &_overlay, code);
  return code;
}

// The second stage does its own clean-up, so only a failure of the first has to be abandoned here.
HRESULT QORPolyOverlayTriangulatorN::Run(const TipPosition* tipPosition, Observer* observer,
                                         QORPolyOverlayDebug* debug) {
  const HRESULT code = ProcessContacts(observer, debug, false);
  return FAILED(code) ? Abandon(code) : Triangulate(tipPosition, observer, debug);
}

// Records the error on the overlay, drops the polygons and the working state, and returns the code
// it was given, so that a caller can pass it straight on.
HRESULT QORPolyOverlayTriangulatorN::Abandon(HRESULT failure) {
  _overlay.ReportError(QORPolyBodyOverlayDiagnosis::eTriangulation);
  FlushPolygons();
  Clear();
  return failure;
}

// Polygons kept on the triangles are working data of a run and would be taken for current ones by
// the next.
void QORPolyOverlayTriangulatorN::FlushPolygons() {
  for (QORPolyOverlayTriangle* triangle : _overlay.Triangles()) triangle->polygon.reset();
}

// Deactivates the manager but keeps it, unlike `Clear`. Without a manager there is nothing to do.
void QORPolyOverlayTriangulatorN::ResetClusterManager() {
  if (_clusterManager) _clusterManager->Deactivate();
}

// Goes against the order of creation, so that the contact operators are gone before the transfer
// element they refer to.
void QORPolyOverlayTriangulatorN::Clear() {
  _contactOperators.reset();
  _transferElement.reset();
  _permanentClusters.reset();
  _clusterManager.reset();
}

// Cleans up after a successful run. The filter accepts every triangle, so no contact is spared
// because of its place. Bare elements are removed after the contacts, since dropping a contact can
// leave its elements without any.
void QORPolyOverlayTriangulatorN::Finish() {
  FlushPolygons();
  RemoveNotUsefulConformalContacts(
      _overlay, [](QORPolyOverlayFace*, int) { return true; }, true);
  RemoveBareElements(_overlay);
  Clear();
}
