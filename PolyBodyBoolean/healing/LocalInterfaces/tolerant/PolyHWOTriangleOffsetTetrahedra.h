#pragma once

#include <array>
#include <functional>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"
#include "QORMathPoint.h"
#include "QORResult.h"

class QORPolyExactArithmetic;

namespace Poly::HWO {

/// Gives the position and the normal of a corner of a triangle.
using PositionProvider = std::function<HRESULT(const PolyOverlay::Triangle&, const PolyOverlay::Tip&,
                                               QORMathPoint&, QORMathVector&)>;

/// The prism that a triangle sweeps along the normals of its corners, as three tetrahedra. Neighbouring
/// triangles cut their common side along the same diagonal, so their prisms only touch. All decisions are
/// exact.
class TriangleOffsetTetrahedra {
 public:
  using Tetrahedron = std::array<QORMathPoint, 4>;

  /// The prism reaches `distance` to both sides, or with a sign only along (+1) or against (-1) the
  /// triangle's normal; to the other side then half the resolution. Without a provider the corners have the
  /// positions and normals of `GetTipPositionAndNormal`.
  TriangleOffsetTetrahedra(const QORPolyBodyOverlay& overlay, const PolyOverlay::Triangle& triangle,
                           double distance, int sign, const PositionProvider& provider);

  /// Returns true if the two have inner points in common.
  bool HasIntersectionWith(const QORPolyExactArithmetic& exact, const TriangleOffsetTetrahedra& other) const;
  /// Returns true if the prism is folded, so that two of its tetrahedra overlap.
  bool IsSelfIntersecting(const QORPolyExactArithmetic& exact) const;

 private:
  /// The last corner of each lies on the positive side of the first three.
  std::array<Tetrahedron, 3> _tetrahedra;
};

bool HasTriangleOffsetSelfIntersection(const QORPolyBodyOverlay& overlay,
                                       const PolyOverlay::Triangle& triangle, double distance, int sign,
                                       const PositionProvider& provider);

}  // namespace Poly::HWO
