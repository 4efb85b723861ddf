/*
 * Reduces each kind of bounding volume, with an optional transformation, to one form, so that
 * distance code needs no case for each pair of kinds. The constructor fills the fields in the
 * volume's own space, widens the radius for rounding, and only then lets Place move the result. An
 * empty volume returns before both steps, so callers look at empty before they use the other
 * fields.
 */
#include "QORPlacedVolume.h"

#include <algorithm>
#include <cmath>

#include "QORPolyAABB.h"
#include "QORPolyBoundingCylinder.h"
#include "QORPolyBoundingSphere.h"
#include "QORPolyOBB.h"

using namespace Poly::Volumes;

namespace {

constexpr double Rounding = 1e-14;  // relative to the coordinates; more than placing a volume costs

/// Two directions across a unit vector.
void CompleteFrame(QORMathVector (&frame)[3]) {
  const QORMathVector& a = frame[0];
  // The helper axis must not lie along a: with |a.x| below 0.5 the product with x is longer than
  // 0.86, otherwise the product with y is at least 0.5 long.
  const QORMathVector other = std::abs(a.x) < 0.5 ? QORMathVector(1, 0, 0) : QORMathVector(0, 1, 0);
  frame[1] = (a ^ other).Normalized();
  frame[2] = a ^ frame[1];
}

}  // namespace

QORPlacedVolume::QORPlacedVolume(const QORPolyBoundingVolume& volume, const QORMathTransformation* placement)
    : directions{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}} {
  switch (volume.GetTypeID()) {
    case QORPolyBoundingVolume::AABB: {
      const QORMathBox box(static_cast<const QORPolyAABB&>(volume).GetBox());
      empty = box.IsEmpty();
      if (empty) return;
      center = box.GetBoxCenter();
      half = box.GetDiagonal() * 0.5;
      break;
    }
    case QORPolyBoundingVolume::Sphere: {
      const QORPolyBoundingSphere& sphere = static_cast<const QORPolyBoundingSphere&>(volume);
      // Negated so that a radius of NaN counts as empty too.
      empty = !(sphere.GetRadius() >= 0.0);
      if (empty) return;
      center = sphere.GetCenter();
      radius = sphere.GetRadius();
      break;
    }
    case QORPolyBoundingVolume::OBB: {
      const QORPolyOBB& box = static_cast<const QORPolyOBB&>(volume);
      empty = box.IsEmpty();
      if (empty) return;
      center = box.GetCenter();
      half = box.GetHalfExtents();
      for (int i = 0; i < 3; ++i) directions[i] = box.GetDirection(i);
      break;
    }
    case QORPolyBoundingVolume::Cylinder: {
      const QORPolyBoundingCylinder& cylinder = static_cast<const QORPolyBoundingCylinder&>(volume);
      center = cylinder.GetCenter();
      // Only the half length along the axis is set. The radius then thickens this rod in all
      // directions, so the shape also reaches past the flat ends.
      half.x = cylinder.GetHalfHeight() < 0.0 ? QORMathInfinite : cylinder.GetHalfHeight();
      radius = cylinder.GetRadius();
      directions[0] = cylinder.GetAxis();
      CompleteFrame(directions);
      break;
    }
  }
  radius += Rounding * SizeOfCoordinates();
  if (placement) Place(*placement);
}

void QORPlacedVolume::Place(const QORMathTransformation& placement) {
  QORMathVector moved[3];
  QORMathVector lengths;
  for (int i = 0; i < 3; ++i) moved[i] = placement * directions[i], lengths[i] = moved[i].Norm();
  const auto across = [&](int i, int j) {
    return std::abs(moved[i] * moved[j]) <= Rounding * lengths[i] * lengths[j] && lengths[i] > 0.0;
  };
  center = placement * center;
  if (across(0, 1) && across(1, 2) && across(2, 0)) {
    // A stretch by 2, 3 and 1 turns half lengths of 1 into 2, 3 and 1, and a radius of 1 into 3.
    for (int i = 0; i < 3; ++i) directions[i] = moved[i] / lengths[i], half[i] *= lengths[i];
    radius *= std::max({lengths.x, lengths.y, lengths.z});
  } else {
    // The box has become a slanted one: take the box along the axes around it.
    const QORMathVector old = half;
    for (int i = 0; i < 3; ++i) {
      directions[i] = {i == 0 ? 1.0 : 0.0, i == 1 ? 1.0 : 0.0, i == 2 ? 1.0 : 0.0};
      half[i] = std::abs(moved[0][i]) * old.x + std::abs(moved[1][i]) * old.y + std::abs(moved[2][i]) * old.z;
    }
    // The root of the summed squares is no smaller than the largest stretch in any direction, so
    // the radius still suffices under shear.
    radius *= lengths.Norm();
  }
  // The translation counts separately, because its rounding remains even where the centre lands
  // near the origin.
  radius += Rounding * (SizeOfCoordinates() + placement.GetVector().Norm());
}

QORMathBox QORPlacedVolume::GetEnclosingBox() const {
  if (empty) return {};
  const QORMathVector reach(Reach({1, 0, 0}) + radius, Reach({0, 1, 0}) + radius, Reach({0, 0, 1}) + radius);
  return {center - reach, center + reach};
}
