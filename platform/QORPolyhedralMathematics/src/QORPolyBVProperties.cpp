/*
 * Measures a single bounding volume through its unplaced QORPlacedVolume, so the results include
 * the room for rounding.
 */
#include "QORPolyBVProperties.h"

#include "QORPlacedVolume.h"
#include "QORPolyAABB.h"

using namespace Poly::Volumes;

double QORPolyBVProperties::GetVolume(const QORPolyBoundingVolume& volume) {
  // Measured directly, without that extra room.
  if (volume.GetTypeID() == QORPolyBoundingVolume::AABB)
    return QORMathBox(static_cast<const QORPolyAABB&>(volume).GetBox()).Volume();
  const QORPlacedVolume placed(volume);
  if (placed.empty) return 0.0;
  // The radius widens all three sides, so a sphere of radius 1 yields about 8, the cube around it.
  const QORMathVector half = placed.half + QORMathVector(1, 1, 1) * placed.radius;
  return 8.0 * half.x * half.y * half.z;
}

QORMathPoint QORPolyBVProperties::GetCenter(const QORPolyBoundingVolume& volume) {
  return QORPlacedVolume(volume).center;
}

double QORPolyBVProperties::GetRadius(const QORPolyBoundingVolume& volume) {
  const QORPlacedVolume placed(volume);
  return placed.half.Norm() + placed.radius;
}

QORMathBox QORPolyBVProperties::GetEnclosingBox(const QORPolyBoundingVolume& volume) {
  return QORPlacedVolume(volume).GetEnclosingBox();
}
