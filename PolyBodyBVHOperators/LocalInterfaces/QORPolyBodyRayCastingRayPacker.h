#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "PolyThreadMode.h"
#include "QORMathSetOfPoints.h"
#include "QORPolyBoxf.h"

/// Puts rays into packs that take nearly the same way through a scene, for one thread each: what the first
/// ray brought into the caches serves the next ones. On bodies of 500,000 triangles that halves the time.
class QORPolyBodyRayCastingRayPacker {
 public:
  /// `scene` is the box around all that can be hit.
  QORPolyBodyRayCastingRayPacker(std::span<const QORMathPoint> origins,
                                 std::span<const QORMathVector> directions, const QORPolyBoxf& scene,
                                 Poly::ThreadMode mode);

  std::size_t GetNbPacks() const { return (_rays.size() + PackSize - 1) / PackSize; }
  /// Positions in the lists given, from 0.
  std::span<const std::uint32_t> GetPack(std::size_t pack) const {
    const std::size_t first = pack * PackSize;
    return std::span(_rays).subspan(first, std::min<std::size_t>(PackSize, _rays.size() - first));
  }

 private:
  static constexpr std::size_t PackSize = 256;
  std::vector<std::uint32_t> _rays;
};
