/*
 * Cuts two operands by each other and keeps the wanted part of each. The jumps are saved, winding
 * numbers are propagated over the overlay, and a body builder picks the triangles from them. If a
 * surface does not part the other operand into two sides, a second attempt first removes the
 * scales of the surface, and for a solid also its tiny volumes. The saved jumps are put back at
 * the end of both attempts, whatever their outcome.
 */
#include "QORPolyOverlayCombineOperator.h"

#include "PolyOverlayCombineBodyBuilder.h"
#include "PolyOverlayPatchOrientation.h"
#include "PolyOverlayScalesFilterOperator.h"
#include "PolyOverlayStageRuns.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumesFilterOperator.h"
#include "PolyOverlayWNSnapshots.h"
#include "PolyOverlayWholeFaces.h"
#include "PolyOverlayWindingState.h"
#include "QORPolyBody.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayWNPropagator.h"

using namespace PolyOverlay;

namespace {

using Face = QORPolyOverlayFace;
using Side = QORPolyOverlayCombineOperator::Side;
using SavedJumps = std::map<Face*, FaceMultInfo>;

/// What the propagation answers when a surface does not part the other operand into two sides.
constexpr HRESULT InconsistentSides = E_ABORT;

// This tests a bit, so an operand with solids beside parts of other dimensions counts as a volume.
bool IsVolume(const QORPolyBodyOverlay& overlay, int operand) {
  return overlay.GetOperand(operand)->dimensions & QORPolyOverlayOperand::Solids;
}

bool SplitsVolumes(const QORPolyBodyOverlay& overlay) {
  return overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::SplitVolumeKeepRemove);
}

/// Without sides only the solids get their numbers.
HRESULT PropagateWindingNumbers(QORPolyBodyOverlay& overlay, const Side* sides,
                                const QORMapOfIntToInt& merged, QORPolyOverlayDebug* debug) {
  // Null sides become 0 for both operands.
  const int wanted[2] = {sides ? sides[0] : 0, sides ? sides[1] : 0};
  QORPolyOverlayWNPropagator propagator(overlay, wanted, debug);
  propagator.RefuseMisplaced = true;
  propagator.SetFaceFilter(IsTriangleEnabled);
  // The map is read through a reference. It is empty in the first attempt, and in the second it
  // holds what RemoveScales has merged, so merged volumes answer with one number.
  propagator.SetVolumeIdMap(
      [&](unsigned volume) { return FindRepresentativeId(static_cast<int>(volume), merged); });
  propagator.FlagVolumes = IsVolume(overlay, 0) || IsVolume(overlay, 1);
  propagator.RefuseBorders = true;
  return propagator.RunWithSides();
}

/// What is left of a surface after its scales have gone gets one jump on each patch.
HRESULT FilterScales(QORPolyBodyOverlay& overlay, int surface,
                     const ScalesFilterOperator::TriangleFilter& filter,
                     const ScalesFilterOperator::Action& remove) {
  ScalesFilterOperator scales(overlay);
  scales.SetTrianglesFilter(filter);
  // With this ratio, a patch with a free border is a candidate as soon as it is smaller than the
  // largest of its group.
  scales.SetAreaRatio(1.0);
  scales.SetDeactivationAction(remove);
  if (const HRESULT code = scales.Run(); FAILED(code)) return code;
  const std::function<bool(int)> isSurface = [surface](int operand) { return operand == surface; };
  // The filter is asked again after the removal. Both callers' actions set the jump of a scale to
  // 0, so scales no longer pass it.
  return ReconcilePatchOrientation(overlay, {}, filter, &isSurface, /*flipByMajority=*/false, nullptr,
                                   nullptr);
}

/// The second attempt, where there is one.
HRESULT Recover(QORPolyBodyOverlay& overlay, const Side sides[2], const SavedJumps& saved,
                QORMapOfIntToInt& merged, QORPolyOverlayDebug* debug) {
  // Returning the same code again tells BuildResult that there was no second attempt, and it
  // reports NotComputable.
  if (!SplitsVolumes(overlay)) return InconsistentSides;
  const bool hasVolume = IsVolume(overlay, 0) || IsVolume(overlay, 1);
  // The part wanted of an operand stands in the entry of the other one. If both are volumes, the
  // first decides.
  const Side wantedOfVolume = sides[IsVolume(overlay, 0) ? 1 : 0];
  if (hasVolume && wantedOfVolume != Side::Inside && wantedOfVolume != Side::Outside)
    return InconsistentSides;

  // The failed propagation has left numbers behind, so the second attempt has to start from the
  // saved jumps.
  ClearVolumeAndWN(overlay);
  RestoreWNInfo(overlay, saved);
  if (hasVolume) return QORPolyOverlayCombineOperator::RetryWithScaleClean(overlay, sides, merged, debug);
  const HRESULT code = QORPolyOverlayCombineOperator::ClearSurfacesScales(overlay);
  return FAILED(code) ? code : PropagateWindingNumbers(overlay, sides, merged, debug);
}

}  // namespace

// Entry i is the side of operand i on which the other operand is kept. Mode 2, {Inside, Outside},
// keeps the part of operand 1 inside operand 0 and the part of operand 0 outside operand 1. Any
// mode outside 1 to 5 leaves the sides as they were initialised.
QORPolyOverlayCombineOperator::QORPolyOverlayCombineOperator(int mode, QORPolyBodyNaryObserver* observer)
    : _observer(observer) {
  constexpr Side ByMode[5][2] = {
      {Outside, Outside}, {Inside, Outside}, {Outside, Inside}, {Inside, Inside}, {Everywhere, Everywhere}};
  if (mode >= 1 && mode <= 5) std::copy_n(ByMode[mode - 1], 2, _sides);
}

QORPolyOverlayCombineOperator::QORPolyOverlayCombineOperator(int operand, int side,
                                                             QORPolyBodyNaryObserver* observer)
    : _observer(observer) {
  SetSide(side, operand, _sides);
}

// Values outside the ranges change nothing; -2, 0 and 2 give Nothing. SetSide(1, 0, sides) writes
// Inside to sides[1], which keeps the part of operand 0 inside operand 1.
void QORPolyOverlayCombineOperator::SetSide(int side, int operand, Side sides[2]) {
  if (operand < 0 || operand > 1 || side < -2 || side > 3) return;
  sides[1 - operand] = side == -1 ? Outside : side == 1 ? Inside : side == 3 ? Everywhere : Nothing;
}

// The caller learns the code alone, as the body is released and the status dropped. S_FALSE means
// that there was no body to build.
HRESULT QORPolyOverlayCombineOperator::Run(QORPolyBodyOverlay& overlay,
                                           const QORMathTransformation* transformation,
                                           QORPolyOverlayDebug* debug) {
  if (const HRESULT code = Triangulate(overlay, nullptr, debug); FAILED(code)) return code;
  QORPolyBody* result = nullptr;
  Status status = Fine;
  const HRESULT code = BuildResult(overlay, transformation, result, status, debug);
  if (result) result->Release();
  return code;
}

// A success code is S_OK with a body, or S_FALSE without one and with the status EmptyResult or
// NotComputable. A failure sets Failed, but does not overwrite a status other than Fine that the
// caller passed in.
HRESULT QORPolyOverlayCombineOperator::BuildResult(QORPolyBodyOverlay& overlay,
                                                   const QORMathTransformation* transformation,
                                                   QORPolyBody*& result, Status& status,
                                                   QORPolyOverlayDebug* debug) {
  result = nullptr;
  if (overlay.GetNbOperands() != 2 || !overlay.AreAllPointsConformal()) {
    if (status == Fine) status = Failed;
    return E_FAIL;
  }
  // A piece of a solid is closed by the part of the other operand that lies inside it.
  Side sides[2] = {_sides[0], _sides[1]};
  // Take solid 0 with sides {Nothing, Outside}: its part outside operand 1 is wanted, so it is
  // cut, and sides[0] becomes Inside to keep the closing piece of operand 1. Everywhere counts as
  // a cut only under the split rule.
  for (const int solid : {0, 1}) {
    const Side wanted = _sides[1 - solid];
    const bool isCut = wanted != Nothing && (wanted != Everywhere || SplitsVolumes(overlay));
    if (IsVolume(overlay, solid) && sides[solid] == Nothing && isCut) sides[solid] = Inside;
  }

  SavedJumps saved;
  RetrieveMultInfo(overlay, saved);
  QORMapOfIntToInt merged;
  HRESULT code = PropagateWindingNumbers(overlay, sides, merged, debug);
  if (code == InconsistentSides) code = Recover(overlay, sides, saved, merged, debug);
  // Recover can answer with the same code, so it is tested once more.
  if (code == InconsistentSides) {
    status = NotComputable;
    code = S_FALSE;
  } else if (SUCCEEDED(code)) {
    CombineBodyBuilder builder(debug, sides, _usesDefaultSide, merged);
    code = builder.Run(overlay, transformation, _observer, result);
    // A body may exist although the surface never entered the solid it was to cut. It is released
    // here and then counts as an empty result.
    if (result && !builder.HasResult()) std::exchange(result, nullptr)->Release();
    if (SUCCEEDED(code) && !result) status = EmptyResult;
    if (SUCCEEDED(code)) code = result ? S_OK : S_FALSE;
  }
  RestoreWNInfo(overlay, saved);
  if (FAILED(code) && status == Fine) status = Failed;
  return code;
}

HRESULT QORPolyOverlayCombineOperator::RetryWithScaleClean(QORPolyBodyOverlay& overlay, const Side sides[2],
                                                           QORMapOfIntToInt& merged,
                                                           QORPolyOverlayDebug* debug) {
  if (!IsVolume(overlay, 0) && !IsVolume(overlay, 1)) return S_FALSE;
  // The solid must have its numbers before RemoveScales can tell what lies inside it.
  HRESULT code = PropagateWindingNumbers(overlay, nullptr, merged, debug);
  if (SUCCEEDED(code)) code = RemoveScales(overlay, IsVolume(overlay, 0), merged);
  if (FAILED(code)) return code;
  // The solid keeps its numbers. The triangles that the filter has disabled would leave holes in it now.
  ResetWindingNumbers(overlay, IsVolume(overlay, 0) ? 1 : 0);
  return PropagateWindingNumbers(overlay, sides, merged, debug);
}

HRESULT QORPolyOverlayCombineOperator::RemoveScales(QORPolyBodyOverlay& overlay, int firstIsVolume,
                                                    QORMapOfIntToInt& merged) {
  // With two volumes, the first is taken as the solid and the second plays the surface.
  const int surface = firstIsVolume ? 1 : 0, solid = 1 - surface;
  const double tolerance = overlay.GetOptions().GetOverlayingTolerance();
  VolumesFilterOperator volumes(overlay, merged);
  // The limits follow the tolerance: 0.1 gives a least volume of 0.001 and a least thickness of
  // 0.2.
  volumes.SetMinVolume(tolerance * tolerance * tolerance);
  volumes.SetMinAcceptedThickness(2 * tolerance);
  volumes.SetNoAcceptedRemoval(true);
  volumes.SetFilter([solid](const std::vector<int>& windingNumbers) { return windingNumbers[solid] > 0; });
  if (const HRESULT code = volumes.Run(); FAILED(code)) return code;

  const auto isSurfaceInSolid = [&](Face* face, int triangle) {
    int back = 0, front = 0;
    GetTriangleSecondAndTotalWN(face, triangle, solid, back, front);
    // One side inside the solid is enough, so a surface triangle on its skin, with the numbers 0
    // and 1, belongs here too.
    return std::max(back, front) > 0 && GetTriangleFirstWN(face, triangle, surface) != 0;
  };
  // The scale loses its jump but stays enabled, unlike in ClearSurfacesScales.
  return FilterScales(overlay, surface, isSurfaceInSolid, [&](Face* face, int triangle) {
    return SetTriangleFirstWN(face, triangle, 0, surface);
  });
}

HRESULT QORPolyOverlayCombineOperator::ClearSurfacesScales(QORPolyBodyOverlay& overlay) {
  for (const int surface : {0, 1}) {
    const auto isOfSurface = [&](Face* face, int triangle) {
      return IsTriangleEnabled(face, triangle) && GetTriangleFirstWN(face, triangle, surface) != 0;
    };
    const auto remove = [&](Face* face, int triangle) {
      // A triangle that also stems from the other operand must stay enabled for it, and loses just
      // the jump of this surface.
      if (!HasOperandInFiliation(face, triangle, 1 - surface)) SetTriangleEnabled(face, triangle, false);
      return SetTriangleFirstWN(face, triangle, 0, surface);
    };
    if (const HRESULT code = FilterScales(overlay, surface, isOfSurface, remove); FAILED(code)) return code;
  }
  ResetWindingNumbers(overlay, -1);
  return S_OK;
}
