#pragma once

#include "PolyOverlayOperandsBodyBuilder.h"

namespace PolyOverlay {

/// Chooses triangles by the winding numbers of two operands on their two sides.
class BooleanBodyBuilder : public OperandsBodyBuilder {
 public:
  using OperandsBodyBuilder::OperandsBodyBuilder;

 protected:
  /// E_FAIL when the winding number of a solid operand is not known there.
  HRESULT ClassifyTriangle(QORPolyOverlayFace* face, int triangle, int& side, int& position) const override;

  /// Returns the side of `ClassifyTriangle`. `first` holds the winding number of each operand at the back of
  /// the triangle, where its normal points, and `second` those in front. The orientation is -1 for a triangle
  /// that counts as turned over, and `dividing` says that different overlay volumes lie on its two sides.
  virtual int ClassifyByWindingNumbers(int orientation, const int first[2], const int second[2],
                                       bool dividing, int& position) const = 0;
};

}  // namespace PolyOverlay
