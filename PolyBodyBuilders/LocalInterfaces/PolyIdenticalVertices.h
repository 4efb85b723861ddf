#pragma once

#include <bit>
#include <cstdint>
#include <span>
#include <vector>

#include "QORIPolyMesh.h"

namespace Poly::Builders {

/// Tells which positions of a model are equal in single precision.
class PolyIdenticalVertices {
 public:
  /// Two numbers have the same one when they are equal in single precision.
  static std::uint32_t WordOf(double number) {
    return std::bit_cast<std::uint32_t>(static_cast<float>(number) + 0.0f);  // one zero
  }
  using Key = std::array<std::uint32_t, 3>;
  /// For sets and maps of keys.
  struct Comparator {
    static bool Equal(const Key& a, const Key& b) { return a[0] == b[0] && a[1] == b[1] && a[2] == b[2]; }
    static std::size_t Hash(std::span<const std::uint32_t> words) {
      std::uint64_t hash = 0;
      for (const std::uint32_t word : words) hash = (std::rotl(hash, 23) ^ word) * 0x9e3779b97f4a7c15u;
      return hash ^ hash >> 32;
    }
  };

  /// Single precision would wipe out a model that is far from the origin, so that one is measured from a
  /// point beside it.
  explicit PolyIdenticalVertices(const QORIPolyMesh& mesh);

  Key KeyOf(const QORMathPoint& position) const { return KeyOf(position - _origin); }
  static Key KeyOf(const QORMathVector& v) { return {WordOf(v.x), WordOf(v.y), WordOf(v.z)}; }

  /// For each vertex of the mesh the first one at its position, its *point*.
  std::vector<int> FindPoints() const;
  /// The same, but positions that are not quite equal stay apart where a triangle would turn over, as a fine
  /// one can. The surface would cross itself there.
  std::vector<int> FindPointsWithoutFolds() const;
  /// The same among some vertices, each of which may have further words that must be equal, too: equally
  /// many, one vertex after the other. All other vertices stand for themselves.
  std::vector<int> FindFirstOfSame(const QORRawCollint& vertices,
                                   std::span<const std::uint32_t> words = {}) const;
  QORRawCollint GetAllVertices() const;

 private:
  const QORIPolyMesh& _mesh;
  QORMathPoint _origin;
};

}  // namespace Poly::Builders
