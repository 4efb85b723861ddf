/*
 * Fits a freely turned box around points. Two candidates are measured, one along the model axes
 * and one along the directions of greatest spread, and the one with less surface is kept. Corners
 * and containment are then worked out from centre, directions and half extents.
 */
#include "QORMathOBB.h"

#include <Eigen/Eigenvalues>

namespace {

/// The directions along which the points spread most and second most.
std::pair<QORMathVector, QORMathVector> SpreadDirections(std::span<const QORMathPoint> points) {
  // The mean is taken relative to the first point, which keeps digits when the points lie far from
  // the origin. At least one point is required.
  QORMathVector mean;
  for (const QORMathPoint& p : points) mean += (p - points[0]) / static_cast<double>(points.size());
  Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
  for (const QORMathPoint& p : points) {
    const QORMathVector v = p - points[0] - mean;
    const Eigen::Vector3d e(v.x, v.y, v.z);
    spread += e * e.transpose();
  }
  // Eigen sorts eigenvalues in increasing order, so column 2 holds the widest spread and column 1
  // the next.
  const Eigen::Matrix3d vectors = Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d>(spread).eigenvectors();
  return {{vectors(0, 2), vectors(1, 2), vectors(2, 2)}, {vectors(0, 1), vectors(1, 1), vectors(2, 1)}};
}

// An eighth of the real surface, enough for comparing: half extents 1, 2, 3 give 11 instead of 88.
// Unlike a volume, it still tells flat boxes apart.
double Surface(const QORMathOBB& box) {
  const QORMathVector& half = box.GetHalfExtents();
  return half.x * half.y + half.y * half.z + half.z * half.x;
}

}  // namespace

QORMathOBB::QORMathOBB(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  const QORMathPoint points[] = {a, b, c};
  DefineElements(points);
}

QORMathOBB::QORMathOBB(std::span<const QORMathPoint> points, const QORMathVector& first,
                       const QORMathVector& second) {
  // The half extents stay at -1, which marks the box as empty.
  if (points.empty()) return;
  const QORMathVector directions[3] = {first, second, first ^ second};
  QORMathVector half;
  _center = points[0];
  for (int axis = 0; axis < 3; ++axis) {
    // Starting at 0 is right because the first point itself lies at 0 along each direction.
    double low = 0, high = 0;
    for (const QORMathPoint& p : points) {
      const double along = (p - points[0]) * directions[axis];
      low = std::min(low, along), high = std::max(high, along);
    }
    half[axis] = 0.5 * (high - low);
    // Moves the centre to the middle of the range: -1 to 3 gives a shift of 1 and a half extent of
    // 2.
    _center += directions[axis] * (0.5 * (high + low));
  }
  // The directions are rotated cyclically, not swapped, so they stay right-handed: longest = 2
  // gives the order 2, 0, 1.
  const int longest = half.x >= half.y && half.x >= half.z ? 0 : half.y >= half.z ? 1 : 2;
  for (int axis = 0; axis < 3; ++axis) {
    _directions[axis] = directions[(longest + axis) % 3];
    _halfExtents[axis] = half[(longest + axis) % 3];
  }
}

void QORMathOBB::DefineElements(std::span<const QORMathPoint> points) {
  *this = QORMathOBB(points, {1, 0, 0}, {0, 1, 0});
  // The spread is measured from the first point, so there must be one.
  if (points.empty()) return;
  // Where the points spread alike in all directions, as those of a cube, the axes of the model may fit
  // better.
  const auto [first, second] = SpreadDirections(points);
  const QORMathOBB turned(points, first, second);
  // A tie keeps the model axes.
  if (Surface(turned) < Surface(*this)) *this = turned;
}

std::array<QORMathPoint, 8> QORMathOBB::GetCorners() const {
  std::array<QORMathPoint, 8> corners;
  // Corner 5 is binary 101: the positive side along directions 0 and 2, the negative along 1.
  for (int corner = 0; corner < 8; ++corner) {
    corners[corner] = _center;
    for (int axis = 0; axis < 3; ++axis)
      corners[corner] += _directions[axis] * (corner >> axis & 1 ? _halfExtents[axis] : -_halfExtents[axis]);
  }
  return corners;
}

bool QORMathOBB::IsContaining(const QORMathPoint& p, double tolerance) const {
  // Without this, a tolerance of 1 or more would outweigh the half extents of -1 and let an empty
  // box contain points.
  if (IsEmpty()) return false;
  for (int axis = 0; axis < 3; ++axis)
    if (!(std::abs((p - _center) * _directions[axis]) <= _halfExtents[axis] + tolerance)) return false;
  return true;
}
