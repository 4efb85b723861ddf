#include "PolyHWOImpl.h"

#include <algorithm>
#include <sstream>

#include "PolyHWOCloseTips.h"
#include "PolyHWOConformity.h"
#include "PolyHWOContacts.h"
#include "PolyHWOExternalHulls.h"
#include "PolyHWOFillHoles.h"
#include "PolyHWOLidsInCracks.h"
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
#include "PolyOverlayStageRuns.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeConsistencyRepairOperator.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayDebug.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayMakeVertexCompatible.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayRemoveInvalidTopology.h"
#include "QORPolyOverlayTipKDTree.h"
#include "QORPolyOverlayTriangulatorPostProcess.h"

namespace Poly::HWO {

using namespace PolyOverlay;

namespace {

/// Puts another contact mode and tolerance into the options, for as long as it lives.
class OtherContactMode {
 public:
  using Options = QORPolyBodyHealingWithOverlayOptions;

  OtherContactMode(Options& options, Options::ContactMode mode, double tolerance)
      : _options(options), _mode(options.GetContactMode()), _tolerance(options.GetOverlayingTolerance()) {
    _options.SetContactMode(mode);
    _options.SetOverlayingTolerance(tolerance);
  }
  ~OtherContactMode() {
    _options.SetContactMode(_mode);
    _options.SetOverlayingTolerance(_tolerance);
  }
  OtherContactMode(const OtherContactMode&) = delete;
  OtherContactMode& operator=(const OtherContactMode&) = delete;

 private:
  Options& _options;
  const Options::ContactMode _mode;
  const double _tolerance;
};

}  // namespace

Impl::Impl(const Options& options) : _options(std::make_shared<Options>(options)) {
  if (_options->GetContactMode() == Options::ContactBasic) {
    _options->SetDisableIterativeConvergence(true);
    _options->SetDisableIterativeOverlay(true);
  }
  if (QORPolyBodyOverlayDebug::Level() != 0)
    _debug = std::make_shared<QORPolyOverlayDebug>(options.GetDebugOverlay());
}

Impl::~Impl() { Clear(); }

void Impl::Clear() {
  _elements.reset();
  _observers.clear();
  _overlay.reset();
  _transformation = nullptr;
  _healState = 0;
  _hasOpenHoles = false;
  _hasLidsInCrack = false;
  _hasLostSolid = false;
  _looseArea = 0;
  _lids.clear();
  _isWithoutGaps = false;
  _hasCracks = false;
  _fillsVolumesLate = false;
  _mustStayClosed = false;
  _isSound = false;
  _soundSurface = SoundSurface::IsCut;
  _volumeMap.RemoveAll();
  _result.reset();
  _state = State::Empty;
}

bool Impl::IsBasic() const {
  return _options->GetContactMode() <= Options::ContactBasic ||
         _options->GetContactMode() > Options::ContactExactConformity;
}

bool Impl::IsTolerant() const {
  return _options->GetContactMode() == Options::ContactIterativeConvergence ||
         _options->GetContactMode() == Options::ContactIterativeOffsetFilter;
}

bool Impl::MustFillVolumesLate() const {
  const bool bridges = _options->GetContactMode() == Options::ContactBorderHoleFilling;
  const auto hasVolumes = [](const QORPolyOverlayOperand* operand) { return !operand->volumes.empty(); };
  if (!(bridges || IsTolerant()) || _options->IsClosed() ||
      std::ranges::none_of(_overlay->GetOperands(), hasVolumes))
    return false;
  return bridges || HasBorderInCrack(*_overlay, _options->GetOverlayingTolerance());
}

zul::SharedPtr<QORProgressCallback> Impl::GetShare(double from, double to) const {
  return zul::MakeShared<QORProgressCallback>(_progress.get(), from, to);
}

HRESULT Impl::Run(std::span<const QORPolyBodyOperandInfo> operands) {
  const auto runStages = [&](SoundSurface soundSurface) {
    const HRESULT code = StartRun(operands);
    _soundSurface = soundSurface;
    return FAILED(code) ? code : ContinueAndEndRun(0);
  };
  const auto attempt = [&] {
    const HRESULT code = runStages(SoundSurface::IsCutUnlessInVain);
    return code == E_FAIL && _isSound ? runStages(SoundSurface::Stays) : code;
  };
  const double tolerance = _options->GetOverlayingTolerance();
  const auto attemptInMode = [&](Options::ContactMode mode, double within) {
    const OtherContactMode scope(*_options, mode, within);
    return attempt();
  };
  _closesCracks = false;
  HRESULT code = attempt();
  // Solids that need no bridge may share walls but for rounding. There, cuts without tolerance come to no
  // end, or leave films. Where a bridge was needed but has failed, the solids stay apart. An open surface
  // would get lids in its gaps.
  const bool bridges = _options->GetContactMode() == Options::ContactBorderHoleFilling;
  if (code == E_FAIL && bridges && _mustStayClosed) {
    const bool hasGaps = !_isWithoutGaps;
    constexpr double Rounding = 1e-7;  // as a share of the size
    const double rounding = Rounding * _overlay->GetBox().GetDiagonal().Norm();
    code = attemptInMode(Options::ContactIterativeConvergence, std::min(tolerance, rounding));
    if (code == E_FAIL) code = attemptInMode(Options::ContactExactConformity, tolerance);
    if (code == S_OK && hasGaps) code = S_FALSE;
  }
  // Sheets in one plane do not face each other, so no bridge closes a crack between them, and where a patch
  // was torn off and has moved sideways, only parts of its border can be bridged. What the search for gaps
  // cuts into the sheets would be in the way there.
  if (_hasCracks && (code == E_FAIL || code == S_FALSE)) {
    const double looseArea = _looseArea;
    _closesCracks = true;
    HRESULT closed = attempt();
    // Patches that were torn off and overlap may cross so flatly that the rounding of each cut makes new
    // contacts. The exact cut comes to an end there.
    if (closed == E_FAIL && code == E_FAIL) {
      closed = attemptInMode(Options::ContactExactConformity, tolerance);
      if (closed == S_FALSE && _looseArea > 0) {
        closed = E_FAIL;
        _state = State::Failed;
      }
    }
    _closesCracks = false;
    const bool isWorse = FAILED(closed) || (closed == S_FALSE && _looseArea > looseArea);
    code = isWorse && closed != E_ABORT && SUCCEEDED(code) ? attempt() : closed;
  }
  return code;
}

HRESULT Impl::StartRun(std::span<const QORPolyBodyOperandInfo> operands) {
  Clear();
  if (_debug) {
    std::ostringstream description;
    DumpOptions(description);
    _debug->OpenCaptureSeries(QORPolyOverlayDebug::eHealingWithOverlay, description);
  }
  _engineOptions = std::make_shared<EngineOptions>(_options);
  const HRESULT code = ComputeOverlayRange(_engineOptions, operands, _overlay, _transformation, _debug.get());
  if (FAILED(code)) _state = State::Failed;
  if (FAILED(code) || !_overlay) return code;

  InitializeMultiplicities(*_overlay, /*volumesOnly=*/true);
  if (IsOpenMode() && !_options->IsOriented())
    for (QORPolyOverlayFace* face : CollectFaceCells(*_overlay)) face->jump[face->operand->index] = 0;
  // No face of a body that needs healing can be trusted to be of one piece, or to turn one way.
  if (const HRESULT layered = UseMultiplicityLayer(*_overlay); FAILED(layered)) return layered;
  if (IsBasic() && !_options->DoGriddedArithmetic())
    _engineOptions->SetAllTolerances(GetLengthTolerance(*_options));
  for (int operand = 0; operand < _overlay->GetNbOperands(); ++operand)
    _observers.push_back(zul::MakeShared<OperandGeoCheckerObserver>(*_overlay, operand));
  _state = State::Started;
  return code;
}

HRESULT Impl::ContinueAndEndRun(int stage) {
  if (_state != State::Started) return E_FAIL;
  _state = State::Failed;
  const HRESULT code = ReportDone(_progress.get(), RunStages(stage));
  _elements.reset();
  if (_debug) _debug->EndOverlay(*_overlay, code);
  if (SUCCEEDED(code)) _state = State::Ended;
  return code;
}

HRESULT Impl::RunStages(int stage) {
  const bool isCutOnce = _options->GetContactMode() == Options::ContactExactConformity;
  _mustStayClosed = !IsBasic() && !isCutOnce && IsOverlayClosed(*_overlay);
  HRESULT code = PrepareOperands(stage);
  for (const QORPolyOverlayFace* face : CollectFaceCells(*_overlay))
    if (!face->origin) _lids.push_back(face->id);
  if (SUCCEEDED(code)) code = Contacts(stage, GetShare(5, isCutOnce ? 70 : 35).get());
  if (SUCCEEDED(code)) code = CompleteImplicitElementsDefault(*_overlay);
  if (SUCCEEDED(code) && (FillsHoles() || _fillsVolumesLate) && !isCutOnce)
    code = FillHoles(GetShare(35, 70).get());
  // Tolerant passes close the cracks.
  if (SUCCEEDED(code) && !IsTolerant())
    _hasLidsInCrack = HasLidsInCrack(*_overlay, GetLids(), _options->GetOverlayingTolerance());
  if (SUCCEEDED(code)) code = OrientAndPartition(GetShare(70, 90).get());
  if (SUCCEEDED(code)) code = NonManifoldRepairs(GetShare(90, 95).get());
  if (SUCCEEDED(code)) code = _overlay->FreezePatches();
  if (SUCCEEDED(code)) code = FilterScales();
  return FAILED(code) ? code : CheckNothingIsLost();
}

HRESULT Impl::FillHoles(QORProgressCallback* progress) {
  const auto& faces = _overlay->GetOperand(0)->faces;
  const auto nbFaces = faces.size();
  const HRESULT code = NewFillHole(*_overlay, _healState, progress, _debug.get());
  _hasOpenHoles = code == S_FALSE;
  if (faces.size() > nbFaces) _lids.push_back(faces.back()->id);
  return code;
}

std::vector<QORPolyOverlayFace*> Impl::GetLids() const {
  std::vector<QORPolyOverlayFace*> lids;
  for (const unsigned id : _lids)
    if (QORPolyOverlayFace* const face = _overlay->GetFace(id)) lids.push_back(face);
  return lids;
}

HRESULT Impl::PrepareOperands(int stage) {
  QORPolyBodyOverlay& overlay = *_overlay;
  HRESULT code = S_OK;
  for (const auto& observer : _observers)
    if (SUCCEEDED(code)) code = observer->Flush();
  if (SUCCEEDED(code) && IsBasic() && overlay.GetNbPoints() > 0) {
    _elements = std::make_unique<Poly::Overlay::ElementsList>(overlay);
    code = MakeHWOOverlayConformal(overlay, _healState, /*completeFromBars=*/true, nullptr, nullptr);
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
  _isSound = SUCCEEDED(code) && _options->GetContactMode() == Options::ContactExactConformity &&
             !IsOpenMode() && _soundSurface != SoundSurface::IsCut &&
             (_soundSurface == SoundSurface::Stays || HasOnlyRoundingErrors(overlay));
  if (_isSound && _soundSurface == SoundSurface::Stays) return S_OK;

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

HRESULT Impl::StitchVertices(QORProgressCallback* progress, bool reconcile) {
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
HRESULT Impl::SettleRoundedCuts() {
  // Many new contacts mean that sheets lie within rounding of each other, where each cut brings more.
  constexpr int MostCuts = 4, MostNewPoints = 200, MostNewContacts = 10 * MostNewPoints;
  QORPolyBodyOverlay& overlay = *_overlay;
  for (int cuts = 0;; ++cuts) {
    if (!_elements->changedTriangles.IsEmpty())
      if (const HRESULT code = StitchVertices(nullptr, /*reconcile=*/true); FAILED(code)) return code;
    const auto limit = overlay.GetNbPoints() + MostNewPoints;
    if (const HRESULT code =
            AddContactsIntersection(overlay, _elements->changedTriangles, nullptr, MostNewContacts);
        FAILED(code))
      return code;
    if (overlay.AreAllPointsConformal()) return S_OK;
    if (cuts == MostCuts || overlay.GetNbPoints() > limit) return E_FAIL;
    _elements->Clear();
    if (const HRESULT code = MakeBasicConformal(overlay, *_elements, _healState, nullptr, nullptr);
        FAILED(code))
      return code;
  }
}

HRESULT Impl::OrientAndPartition(QORProgressCallback* progress) {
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
                                _healState, progress, _debug.get());
    _hasLostSolid = code == S_FALSE;
    return code;
  }
  // Oriented input keeps its jumps, but the filters and the volumes of the result still need the partition.
  code = Compute3DPartition(overlay);
  // The passes have torn a crack into a solid, which would be missing in the result.
  if (SUCCEEDED(code) && _mustStayClosed && HasLostVolume(overlay)) code = E_FAIL;
  if (FAILED(code) || _options->IsOriented()) return ReportDone(progress, code);
  if (_options->DoAllSpacePartitionAsVolume())
    return ReportDone(progress, SetWNForAllSpacePartition(overlay));
  if (_options->DoBuildExternalHullVolumes()) code = ComputeExternalHullFrom3DPartition(overlay);
  return ReportDone(progress, FAILED(code) ? code : ComputeSolidWN(overlay));
}

void Impl::DumpOptions(std::ostream& out) const {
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
