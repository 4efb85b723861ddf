// One attempt to heal a body, from its triangles to winding numbers; `RunStages` has the order. The surface
// is tidied first: broken topology goes, and if solids are wanted, copies of triangles go, too, and all
// triangles of a sheet are made to turn one way. Then contacts are found and cut, and holes are filled:
// before an exact cut, and after any other. At last space is divided into regions, which tells what is solid.
//
// How contacts are cut is the attempt's *contact mode*. The basic mode cuts where triangles cross, and exact
// conformity does so on exact points; the iterative modes also merge what lies within the tolerance, and
// border hole filling bridges gaps. A run in *open mode* takes the outer skin of each piece in place of
// solids.

#include "PolyHWOHealingRun.h"

#include <algorithm>
#include <sstream>
#include <utility>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyHWOCloseTips.h"
#include "PolyHWOConformity.h"
#include "PolyHWOContacts.h"
#include "PolyHWOExternalHulls.h"
#include "PolyHWOFillHoles.h"
#include "PolyHWOPatches.h"
#include "PolyHWORoundingErrors.h"
#include "PolyHWOSpacePartition.h"
#include "PolyHWOWindingNumbers.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayConformalPointOperator.h"
#include "PolyOverlayCracks.h"
#include "PolyOverlayCreation.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlaySheetTurns.h"
#include "PolyOverlayStageRuns.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeConsistencyRepairOperator.h"
#include "PolyStoppableStep.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayDiagnosis.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayMakeVertexCompatible.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayRemoveInvalidTopology.h"
#include "QORPolyOverlayTipKDTree.h"
#include "QORPolyOverlayTriangulatorPostProcess.h"

namespace Poly::HWO {

using namespace PolyOverlay;

HealingRun::HealingRun(const HealingAttempt& attempt, QORProgressCallback* progress,
                       std::shared_ptr<QORPolyOverlayDebug> debug)
    : _options(std::make_shared<Options>(attempt.options)),
      _debug(std::move(debug)),
      _progress(progress),
      _closesCracks(attempt.closesCracks),
      _soundSurface(attempt.soundSurface) {}

HealingRun::~HealingRun() = default;

bool HealingRun::IsBasic() const {
  return _options->GetContactMode() <= Options::ContactBasic ||
         _options->GetContactMode() > Options::ContactExactConformity;
}

bool HealingRun::IsTolerant() const {
  return _options->GetContactMode() == Options::ContactIterativeConvergence ||
         _options->GetContactMode() == Options::ContactIterativeOffsetFilter;
}

bool HealingRun::MustFillVolumesLate() const {
  const bool bridges = _options->GetContactMode() == Options::ContactBorderHoleFilling;
  const auto hasVolumes = [](const QORPolyOverlayOperand* operand) { return !operand->volumes.empty(); };
  if (!(bridges || IsTolerant()) || _options->IsClosed() ||
      std::ranges::none_of(_overlay->GetOperands(), hasVolumes))
    return false;
  return bridges || HasBorderInCrack(*_overlay, _options->GetOverlayingTolerance());
}

zul::SharedPtr<QORProgressCallback> HealingRun::GetShare(double from, double to) const {
  return zul::MakeShared<QORProgressCallback>(_progress.get(), from, to);
}

HRESULT HealingRun::Start(std::span<const QORPolyBodyOperandInfo> operands) {
  if (_debug) {
    std::ostringstream description;
    DumpOptions(description);
    _debug->OpenCaptureSeries(QORPolyOverlayDebug::eHealingWithOverlay, description);
  }
  _engineOptions = std::make_shared<EngineOptions>(_options);
  SetCode(ComputeOverlayRange(_engineOptions, operands, _overlay, _transformation, _debug.get()));
  if (FAILED(_code) || !_overlay) return _code;

  InitializeJumps(*_overlay, /*volumesOnly=*/true, /*searchesAll=*/!_options->IsOriented());
  if (IsOpenMode() && !_options->IsOriented())
    for (QORPolyOverlayFace* face : CollectFaceCells(*_overlay)) {
      face->jump[face->operand->index] = 0;
      if (face->IsUntouched()) continue;
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
        SetTriangleFirstWN(face, triangle, 0, face->operand->index);
    }
  // No face of a body that needs healing can be trusted to be of one piece, or to turn one way.
  if (const HRESULT code = UseMultiplicityLayer(*_overlay); FAILED(code)) return _code = code;
  if (IsBasic() && !_options->DoGriddedArithmetic())
    _engineOptions->SetAllTolerances(GetLengthTolerance(*_options));
  for (int operand = 0; operand < _overlay->GetNbOperands(); ++operand)
    _observers.push_back(zul::MakeShared<OperandGeoCheckerObserver>(*_overlay, operand));
  _state = State::Started;
  return _code;
}

HRESULT HealingRun::Continue(int stage) {
  if (_state != State::Started) return _code = E_FAIL;
  _state = State::Failed;
  const auto progress = _progress;
  _code = Poly::RunStoppably(progress.get(), [&](QORProgressCallback* relay) {
    _progress = relay;
    return ReportDone(relay, RunStages(stage));
  });
  _progress = progress;
  _elements.reset();
  if (_debug) _debug->EndOverlay(*_overlay, _code);
  if (SUCCEEDED(_code)) _state = State::Ended;
  return _code;
}

HRESULT HealingRun::RunStages(int stage) {
  const bool isCutOnce = _options->GetContactMode() == Options::ContactExactConformity;
  _findings.wasClosed = !IsBasic() && !isCutOnce && IsOverlayClosed(*_overlay);
  const bool makesSolids = _options->DoBuildExternalHullVolumes() && !IsOpenMode();
  _findings.error = QORPolyBodyOverlayDiagnosis::eOperand;
  HRESULT code = makesSolids ? OrientSheets() : S_OK;
  for (QORPolyOverlayFace* face : CollectFaceCells(*_overlay))
    if (SUCCEEDED(code)) code = RemoveDuplicateTriangles(face);
  if (SUCCEEDED(code)) code = PrepareOperands(stage);
  for (const QORPolyOverlayFace* face : CollectFaceCells(*_overlay))
    if (!face->origin) _lids.push_back(face->id);
  if (SUCCEEDED(code)) {
    _findings.error = QORPolyBodyOverlayDiagnosis::eTriangulation;
    code = Contacts(stage, GetShare(5, isCutOnce ? 70 : 35).get());
  }
  if (SUCCEEDED(code)) code = CompleteImplicitElementsDefault(*_overlay);
  if (SUCCEEDED(code) && (FillsHoles() || _fillsVolumesLate) && !isCutOnce)
    code = FillHoles(GetShare(35, 70).get());
  if (SUCCEEDED(code)) {
    _findings.error = QORPolyBodyOverlayDiagnosis::eResultConstruction;
    code = OrientAndPartition(GetShare(70, 90).get());
  }
  if (SUCCEEDED(code)) code = NonManifoldRepairs(GetShare(90, 95).get());
  if (SUCCEEDED(code)) code = _overlay->FreezePatches();
  if (SUCCEEDED(code)) code = FilterScales();
  if (FAILED(code)) return code;
  _findings.error = QORPolyBodyOverlayDiagnosis::eOperandNotWatertight;
  return CheckNothingIsLost();
}

/// Each solid still has triangles of its own, so that nobody takes the wall of one for that of another. A
/// solid is only seen to be inside out once its triangles turn one way.
HRESULT HealingRun::OrientSheets() {
  const std::vector<SheetMember> sheets = FindSheets(*_overlay);
  _solidVolumes = std::make_unique<SolidVolumes>(*_overlay, sheets);
  HRESULT code = UnifyTurns(*_overlay, sheets);
  if (SUCCEEDED(code)) code = TurnTrianglesOutwards(*_overlay);
  return FAILED(code) ? code : RemoveCopies(*_overlay);
}

HRESULT HealingRun::FillHoles(QORProgressCallback* progress) {
  const auto& faces = _overlay->GetOperand(0)->faces;
  const auto nbFaces = faces.size();
  const HRESULT code = NewFillHole(*_overlay, progress, _debug.get());
  if (faces.size() > nbFaces) _lids.push_back(faces.back()->id);
  return code;
}

HRESULT HealingRun::PrepareOperands(int stage) {
  QORPolyBodyOverlay& overlay = *_overlay;
  HRESULT code = S_OK;
  for (const auto& observer : _observers)
    if (SUCCEEDED(code)) code = observer->Flush();
  if (SUCCEEDED(code) && IsBasic() && overlay.GetNbPoints() > 0) {
    _elements = std::make_unique<Poly::Overlay::ElementsList>(overlay);
    code = MakeHWOOverlayConformal(overlay, /*completeFromBars=*/true, nullptr, nullptr);
  }

  if (SUCCEEDED(code)) code = QORPolyOverlayMakeVertexCompatible(overlay).Run();
  if (SUCCEEDED(code)) {
    QORPolyOverlayRemoveInvalidTopology remover(overlay);
    remover.SetStitchMode(true);
    remover.SetFillHoleOptions(_options->GetFillHoleOptions());
    _fillsVolumesLate = MustFillVolumesLate();
    remover.SetFillVolumes(!_fillsVolumesLate);
    code = remover.Run();
  }
  if (SUCCEEDED(code)) code = RemoveIsolatedVertex(overlay);
  _findings.crossesByRounding = SUCCEEDED(code) &&
                                _options->GetContactMode() == Options::ContactExactConformity &&
                                !IsOpenMode() && _soundSurface != SoundSurface::IsCut &&
                                (_soundSurface == SoundSurface::Stays || HasOnlyRoundingErrors(overlay));
  if (_findings.crossesByRounding && _soundSurface == SoundSurface::Stays) return S_OK;
  _findings.wasClosed |= _findings.crossesByRounding;  // Another attempt can leave it as it is.

  // Exact conformity needs no stitching, but the holes are looked for before it.
  const bool stitches =
      IsBasic() || (_options->GetContactMode() == Options::ContactExactConformity && FillsHoles());
  constexpr int Searches =
      QORPolyBodyHealingWithOverlay::SelfIntersections | QORPolyBodyHealingWithOverlay::MeshIntersections;
  if (SUCCEEDED(code) && stitches && !_options->IsIntersectionFree())
    code = StitchVertices(GetShare(0, 5).get(), (stage & Searches) == 0);
  if (SUCCEEDED(code)) code = CheckAllOperandMeshes(overlay, /*verbose=*/false);
  return FAILED(code) ? code : RemoveIsolatedVertex(overlay);
}

HRESULT HealingRun::StitchVertices(QORProgressCallback* progress, bool reconcile) {
  std::vector<QORPolyOverlayPoint*> points;
  const std::vector<Tip> tips = CollectCloseTips(*_overlay, GetLengthTolerance(*_options));
  if (!tips.empty()) {
    QORPolyOverlayTipKDTree tree(*_overlay);
    tree.SetThreadMode(_overlay->GetThreadMode());
    if (const HRESULT code = tree.Build(tips); FAILED(code)) return code;
    KeySet<Tip> close, none;
    close.Reserve(static_cast<unsigned>(tips.size()));
    for (const Tip& tip : tips) close.Insert(tip);
    Poly::Overlay::ConformalPointOperator joiner(*_overlay, none, close, GetLengthTolerance(*_options));
    if (const HRESULT code = joiner.GetConformalPoints(tree, points); FAILED(code)) return code;
  }
  HRESULT code = S_OK;
  if (reconcile && !points.empty())
    code = QORPolyOverlayTriangulatorN::PostProcess::MergeAndReconcile(*_overlay, nullptr, nullptr, nullptr,
                                                                       /*permissiveMerge=*/true);
  return ReportDone(progress, code);
}

/// Cuts again, a few times, where the rounding of the changed triangles has made new contacts. E_FAIL if some
/// remain. Where several sheets cross in one line, their cuts leave vertices within rounding of each other.
HRESULT HealingRun::SettleRoundedCuts() {
  // Many new contacts mean that sheets lie within rounding of each other, where each cut brings more.
  constexpr int MostCuts = 4, MostNewContacts = 2000;
  QORPolyBodyOverlay& overlay = *_overlay;
  for (int cuts = 0;; ++cuts) {
    if (!_elements->changedTriangles.IsEmpty())
      if (const HRESULT code = StitchVertices(nullptr, /*reconcile=*/true); FAILED(code)) return code;
    if (const HRESULT code =
            AddContactsIntersection(overlay, _elements->changedTriangles, nullptr, MostNewContacts);
        FAILED(code))
      return code;
    if (overlay.AreAllPointsConformal()) return S_OK;
    if (cuts == MostCuts) return E_FAIL;
    _elements->Clear();
    if (const HRESULT code = MakeBasicConformal(overlay, *_elements, nullptr, nullptr); FAILED(code))
      return code;
  }
}

HRESULT HealingRun::OrientAndPartition(QORProgressCallback* progress) {
  QORPolyBodyOverlay& overlay = *_overlay;
  if (_elements && !IsOpenMode())
    if (const HRESULT code = SettleRoundedCuts(); FAILED(code)) return code;
  _elements.reset();

  HRESULT code = AbsorbCoincidentTriangles(overlay);
  if (SUCCEEDED(code)) code = ReconcileOrientation(overlay, {}, nullptr, _debug.get());
  if (SUCCEEDED(code) && !IsBasic() && !IsOpenMode() &&
      _options->GetContactMode() != Options::ContactExactConformity)
    code = VolumeConsistencyRepairOperator(overlay).DetectAndRepair();
  if (FAILED(code)) return code;

  if (IsOpenMode()) {
    if (_options->IsOriented() || !_options->DoBuildExternalHullVolumes()) return ReportDone(progress);
    code = ExtractExternalHulls(overlay, {_options->GetVolumesRatio(), IsBasic(), GetLeastDetail(overlay)},
                                progress, _debug.get());
    _hasLostSolid = code == S_FALSE;
    return code;
  }
  // Oriented input keeps its jumps, but the filters and the volumes of the result still need the partition.
  code = Compute3DPartition(overlay);
  // The cuts have torn a crack into a solid, which would be missing in the result. Left to
  // `CheckNothingIsLost`, this failure could come out as S_FALSE.
  if (SUCCEEDED(code) && _findings.wasClosed && HasLostVolume(overlay)) code = E_FAIL;
  if (FAILED(code) || _options->IsOriented()) return ReportDone(progress, code);
  if (_options->DoAllSpacePartitionAsVolume())
    return ReportDone(progress, SetWNForAllSpacePartition(overlay));
  if (_options->DoBuildExternalHullVolumes()) code = _solidVolumes->Compute(overlay, _lids, _buriedArea);
  return ReportDone(progress, FAILED(code) ? code : ComputeSolidWN(overlay));
}

void HealingRun::DumpOptions(std::ostream& out) const {
  const Options& options = *_options;
  const auto tell = [&out](bool isSet, const char* text) { out << (isSet ? text : ""); };
  if (const QORSoftwareConfiguration* const configuration = options.GetSoftwareConfiguration())
    out << "GMLevel : " << GetZULLevel(configuration, "") << '\n';
  else
    out << " /!\\ NO SOFTWARE CONFIGURATION DETECTED /!\\ \n";
  out << "Contact Mode : ";
  tell(options.GetContactMode() == Options::ContactBasic, "Basic - non tolerant.\n");
  tell(options.GetContactMode() == Options::ContactIterativeConvergence, "Iterative Convergence.\n");
  tell(options.GetContactMode() == Options::ContactIterativeOffsetFilter,
       "Iterative Convergence with offset filter.\n");
  out << "Input Poly Body Status:";
  tell(options.IsIntersectionFree(), " Is free from intersection.");
  tell(options.IsClosed(), " Is Closed.");
  tell(options.IsOriented(), " Is Oriented.");
  tell(options.GetStatus() == 0, " None.");
  out << '\n';
  tell(options.DoBuildExternalHullVolumes(), "Build external hull volumes requested\n");
  tell(options.DoFillTheHoles(), "Fill hole requested\n");
  tell(options.HasVolumesConnexityGroup(), "Keep volume connexity \n");
  out << "Keep volume ratio = " << options.GetVolumesRatio() << '\n';
  out << "Keep space partition min value = " << options.GetMinSpacePartitionValue() << '\n';
  out << "Keep space partition min thickness = " << options.GetMinThicknessSpacePartition() << '\n';
  out << "Keep internal space partition min thickness = "
      << options.GetSolidInternalMinThicknessSpacePartition() << '\n';
  out << "Min scale value = " << options.GetMinScalesArea() << '\n';
  tell(options.DoKeepExternal(2), "Keep external surfaces\n");
  tell(options.HasInflateRemainingNMBars(), " Inflate non manifold bar requested \n");
  out << "Segmentation sharp bar limits = " << options.GetSegmentationSharpBarLimit() << '\n';
  tell(options.HasStrictFiliationCut(), "has strict filiation cut \n");
}

}  // namespace Poly::HWO
