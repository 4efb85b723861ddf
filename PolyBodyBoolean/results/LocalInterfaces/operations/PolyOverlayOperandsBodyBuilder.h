#pragma once

#include <memory>

#include "PolyOverlayRoundedSurface.h"
#include "QORPolyOverlayOperatorBodyBuilder.h"

namespace PolyOverlay {

/// The base of the builders for exactly two operands. The result has volumes if one of them can have some.
class OperandsBodyBuilder : public QORPolyOverlayOperatorBodyBuilder {
 public:
  explicit OperandsBodyBuilder(QORPolyOverlayDebug* debug)
      : QORPolyOverlayOperatorBodyBuilder(debug, /*removeSmallCells=*/false) {}

  /// A result of exact points that crosses itself once these are rounded is refused before a body is begun.
  void SetRefuseRoundedCrossings(bool on) { _refusesRoundedCrossings = on; }

 protected:
  enum OperandDimension : int { Unknown = 0, Wire = 1, Surface = 2, Volume = 3 };

  /// Finds the highest dimension of each operand; one without faces and edges counts as a surface. E_FAIL
  /// unless there are two.
  HRESULT SetOperandDimensions(const QORPolyBodyOverlay& overlay);
  OperandDimension GetOperandDimension(int index) const { return _dimensions[index]; }

  bool IsSolidResult(const QORPolyBodyOverlay& overlay) const override;
  /// E_FAIL if the result crosses itself where that is refused.
  HRESULT Prepare(const QORPolyBodyOverlay& overlay) override;
  const RoundedSurface* GetSurface() const override { return _surface.get(); }

 private:
  /// Rounds the surface of the result, and takes out what the shape does not need. Returns true if it crosses
  /// itself before or after that.
  bool DoesCrossItselfRounded(const QORPolyBodyOverlay& overlay);

  OperandDimension _dimensions[2] = {Unknown, Unknown};
  bool _refusesRoundedCrossings = false;
  std::unique_ptr<RoundedSurface> _surface;
};

}  // namespace PolyOverlay
