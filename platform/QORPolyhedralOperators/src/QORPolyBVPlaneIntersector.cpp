/*
 * Tells whether a bounding volume may meet a plane: the box around it is projected onto the
 * plane's normal, and its centre's height is compared with that reach.
 */
#include "QORPolyBVPlaneIntersector.h"

#include "QORPolyBVProperties.h"
#include "QORPolyPlaneSides.h"

bool QORPolyBVPlaneIntersector::IsIntersecting(const QORPolyBoundingVolume& volume, const QORMathPlane& plane,
                                               double tolerance,
                                               const QORMathTransformation* transformation) {
  const QORMathBox box = QORPolyBVProperties::GetEnclosingBox(volume);
  if (box.IsEmpty()) return false;
  const QORMathVector half = box.GetDiagonal() * 0.5;
  double reach = 0.0;
  for (int axis = 0; axis < 3; ++axis) {
    QORMathVector side;
    side[axis] = half[axis];
    // Corners lie at most this far from the centre: half sides 1, 2 and 3 with the normal along z
    // reach 3.
    reach += std::abs((transformation ? *transformation * side : side) * plane.GetNormal());
  }
  const QORPolyPlaneSides sides(plane, transformation, 0.0);
  const double size =
      QORPolyPlaneSides::OneNorm(box.GetBoxCenter().ToVector()) + 2 * QORPolyPlaneSides::OneNorm(half);
  return std::abs(sides(box.GetBoxCenter()).height) <= reach + tolerance + 2 * sides.GetNoise(size);
}
