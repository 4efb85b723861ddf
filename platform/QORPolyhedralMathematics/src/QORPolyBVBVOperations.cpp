/*
 * Bounds how far apart two bounding volumes are, how deep they overlap and when one moving towards
 * the other touches it, and grows one cylinder around another. Each query brings both volumes into
 * the common form of QORPlacedVolume and hands them to a Couple, which projects them on the
 * directions of both boxes. Two unplaced axis-aligned boxes take a shorter path in the minimum
 * distance. Missing volumes are answered before any conversion, and empty ones before a Couple is
 * built.
 */
#include "QORPolyBVBVOperations.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "QORPlacedVolume.h"
#include "QORPolyAABB.h"

using namespace Poly::Volumes;

namespace {

constexpr double Unbounded = std::numeric_limits<double>::infinity();

using BoundingVolume = QORPolyBVBVOperations::Volume;
using Placement = QORPolyBVBVOperations::Placement;

/// Two boxes along the axes, as they are: the case that descents without positions ask about all the time.
const QORPolyBoxf* PlainBox(BoundingVolume volume, Placement placement) {
  // An empty box is turned down as well, so that the general path gives the answer for it.
  if (!volume || placement || volume->GetTypeID() != QORPolyBoundingVolume::AABB) return nullptr;
  const QORPolyBoxf& box = static_cast<const QORPolyAABB*>(volume)->GetBox();
  return box.IsEmpty() ? nullptr : &box;
}

/// Two volumes, and what can be said of them along single directions: two things that lie apart along one lie
/// apart. The directions of each volume are looked at together; they are orthonormal.
class Couple {
 public:
  Couple(const QORPlacedVolume& first, const QORPlacedVolume& second, double tolerance)
      : _first(first), _second(second), _way(second.center - first.center) {
    // The tolerance simply thickens the pair, so it lowers the minimum distance and makes contact
    // come earlier.
    _radius = first.radius + second.radius + tolerance;
    // Of an endless cylinder only the part beside the other volume matters.
    if (_first.IsEndless() != _second.IsEndless()) {
      QORPlacedVolume& endless = _first.IsEndless() ? _first : _second;
      const QORPlacedVolume& other = _first.IsEndless() ? _second : _first;
      endless.half.x = _way.Norm() + other.half.Norm() + _radius;
    }
  }

  // Gives a lower bound of the distance. The gaps along three orthonormal directions add up by
  // squares, and the better of the two frames counts. The products of directions are tried only if
  // one box is a rod or a point; for two full boxes the bound may stay below the true distance.
  double Minimum() const {
    double square = std::max(SquareGap(_first), SquareGap(_second));
    if (IsRod(_first) || IsRod(_second))
      for (const QORMathVector& a : _first.directions)
        for (const QORMathVector& b : _second.directions) {
          const QORMathVector across = a ^ b;
          const double squareLength = across.SquareNorm();
          if (squareLength < 1e-6) continue;  // nearly along each other: such a direction is all noise
          const double gap = Gap(across);
          // The product is not a unit vector, so the gap carries its length. With a length of 0.5
          // and a gap of 1 the distance is 2, whose square is 1 / 0.25 = 4.
          if (gap > 0.0) square = std::max(square, gap * gap / squareLength);
        }
    return std::max(0.0, std::sqrt(square) - _radius);
  }

  double Maximum() const {
    if (_first.IsEndless() || _second.IsEndless()) return Unbounded;
    return std::sqrt(std::min(SquareSpan(_first), SquareSpan(_second))) + _radius;
  }

  // Takes the shortest shift along one of the six box directions that parts the projections. A
  // single direction with a gap wider than the radii is enough to make the result 0.
  double Depth() const {
    double depth = Unbounded;
    for (const QORPlacedVolume* volume : {&_first, &_second})
      for (const QORMathVector& direction : volume->directions)
        depth = std::min(depth, _radius - Gap(direction));
    return std::max(0.0, depth);
  }

  /// The smallest step t >= 0 after which the first volume, moved by t times the way, meets the second.
  bool FirstContact(const QORMathVector& way, double& step) const {
    double from = 0.0, to = Unbounded;
    for (const QORPlacedVolume* volume : {&_first, &_second})
      for (const QORMathVector& direction : volume->directions) {
        const double reach = _first.Reach(direction) + _second.Reach(direction) + _radius;
        const double distance = _way * direction, speed = way * direction;
        // Without movement along this direction the distance stays as it is, so the volumes must
        // overlap here already; dividing by the speed would also fail.
        if (speed == 0.0) {
          if (std::abs(distance) > reach) return false;
          continue;
        }
        // The projections overlap while |distance - t * speed| <= reach. A distance of 10, a reach
        // of 2 and a speed of 4 give t from 2 to 3. The steps common to all directions remain, and
        // a negative speed merely swaps the two ends.
        const double one = (distance - reach) / speed, other = (distance + reach) / speed;
        from = std::max(from, std::min(one, other)), to = std::min(to, std::max(one, other));
      }
    // As the range starts at 0, volumes that overlap in all directions at the outset give a step
    // of 0.
    step = from;
    return from <= to;
  }

 private:
  static bool IsRod(const QORPlacedVolume& volume) { return volume.half.y == 0.0 && volume.half.z == 0.0; }

  /// Between the two boxes along the direction, without their radii; below 0 where they overlap.
  double Gap(const QORMathVector& direction) const {
    return std::abs(_way * direction) - _first.Reach(direction) - _second.Reach(direction);
  }
  // Negative gaps count as 0, since an overlap along one direction must not add to the distance
  // along the others.
  double SquareGap(const QORPlacedVolume& volume) const {
    QORMathVector gap;
    for (int i = 0; i < 3; ++i) gap[i] = std::max(0.0, Gap(volume.directions[i]));
    return gap.SquareNorm();
  }
  // Adds the farthest separation along each direction by squares. Either frame yields an upper
  // bound, so the smaller one may be used.
  double SquareSpan(const QORPlacedVolume& volume) const {
    QORMathVector span;
    for (int i = 0; i < 3; ++i)
      span[i] = std::abs(_way * volume.directions[i]) + _first.Reach(volume.directions[i]) +
                _second.Reach(volume.directions[i]);
    return span.SquareNorm();
  }

  QORPlacedVolume _first, _second;
  QORMathVector _way;  ///< from centre to centre
  double _radius;      ///< of both together, with the tolerance
};

}  // namespace

double QORPolyBVBVOperations::GetMinimumDistance(BoundingVolume first, BoundingVolume second,
                                                 double tolerance, Placement placeFirst,
                                                 Placement placeSecond) {
  // Without a volume nothing can be ruled out, hence the smallest possible distance.
  if (!first || !second) return 0.0;
  const QORPolyBoxf *a = PlainBox(first, placeFirst), *b = PlainBox(second, placeSecond);
  if (a && b) {
    double square = 0.0;
    for (int axis = 0; axis < 3; ++axis) {
      // Converted to double before subtracting, so the difference is not rounded to float. Gaps of
      // 3, 4 and 0 give 5, and a tolerance of 1 leaves 4.
      const double gap =
          std::max({0.0, double(a->low[axis]) - b->high[axis], double(b->low[axis]) - a->high[axis]});
      square += gap * gap;
    }
    return std::max(0.0, std::sqrt(square) - tolerance);
  }
  const QORPlacedVolume x(*first, placeFirst), y(*second, placeSecond);
  return x.empty || y.empty ? Unbounded : Couple(x, y, tolerance).Minimum();
}

double QORPolyBVBVOperations::GetMaximumDistance(BoundingVolume first, BoundingVolume second,
                                                 double tolerance, Placement placeFirst,
                                                 Placement placeSecond) {
  if (!first || !second) return Unbounded;
  const QORPlacedVolume x(*first, placeFirst), y(*second, placeSecond);
  return x.empty || y.empty ? Unbounded : Couple(x, y, tolerance).Maximum();
}

double QORPolyBVBVOperations::GetOverlapDistance(BoundingVolume first, BoundingVolume second,
                                                 Placement placeFirst, Placement placeSecond) {
  if (!first || !second) return Unbounded;
  const QORPlacedVolume x(*first, placeFirst), y(*second, placeSecond);
  // Empty volumes overlap nothing, whereas a missing one above counts as endlessly deep.
  return x.empty || y.empty ? 0.0 : Couple(x, y, 0.0).Depth();
}

bool QORPolyBVBVOperations::GetSquareMinDirDistance(BoundingVolume first, BoundingVolume second,
                                                    const QORMathVector& direction, double& result,
                                                    double tolerance, Placement placeFirst,
                                                    Placement placeSecond) {
  // If a volume is missing, the step stays 0 and the method reports contact at distance 0.
  double step = 0.0;
  if (first && second) {
    const QORPlacedVolume x(*first, placeFirst), y(*second, placeSecond);
    // On false, result keeps the value the caller gave it.
    if (x.empty || y.empty || !Couple(x, y, tolerance).FirstContact(direction, step)) return false;
  }
  result = step * step * direction.SquareNorm();
  return true;
}

// Keeps the axis line and changes only the radius, the half height and the place of the centre
// along the axis. Both axes must be unit vectors, as their products serve as sine and cosine of
// the angle between them. A negative half height means endless.
void QORPolyBVBVOperations::Absorb(QORPolyBoundingCylinder& cylinder, const QORPolyBoundingCylinder& other) {
  const QORMathVector axis = cylinder.GetAxis();
  const double half = cylinder.GetHalfHeight(), otherHalf = other.GetHalfHeight();
  // An endless one that is not parallel leaves the cylinder sooner or later.
  const double slope = (axis ^ other.GetAxis()).Norm();
  const QORMathVector way = other.GetCenter() - cylinder.GetCenter();
  const double aside = (axis ^ way).Norm();
  // How far the other's ends lean away from the axis. The endless case needs its own branch, since
  // its negative half height would otherwise reduce the radius.
  const double spread = slope == 0.0 ? 0.0 : otherHalf < 0.0 ? Unbounded : slope * otherHalf;
  const double radius = std::max(cylinder.GetRadius(), aside + spread + other.GetRadius());
  if (half < 0.0 || otherHalf < 0.0) return cylinder.Set(cylinder.GetCenter(), axis, radius, -1.0);

  const double along = way * axis,
               reach = std::abs(axis * other.GetAxis()) * otherHalf + slope * other.GetRadius();
  // Positions along the axis, counted from the old centre. With half = 2, along = 5 and reach = 1
  // the range is -2 to 6, so the centre moves by 2 and the new half height is 4.
  const double low = std::min(-half, along - reach), high = std::max(half, along + reach);
  cylinder.Set(cylinder.GetCenter() + axis * (0.5 * (low + high)), axis, radius, 0.5 * (high - low));
}
