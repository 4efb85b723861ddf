#include "QORMathOBB.h"

#include <Eigen/Eigenvalues>

namespace {

struct Fit {
  QORMathPoint center;
  QORMathVector directions[3];
  QORMathVector half;

  double Surface() const { return half.x * half.y + half.y * half.z + half.z * half.x; }
};

/// Measures the points along three orthonormal directions.
Fit Measure(std::span<const QORMathPoint> points, const QORMathVector (&directions)[3]) {
  Fit fit{points[0], {directions[0], directions[1], directions[2]}, {}};
  for (int axis = 0; axis < 3; ++axis) {
    double low = 0, high = 0;
    for (const QORMathPoint& p : points) {
      const double along = (p - points[0]) * directions[axis];
      low = std::min(low, along), high = std::max(high, along);
    }
    fit.half[axis] = 0.5 * (high - low);
    fit.center += directions[axis] * (0.5 * (high + low));
  }
  return fit;
}

/// The directions along which the points spread most and least.
Fit FitToSpread(std::span<const QORMathPoint> points) {
  QORMathVector mean;
  for (const QORMathPoint& p : points) mean += (p - points[0]) / static_cast<double>(points.size());
  Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
  for (const QORMathPoint& p : points) {
    const QORMathVector v = p - points[0] - mean;
    const Eigen::Vector3d e(v.x, v.y, v.z);
    spread += e * e.transpose();
  }
  const Eigen::Matrix3d vectors = Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d>(spread).eigenvectors();
  const QORMathVector first(vectors(0, 2), vectors(1, 2), vectors(2, 2));
  const QORMathVector second(vectors(0, 1), vectors(1, 1), vectors(2, 1));
  return Measure(points, {first, second, first ^ second});
}

}  // namespace

QORMathOBB::QORMathOBB(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  const QORMathPoint points[] = {a, b, c};
  DefineElements(points);
}

void QORMathOBB::DefineElements(std::span<const QORMathPoint> points) {
  *this = {};
  if (points.empty()) return;
  // A cube spreads alike in all directions, so the axes of the model get their chance.
  const Fit straight = Measure(points, _directions), turned = FitToSpread(points);
  const Fit& fit = straight.Surface() <= turned.Surface() ? straight : turned;
  const int longest = fit.half.x >= fit.half.y && fit.half.x >= fit.half.z ? 0
                      : fit.half.y >= fit.half.z                           ? 1
                                                                           : 2;
  _center = fit.center;
  for (int axis = 0; axis < 3; ++axis) {
    _directions[axis] = fit.directions[(longest + axis) % 3];
    _halfExtents[axis] = fit.half[(longest + axis) % 3];
  }
}

std::array<QORMathPoint, 8> QORMathOBB::GetCorners() const {
  std::array<QORMathPoint, 8> corners;
  for (int corner = 0; corner < 8; ++corner) {
    corners[corner] = _center;
    for (int axis = 0; axis < 3; ++axis)
      corners[corner] += _directions[axis] * (corner >> axis & 1 ? _halfExtents[axis] : -_halfExtents[axis]);
  }
  return corners;
}

bool QORMathOBB::IsContaining(const QORMathPoint& p, double tolerance) const {
  if (IsEmpty()) return false;
  for (int axis = 0; axis < 3; ++axis)
    if (!(std::abs((p - _center) * _directions[axis]) <= _halfExtents[axis] + tolerance)) return false;
  return true;
}
