/*
 * Builds one body for each operand of an overlay and passes it to a receiver. `Run` brackets the
 * work with `Begins` and `Ends`, and each operand with `BeginOperand` and `EndOperand`, while
 * `BuildBody` feeds the operand's faces to a builder of its own.
 */
#include "PolyOverlayExportOperandBodies.h"

#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayBodyBuilder.h"
#include "QORPolyOverlayOperand.h"

namespace {

HRESULT BuildBody(const QORPolyOverlayOperand& operand, const QORMathTransformation* transformation,
                  QORPolyBodyNaryObserver* observer, QORPolyOverlayDebug* debug,
                  zul::SharedPtr<QORPolyBody>& body) {
  QORPolyOverlayBodyBuilder builder(std::as_const(*operand.overlay), transformation, observer, false, debug);
  QORSetOfInt operands;
  operands.Insert(operand.index);
  bool dimensions[4];
  // Unpacks the mask bit by bit: 12 gives false, false, true, true.
  for (int dimension = 0; dimension < 4; ++dimension)
    dimensions[dimension] = (operand.dimensions >> dimension) & 1;
  HRESULT result = builder.BeginBody(operands, dimensions, true, true, false);
  for (QORPolyOverlayFace* const face : operand.faces)
    if (SUCCEEDED(result)) result = builder.AddFaceFromMesh(face, 1, false);
  if (FAILED(result)) return builder.AbandonBody(result);
  QORPolyBody* made = nullptr;
  result = builder.EndBody(made);
  body = zul::SharedPtr<QORPolyBody>::Attach(made);
  return result;
}

}  // namespace

HRESULT QORPolyOverlayOperandEditor::ExportOperandBodies::Run(QORPolyBodyOverlay& overlay,
                                                              const QORMathTransformation* transformation,
                                                              QORPolyOverlayDebug* debug) {
  _receiver.Begins(overlay, transformation, debug);
  // Stays S_FALSE when the overlay has no operands.
  HRESULT result = S_FALSE;
  for (const QORPolyOverlayOperand* const operand : overlay.GetOperands()) {
    _receiver.BeginOperand(operand->index);
    zul::SharedPtr<QORPolyBody> body;
    result = BuildBody(*operand, transformation, _receiver.GetObserver(), debug, body);
    // The failed operand gets no `EndOperand` and later ones are not begun, but `Ends` is still
    // called, with the error code.
    if (FAILED(result)) break;
    _receiver.EndOperand(operand->index, body.get());
  }
  _receiver.Ends(result);
  return result;
}
