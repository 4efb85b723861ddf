#pragma once

#include "QORPolyOverlayOperatorBodyBuilder.h"

/// Builds the union of any number of operands. Faces inside it stay as far as the options keep them.
class QORPolyOverlayNaryOperatorBodyBuilder : public QORPolyOverlayOperatorBodyBuilder {
 public:
  /// With `keepOuterShells` the triangles that lie outside all operands on both sides stay too. The debug
  /// context may be null.
  QORPolyOverlayNaryOperatorBodyBuilder(QORPolyOverlayDebug* debug, bool keepOuterShells)
      : QORPolyOverlayOperatorBodyBuilder(debug, /*removeSmallCells=*/false),
        _keepOuterShells(keepOuterShells) {}

 protected:
  bool IsInsideResult(const std::vector<int>& windingNumbers) const override;
  /// A disabled triangle stays out.
  HRESULT ClassifyTriangle(QORPolyOverlayFace* face, int triangle, int& side, int& position) const override;
  bool IsSolidResult(const QORPolyBodyOverlay& overlay) const override;
  /// Answers 1 when the result encloses something, else 0.
  HRESULT GetResultDimension(const QORPolyBodyOverlay& overlay, QORSetOfInt& operands,
                             bool dimensions[4]) override;

 private:
  /// Returns true if an operand encloses the volume beside a triangle.
  bool IsInside(const QORPolyOverlayFace* face, int triangle, bool inFront) const;

  bool _keepOuterShells;
};
