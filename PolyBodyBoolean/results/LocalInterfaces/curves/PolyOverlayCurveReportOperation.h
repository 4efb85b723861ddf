#pragma once

#include "PolyOverlayOperation.h"

class QORPolyBodyNaryObserver;

class QORIPolyCurve;
class QORPolyCell;

namespace PolyOverlay {

/// Reports the curves along which two operands meet, cuts the operands along them, and reports the curves
/// again and then the operands as they have become.
class CurveReportOperation : public OverlayOperation {
 public:
  class Receiver {
   public:
    virtual ~Receiver() = default;
    virtual void Begins(QORPolyBodyOverlay&, const QORMathTransformation*, QORPolyOverlayDebug*) {}
    virtual void BeginInitialIntersectionCurves() {}
    virtual void EndInitialIntersectionCurves() {}
    virtual void BeginProcessedIntersectionCurves() {}
    virtual void EndProcessedIntersectionCurves() {}
    /// The cells are those of the callers' bodies.
    virtual void IntersectionCurve(QORIPolyCurve&, QORPolyCell* /*ofFirst*/, QORPolyCell* /*ofSecond*/) {}
    /// Who hears of the origins of the cells of the two bodies that follow, or null.
    virtual QORPolyBodyNaryObserver* GetOperandObserver() { return nullptr; }
    virtual void ProcessedOperand0(QORPolyBody&) {}
    virtual void ProcessedOperand1(QORPolyBody&) {}
    /// Comes after a failure too.
    virtual void Ends(HRESULT) {}
  };

  explicit CurveReportOperation(Receiver& receiver) : _receiver(receiver) {}

  HRESULT Run(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
              QORPolyOverlayDebug* debug) override;

 private:
  Receiver& _receiver;
};

}  // namespace PolyOverlay
