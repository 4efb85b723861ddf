#pragma once

#include "PolyExactImplicitPoint.h"

namespace Poly::Exact {

/// Where the line through a and b meets the line through c and d; the four points lie in one plane. Asking
/// parallel lines for coordinates throws E_FAIL. Prints as "LL a, b - c, d".
class UncachedLineLinePoint : public ImplicitPoint<UncachedLineLinePoint> {
 public:
  UncachedLineLinePoint(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c,
                        const QORMathPoint& d);

  bool IsValid() const override;
  bool IsDefinedIn(const Plane& plane) const override;
  void AddToBox(QORMathBox& box) const override;
  void Print(std::ostream& out) const override;

 private:
  friend ImplicitPoint;
  Origin GetOrigin() const;
  template <class Number>
  Offset<Number> ComputeOffset() const;

  static constexpr std::uint8_t Parallel = 3;

  QORMathPoint _a, _b, _c, _d;
  std::uint8_t _firstMask, _secondMask;  ///< the axes along which each line is constant
  std::uint8_t _projection = Parallel;   ///< the lines cross in the plane of this axis and the next
};
extern template class ImplicitPoint<UncachedLineLinePoint>;

using LineLinePoint = CachingPoint<UncachedLineLinePoint>;

}  // namespace Poly::Exact
