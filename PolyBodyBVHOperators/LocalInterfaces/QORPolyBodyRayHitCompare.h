#pragma once

#include <array>
#include <span>

#include "QORPolyBodyRayHits.h"

/// The order of the hits of a ray: by distance, then by object, then those first that face the origin most,
/// then by the components of their normals. Values within the resolution count as equal, and so do hits that
/// are equal in all.
///
/// "Within the resolution" is no order that could be given to a sort. So the hits are sorted by the exact
/// first value and cut into groups, then each group by the second one, and so on.
class QORPolyBodyRayHitCompare {
 public:
  explicit QORPolyBodyRayHitCompare(double resolution) : _resolution(resolution) {}

  using Hits = decltype(Poly::Rays::QORPolyBodyRayHits::hits);
  /// Puts the hits from `first` on in order if these are few and none of them are so close that more than
  /// their distances counts. Else returns false, with the hits in any order.
  bool ArrangeFew(const QORMathPoint& origin, Hits& hits, std::size_t first) const;
  /// Puts the hits from `first` on in order; of equal ones it keeps the earliest.
  void Arrange(const QORMathPoint& origin, Hits& hits, std::size_t first);

 private:
  enum { Distance, Object, NbValues = 6 };
  struct Key {
    std::array<double, NbValues> values;
    std::size_t position;  ///< of the hit
  };

  void Keep(std::span<Key> keys, int value, const Hits& hits);

  double _resolution;
  Poly::SmallVector<Key, 8> _keys;
  Hits _kept;
};
