#pragma once

#include "PolyExactImplicitPoint.h"

namespace Poly::Exact {

/// Where three planes meet, each given by three points. Prints as "LL " and the planes, joined by " - ".
class UncachedThreePlanesPoint : public ImplicitPoint<UncachedThreePlanesPoint> {
 public:
  /// Throws E_FAIL when the points of a plane share two coordinates.
  UncachedThreePlanesPoint(const Plane& first, const Plane& second, const Plane& third);

  bool IsValid() const override;
  std::span<const Plane> GetPlanes() const override { return _planes; }
  bool IsDefinedIn(const Plane& plane) const override;
  void AddToBox(QORMathBox& box) const override;
  void Print(std::ostream& out) const override;

 private:
  friend ImplicitPoint;
  Origin GetOrigin() const;
  template <class Number>
  Offset<Number> ComputeOffset() const;
  void PlacePlane(const Plane& plane, unsigned mask, unsigned& occupied);

  /// A plane that is constant along an axis stands in the slot of that axis; the others follow their order.
  std::array<Plane, 3> _planes;
  std::uint8_t _axisMask;  ///< the slots that hold such a plane
};
extern template class ImplicitPoint<UncachedThreePlanesPoint>;

using ThreePlanesPoint = CachingPoint<UncachedThreePlanesPoint>;

}  // namespace Poly::Exact
