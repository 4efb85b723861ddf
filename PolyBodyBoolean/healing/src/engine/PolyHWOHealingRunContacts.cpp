// The five ways to make an overlay agree with itself.

#include <algorithm>
#include <utility>
#include <vector>

#include "HealWithHoleFilling.h"
#include "PolyHWOConformity.h"
#include "PolyHWOContacts.h"
#include "PolyHWOFillHoles.h"
#include "PolyHWOHealingRun.h"
#include "PolyHWOOffsetContactBorderDetector.h"
#include "PolyHWOOffsetFirstPassProcessor.h"
#include "PolyHWOPatchInfo.h"
#include "PolyHWOSelfIntersectionObserver.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCracks.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayNonManifoldElements.h"
#include "PolyOverlayStageRuns.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayFirstPassProcessor.h"
#include "QORPolyBodyOverlayOnePassProcessor.h"
#include "QORPolyOverlayClusterManager.h"
#include "QORPolyOverlayExactConformity.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVertex.h"
#include "QORTolerance.h"

namespace Poly::HWO {

using namespace PolyOverlay;
using Poly::Overlay::ElementsList;
using PolyOverlay::Triangle;  // Poly has one, too

namespace {

/// Tells the observers of the healing options what the hole filler does.
class ForwardingObserver final : public QORPolyHoleFilling::Observer {
 public:
  using Target = QORPolyBodyHealingWithOverlayOptions::Observer;
  // The list is copied but the observers in it are borrowed, so they must outlive this object.
  explicit ForwardingObserver(const std::vector<Target*>& targets) : _targets(targets) {}

  void BeginHoleFilling(QORIPolyMesh& mesh) override { Tell(&Target::BeginHoleFilling, mesh); }
  void EndHoleFilling() override { Tell(&Target::EndHoleFilling); }
  void BeginMeshOptimizer(QORIPolyMesh& mesh) override { Tell(&Target::BeginMeshOptimizer, mesh); }
  void EndMeshOptimizer() override { Tell(&Target::EndMeshOptimizer); }
  void ReactToStep() override { Tell(&Target::ReactToStep); }

 private:
  template <class Event, class... Arguments>
  void Tell(Event event, Arguments&... arguments) const {
    // The targets hear the event in the order of the list, and all get the same mesh, not a copy.
    // With no targets this does nothing.
    for (Target* target : _targets) (target->*event)(arguments...);
  }

  std::vector<Target*> _targets;
};

/// Triangles without area are out of play. This brings them back for as long as it lives: what lies between
/// their sides is no hole.
class FlatTrianglesInPlay {
 public:
  // Picks triangles that are both forced and one-sided, since those are the two marks the
  // destructor sets again. A triangle with just one of them is left alone.
  explicit FlatTrianglesInPlay(const QORPolyBodyOverlay& overlay) {
    for (const Triangle& triangle : OverlayFaceIterator(overlay))
      if (IsTriangleForced(overlay, triangle) && IsTriangleOneSided(overlay, triangle))
        _triangles.emplace_back(overlay.GetFace(triangle.cellId), triangle.triangle);
    // The marks are cleared in a second loop because the search above reads them, and its iterator
    // should not walk over triangles whose state is changing.
    for (const auto& [face, triangle] : _triangles) {
      face->GetTriangleStateTable()->SetForced(triangle, false);
      face->GetTriangleStateTable()->ClearSided(triangle);
    }
  }
  // Runs however the scope is left, also after a failed fill. The faces must still exist by then,
  // and their triangle numbers must still mean the same triangles.
  ~FlatTrianglesInPlay() {
    for (const auto& [face, triangle] : _triangles) {
      SetTriangleForced(face, triangle);
      SetTriangleSided(face, triangle);
    }
  }
  // A copy would put the marks back when the first of the two dies, while the other still counts
  // on the triangles being in play.
  FlatTrianglesInPlay(const FlatTrianglesInPlay&) = delete;
  FlatTrianglesInPlay& operator=(const FlatTrianglesInPlay&) = delete;

 private:
  std::vector<std::pair<QORPolyOverlayFace*, int>> _triangles;
};

// Shared end of the two iterative modes and the offset filter. The processor decides what a pass
// does; the steps after the passes complete the overlay for the hole filling and partition that
// follow.
HRESULT RunPasses(QORPolyBodyOverlay& overlay,
                  std::shared_ptr<QORPolyBodyOverlayIterativeBuilder::PassProcessor> processor,
                  QORProgressCallback* progress, QORPolyOverlayDebug* debug) {
  QORPolyBodyOverlayIterativeBuilder passes(overlay);
  passes.SetPassProcessor(std::move(processor));
  passes.SetProgressCallback(progress);
  passes.doFreezePatches = false;  // A fill may still bring patches.
  HRESULT code = passes.Run(debug);
  if (SUCCEEDED(code)) code = AddNonManifoldElements(overlay);
  if (SUCCEEDED(code)) RestoreFlatTriangles(overlay);
  if (SUCCEEDED(code)) code = CompleteTipContacts(overlay, AddImplicitSegmentsAndPatches);
  // The upgrade is an argument, so it runs even when an earlier step has failed.
  return ReportDone(progress, FirstFailure(code, overlay.UpgradeContactsAsPermanent({})));
}

}  // namespace

// The default branch also takes values outside the known modes, in agreement with `IsBasic`. Of
// the five ways, this one alone looks at `stage`.
HRESULT HealingRun::Contacts(int stage, QORProgressCallback* progress) {
  switch (_options->GetContactMode()) {
    case Options::ContactIterativeConvergence:
      return IterativeContacts(progress);
    case Options::ContactIterativeOffsetFilter:
      return OffsetFilterContacts(progress);
    case Options::ContactBorderHoleFilling:
      return BorderHoleFillingContacts(progress);
    case Options::ContactExactConformity:
      return ExactContacts(progress);
    default:
      return BasicContacts(stage, progress);
  }
}

// Searches contacts, cuts, then searches again among the triangles that the cut has changed. A bit
// set in `stage` leaves out the step it names; an input declared free from intersections skips
// both searches and cuts, but still gets its non-manifold elements.
HRESULT HealingRun::BasicContacts(int stage, QORProgressCallback* progress) {
  using Front = QORPolyBodyHealingWithOverlay;
  QORPolyBodyOverlay& overlay = *_overlay;
  const auto share = [progress](double from, double to) {
    return zul::MakeShared<QORProgressCallback>(progress, from, to);
  };
  const bool searches = !_options->IsIntersectionFree();
  // If this holds, there is one cut without completion from bars and no second search, and tip
  // contacts are completed at the end in place of absorbing coincident triangles.
  const bool cutsOnce = _engineOptions->IsHealingChangeActive(HWOLevel::HWOBasicMultiThread);
  // In a basic run `PrepareOperands` may have made the list before its own cut, and what it has
  // recorded since must stay. The list lives on after this method, as `SettleRoundedCuts` works
  // from it.
  if (!_elements) _elements = std::make_unique<ElementsList>(overlay);
  _elements->recordsPoints = true;

  HRESULT code = S_OK;
  if (searches && !(stage & Front::SelfIntersections))
    code = AddContactsFromSelfIntersectionChecker(overlay, SelfIntersectionObserver::Intersections,
                                                  share(0, 40).get(), _debug.get());
  if (searches && SUCCEEDED(code) && overlay.GetNbPoints() > 0) {
    code =
        MakeHWOOverlayConformal(overlay, /*completeFromBars=*/!cutsOnce, share(40, 50).get(), _debug.get());
    // Read before the mesh check overwrites `code`. Other failures, such as lack of memory, do not
    // count as a tangle.
    _findings.isTangled = code == E_FAIL;
    if (SUCCEEDED(code)) code = CheckAllOperandMeshes(overlay, /*verbose=*/false);
  }
  if (SUCCEEDED(code) && !(stage & Front::NonManifoldElements)) code = AddNonManifoldElements(overlay);

  // Only what the first cut has changed can have new contacts.
  if (searches && SUCCEEDED(code) && !cutsOnce && !(stage & Front::MeshIntersections) &&
      !_elements->changedTriangles.IsEmpty()) {
    // If the first cut has changed nothing, this round is skipped, which saves a search over the
    // whole body.
    code = AddContactsIntersection(overlay, _elements->changedTriangles, share(50, 90).get());
    if (SUCCEEDED(code))
      code = MakeHWOOverlayConformal(overlay, /*completeFromBars=*/true, share(90, 100).get(), _debug.get());
  }

  if (SUCCEEDED(code))
    code = cutsOnce ? CompleteTipContacts(overlay, AddImplicitSegmentsAndPatches)
                    : AbsorbCoincidentTriangles(overlay);
  if (SUCCEEDED(code)) code = RemoveUselessRecords(overlay);
  return ReportDone(progress, FirstFailure(code, overlay.UpgradeContactsAsPermanent({})));
}

HRESULT HealingRun::IterativeContacts(QORProgressCallback* progress) {
  using Builder = QORPolyBodyOverlayIterativeBuilder;
  if (!_engineOptions->IsHealingChangeActive(HWOLevel::HWOOnePassProcess))
    return RunPasses(*_overlay, std::make_shared<Builder::FirstPassProcessor>(/*findsSelfContacts=*/true),
                     progress, _debug.get());
  const auto processor = std::make_shared<Builder::OnePassProcessor>();
  // Accepts any pair, also an operand with itself, without which a single body would have no
  // contacts to find.
  processor->SetOperandCondition([](int, int) { return true; });
  return RunPasses(*_overlay, processor, progress, _debug.get());
}

HRESULT HealingRun::OffsetFilterContacts(QORProgressCallback* progress) {
  const QORTolerance& tolerance =
      _options->GetGMTolerance() ? *_options->GetGMTolerance() : QORGetDefaultTolerance();
  const auto patches = std::make_shared<OverlayPatchInfo>();
  for (QORPolyOverlayOperand* operand : _overlay->GetOperands()) {
    std::shared_ptr<OperandPatchInfo> own;
    // Half the tolerance for each of two sheets adds up to the whole: with 0.1, each reaches 0.05.
    // The patch count so far goes into the build, so `Merge` must come before the next operand's
    // turn.
    HRESULT code = BuildOperandPatchInfo(*operand, _options->GetOverlayingTolerance() / 2, /*offsetSign=*/0,
                                         tolerance, patches->GetNbPatches(), own);
    // An observer can stop the healing by returning a failure; those after it are then not called.
    for (const auto& observer : _options->GetObs())
      if (SUCCEEDED(code))
        code =
            observer->EndBuildTolerantPatch(Options::Observer::OperandPatchesBuilt, *operand->editable, *own);
    if (FAILED(code)) return code;
    patches->Merge(*own);
  }
  return RunPasses(*_overlay, std::make_shared<OffsetFirstPassProcessor>(*_overlay, patches), progress,
                   _debug.get());
}

// Makes the surface meet first, by closing cracks or bridging gaps, and then cuts it like a basic
// run. S_FALSE from the bridging is no failure, so the cut still follows.
HRESULT HealingRun::BorderHoleFillingContacts(QORProgressCallback* progress) {
  const HRESULT code = _closesCracks
                           ? CloseCracks(*_overlay, _options->GetOverlayingTolerance())
                           : BridgeGaps(zul::MakeShared<QORProgressCallback>(progress, 0, 50).get());
  if (FAILED(code)) return code;
  // The new triangles are tied to the sheets, and what crosses is cut, without tolerance.
  _engineOptions->SetAllTolerances(GetLengthTolerance(*_options));
  // Stage 0 leaves out no search, whatever the caller has asked for, because the new triangles
  // have not been searched yet.
  return BasicContacts(/*stage=*/0, zul::MakeShared<QORProgressCallback>(progress, 50, 100).get());
}

HRESULT HealingRun::BridgeGaps(QORProgressCallback* progress) {
  const double tolerance = _options->GetOverlayingTolerance();
  BorderBars border;
  if (const HRESULT code = AddBorderBars(*_overlay, border); FAILED(code)) return code;
  // Must be looked for before the bridges change the border. A bar with no partner across the
  // crack has a negative number.
  _findings.hasCracks =
      std::ranges::any_of(FindBarsAcross(border, tolerance), [](int bar) { return bar >= 0; });

  const QORTolerance& rounding =
      _options->GetGMTolerance() ? *_options->GetGMTolerance() : QORGetDefaultTolerance();
  std::vector<QORPolyIndexLinkedList> curves;
  ForwardingObserver observer(_options->GetObs());
  // The detector fills `curves`, along which the bridges are then built. It takes half the
  // tolerance, as the two sides of a gap share it, while the bridges get the whole.
  HRESULT code = OffsetContactBorderDetector().Run(
      *_overlay, tolerance / 2, rounding,
      std::make_shared<QORPolyOverlayClusterManager>(*_overlay, /*trackingOnly=*/false), curves);
  HealWithHoleFilling bridges;
  if (SUCCEEDED(code))
    code = bridges.Run(curves, *_overlay, GetLengthTolerance(*_options), tolerance, GetResolution(*_options),
                       &observer, progress);
  // S_FALSE alone clears this, so a failure leaves it set, too.
  _findings.mayHaveGaps = code != S_FALSE;
  // A gap left open does not fail here: `CheckNothingIsLost` later turns it into S_FALSE.
  _leavesGap = bridges.leavesGap;
  return code;
}

/// An overlay can be cut on exact points only once, so here the holes are filled first.
HRESULT HealingRun::ExactContacts(QORProgressCallback* progress) {
  // Here `PrepareOperands` has returned early as well, and the surface goes on uncut.
  if (_findings.crossesByRounding && _soundSurface == SoundSurface::Stays)
    return ReportDone(progress, AddNonManifoldElements(*_overlay));
  // Must exist before the triangles change, so that it can record them. It is made just for
  // surfaces whose crossings look like rounding errors, and its presence asks for the check after
  // the cut.
  const auto cut = _findings.crossesByRounding ? std::make_unique<ElementsList>(*_overlay) : nullptr;
  HRESULT code = _closesCracks ? CloseCracks(*_overlay, _options->GetOverlayingTolerance()) : S_OK;
  // Faces may have bars in common without an edge there, which are found from the tips at their ends.
  for (const QORPolyOverlayOperand* operand : _overlay->GetOperands())
    for (const QORPolyOverlayVertex* vertex : operand->vertices)
      GetOrCreateTip(*_overlay, Tip(vertex->id, 0));
  if (SUCCEEDED(code)) code = CompleteTipContacts(*_overlay, AddImplicitSegmentsAndPatches);
  if (SUCCEEDED(code) && FillsHoles()) {
    // Lives until the end of this block, so the flat triangles are out of play again before the
    // exact cut.
    const FlatTrianglesInPlay noHoles(*_overlay);
    code = FillHoles(zul::MakeShared<QORProgressCallback>(progress, 0, 50).get());
  }
  if (SUCCEEDED(code) && CountFaceTriangles(*_overlay) > 0)
    code = QORPolyOverlayExactConformity(*_overlay, _debug).Run();
  // A cut that leaves issues among the changed triangles has not helped. Failing here lets another
  // attempt keep the surface as it is.
  const bool isInVain = SUCCEEDED(code) && cut && HasConformityIssue(*_overlay, cut->changedTriangles);
  if (isInVain) return E_FAIL;
  return ReportDone(progress, FAILED(code) ? code : AddNonManifoldElements(*_overlay));
}

}  // namespace Poly::HWO
