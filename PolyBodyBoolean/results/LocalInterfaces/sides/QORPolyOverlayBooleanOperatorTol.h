#pragma once

#include "PolyOverlayOperation.h"

class QORPolyBody;
class QORPolyBodyNaryObserver;

/// Makes the boolean of the two operands of a tolerant overlay whose contacts were found in one run and are
/// not cut yet. Instead of winding numbers it keeps the curves along which the result passes from one operand
/// to the other, cuts along these only, and collects the faces on their proper sides. So an overlay serves
/// one operation only.
class QORPolyOverlayBooleanOperatorTol : public PolyOverlay::OverlayOperation {
 public:
  /// The type is a `QORPolyBoolean::BooleanOperation`. The observer may be null.
  QORPolyOverlayBooleanOperatorTol(int type, QORPolyBodyNaryObserver* observer)
      : _type(type), _observer(observer) {}

  /// Only the observer gets the result.
  HRESULT Run(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
              QORPolyOverlayDebug* debug) override;
  /// The caller releases the result, which is null when it is empty. S_FALSE when the operation has no result
  /// for operands of these dimensions; E_FAIL when the curves do not close or contradict each other.
  HRESULT BuildResult(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
                      QORPolyBody*& result, QORPolyOverlayDebug* debug);

 private:
  int _type;
  QORPolyBodyNaryObserver* _observer;
};
