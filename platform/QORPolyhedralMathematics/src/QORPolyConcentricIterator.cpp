/*
 * Supplies trial directions for a search that works through numbered spheres, and random
 * rotations. The sphere number sets how many trials there are and turns the spiral, while the
 * trial number picks the point on it. Once a solution is known, the first trials gather around it
 * and the rest cover the allowed cone.
 */
#include "QORPolyConcentricIterator.h"

#include <algorithm>
#include <cmath>

#include "QORPolyUniformRandomGenerator.h"

namespace {

/// Point `k` of `count` on a golden spiral over the cap around a unit axis. The first is the axis itself.
QORMathVector OnSpiral(const QORMathVector& axis, double halfAngle, int k, int count, double phase) {
  constexpr double GoldenAngle = 2.399963229728653;
  const QORMathVector u =
      (axis ^ (std::abs(axis.x) < 0.5 ? QORMathVector(1, 0, 0) : QORMathVector(0, 1, 0))).Normalized();
  // Equal steps in height cut equal areas from a sphere, which spreads the points evenly. A half
  // angle of 90 degrees and 5 points give heights 1, 0.75, 0.5, 0.25 and 0.
  const double height = 1 - (1 - std::cos(halfAngle)) * std::min(1.0, k / std::max(1.0, count - 1.0));
  const double width = std::sqrt(std::max(0.0, 1 - height * height)), angle = k * GoldenAngle + phase;
  return height * axis + width * (std::cos(angle) * u + std::sin(angle) * (axis ^ u));
}

}  // namespace

void QORPolyConcentricIterator::SetRestictedArea(const double cone[4]) {
  const QORMathVector axis(cone[0], cone[1], cone[2]);
  // An axis of zero or NaN leaves the previous area in force.
  if (!(axis.SquareNorm() > 0)) return;
  _axis = axis.Normalized();
  _halfAngle = std::min(QORPI, std::abs(cone[3]));
}

int QORPolyConcentricIterator::NextConcentricityNumber(int way) {
  _trial = 0;
  return _sphere += way ? 1 : -1;
}

int QORPolyConcentricIterator::NTrialsForThisConcentricity() const {
  constexpr double Fewest = 24, Most = 1000;  // the latter leaves about six degrees between neighbours
  // The count grows with the square, like a sphere's surface. At density 1, sphere 3 gets 36
  // trials, sphere 2 is raised from 16 to 24 and sphere 20 is cut from 1600 to 1000.
  return static_cast<int>(std::clamp(4.0 * _density * _sphere * _sphere, Fewest, Most));
}

QORMathVector QORPolyConcentricIterator::GetDirection() const {
  if (!_isPattern) return _drawn;
  const int count = NTrialsForThisConcentricity();
  // The count is at least 24, so the upper limit of the clamp cannot fall below 2.
  const int near = _solution ? std::clamp(_nbNearTrials, 2, count / 2) : 0;
  if (_trial >= near) return OnSpiral(_axis, _halfAngle, _trial - near, count - near, _sphere);
  // The way back leaves out trial 0, so the solution itself is trial 1.
  constexpr double NearAngle = 0.2;
  const QORMathVector direction = OnSpiral(*_solution, NearAngle, std::max(0, _trial - 1), near, _sphere);
  return direction.GetAngleTo(_axis) <= _halfAngle ? direction : *_solution;
}

void QORPolyConcentricIterator::GetRectifiedTranslation(double direction[3]) const {
  const QORMathVector unit = GetDirection();
  std::copy_n(unit.data(), 3, direction);
}

std::array<double, 4> QORPolyConcentricIterator::getcurrentdir() const {
  const QORMathVector unit = GetDirection();
  return {unit.x, unit.y, unit.z, unit.GetAngleTo(_axis)};
}

void QORPolyConcentricIterator::ComputeRandomRotation(QORPolyUniformRandomGenerator& generator,
                                                      const QORMathVector& radii, double length,
                                                      double rotation[4]) const {
  // A uniform height together with a uniform angle gives an axis spread evenly over the sphere.
  const double around = QOR2PI * generator.DoubleRand(), height = 2 * generator.DoubleRand() - 1;
  const double width = std::sqrt(1 - height * height);
  const QORMathVector axis(width * std::cos(around), width * std::sin(around), height);
  const double radius = std::abs(axis.x) * radii.x + std::abs(axis.y) * radii.y + std::abs(axis.z) * radii.z;
  std::copy_n(axis.data(), 3, rotation);
  // The angle in radians that moves a point at this radius by length: 0.5 at radius 2 gives 0.25.
  rotation[3] = radius > 0 ? length / radius : 0;
}
