#pragma once

#include "QORPolyCell.h"

namespace Poly {
/// On which shell of a volume a face lies.
enum OrbitQualifier { NoOrbit = 0, OuterOrbit = 1, InnerOrbit = 2, BothSidesOrbit = 3 };
/// Flag of a volume that holds no material: the space of a cavity.
inline constexpr unsigned VoidVolume = 0x80;
}  // namespace Poly

/// A piece of space that faces close.
class QOR_EXPORT QORPolyVolume final : public QORPolyCell {
 public:
  struct FaceUse {
    QORPolyFace* face;
    /// +1: the face's normal points out of the volume; -1: into it; 0: the volume is on both sides.
    int orientation;
    int qualifier;  ///< Poly::OrbitQualifier
  };
  std::span<const FaceUse> GetFaceUses() const { return _faces; }  ///< in order of adding
  /// The free vertices that lie inside, in order of adding.
  std::span<QORPolyVertex* const> GetVertices() const { return _vertices; }

 private:
  friend class QORPolyBody;
  using QORPolyCell::QORPolyCell;
  ~QORPolyVolume() = default;
  std::vector<FaceUse> _faces;
  std::vector<QORPolyVertex*> _vertices;
};
