#pragma once

#include "QORPolyOverlayOperatorBodyBuilder.h"

namespace PolyOverlay {

/// The base of the builders for exactly two operands. The result has volumes if one of them can have some.
class OperandsBodyBuilder : public QORPolyOverlayOperatorBodyBuilder {
 public:
  explicit OperandsBodyBuilder(QORPolyOverlayDebug* debug)
      : QORPolyOverlayOperatorBodyBuilder(debug, /*removeSmallCells=*/false) {}

 protected:
  enum OperandDimension : int { Unknown = 0, Wire = 1, Surface = 2, Volume = 3 };

  /// Finds the highest dimension of each operand; one without faces and edges counts as a surface. E_FAIL
  /// unless there are two.
  HRESULT SetOperandDimensions(const QORPolyBodyOverlay& overlay);
  OperandDimension GetOperandDimension(int index) const { return _dimensions[index]; }

  bool IsSolidResult(const QORPolyBodyOverlay& overlay) const override;

 private:
  OperandDimension _dimensions[2] = {Unknown, Unknown};
};

}  // namespace PolyOverlay
