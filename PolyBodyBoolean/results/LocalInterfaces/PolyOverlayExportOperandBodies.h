#pragma once

#include "PolyOverlayOperation.h"
#include "QORPolyOverlayOperandEditor.h"

class QORPolyBodyNaryObserver;

/// Makes a body of the faces of each operand as they now stand in the overlay, cut and edited.
class QORPolyOverlayOperandEditor::ExportOperandBodies : public PolyOverlay::OverlayOperation {
 public:
  class Receiver {
   public:
    virtual ~Receiver() = default;
    /// The transformation, which may be null, places the bodies in the world.
    virtual void Begins(QORPolyBodyOverlay&, const QORMathTransformation*, QORPolyOverlayDebug*) {}
    virtual void BeginOperand(int /*index*/) {}
    /// Who hears of the origins of each body's cells, or null.
    virtual QORPolyBodyNaryObserver* GetObserver() { return nullptr; }
    /// A receiver that keeps the body adds a reference. It is null for an operand without faces.
    virtual void EndOperand(int index, QORPolyBody* body) = 0;
    virtual void Ends(HRESULT) {}
  };

  explicit ExportOperandBodies(Receiver& receiver) : _receiver(receiver) {}

  /// Stops at the first failure. S_FALSE without operands.
  HRESULT Run(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
              QORPolyOverlayDebug* debug) override;

 private:
  Receiver& _receiver;
};
