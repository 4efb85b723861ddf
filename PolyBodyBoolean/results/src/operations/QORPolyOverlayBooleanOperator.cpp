#include "QORPolyOverlayBooleanOperator.h"

#include <algorithm>
#include <new>

#include "PolyOverlayBooleanFaceClassifier.h"
#include "PolyOverlayBooleanOperationBodyBuilder.h"
#include "PolyOverlayStageRuns.h"
#include "PolyStopQuestion.h"
#include "QORAssert.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayDiagnosis.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayWNPropagator.h"

HRESULT QORPolyOverlayBooleanOperator::Run(QORPolyBodyOverlay& overlay,
                                           const QORMathTransformation* transformation,
                                           QORPolyOverlayDebug* debug) {
  HRESULT code = PolyOverlay::Triangulate(overlay, nullptr, debug);
  if (SUCCEEDED(code)) code = PolyOverlay::PostProcessContacts(overlay, nullptr, debug);
  if (FAILED(code)) return code;
  if (!overlay.AreAllPointsConformal()) return E_FAIL;

  QORPolyBody* result = nullptr;
  code = BuildResult(overlay, transformation, result, debug);
  if (result) result->Release();
  return code;
}

namespace {

/// What numbers without a contradiction choose of solids has no border, but walls inside it may have one.
bool MustHaveNoBorder(const QORPolyBodyOverlay& overlay) {
  const QORPolyBodyOverlayOptions& options = overlay.GetOptions();
  return !options.DoKeepAllInnerSurfaces() && !options.DoKeepDividingInnerSurfaces() &&
         std::ranges::all_of(overlay.GetOperands(), [](const QORPolyOverlayOperand* operand) {
           return operand->dimensions == QORPolyOverlayOperand::Solids;
         });
}

/// The result is there already, and would be lost if this look at it ended early. So nobody is asked whether
/// it may go on, and without memory there is no look.
bool HasNoBorder(const QORPolyBody& result) {
  const Poly::StopQuestion nobody(nullptr);
  try {
    return QORPolyBodyIsClosed::IsBodyClosed(result) == S_OK;
  } catch (const std::bad_alloc&) {
    return true;
  }
}

}  // namespace

HRESULT QORPolyOverlayBooleanOperator::BuildResult(QORPolyBodyOverlay& overlay,
                                                   const QORMathTransformation* transformation,
                                                   QORPolyBody*& result, QORPolyOverlayDebug* debug) {
  result = nullptr;
  if (!overlay.AreAllPointsConformal()) return S_FALSE;

  QORPolyOverlayWNPropagator propagator(overlay, debug);
  propagator.FlagVolumes = overlay.GetOptions().DoIterativeConstruction();
  propagator.RefuseBorders = true;
  propagator.RefuseOverlaps = _refusedOverlaps;
  propagator.RefuseMisplaced = true;
  // Nobody can stop the propagation: its E_ABORT speaks of operands that contradict themselves.
  if (const HRESULT code = propagator.Run(); FAILED(code)) {
    overlay.ReportError(QORPolyBodyOverlayDiagnosis::eDetectionContacts_Sides);
    return code == E_ABORT ? E_FAIL : code;
  }
  if (_condition && !_condition()) return E_FAIL;

  for (QORPolyOverlayOperand* operand : overlay.GetOperands())
    if (operand->dimensions == 0) operand->AddDimension(3);  // an empty body is an empty solid
  if (bool hasSeam = false; !overlay.GetOptions().DoIterativeConstruction())
    return PolyOverlay::BooleanFaceClassifier(_type, debug)
        .Run(overlay, transformation, _observer, result, hasSeam);
  PolyOverlay::BooleanOperationBodyBuilder builder(debug, _type);
  builder.SetLeastThickness(_leastThickness);
  builder.SetRefuseRoundedCrossings(_refusesRoundedCrossings);
  builder.SetPlainBars(propagator.TakePlainBars());
  const HRESULT code = builder.Run(overlay, transformation, _observer, result);
  QOR_ASSERT(FAILED(code) || !result || !MustHaveNoBorder(overlay) || HasNoBorder(*result));
  return code;
}
