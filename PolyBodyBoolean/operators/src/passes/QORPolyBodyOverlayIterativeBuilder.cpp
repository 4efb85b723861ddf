#include "QORPolyBodyOverlayIterativeBuilder.h"

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

#include "PolyOverlayCleanUps.h"
#include "PolyOverlayContactCondition.h"
#include "PolyOverlayContactOperator.h"
#include "PolyOverlayDebugLine.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayLevels.h"
#include "PolyOverlayPassSteps.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPositionClusterSave.h"
#include "PolyOverlayRegularizeOperator.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlaySelfContacts.h"
#include "PolyOverlayTipGeometry.h"
#include "PolyOverlayTipInsertion.h"
#include "QORExpRounding.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayDebug.h"
#include "QORPolyBodyOverlayFirstPassProcessor.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayCell.h"
#include "QORPolyOverlayClusterManager.h"
#include "QORPolyOverlayContactDetector.h"
#include "QORPolyOverlayDebug.h"
#include "QORProgressCallback.h"

using namespace PolyOverlay;
using namespace Poly::Overlay;
using Builder = QORPolyBodyOverlayIterativeBuilder;

namespace {

/// Most runs end after one or two passes. Half a dozen detailed parts that are combined in one run can take
/// 17. Where a cut undoes what a merge has done, and the other way round, they would go on for ever.
constexpr int PassLimit = 30;
/// In tolerances: thinner triangles go, or an engraved plate that has been through eight operators is
/// refused. Far more harms thin rods. Points that were cut along one line, or have met in the same two
/// planes, leave such triangles between them: planes count as meeting that miss a place by a hundredth of the
/// tolerance, on either side.
constexpr double Thinness = 0.02;
/// In tolerances: the apex of a thin triangle joins an end of its base that is closer. With far less, some
/// real parts that have been through several operators are refused.
constexpr double MergeDistance = 0.5;
/// In tolerances: where cuts breed cuts, they do so in knots that are smaller than this, and a tolerant run
/// is free to merge these. Half a dozen solids that are combined in one run need it.
constexpr double KnotRadius = 0.1;
/// In tolerances: solids of one operand that are closer touch each other. More would take detail from them.
/// Without it, a housing that sits on its bracket but for the rounding of a file is refused.
constexpr double ShareOfTies = 0.1;

// In percent of the whole run.
constexpr double ProgressAfterTies = 20, FirstPassProgress = 60, ProgressAtConvergence = 70,
                 ProgressOfPass = 5, FullProgress = 100;

HRESULT Report(QORProgressCallback* progress, double percent) {
  return progress && !progress->SetProgress(percent, FullProgress) ? E_ABORT : S_OK;
}

}  // namespace

HRESULT Builder::PassProcessor::ReportProgress(double percent) { return Report(_progress.get(), percent); }

Builder::QORPolyBodyOverlayIterativeBuilder(QORPolyBodyOverlay& overlay)
    : _overlay(overlay),
      _overlayingTolerance(overlay.GetOptions().DoTolerant() ? overlay.GetOptions().GetOverlayingTolerance()
                                                             : 0),
      _resolution(overlay.GetOptions().GetGMResolution()),
      _elements(overlay) {
  if (overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::Decimation))
    _clusterManager = std::make_shared<QORPolyOverlayClusterManager>(overlay, true);
  _positions = std::make_shared<PositionClusterSave>(
      overlay, _clusterManager,
      _overlayingTolerance != 0 ? GetPositionInPlanesOfTips : GetPositionFromTipsCluster);
}

Builder::~QORPolyBodyOverlayIterativeBuilder() = default;

HRESULT Builder::Run(QORPolyOverlayDebug* debug) {
  const QORExpRounding rounding;
  _debug = debug;
  const QORPolyBodyOverlayOptions& options = _overlay.GetOptions();
  _elements.recordsPoints = options.IsOverlayChangeActive(OverlayLevel::IteratifImplicitGeo);
  HRESULT code = RunFirstPass();
  if (SUCCEEDED(code) && !options.DoDisableIterativeConvergence()) code = RegularizeAndMergeTips(false);
  if (SUCCEEDED(code) && acceptsFirstPass && !acceptsFirstPass()) code = E_FAIL;
  // They come in only now, as thin triangles go where something has changed. Some are no longer there: they
  // have been cut, or were one of two that lie back to back.
  Tip corners[3];
  for (const Triangle& triangle : doubtfulTriangles)
    if (SUCCEEDED(GetTriangleTipHandles(_overlay, triangle, corners)))
      _elements.changedTriangles.Insert(triangle);
  if (SUCCEEDED(code)) code = Report(_progress.get(), ProgressAtConvergence);
  if (SUCCEEDED(code) && !options.DoDisableIterativeConvergence()) code = Converge();
  if (SUCCEEDED(code)) code = AddImplicitElements(_overlay, GetPointsToComplete());
  if (SUCCEEDED(code) && doFreezePatches) code = _overlay.FreezePatches();
  if (SUCCEEDED(code) && doFinalDecimation)
    code = RunStage(MakeCondition(), Debug::eFinalDecimation, [&] { return Decimate(); });
  return FAILED(code) ? code : S_OK;
}

ContactCondition Builder::MakeCondition() const {
  ContactCondition pass;
  pass.overlay = &_overlay;
  pass.overlayingTolerance = _overlayingTolerance;
  pass.resolution = _resolution;
  pass.passIndex = _passCount;
  pass.clusterManager = _clusterManager;
  pass.debug = _debug;
  pass.tipPosition = [positions = _positions](const QORPolyOverlayTip& tip) {
    return positions->GetPosition(const_cast<QORPolyOverlayTip*>(&tip));
  };
  _positions->CopyCallback(pass.clusterPosition);
  return pass;
}

HRESULT Builder::TieOperands() {
  const Shells shells(_overlay);
  const auto mayTouch = [&](const auto& a, const auto& b) {
    return _overlay.GetCell(a.cellId)->operand == _overlay.GetCell(b.cellId)->operand &&
           !shells.AreInOne(a, b);
  };
  FirstPassProcessor processor(/*findsSelfContacts=*/true);
  processor.SetContactCondition(FirstPassProcessor::TriangleCondition(mayTouch));
  processor.SetContactCondition(FirstPassProcessor::TipCondition(mayTouch));
  processor.SetProgressCallback(
      zul::MakeShared<QORProgressCallback>(_progress.get(), 0, ProgressAfterTies).get());
  ContactCondition pass = MakeCondition();
  pass.overlayingTolerance = std::max(GetBoxScale(_overlay), ShareOfTies * _overlayingTolerance);
  return processor.Run(pass, _elements);
}

HRESULT Builder::RunFirstPass() {
  HRESULT code = doTieOperands ? TieOperands() : S_OK;
  if (!_processor) _processor = std::make_shared<FirstPassProcessor>(false);
  const double progress = doTieOperands ? ProgressAfterTies : 0;
  _processor->SetProgressCallback(
      zul::MakeShared<QORProgressCallback>(_progress.get(), progress, FirstPassProgress).get());
  if (SUCCEEDED(code)) code = _processor->Run(MakeCondition(), _elements);
  _hasFinishedFirstPass = SUCCEEDED(code);
  ++_passCount;
  return code == E_FAIL ? GiveUp("the first cut has failed, or made too many tips") : code;
}

/// Where walls have collapsed, several triangles of one operand lie on each other, and a cut may have
/// replaced some of them without adding a point.
std::vector<QORPolyOverlayPoint*> Builder::GetPointsToComplete() const {
  std::vector<QORPolyOverlayPoint*> points(_elements.addedPoints.begin(), _elements.addedPoints.end());
  if (_overlayingTolerance == 0) return points;
  for (QORPolyOverlayPoint* point : _overlay.Points())
    if (point->GetSupport(0)->GetOperand() == point->GetSupport(1)->GetOperand()) points.push_back(point);
  return points;
}

HRESULT Builder::GiveUp(const char* reason) const {
  if (QORPolyBodyOverlayDebug::Level() == 1) PrintLine(nullptr, "The passes are given up: ", reason, '.');
  return E_FAIL;
}

HRESULT Builder::Converge() {
  std::int64_t mostToFind = GetNewTipLimit(_overlay);
  std::int64_t nbFoundBefore = INT64_MAX;
  for (double progress = ProgressAtConvergence;;) {
    const std::int64_t nbPoints = _overlay.GetNbPoints();
    HRESULT code = RunStage(MakeCondition(), Debug::eConvergenceContactDetection,
                            [&] { return DetectContacts(mostToFind); });
    if (code == E_FAIL) return GiveUp("a search has found too much");
    if (FAILED(code) || _overlay.AreAllPointsConformal()) return code;

    const std::int64_t nbFound = _overlay.GetNbPoints() - nbPoints;
    mostToFind -= nbFound;
    if (mostToFind < 0) return GiveUp("all searches together have found too much");

    if (_resolution == 0) _resolution = GetBoxScale(_overlay);
    const bool isStalling = std::exchange(nbFoundBefore, nbFound) / 2 < nbFound;
    _doCutsMultiply |= isStalling;
    code = RunStage(MakeCondition(), Debug::eConvergenceContactProcess,
                    [&] { return ProcessContacts(static_cast<unsigned>(mostToFind)); });
    if (code == E_FAIL) return GiveUp("a cut has failed, or made too many tips");
    if (SUCCEEDED(code) && ++_passCount == PassLimit) return GiveUp("there were too many");
    if (SUCCEEDED(code)) code = RegularizeAndMergeTips(isStalling);
    progress = std::min(progress + ProgressOfPass, FullProgress);
    if (SUCCEEDED(code)) code = Report(_progress.get(), progress);
    if (FAILED(code)) return code;
  }
}

HRESULT Builder::DetectContacts(std::size_t most) {
  HRESULT code = GetTriangleKDTree(_overlay)
                     ? _overlay.UpdateKDTrees(ApplyChangesAndRebuild)
                     : BuildKDTrees(_overlay, GetResolutionOrDefault(MakeCondition()));
  if (SUCCEEDED(code)) code = GetTTContacts(most);
  _elements.ClearSecondAndFourthSets();
  return code;
}

HRESULT Builder::GetTTContacts(std::size_t most) {
  const bool migrates =
      _overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::IterativePermanentMigration);
  TriangleContactOperator search(_overlay);
  search.PermanentMode = migrates;
  search.SetFilter([&](const Triangle& a, const Triangle& b) {
    if (!(a < b) && _elements.changedTriangles.Contains(b)) return false;  // The pair is found from b.
    return (!migrates || (IsPermanentRef(_overlay, a) && IsPermanentRef(_overlay, b))) &&
           conditions.trianglePair(a, b);
  });
  search.MaxNbContacts = most;
  // Faces of one operand that lie on each other but for rounding cross along lines that mean nothing, and
  // each cut there makes new ones. Once that shows, a tolerant run takes such faces for coincident. Where it
  // does not, this would itself bring cuts that multiply. Half a dozen solids that are combined in one run
  // need both.
  const double tolerance = _overlayingTolerance != 0 && _doCutsMultiply ? GetBoxScale(_overlay) : 0;
  const auto setUp = [=](QORPolyOverlayContactDetector& detector) {
    detector.SetTolerance(tolerance);
    detector.ComputeOrientation = false;
    return S_OK;
  };
  return search.GetContacts(_elements.changedTriangles, *GetTriangleKDTree(_overlay), setUp, tolerance,
                            /*clearAfter=*/true);
}

HRESULT Builder::ProcessContacts(unsigned newTipLimit) {
  const ContactCondition pass = MakeCondition();
  QORPolyOverlayTriangulatorN::Options options = GetTriangulatorOptions(pass);
  options.newTipLimit = newTipLimit;
  HRESULT code = CutAlongContacts(pass, options, &pass.tipPosition);
  if (SUCCEEDED(code)) code = PostProcessContacts(pass, _elements);
  if (SUCCEEDED(code)) code = _overlay.UpgradeContactsAsPermanent({});
  ResetPointPositions(_overlay);
  return code;
}

HRESULT Builder::Regularize() {
  const QORPolyBodyOverlayOptions& options = _overlay.GetOptions();
  const bool isAsked = options.DoIterativeRemoveThinTriangles();
  if (_overlayingTolerance == 0 || (!removesThinTriangles && !isAsked && !options.DoRegularization()))
    return S_FALSE;
  KeySet<Triangle> changed = _elements.changedTriangles;
  HRESULT code = _overlay.UpgradeContactsAsPermanent({});
  if (SUCCEEDED(code)) code = MergeTipsOfDegeneratedTriangles(_overlay, changed);
  if (SUCCEEDED(code) && isAsked)
    code = RegularizeOperator(_overlay).RemoveThinTriangles(_elements.changedTriangles);
  if (SUCCEEDED(code) && removesThinTriangles) {
    RegularizeOperator regularizer(_overlay);
    regularizer.SetThinness(Thinness * _overlayingTolerance, MergeDistance * _overlayingTolerance);
    code = regularizer.RemoveThinTriangles(_elements.changedTriangles);
  }
  if (SUCCEEDED(code) && options.DoRegularization())
    code = RegularizeOperator(_overlay).Optimize(_elements.changedTriangles);
  return code;
}

/// Other triangles may coincide around the settled points there now.
void Builder::RecallPoints(const KeySet<Triangle>& changed) {
  for (const Triangle& triangle : changed) {
    Tip corners[3];
    if (FAILED(GetTriangleTipHandles(_overlay, triangle, corners))) continue;
    for (const Tip& corner : corners)
      if (const QORPolyOverlayTip* const tip = FindTip(_overlay, corner))
        for (const QORPolyCopoint* side : tip->Points()) _elements.addedPoints.Insert(side->GetPoint());
  }
}

HRESULT Builder::RegularizeAndMergeTips(bool isStalling) {
  {
    const ElementsList edits(_overlay);
    if (const HRESULT code = Regularize(); FAILED(code)) return code;
    RecallPoints(edits.changedTriangles);
  }
  const ContactCondition pass = MakeCondition();
  return RunStage(pass, Debug::eConvergenceMergeTips, [&] {
    HRESULT code = S_OK;
    if (isStalling && _overlayingTolerance != 0)
      code = MergeKnots(pass, _elements, conditions.tipPair, KnotRadius * _overlayingTolerance);
    return FAILED(code) ? code : MergeTooClosePoints(pass, _elements, conditions.tipPair);
  });
}

HRESULT Builder::Decimate() {
  // These would go on following every edit, and no search comes after this.
  _elements.DetachObserver();
  _overlay.SetTipIndex(nullptr);
  // Flat faces that a file has rounded are flat within the tolerance.
  return RemoveNeedlessVertices(_overlay,
                                std::max(GetResolutionOrDefault(MakeCondition()), _overlayingTolerance));
}
