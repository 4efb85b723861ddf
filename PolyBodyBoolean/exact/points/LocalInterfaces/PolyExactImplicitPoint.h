#pragma once

#include "PolyExactCachingPoint.h"

namespace Poly::Exact {

/// A point known by the lines and planes that meet in it, as origin + along / weight.
///
/// `Kind` gives its formula once, as `ComputeOffset<Number>()`, and the three forms of the coordinates follow
/// from it. Where one of the lines or planes is constant along an axis, that coordinate is an input double
/// and enters without any rounding: `Kind::GetOrigin()` tells these.
///
/// A mask has bit 0, 1 or 2 set for x, y or z.
template <class Kind>
class ImplicitPoint : public Point {
 public:
  QORMathPoint GetApproximation() const override;
  zul::SharedPtr<Point> CreateCachedCopy() const override;

  ExactCoordinates GetExactCoordinates() const override;
  FilteredCoordinates GetFilteredCoordinates() const override;
  IntervalCoordinates GetIntervalCoordinates() const override;

 protected:
  struct Origin {
    QORMathPoint position;
    unsigned directMask;  ///< along these axes the position is that of the point itself
  };
  template <class Number>
  struct Offset {
    std::array<Number, 3> along;
    Number weight;
  };

 private:
  template <class Number, class Coordinate>
  std::array<Coordinate, 3> ComputeCoordinates() const;
};

}  // namespace Poly::Exact
