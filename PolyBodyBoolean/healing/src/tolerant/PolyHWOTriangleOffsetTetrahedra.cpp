#include "PolyHWOTriangleOffsetTetrahedra.h"

#include <algorithm>

#include "PolyHWONormalGeoLayer.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentClusters.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyExactArithmetic.h"

namespace Poly::HWO {

using namespace PolyOverlay;
using PolyOverlay::Triangle;  // Poly has one, too
using Tetrahedron = TriangleOffsetTetrahedra::Tetrahedron;

namespace {

/// Returns the side of the plane on which the tetrahedron lies, or 0 when it lies on both or in the plane.
int ClassifyTetrahedronAgainstPlane(const QORPolyExactArithmetic& exact, const Tetrahedron& corners,
                                    const QORMathPoint& p, const QORMathPoint& q, const QORMathPoint& r) {
  int side = 0;
  for (const QORMathPoint& corner : corners) {
    const int sign = corner == p || corner == q || corner == r ? 0 : exact.Orientation3D(p, q, r, corner);
    if (sign * side < 0) return 0;
    if (sign != 0) side = sign;
  }
  return side;
}

bool SeparateByFacePlanes(const QORPolyExactArithmetic& exact, const Tetrahedron& a, const Tetrahedron& b) {
  static constexpr int Faces[4][3] = {{0, 1, 3}, {0, 3, 2}, {0, 2, 1}, {1, 2, 3}};
  return std::any_of(Faces, Faces + 4, [&](const int* face) {
    return ClassifyTetrahedronAgainstPlane(exact, b, a[face[0]], a[face[1]], a[face[2]]) > 0;
  });
}

/// Tries the planes through an edge of a that are parallel to an edge of b. Where the two edges have an end
/// in common, the other end of b's edge is taken as it is: rounding it would hide that the two only touch.
bool SeparateByEdgePlanes(const QORPolyExactArithmetic& exact, const Tetrahedron& a, const Tetrahedron& b) {
  static constexpr int Edges[6][2] = {{0, 1}, {0, 2}, {0, 3}, {1, 2}, {1, 3}, {2, 3}};
  for (const auto& [e, f] : Edges)
    for (const auto& [g, h] : Edges) {
      const QORMathPoint third = b[g] == a[e] || b[g] == a[f]   ? b[h]
                                 : b[h] == a[e] || b[h] == a[f] ? b[g]
                                                                : a[e] + (b[h] - b[g]);
      const int side = ClassifyTetrahedronAgainstPlane(exact, a, a[e], a[f], third);
      if (side != 0 && ClassifyTetrahedronAgainstPlane(exact, b, a[e], a[f], third) == -side) return true;
    }
  return false;
}

bool Overlap(const QORPolyExactArithmetic& exact, const Tetrahedron& a, const Tetrahedron& b) {
  return !SeparateByFacePlanes(exact, a, b) && !SeparateByFacePlanes(exact, b, a) &&
         !SeparateByEdgePlanes(exact, a, b);
}

}  // namespace

TriangleOffsetTetrahedra::TriangleOffsetTetrahedra(const QORPolyBodyOverlay& overlay,
                                                   const PolyOverlay::Triangle& triangle, double distance,
                                                   int sign, const PositionProvider& provider) {
  Tip tips[3];
  if (FAILED(GetTriangleTipHandles(overlay, triangle, tips))) return;
  QORMathPoint positions[3];
  QORMathVector normals[3];
  for (int i = 0; i < 3; ++i) {
    provider ? provider(triangle, tips[i], positions[i], normals[i])
             : GetTipPositionAndNormal(overlay, tips[i], positions[i], normals[i]);
    tips[i] = GetPermanentRefKey(overlay, tips[i]);
  }
  // On the side that does not count, the prism still reaches over what lies on the triangle itself.
  const double least = std::min(distance, overlay.GetOptions().GetGMResolution() / 2);
  const double below = sign > 0 ? least : distance, above = sign < 0 ? least : distance;
  QORMathPoint corners[6];  // the lower ones, then the upper ones
  const QORMathVector up = (positions[1] - positions[0]) ^ (positions[2] - positions[0]);
  for (int i = 0; i < 3; ++i) {
    const QORMathVector normal = up * normals[i] < 0 ? -normals[i] : normals[i];
    corners[i] = positions[i] - normal * below;
    corners[i + 3] = positions[i] + normal * above;
  }
  for (int k = 0; k < 3; ++k) {
    const auto cornerAt = [&](int i) { return corners[tips[k] > tips[i] ? i + 3 : i]; };
    Tetrahedron& made =
        _tetrahedra[k] = {corners[k], cornerAt((k + 1) % 3), cornerAt((k + 2) % 3), corners[k + 3]};
    if (overlay.GetArithmetic()->Orientation3D(made[0], made[1], made[2], made[3]) < 0)
      std::swap(made[1], made[3]);
  }
}

bool TriangleOffsetTetrahedra::HasIntersectionWith(const QORPolyExactArithmetic& exact,
                                                   const TriangleOffsetTetrahedra& other) const {
  for (const Tetrahedron& a : _tetrahedra)
    for (const Tetrahedron& b : other._tetrahedra)
      if (Overlap(exact, a, b)) return true;
  return false;
}

bool TriangleOffsetTetrahedra::IsSelfIntersecting(const QORPolyExactArithmetic& exact) const {
  for (int i = 0; i < 3; ++i)
    if (Overlap(exact, _tetrahedra[i], _tetrahedra[(i + 1) % 3])) return true;
  return false;
}

bool HasTriangleOffsetSelfIntersection(const QORPolyBodyOverlay& overlay,
                                       const PolyOverlay::Triangle& triangle, double distance, int sign,
                                       const PositionProvider& provider) {
  return TriangleOffsetTetrahedra(overlay, triangle, distance, sign, provider)
      .IsSelfIntersecting(*overlay.GetArithmetic());
}

}  // namespace Poly::HWO
