#include "PolyOwnFrame.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

using namespace Poly::Builders;

PolyOwnFrame::PolyOwnFrame(std::span<const QORMathPoint> points) {
  if (points.empty()) return;
  QORMathVector sum;  // seen from the first point: the model may lie far away
  for (const QORMathPoint& point : points) sum += point - points[0];
  const QORMathPoint middle = points[0] + sum / static_cast<double>(points.size());
  double farthest = 0;
  for (const QORMathPoint& point : points) farthest = std::max(farthest, point.DistanceTo(middle));
  if (!(farthest > 1e-100 && farthest < 1e100)) return;  // squares would overflow
  _middle = middle;
  _size = 2 * farthest;

  Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
  for (const QORMathPoint& point : points) {
    const QORMathVector away = (point - _middle) / _size;
    const Eigen::Vector3d v(away.x, away.y, away.z);
    spread += v * v.transpose();
  }
  const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver(spread);
  const Eigen::Vector3d values = solver.eigenvalues();
  for (int i = 0; i < 3; ++i) {
    const Eigen::Vector3d axis = solver.eigenvectors().col(i);
    _axes[i] = {axis[0], axis[1], axis[2]};
  }

  // Something turned has only one main direction. Its farthest point tells another one.
  const int alone = values[1] - values[0] < values[2] - values[1] ? 2 : 0;
  if (std::abs(values[1] - values[2 - alone]) < 1e-6 * values[2]) {
    QORMathVector across;
    for (const QORMathPoint& point : points) {
      const QORMathVector away = point - _middle, beside = away - _axes[alone] * (away * _axes[alone]);
      if (beside.SquareNorm() > across.SquareNorm() * (1 + 1e-9)) across = beside;
    }
    _axes[1] = across.Normalized();
    _axes[2 - alone] = _axes[alone] ^ _axes[1];
  }

  // Each axis leads to where the points reach farther; the least lopsided one follows from the others.
  double lopsided[3] = {};
  for (const QORMathPoint& point : points)
    for (int i = 0; i < 3; ++i) lopsided[i] += std::pow((point - _middle) * _axes[i] / _size, 3);
  int least = 0;
  for (int i = 0; i < 3; ++i) {
    if (lopsided[i] < 0) _axes[i] = -_axes[i];
    if (std::abs(lopsided[i]) < std::abs(lopsided[least])) least = i;
  }
  _axes[least] = _axes[(least + 1) % 3] ^ _axes[(least + 2) % 3];
}
