#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "PolyThreadMode.h"
#include "QORMathSetOfPoints.h"
#include "QORPolyBoxf.h"

/// Puts rays into packs for one thread each. In a large scene those of a pack take nearly the same way: what
/// the first ray brought into the caches serves the next ones. On bodies of 500,000 triangles that halves the
/// time.
class QORPolyBodyRayCastingRayPacker {
 public:
  /// `scene` is the box around all that can be hit, which holds so many triangles. Without a pack size above
  /// 0 there are 256 rays to a pack.
  QORPolyBodyRayCastingRayPacker(std::span<const QORMathPoint> origins,
                                 std::span<const QORMathVector> directions, const QORPolyBoxf& scene,
                                 std::size_t nbTriangles, int largestPackSize, Poly::ThreadMode mode);

  std::size_t GetNbPacks() const { return (_rays.size() + _packSize - 1) / _packSize; }
  /// Positions in the lists given, from 0.
  std::span<const std::uint32_t> GetPack(std::size_t pack) const {
    const std::size_t first = pack * _packSize;
    return std::span(_rays).subspan(first, std::min<std::size_t>(_packSize, _rays.size() - first));
  }

 private:
  std::size_t _packSize;
  std::vector<std::uint32_t> _rays;
};
