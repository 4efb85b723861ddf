#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

class QORPolyOverlayDebug;

namespace PolyOverlay {

/// What an operator does with each overlay whose contacts it has found.
class OverlayOperation {
 public:
  virtual ~OverlayOperation() = default;
  /// The transformation places the overlay in the world. It and the debug context may be null.
  virtual HRESULT Run(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
                      QORPolyOverlayDebug* debug) = 0;
};

}  // namespace PolyOverlay
