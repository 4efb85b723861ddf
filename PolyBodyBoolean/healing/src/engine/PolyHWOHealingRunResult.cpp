// The last stages of healing, which all ask `IsFaceKept`, and the building of the body.

#include <algorithm>
#include <cmath>
#include <numbers>

#include "PolyHWOContacts.h"
#include "PolyHWOExternalHulls.h"
#include "PolyHWOHealingRun.h"
#include "PolyHWOInflation.h"
#include "PolyHWOLooseSheets.h"
#include "PolyHWOPatches.h"
#include "PolyHWOSpacePartition.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayResultServices.h"
#include "PolyOverlayScalesFilterOperator.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeFiliation.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperatorBodyBuilder.h"

namespace Poly::HWO {

using namespace PolyOverlay;

namespace {

// These serve both as indices into `dimensions` and as arguments of the keep options: 2 for
// surfaces, 3 for volumes.
constexpr int Skin = 2, Solid = 3;

/// The angle between two triangles that begin with their common bar; pi when they lie flat.
double GetDihedralAngle(const OrientedTriangle& a, const OrientedTriangle& b) {
  const QORMathPoint origin = a.GetPosition(0);
  const QORMathVector bar = a.GetPosition(1) - origin;
  const QORMathVector first = bar ^ (a.GetPosition(2) - origin), second = bar ^ (b.GetPosition(2) - origin);
  // With the bar along x and third corners at (0,1,0) and (0,-1,0), the normals are (0,0,1) and
  // (0,0,-1), which gives pi. A fold back onto itself gives 0. The normals need no unit length, as
  // `atan2` uses just their ratio.
  return std::atan2((first ^ second).Norm(), first * second);
}

}  // namespace

/// Takes the triangles that the engine keeps, and ends faces where the options say.
class HealingRun::ResultBuilder final : public QORPolyOverlayOperatorBodyBuilder {
 public:
  // Keeps a reference to the run, whose options, winding numbers and volume map it reads while
  // building.
  explicit ResultBuilder(const HealingRun& engine)
      : QORPolyOverlayOperatorBodyBuilder(engine._debug.get(), /*removeSmallCells=*/engine.IsBasic()),
        _engine(engine) {}

 private:
  bool IsInsideResult(const std::vector<int>& windingNumbers) const override {
    return !windingNumbers.empty() && windingNumbers[0] > 0;
  }
  bool IsSolidResult(const QORPolyBodyOverlay&) const override { return !_engine.IsOpenMode(); }
  // Kept and dropped triangles can lie in one face, so none is classified as a whole.
  bool IsUniformFace(const QORPolyOverlayFace*) const override { return false; }

  // Side 0 drops the triangle; 1 and -1 keep it and tell which way it turns. The position is
  // Interior between two solids, Boundary where there is a jump, and Exterior otherwise. S_FALSE
  // means out of play, with both outputs untouched.
  HRESULT ClassifyTriangle(QORPolyOverlayFace* face, int triangle, int& side, int& position) const override {
    if (!IsInPlay(face, triangle)) return S_FALSE;
    bool isInterior = false;
    side = !_engine.IsFaceKept(*face, triangle, &isInterior) ? 0
           : GetTriangleFirstWNOrSign(face, triangle, 0) > 0 ? 1
                                                             : -1;
    position = isInterior ? Interior : GetTriangleFirstWN(face, triangle, 0) != 0 ? Boundary : Exterior;
    return S_OK;
  }

  // In open mode the options alone decide. Otherwise the triangles are classified until nothing
  // more can be learned.
  HRESULT GetResultDimension(const QORPolyBodyOverlay& overlay, QORSetOfInt& operands,
                             bool dimensions[4]) override {
    CollectOperandIds(overlay, operands);
    const bool keepsSheets = _engine._options->DoKeepExternal(Skin);
    dimensions[Skin] = keepsSheets && _engine.IsOpenMode();
    if (_engine.IsOpenMode()) return S_OK;
    for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        int side = 0, position = Exterior;
        if (ClassifyTriangle(face, triangle, side, position) == S_OK && side != 0)
          dimensions[position == Exterior ? Skin : Solid] = true;
        // An exterior triangle is kept just when sheets are wanted. Without that wish the first
        // solid triangle ends the search; with it, a sheet must be found as well.
        if (dimensions[Solid] && dimensions[Skin] == keepsSheets) return S_OK;
      }
    return S_OK;
  }

  bool CanMergeAcrossBar(bool, const OrientedTriangle& current, OrientedTriangles kept,
                         OrientedTriangles) const override {
    const Options& options = *_engine._options;
    const double limit = options.GetSegmentationSharpBarLimit();
    // The limit is the bend away from flat. With pi/6, triangles at 140 degrees are separated,
    // since 140 is less than 150, and those at 160 may merge. A limit of pi or more turns the test
    // off.
    if (limit < std::numbers::pi && GetDihedralAngle(current, kept[0]) < std::numbers::pi - limit)
      return false;
    if (!options.HasStrictFiliationCut()) return true;
    FiliationList origins[2];
    GetTriangleFiliationSet(current.face, current.triangle, origins[0]);
    GetTriangleFiliationSet(kept[0].face, kept[0].triangle, origins[1]);
    // The origins must be the same faces in the same order; lists of different length are unequal.
    return std::equal(origins[0].begin(), origins[0].end(), origins[1].begin(), origins[1].end(),
                      [](const FiliationEntry& a, const FiliationEntry& b) { return a.face == b.face; });
  }

  const HealingRun& _engine;
};

// The one rule for what stays in the result. Triangles with a jump bound a solid and stay; the
// rest depend on the options. `both` is set for a triangle between two solids, even if it is
// dropped, and is otherwise untouched, so callers must start it at false.
bool HealingRun::IsFaceKept(const QORPolyOverlayFace& face, int triangle, bool* both) const {
  if (!IsTriangleEnabled(&face, triangle)) return false;
  if (GetTriangleFirstWN(&face, triangle, 0) != 0) return true;
  if (IsOpenMode()) return _options->DoKeepExternal(Skin);

  int back = 0, front = 0;
  GetTriangleSecondAndTotalWN(&face, triangle, 0, back, front);
  if (back > 0 && front > 0) {
    if (both) *both = true;
    unsigned volumes[2];
    GetTriangleSideVolumes(&face, triangle, volumes[0], volumes[1]);
    // Volumes are compared by their representatives, so a wall between two volumes that the map
    // has joined divides nothing.
    const bool divides = FindRepresentativeId(static_cast<int>(volumes[0]), _volumeMap) !=
                         FindRepresentativeId(static_cast<int>(volumes[1]), _volumeMap);
    return (divides && _options->DoKeepDividing(Skin)) || _options->DoKeepFull(Skin, Solid);
  }
  // From here on just sheets with winding number 0 on both sides can stay.
  if (back != 0 || front != 0 || !_options->DoKeepExternal(Skin)) return false;
  return !_options->DoNotKeepElementFromDegeneration(Skin) ||
         !HasVolumeInFiliation(const_cast<QORPolyOverlayFace*>(&face), triangle);
}

// Depends on `IsFaceKept`, so it must be run again after each step that changes what is kept.
HRESULT HealingRun::ReconcileKeptOrientation() {
  return ReconcileOrientation(
      *_overlay,
      [this](const QORPolyOverlayFace& face, int triangle) { return IsFaceKept(face, triangle, nullptr); },
      nullptr, _debug.get());
}

HRESULT HealingRun::NonManifoldRepairs(QORProgressCallback* progress) {
  if (!_options->HasInflateRemainingNMBars()) return ReportDone(progress);
  const HRESULT code = HealValidNonManifoldBarWithInflation(
      *_overlay, {_options->GetVolumesRatio(), IsBasic(), GetLeastDetail(*_overlay)},
      _options->GetOverlayingTolerance(), progress);
  // S_FALSE is a success that has cost a solid, so it is noted and the run goes on.
  _hasLostSolid |= code == S_FALSE;
  return FAILED(code) ? code : ReconcileKeptOrientation();
}

HRESULT HealingRun::FilterScales() {
  if (IsOpenMode()) return S_OK;
  HRESULT code = FilterVolumes(*_overlay, _volumeMap);
  _hasLostSolid = code == S_FALSE;
  // Triangles with a jump take their side from it, so only walls and sheets need an orientation.
  const bool keepsSheets =
      _options->DoKeepExternal(Skin) || _options->DoKeepDividing(Skin) || _options->DoKeepFull(Skin, Solid);
  if (SUCCEEDED(code) && keepsSheets) code = ReconcileKeptOrientation();
  // Without walls and sheets, the kept triangles are those with a jump, and there is nothing left
  // to filter by area.
  if (FAILED(code) || !keepsSheets) return code;

  ScalesFilterOperator scales(*_overlay);
  scales.SetTrianglesFilter(
      [this](QORPolyOverlayFace* face, int triangle) { return IsFaceKept(*face, triangle, nullptr); });
  scales.SetAreaThreshold(GetLeastSheetArea());
  code = scales.Run();
  // The filter may have dropped triangles, through which neighbours were turned alike.
  return FAILED(code) ? code : ReconcileKeptOrientation();
}

// E_FAIL means that the result is empty or nearly so, S_FALSE that it is usable but lacks
// something. A body that had no triangles to begin with is S_OK.
HRESULT HealingRun::CheckNothingIsLost() {
  bool hadTriangles = false;
  const auto hasTriangleLeft = [&](const QORPolyOverlayFace* face) {
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      hadTriangles = true;
      if (IsInPlay(face, triangle) && IsFaceKept(*face, triangle, nullptr)) return true;
    }
    return false;
  };
  const auto faces = CollectFaceCells(*_overlay);
  // The search stops at the first kept triangle, so `hadTriangles` is complete just when none is
  // left, which is where it is read.
  if (std::none_of(faces.begin(), faces.end(), hasTriangleLeft)) return hadTriangles ? E_FAIL : S_OK;
  if (IsOpenMode()) return _hasLostSolid ? S_FALSE : S_OK;

  // A crumb is a thousandth as long as the whole, and nobody misses it.
  constexpr double AreaOfCrumb = 1e-6, LossThatMatters = 0.01;
  const double tolerance = _options->GetOverlayingTolerance();
  const bool keepsSheets = _options->DoKeepExternal(Skin);
  const LooseSheets sheets = FindLooseSheets(*_overlay, _lids, std::max(tolerance, GetLeastDetail(*_overlay)),
                                             keepsSheets ? 0 : LossThatMatters);
  _findings.looseArea = sheets.withoutFins;
  // With no minimum set and areas of 1 and 3, losses up to 4e-6 are ignored.
  const double leastArea =
      std::max(_options->GetMinScalesArea(), AreaOfCrumb * (sheets.all + sheets.surface));
  // With loose sheets of 100 and a surface of 0.5, the limit is 1 and the attempt fails. If both
  // are zero, it passes.
  if (!keepsSheets && sheets.surface < LossThatMatters * sheets.all) return E_FAIL;
  // Passes close cracks within the tolerance, and bridges should have.
  const bool hasLidsInCracks = tolerance > 0 && !IsTolerant() && sheets.lidsInCracks > leastArea;
  const bool lacksSheet = !keepsSheets && sheets.withoutFins > leastArea;
  // For a volume of 50, more than 0.5 over the lids counts as a loss.
  const bool lacksVolume = sheets.overLids > LossThatMatters * std::abs(sheets.volume);
  return _buriedArea > leastArea || _leavesGap || _hasLostSolid || hasLidsInCracks || lacksSheet ||
                 lacksVolume
             ? S_FALSE
             : S_OK;
}

double HealingRun::GetLeastSheetArea() const {
  // A resolution of 0.001 gives 1e-6, unless the options ask for more.
  return std::max(_options->GetMinScalesArea(), std::pow(GetResolution(*_options), 2));
}

// The body is built once and kept, so later calls return the same one. Each call hands the caller
// a reference of its own to release. A run that was never started gives S_FALSE, a failed one
// E_FAIL.
HRESULT HealingRun::Build(QORPolyBody*& result, QORPolyBodyNaryObserver* observer) {
  if (_state != State::Ended) return _state == State::Empty ? S_FALSE : E_FAIL;
  if (!_result) {
    _engineOptions->SetGMTolerance(_options->GetGMTolerance());
    _state = State::Failed;  // Building changes the overlay, so there is no second attempt.
    QORPolyBody* body = nullptr;
    const HRESULT code = ResultBuilder(*this).Run(*_overlay, _transformation, observer, body);
    // Points that do not conform fail the build even if the builder succeeds, and the state stays
    // Failed.
    if (FAILED(code) || !_overlay->AreAllPointsConformal()) return FirstFailure(code, E_FAIL);
    _state = State::Ended;
    _result = zul::SharedPtr<QORPolyBody>::Attach(body);
    // The outer skins of an open run may turn out to close up, and the body is then declared a
    // solid instead of a surface.
    if (body && IsOpenMode() && body->GetAttributes() && QORPolyBodyIsClosed::IsBodyClosed(*body) == S_OK) {
      body->GetAttributes()->dimensions[Skin] = false;
      body->GetAttributes()->dimensions[Solid] = true;
    }
  }
  result = zul::SharedPtr<QORPolyBody>(*_result).Detach();
  return S_OK;
}

}  // namespace Poly::HWO
