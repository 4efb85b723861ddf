/*
 * Reports the intersection curves of two operands twice, before and after the contacts are
 * processed, and then the operand bodies themselves. `Run` sets the order and hands both the curve
 * builder and the export one adapter, which turns their events into calls on a single receiver.
 * The first failure skips the remaining steps, but the receiver is still told the end, with the
 * code of the failure.
 */
#include "PolyOverlayCurveReportOperation.h"

#include "PolyOverlayExportOperandBodies.h"
#include "PolyOverlayIntersectionCurveBuilder.h"
#include "PolyOverlayStageRuns.h"
#include "QORPolyBodyBinaryObserver.h"
#include "QORPolyBodyQueries.h"

namespace PolyOverlay {

namespace {

class Forwarder final : public QORPolyBodyBinaryObserver,
                        public QORPolyOverlayOperandEditor::ExportOperandBodies::Receiver {
 public:
  explicit Forwarder(CurveReportOperation::Receiver& receiver) : _receiver(receiver) {}

  using QORPolyBodyBinaryObserver::EndEdge;
  void EndEdge(QORPolyEdge* result, QORPolyCell* inFirst, QORPolyCell* inSecond) override {
    _receiver.IntersectionCurve(*result->GetUses().front().curve, inFirst, inSecond);
  }
  QORPolyBodyNaryObserver* GetObserver() override { return _receiver.GetOperandObserver(); }
  void EndOperand(int index, QORPolyBody* body) override {
    // An operand without a body is passed over in silence. Index 0 is the first operand, and every
    // other index counts as the second.
    if (body) index == 0 ? _receiver.ProcessedOperand0(*body) : _receiver.ProcessedOperand1(*body);
  }

 private:
  CurveReportOperation::Receiver& _receiver;
};

}  // namespace

HRESULT CurveReportOperation::Run(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
                                  QORPolyOverlayDebug* debug) {
  _receiver.Begins(overlay, transformation, debug);
  Forwarder forwarder(_receiver);
  IntersectionCurveBuilder curves(&forwarder, 0);
  _receiver.BeginInitialIntersectionCurves();
  HRESULT code = curves.Build(overlay, transformation);
  _receiver.EndInitialIntersectionCurves();

  if (SUCCEEDED(code)) code = Triangulate(overlay, nullptr, debug);
  if (SUCCEEDED(code)) code = PostProcessContacts(overlay, nullptr, debug);
  if (SUCCEEDED(code)) {
    _receiver.BeginProcessedIntersectionCurves();
    // The same builder can run again because `Build` drops its former body and maps first. The
    // contacts have changed since the first run, so the curves can differ.
    code = curves.Build(overlay, nullptr);
    _receiver.EndProcessedIntersectionCurves();
  }
  if (SUCCEEDED(code))
    code = QORPolyOverlayOperandEditor::ExportOperandBodies(forwarder).Run(overlay, transformation, debug);
  _receiver.Ends(code);
  return code;
}

}  // namespace PolyOverlay
