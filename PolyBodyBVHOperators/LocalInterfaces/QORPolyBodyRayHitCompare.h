#pragma once

#include "QORPolyBodyRayHits.h"

/// The order of the hits of a ray: by distance, then by object, then those first that face the origin most,
/// then by the components of their normals. Values within the resolution count as equal, and so do hits that
/// are equal in all.
class QORPolyBodyRayHitCompare {
 public:
  explicit QORPolyBodyRayHitCompare(double resolution) : _resolution(resolution) {}

  using Hits = decltype(Poly::Rays::QORPolyBodyRayHits::hits);
  /// Puts the hits from `first` on in order if these are few and none of them are so close that more than
  /// their distances counts. Else returns false, with the hits in any order.
  bool ArrangeFew(const QORMathPoint& origin, Hits& hits, std::size_t first) const;
  /// Puts the hits from `first` on in order; of equal ones it keeps the earliest.
  void Arrange(const QORMathPoint& origin, Hits& hits, std::size_t first) const;

 private:
  double _resolution;
};
