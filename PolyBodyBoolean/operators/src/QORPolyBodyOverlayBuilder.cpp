#include "QORPolyBodyOverlayBuilder.h"

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCreation.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOperandInfo.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayIterativeBuilder.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayExactConformity.h"

using namespace PolyOverlay;

QORPolyBodyOverlayBuilder::QORPolyBodyOverlayBuilder(const QORPolyBodyOverlayOptions& options,
                                                     QORPolyOverlayDebug* debug)
    : _options(std::make_shared<QORPolyBodyOverlayOptions>(options)),
      _arithmetic(std::make_shared<QORPolyExactArithmetic>(options.DoGriddedArithmetic()
                                                               ? QORPolyExactArithmetic::IntegerGrid
                                                               : QORPolyExactArithmetic::Floating)),
      _debug(debug) {}

QORPolyBodyOverlayBuilder::~QORPolyBodyOverlayBuilder() { Reset(); }

HRESULT QORPolyBodyOverlayBuilder::Reset() {
  if (_overlay && _debug) _debug->EndOverlay(*_overlay, _result);
  _overlay.reset();
  _transformation = nullptr;
  return _result = S_FALSE;
}

HRESULT QORPolyBodyOverlayBuilder::CreateOverlay(const QORPolyBody& first,
                                                 const QORMathTransformation* firstTransformation,
                                                 int firstTag, const QORPolyBody& second,
                                                 const QORMathTransformation* secondTransformation,
                                                 int secondTag) {
  if (_overlay) return E_FAIL;
  // The overlay edits copies of its own; it only counts these bodies and names them to observers.
  const QORPolyBodyOperandInfo operands[] = {
      {const_cast<QORPolyBody*>(&first), firstTransformation, firstTag},
      {const_cast<QORPolyBody*>(&second), secondTransformation, secondTag}};
  const HRESULT code =
      ComputeOverlayRange(_options, operands, _arithmetic, _overlay, _transformation, _debug);
  return _result = FAILED(code) ? E_FAIL : S_OK;
}

HRESULT QORPolyBodyOverlayBuilder::Run(const QORPolyBody& first,
                                       const QORMathTransformation* firstTransformation, int firstTag,
                                       const QORPolyBody& second,
                                       const QORMathTransformation* secondTransformation, int secondTag,
                                       bool postProcess) {
  Reset();
  const HRESULT code =
      CreateOverlay(first, firstTransformation, firstTag, second, secondTransformation, secondTag);
  if (FAILED(code)) return code;
  return _result = _options->DoIterativeConstruction() ? RunPasses() : RunOnce(postProcess);
}

HRESULT QORPolyBodyOverlayBuilder::RunPasses() {
  QORPolyBodyOverlayIterativeBuilder passes(*_overlay);
  passes.SetProgressCallback(_progress.get());
  passes.doGiveUpEarly = _givesUpEarly;
  InitializeMultiplicities(*_overlay, /*volumesOnly=*/false);
  return passes.Run(_debug);
}

HRESULT QORPolyBodyOverlayBuilder::RunExactConformity(const QORPolyBody& first,
                                                      const QORMathTransformation* firstTransformation,
                                                      int firstTag, const QORPolyBody& second,
                                                      const QORMathTransformation* secondTransformation,
                                                      int secondTag) {
  Reset();
  const HRESULT code =
      CreateOverlay(first, firstTransformation, firstTag, second, secondTransformation, secondTag);
  return FAILED(code) ? code : _result = CutExactly();
}

HRESULT QORPolyBodyOverlayBuilder::CutExactly() {
  const auto mayGoOn = [this](double done) { return !_progress || _progress->SetProgress(done, 1); };
  if (!mayGoOn(0)) return E_ABORT;
  InitializeMultiplicities(*_overlay, /*volumesOnly=*/false);

  KeySet<Triangle> flat;
  HRESULT code = FindDegeneratedTriangles(*_overlay, flat);
  for (const Triangle& triangle : flat)
    SetTriangleSided(_overlay->GetFace(triangle.cellId), triangle.triangle);

  // The operator shares its debug context; this pointer owns nothing.
  const std::shared_ptr<QORPolyOverlayDebug> debug(std::shared_ptr<void>(), _debug);
  if (SUCCEEDED(code) && CountFaceTriangles(*_overlay) > 0)
    code = QORPolyOverlayExactConformity(*_overlay, debug).Run();
  if (SUCCEEDED(code)) code = _overlay->FreezePatches();
  if (FAILED(code)) return code;
  return mayGoOn(1) ? S_OK : E_ABORT;
}
