#pragma once

#include <vector>

#include "PolyOverlayBooleanBodyBuilder.h"

namespace PolyOverlay {

/// Builds the union, intersection or difference of two solids, or the part of a surface that lies inside or
/// outside a solid. Any other pair of operands is refused with E_FAIL.
class BooleanOperationBodyBuilder : public BooleanBodyBuilder {
 public:
  /// The type is a `QORPolyBoolean::BooleanOperation`.
  BooleanOperationBodyBuilder(QORPolyOverlayDebug* debug, int type)
      : BooleanBodyBuilder(debug), _type(type) {}

  /// A solid that is all slivers, thinner than this on average, is refused before a body is begun.
  void SetLeastThickness(double thickness) { _leastThickness = thickness; }

 protected:
  bool IsInsideResult(const std::vector<int>& windingNumbers) const override;
  HRESULT GetResultDimension(const QORPolyBodyOverlay& overlay, QORSetOfInt& operands,
                             bool dimensions[4]) override;
  /// True when the winding numbers of the solids were found for the face as a whole, even if it was touched
  /// since.
  bool IsUniformFace(const QORPolyOverlayFace* face) const override;
  int ClassifyByWindingNumbers(int orientation, const int first[2], const int second[2], bool dividing,
                               int& position) const override;
  /// With a tolerance, finds the films between faces that should have become one. They do not show in the
  /// result. E_FAIL if that is thinner than the least thickness, or crosses itself where that is refused.
  HRESULT Prepare(const QORPolyBodyOverlay& overlay) override;
  HRESULT ClassifyTriangle(QORPolyOverlayFace* face, int triangle, int& side, int& position) const override;

 private:
  bool IsInside(const int windingNumbers[2]) const;
  HRESULT FindFilms(const QORPolyBodyOverlay& overlay);
  bool IsThinnerThan(double thickness, const QORPolyBodyOverlay& overlay) const;
  /// Returns true for a piece of a surface that lies on the solid and stands upright on the place from which
  /// it was cut. Where corners of the solid lie within the tolerance on both sides of the surface, this gets
  /// them all, and would go on along the wall from one to the next.
  bool HasBecomeWall(const QORPolyOverlayFace* face, int triangle) const;

  int _type;
  double _leastThickness = 0;
  std::vector<int> _films;  ///< the numbers of these regions, in ascending order
};

}  // namespace PolyOverlay
