/*
 * Resolves contacts within a tolerance in repeated passes before the builder's own passes. The
 * first pass uses the patches and the offset surfaces; later ones start from triangles that the
 * pass before changed or disturbed. Each pass registers contacts, collects polygons where faces
 * overlap, triangulates and post-processes, while the tracker marks what to look at next. The loop
 * ends when no marks of contact or double disturbance are left or the number of points stops
 * falling. The tracker, polygons and condition live for one Run.
 */
#include "PolyHWOOffsetFirstPassProcessor.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>
#include <vector>

#include "PolyHWONormalGeoLayer.h"
#include "PolyHWOOffsetFirstContactDetection.h"
#include "PolyOverlayClusterTransitivityKillerByAttraction.h"
#include "PolyOverlayConformalPointOperator.h"
#include "PolyOverlayContactRegistration.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayElementsInRangeOperator.h"
#include "PolyOverlayFlatTriangles.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayPassSteps.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayClusterManager.h"
#include "QORPolyOverlayContactDetector.h"
#include "QORPolyOverlayTriangulatorPostProcess.h"

namespace Poly::HWO {

using namespace PolyOverlay;
using Key = PolyOverlay::Triangle;
using Triangulator = QORPolyOverlayTriangulatorN;

namespace {

// A changed triangle needs one of these marks to start a search in the next pass.
constexpr unsigned Seed = PassTracker::InContact | PassTracker::DoublyDisturbed;

HRESULT RegisterFlatTriangle(QORPolyBodyOverlay& overlay, const Key& triangle) {
  return AddDegenerateTriangleContacts(overlay, triangle, /*snap=*/true);
}

}  // namespace

HRESULT OffsetFirstPassProcessor::Run(ContactCondition condition, ElementsList& elements) {
  _condition = std::move(condition);
  if (!_condition.clusterManager)
    _condition.clusterManager = std::make_shared<QORPolyOverlayClusterManager>(_overlay, true);
  _distance = std::max(_condition.resolution, _condition.overlayingTolerance);
  // The polygons refer to the tracker, so it is made first here and destroyed last below.
  _polygons.emplace(_overlay, _tracker.emplace(_overlay, elements));
  // This list carries changes from pass to pass. The caller's list goes to the tracker, and its
  // changed tips update the normals at the end.
  ElementsList own(_overlay);
  own.recordsPoints = true;

  HRESULT code = RunFirstOffsetTolerantPass(own);
  // With _pass at 0, 1 and 2 the progress is 0, 50 and 75. The increment comes before the pass
  // runs, so later passes see a _pass above 0, which GetTriangulatorOptions relies on.
  for (bool isDone = false; SUCCEEDED(code) && !isDone;) {
    // Nobody knows how many passes will follow, so each gets half of what is left.
    code = ReportProgress(100 - std::ldexp(100, -static_cast<int>(_pass++)));
    if (SUCCEEDED(code)) code = RunOtherOffsetTolerantPass(own, isDone);
  }
  _polygons.reset();
  _tracker.reset();
  _condition = {};
  if (SUCCEEDED(code)) code = NormalGeoLayer(_overlay).Update(_overlay, elements.changedTips);
  return FAILED(code) ? code : ReportProgress(100);
}

HRESULT OffsetFirstPassProcessor::RunFirstOffsetTolerantPass(ElementsList& elements) {
  // The patches are given away here, as later passes work without them.
  OffsetFirstContactDetection detection(_overlay, std::exchange(_patches, nullptr));
  detection.SetContactCallback([this](ContactRecord& contact) { return AddContact(contact); });
  detection.onDegenerate = RegisterFlatTriangle;
  const HRESULT code = detection.Run(_distance);
  return FAILED(code) ? code : Triangulate(elements);
}

HRESULT OffsetFirstPassProcessor::RunOtherOffsetTolerantPass(ElementsList& elements, bool& isDone) {
  HRESULT code = _overlay.UpdateKDTrees(ApplyChangesAndRebuild);
  if (SUCCEEDED(code)) code = UpdateFilter(elements);
  if (SUCCEEDED(code)) code = InitFilterAndElementsToProcess(elements);
  if (SUCCEEDED(code)) code = MergeCloseTips(elements);
  if (SUCCEEDED(code)) code = GetContacts(elements);
  if (FAILED(code)) return code;
  // Where a pass finds no less than the one before, the same contacts come back, or cuts breed cuts. What is
  // left then is for the passes of the builder, which know when to give up.
  const std::int64_t nbPoints = _overlay.GetNbPoints();
  // If the count was 1200, then 1200 or more ends the loop, while 1100 goes on and becomes the new
  // mark. The exchange stands first so that it runs in every pass. The marks counted are those set
  // since InitFilterAndElementsToProcess cleared them.
  isDone = nbPoints >= std::exchange(_nbPoints, nbPoints) ||
           _tracker->Count(PassTracker::InContact) + _tracker->Count(PassTracker::DoublyDisturbed) == 0;
  // The last pass triangulates too, because its contacts are already registered.
  code = Triangulate(elements);
  // Otherwise the next pass would bring the trees up to date at its start; after the last one it
  // has to be done here.
  return FAILED(code) || !isDone ? code : _overlay.UpdateKDTrees(ApplyChangesAndRebuild);
}

HRESULT OffsetFirstPassProcessor::UpdateFilter(ElementsList& elements) {
  const auto layer = std::make_shared<NormalGeoLayer>(_overlay);
  // Without patches no pair is left out for lying in one.
  _filter.Reset(nullptr, [layer, half = _distance / 2](const Key& triangle, const Tip& tip,
                                                       QORMathPoint& position, QORMathVector& normal) {
    return layer->GetOffsetPosition(triangle, tip, half, position, normal);
  });
  // After Update the layer returns the tips where they are instead of moving them outwards, so
  // these passes compare the real positions and half has no effect.
  return layer->Update(_overlay, elements.changedTips);
}

// The face is looked up first, so a key whose cell has no face is rejected before its state is
// read. Of coincident triangles, just the permanent reference takes part.
bool OffsetFirstPassProcessor::IsInPlay(const Key& triangle) const {
  return _overlay.GetFace(triangle.cellId) && PolyOverlay::IsInPlay(_overlay, triangle) &&
         IsPermanentRef(_overlay, triangle);
}

HRESULT OffsetFirstPassProcessor::InitFilterAndElementsToProcess(ElementsList& elements) {
  const PassTracker& marks = *_tracker;
  std::vector<Key> seeds;
  for (const Key& triangle : elements.changedTriangles)
    if (marks.Has(triangle, Seed) && IsInPlay(triangle)) seeds.push_back(triangle);

  Poly::Overlay::ElementsInRangeOperator<Key, Key> search(_overlay);
  // Two seeds would find each other twice, so the order of the keys picks one direction. A
  // triangle that is no seed can be found from the seed alone and is let through.
  search.SetFilter([&](const Key& a, const Key& b) { return IsInPlay(b) && (a < b || !marks.Has(b, Seed)); });
  search.SetSecondFilter([&](const Key& a, const Key& b) {
    // A seed is in contact unless it is doubly disturbed.
    return (marks.Has(a, PassTracker::DoublyDisturbed) || marks.Has(b, Seed | PassTracker::Disturbed)) &&
           _filter.AreTrianglesInContact(a, b);
  });
  const HRESULT code = search.GetElementsInRange(*GetTriangleKDTree(_overlay), nullptr, seeds, _distance,
                                                 elements.trianglesToProcess, elements.tipsToProcess);
  _filter.EndCollection();
  // The filters above read the marks, so clearing has to wait until the search is over. What is
  // marked from here on belongs to this pass.
  elements.ClearSecondAndFourthSets();
  elements.addedPoints.RemoveAll();
  _tracker->Clear();
  return code;
}

HRESULT OffsetFirstPassProcessor::MergeCloseTips(ElementsList& elements) {
  const KeySet<Tip> none;
  // The tips were collected within _distance but are merged within the resolution, which is never
  // larger.
  Poly::Overlay::ConformalPointOperator joiner(_overlay, none, elements.tipsToProcess, _condition.resolution);
  joiner.SetKeepExistingPoints(true);
  std::vector<QORPolyOverlayPoint*> points;
  const HRESULT code = joiner.GetConformalPoints(*GetTipKDTree(_overlay), points);
  elements.tipsToProcess.RemoveAll();
  return code;
}

HRESULT OffsetFirstPassProcessor::GetContacts(ElementsList& elements) {
  Poly::Overlay::TriangleContactOperator search(_overlay);
  search.SetFilter([&](const Key& a, const Key& b) {
    // If both triangles are in the set, each would find the other, and the smaller key wins. A
    // partner outside the set is found from one side only. The set must stay filled during the
    // search and is cleared after it.
    return (a < b || !elements.trianglesToProcess.Contains(b)) && IsInPlay(b) &&
           _filter.AreTrianglesInContact(a, b);
  });
  search.SetContactCallback([this](ContactRecord& contact) { return AddContact(contact); });
  search.SetDegenerateCallback(RegisterFlatTriangle);
  const auto setUp = [this](QORPolyOverlayContactDetector& detector) {
    detector.SetTolerance(_distance);
    detector.SetFlags(true, false);
    return S_OK;
  };
  const HRESULT code = search.GetContacts(elements.trianglesToProcess, *GetTriangleKDTree(_overlay), setUp,
                                          _distance, /*clearAfter=*/true);
  elements.ClearSecondAndFourthSets();
  return code;
}

HRESULT OffsetFirstPassProcessor::AddContact(ContactRecord& contact) {
  constexpr std::size_t LeastPolygon = 3;
  const HRESULT code = RegisterContact(contact, _overlay, /*permanent=*/true);
  // Fewer than three points make a point or a segment, which has no area. A larger contact is an
  // overlap and gives a polygon to the triangle on either side.
  if (SUCCEEDED(code) && contact.points.size() >= LeastPolygon)
    for (const int side : {0, 1}) _polygons->AddPolygon(contact, side);
  return code;
}

Triangulator::Options OffsetFirstPassProcessor::GetTriangulatorOptions() const {
  Triangulator::Options options;
  // The limit on new tips holds in both modes, the cluster tolerance just in the iterative one: a
  // _distance of 0.01 gives 0.02.
  options.newTipLimit = GetNewTipLimit(_overlay);
  if (_overlay.GetOptions().DoDisableIterativeConvergence()) {
    options.triangleContactMode = Triangulator::IntersectionsWithCompletion;
    return options;
  }
  options.SetFlagB(_pass > 0);
  options.SetFlagA(_pass > 0);
  options.SetTipClusterTolerance(2 * _distance, /*withContactMode=*/false);
  return options;
}

// A failure skips the remaining steps but not the clean-up. The polygons are flushed, the watch is
// switched off, the clusters are deactivated and the point positions are reset in either case, so
// no state leaks into the next pass.
HRESULT OffsetFirstPassProcessor::Triangulate(ElementsList& elements) {
  const auto& clusters = _condition.clusterManager;
  Triangulator triangulator(_overlay, clusters);
  triangulator.options = GetTriangulatorOptions();
  triangulator.Initialize(clusters);
  clusters->Deactivate();
  HRESULT code = triangulator.ProcessContacts(&*_polygons, _condition.debug, /*skipSubstitution=*/true);

  // Removed points are watched from here until post-processing is over.
  _tracker->watchesRemovedPoints = true;
  if (SUCCEEDED(code))
    code = Poly::Overlay::ClusterTransitivityKillerByAttractionMaxValenceOperator(_overlay, clusters)
               .Run(_distance);
  if (SUCCEEDED(code))
    code = triangulator.Triangulate(&_condition.tipPosition, &*_polygons, _condition.debug);
  _polygons->Flush();
  if (SUCCEEDED(code)) code = PostProcess(elements);
  _tracker->watchesRemovedPoints = false;
  clusters->Deactivate();
  ResetPointPositions(_overlay);
  return code;
}

HRESULT OffsetFirstPassProcessor::PostProcess(ElementsList& elements) {
  // The watch is set up before post-processing changes the triangles, and asked afterwards which
  // of them turned.
  NormalTurnWatch watch(_overlay, *_tracker, _pass);
  _condition.clusterManager->ActivateTipClusters();
  const HRESULT code = PostProcessContacts(_condition, elements);
  // The contacts are upgraded even if post-processing failed.
  const HRESULT upgraded = _overlay.UpgradeContactsAsPermanent({});
  watch.MarkTurnedTriangles();
  return FirstFailure(code, upgraded);
}

}  // namespace Poly::HWO
