#include "PolyForm.h"

#include <Eigen/Dense>
#include <cmath>

namespace {

/// Solves three equations `rows[i] * x = values[i]`.
bool Solve(const QORMathVector (&rows)[3], const double (&values)[3], QORMathVector& x) {
  const double determinant = rows[0] * (rows[1] ^ rows[2]);
  if (std::abs(determinant) <= 1e-9 * rows[0].Norm() * rows[1].Norm() * rows[2].Norm()) return false;
  x = ((rows[1] ^ rows[2]) * values[0] + (rows[2] ^ rows[0]) * values[1] + (rows[0] ^ rows[1]) * values[2]) /
      determinant;
  return true;
}

}  // namespace

double PolyForm::DistanceTo(const QORMathPoint& point, QORMathVector& normal) const {
  const QORMathVector v = point - origin;
  switch (kind) {
    case QORPolyGeometricForm::Plane:
      normal = direction;
      return v * direction;
    case QORPolyGeometricForm::Sphere: {
      const double length = v.Norm();
      normal = length > 0 ? v / length : direction;
      return length - radius;
    }
    default: {
      const double height = v * direction;
      const QORMathVector across = v - direction * height;
      const double length = across.Norm();
      normal = (length > 0 ? across / length : QORMathVector()) * cosine - direction * sine;
      return length * cosine - height * sine - radius;
    }
  }
}

int PolyForm::GetNbFreedoms() const {
  switch (kind) {
    case QORPolyGeometricForm::Plane:
      return 3;
    case QORPolyGeometricForm::Sphere:
      return 4;
    case QORPolyGeometricForm::Cylinder:
      return 5;
    default:
      return 6;
  }
}

PolyForm PolyForm::Plane(const QORMathPoint& point, const QORMathVector& unitNormal) {
  return {QORPolyGeometricForm::Plane, point, unitNormal};
}

bool PolyForm::Sphere(const QORMathPoint (&on)[4], PolyForm& form) {
  const QORMathVector rows[3] = {on[1] - on[0], on[2] - on[0], on[3] - on[0]};
  const double values[3] = {rows[0].SquareNorm() / 2, rows[1].SquareNorm() / 2, rows[2].SquareNorm() / 2};
  QORMathVector center;
  if (!Solve(rows, values, center)) return false;
  form = {QORPolyGeometricForm::Sphere, on[0] + center, {0, 0, 1}, center.Norm()};
  return true;
}

bool PolyForm::Cylinder(const QORMathPoint& middle, const QORMathPoint& before, const QORMathPoint& after,
                        const QORMathVector& n1, const QORMathVector& n2, PolyForm& form) {
  const QORMathVector axis = (n1 ^ n2).Normalized();
  const QORMathVector a = before - middle, b = after - middle;
  const QORMathVector rows[3] = {a - axis * (a * axis), b - axis * (b * axis), axis};
  const double values[3] = {rows[0].SquareNorm() / 2, rows[1].SquareNorm() / 2, 0};
  QORMathVector center;
  if (!Solve(rows, values, center)) return false;
  form = {QORPolyGeometricForm::Cylinder, middle + center, axis, center.Norm()};
  return true;
}

bool PolyForm::Cone(const QORMathPoint (&on)[3], const QORMathVector (&normals)[3], PolyForm& form) {
  const double values[3] = {0, normals[1] * (on[1] - on[0]), normals[2] * (on[2] - on[0])};
  QORMathVector toApex;
  if (!Solve(normals, values, toApex)) return false;
  // All facets are equally steep; their corners lie a little farther from the axis than they do.
  const QORMathVector axis = ((normals[1] - normals[0]) ^ (normals[2] - normals[0])).Normalized();
  const QORMathVector line = toApex * -1;
  const double height = line * axis, length = line.Norm();
  if (height == 0) return false;
  form = {QORPolyGeometricForm::Cone, on[0] + toApex,
          height < 0 ? -axis : axis,  0,
          std::abs(height) / length,  (line - axis * height).Norm() / length};
  return true;
}

bool PolyForm::FitTo(std::span<const QORMathPoint> points) {
  // Columns: the origin moves (across the axis only, unless it is a centre or an apex), the radius or the
  // half angle grows, the direction tilts.
  constexpr int Most = 6;
  using Matrix = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, 0, Most, Most>;
  using Vector = Eigen::Matrix<double, Eigen::Dynamic, 1, 0, Most, 1>;
  const bool isPlane = kind == QORPolyGeometricForm::Plane, isSphere = kind == QORPolyGeometricForm::Sphere,
             isCone = kind == QORPolyGeometricForm::Cone;

  QORMathVector middle;
  for (const QORMathPoint& point : points) middle += (point - origin) / static_cast<double>(points.size());
  if (isPlane) origin += middle - direction * (middle * direction);
  if (kind == QORPolyGeometricForm::Cylinder) origin += direction * (middle * direction);
  const double size = std::max(middle.Norm(), radius) + 1e-300;  // tilts and angles count as lengths, too
  const QORMathVector along = isSphere ? QORMathVector(0, 0, 1) : direction;
  const QORMathVector u =
      (along ^ (std::abs(along.x) < 0.6 ? QORMathVector(1, 0, 0) : QORMathVector(0, 1, 0))).Normalized();
  const QORMathVector v = along ^ u;

  const int nbColumns = GetNbFreedoms();
  Matrix squares = Matrix::Zero(nbColumns, nbColumns);
  Vector right = Vector::Zero(nbColumns), row(nbColumns);
  for (const QORMathPoint& point : points) {
    QORMathVector normal;
    const double distance = DistanceTo(point, normal);
    const QORMathVector away = point - origin;
    if (isPlane) {
      row << -1, away * u / size, away * v / size;
    } else if (isSphere) {
      row << -(normal * u), -(normal * v), -(normal * along), -1;
    } else {
      const double height = away * direction;
      const QORMathVector across = (away - direction * height).Normalized();
      const double slant = height * cosine + (away * across) * sine;
      const double tiltU = -slant * (across * u) / size, tiltV = -slant * (across * v) / size;
      if (isCone)
        row << -(normal * u), -(normal * v), tiltU, tiltV, -(normal * along), -slant / size;
      else
        row << -(normal * u), -(normal * v), tiltU, tiltV, -1;
    }
    for (int i = 0; i < nbColumns; ++i) {
      for (int j = 0; j <= i; ++j) squares(i, j) += row[i] * row[j];
      right[i] -= row[i] * distance;
    }
  }
  const Vector step = squares.selfadjointView<Eigen::Lower>().ldlt().solve(right);
  if (!step.allFinite()) return false;

  if (isPlane) {
    origin += direction * step[0];
    direction = (direction + (u * step[1] + v * step[2]) / size).Normalized();
  } else if (isSphere) {
    origin += u * step[0] + v * step[1] + along * step[2];
    radius += step[3];
  } else {
    origin += u * step[0] + v * step[1];
    direction = (direction + (u * step[2] + v * step[3]) / size).Normalized();
    if (isCone) {
      origin += along * step[4];
      const double angle = std::atan2(sine, cosine) + step[5] / size;
      cosine = std::cos(angle), sine = std::sin(angle);
    } else {
      radius += step[4];
    }
  }
  return true;
}

QORPolyGeometricForm PolyForm::GetGeometricForm() const {
  QORPolyGeometricForm form;
  form.kind = kind;
  form.origin = origin;
  form.direction = direction;
  form.radius = radius;
  if (kind == QORPolyGeometricForm::Cone) form.second = std::atan2(sine, cosine);
  return form;
}
