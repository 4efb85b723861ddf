#pragma once

#include "PolyExactImplicitPoint.h"

namespace Poly::Exact {

/// Where the line through p and q meets the plane through r, s and t. Prints as "LP p, q - r, s, t".
class UncachedLinePlanePoint : public ImplicitPoint<UncachedLinePlanePoint> {
 public:
  UncachedLinePlanePoint(const QORMathPoint& p, const QORMathPoint& q, const QORMathPoint& r,
                         const QORMathPoint& s, const QORMathPoint& t);

  bool IsValid() const override;
  std::span<const Plane> GetPlanes() const override { return {&_plane, 1}; }
  bool IsDefinedIn(const Plane& plane) const override;
  void AddToBox(QORMathBox& box) const override;
  void Print(std::ostream& out) const override;

 private:
  friend ImplicitPoint;
  Origin GetOrigin() const;
  template <class Number>
  Offset<Number> ComputeOffset() const;

  QORMathPoint _p, _q;
  Plane _plane;
  std::uint8_t _lineMask, _planeMask;  ///< the axes along which each is constant
};
extern template class ImplicitPoint<UncachedLinePlanePoint>;

using LinePlanePoint = CachingPoint<UncachedLinePlanePoint>;

}  // namespace Poly::Exact
