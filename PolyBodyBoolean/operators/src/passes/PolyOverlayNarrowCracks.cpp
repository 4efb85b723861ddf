/*
 * Finds out whether an operand has a narrow crack, that is, two of its triangles that face each
 * other within the tolerance. HasCrack takes candidates for each triangle from a tree that it
 * builds for itself. AreSidesOfCrack then judges their normals and position, and the distance
 * between the triangles is measured last.
 */
#include "PolyOverlayNarrowCracks.h"

#include <algorithm>
#include <utility>

#include "PolyOverlayKeyQueries.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangleKDTree.h"

namespace PolyOverlay {

bool AreSidesOfCrack(const QORPolyBodyOverlay& overlay, const Triangle& a, const Triangle& b,
                     double tolerance) {
  // The normals have to be more than about 154 degrees apart. With a tolerance of 0.1, the middle
  // of the smaller triangle may lie 0.005 behind the larger.
  constexpr double MostCosine = -0.9, MostOverlap = 0.05;
  QORMathPoint larger[3], smaller[3];
  if (FAILED(GetTrianglePositions(overlay, a, larger)) || FAILED(GetTrianglePositions(overlay, b, smaller)))
    return false;
  QORMathVector normal = (larger[1] - larger[0]) ^ (larger[2] - larger[0]);
  const QORMathVector other = (smaller[1] - smaller[0]) ^ (smaller[2] - smaller[0]);
  // Multiplying by the norms avoids a division. A triangle without area gives 0 on both sides and
  // is turned down.
  if (normal * other >= MostCosine * normal.Norm() * other.Norm()) return false;
  if (normal.Norm() < other.Norm()) {
    std::swap(larger, smaller);
    normal = other;
  }
  // The sum is the height of the middle times the norm of the normal, so the limit carries that
  // norm too.
  double height = 0;
  for (const QORMathPoint& corner : smaller) height += normal * (corner - larger[0]) / 3;
  return height >= -MostOverlap * tolerance * normal.Norm();
}

bool HasCrack(QORPolyBodyOverlay& overlay, double tolerance) {
  QORPolyOverlayTriangleKDTree tree(overlay);
  if (FAILED(tree.BuildAll())) return false;
  QORPolyOverlayTriangleKDTree::Candidates near;
  // A triangle paired with itself is no crack, since its normals agree.
  const auto isAcross = [&](const QORPolyOverlayFace* face, const Triangle& key, const Triangle& candidate) {
    const QORPolyOverlayFace* const other = overlay.GetFace(candidate.cellId);
    QORMathPoint corners[2][3];
    return other && other->operand == face->operand && AreSidesOfCrack(overlay, key, candidate, tolerance) &&
           SUCCEEDED(GetTrianglePositions(overlay, key, corners[0])) &&
           SUCCEEDED(GetTrianglePositions(overlay, candidate, corners[1])) &&
           QORPolyMathGeoDistanceUtil::SqDistanceMin_TriangleTriangle(corners[0], corners[1]) <=
               tolerance * tolerance;
  };
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands())
    for (const QORPolyOverlayFace* face : operand->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        const Triangle key(face, triangle);
        QORMathPoint corners[3];
        if (FAILED(GetTrianglePositions(overlay, key, corners)) ||
            FAILED(tree.FindCandidates(corners, tolerance, -1, near)))
          return false;
        if (std::ranges::any_of(near.keys, [&](const Triangle& other) { return isAcross(face, key, other); }))
          return true;
      }
  return false;
}

}  // namespace PolyOverlay
