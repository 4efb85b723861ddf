/*
 * Builds planes, spheres, cylinders and cones from sample points and normals, and draws them
 * closer to more points. Exact constructions from a few points go through one small equation
 * solver, while larger samples of a cylinder or cone are averaged by least squares. The fit then
 * corrects a form that exists already, in a single linearised step, so it needs a start close to
 * the points.
 */
#include "PolyForm.h"

#include <Eigen/Dense>
#include <cmath>

using namespace Poly::Builders;

namespace {

/// Solves three equations `rows[i] * x = values[i]`.
bool Solve(const QORMathVector (&rows)[3], const double (&values)[3], QORMathVector& x) {
  // Cramer's rule by cross products. The determinant is compared with the lengths of the rows, so
  // the scale of the model has no say; a row of zeros fails as well.
  const double determinant = rows[0] * (rows[1] ^ rows[2]);
  if (std::abs(determinant) <= 1e-9 * rows[0].Norm() * rows[1].Norm() * rows[2].Norm()) return false;
  x = ((rows[1] ^ rows[2]) * values[0] + (rows[2] ^ rows[0]) * values[1] + (rows[0] ^ rows[1]) * values[2]) /
      determinant;
  return true;
}

}  // namespace

PolyForm PolyForm::GetTouchingSphere(const QORMathPoint& point) const {
  // The centre lies where the normal at the point meets the axis. With a half angle of 45 degrees
  // and a point at height 1, it is at height 1 / 0.5 = 2, and the radius is the square root of 2.
  const QORMathPoint center = origin + direction * ((point - origin) * direction / (cosine * cosine));
  return {QORPolyGeometricForm::Sphere, center, {0, 0, 1}, center.DistanceTo(point)};
}

// FitTo takes its number of columns from here, so each value must match the length of the row that
// it fills for that kind.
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
  // Equal distance from on[0] and on[i] means that the centre, seen from on[0], times the row is
  // half the row's square. Four points in one plane have no solution and leave `form` as it was.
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
  // Both chords are flattened across the axis, and the third equation keeps the centre level with
  // `middle`. Seen along the axis, chords (-1, 1) and (-1, -1) give the centre (-1, 0) from
  // `middle` and the radius 1.
  const QORMathVector rows[3] = {a - axis * (a * axis), b - axis * (b * axis), axis};
  const double values[3] = {rows[0].SquareNorm() / 2, rows[1].SquareNorm() / 2, 0};
  QORMathVector center;
  if (!Solve(rows, values, center)) return false;
  form = {QORPolyGeometricForm::Cylinder, middle + center, axis, center.Norm()};
  return true;
}

bool PolyForm::Around(QORPolyGeometricForm::Kind kind, std::span<const QORMathPoint> points,
                      std::span<const QORMathPoint> onFacets, std::span<const QORMathVector> normals,
                      PolyForm& form) {
  const auto toEigen = [](const QORMathVector& v) { return Eigen::Vector3d(v.x, v.y, v.z); };
  const bool isCone = kind == QORPolyGeometricForm::Cone;
  const double count = static_cast<double>(normals.size());

  // Normals stand across the axis of a cylinder; those of a cone are equally steep to it.
  Eigen::Vector3d mean = Eigen::Vector3d::Zero();
  if (isCone)
    for (const QORMathVector& normal : normals) mean += toEigen(normal) / count;
  Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
  for (const QORMathVector& normal : normals)
    spread += (toEigen(normal) - mean) * (toEigen(normal) - mean).transpose();
  // Eigenvalues come in increasing order, so column 0 is the direction in which the normals vary
  // least: the axis, with an arbitrary sign.
  const Eigen::Vector3d along =
      Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d>().computeDirect(spread).eigenvectors().col(0);
  QORMathVector axis(along[0], along[1], along[2]);

  // The facets' planes meet in the apex of a cone. The points of a cylinder lie on a circle, seen along the
  // axis: |c|^2 = 2 c m + constant.
  const QORMathPoint& base = points[0];
  Eigen::Matrix3d squares = Eigen::Matrix3d::Zero();
  Eigen::Vector3d right = Eigen::Vector3d::Zero();
  const QORMathVector u =
      (axis ^ (std::abs(axis.x) < 0.6 ? QORMathVector(1, 0, 0) : QORMathVector(0, 1, 0))).Normalized();
  const QORMathVector v = axis ^ u;
  // For a cone, `onFacets` must have a point for each normal, at the same index; for a cylinder it
  // is not read.
  for (std::size_t i = 0; i < (isCone ? normals.size() : points.size()); ++i) {
    const QORMathVector away = (isCone ? onFacets[i] : points[i]) - base;
    const double x = away * u, y = away * v;
    const Eigen::Vector3d row = isCone ? toEigen(normals[i]) : Eigen::Vector3d(2 * x, 2 * y, 1);
    squares += row * row.transpose();
    right += row * (isCone ? normals[i] * away : x * x + y * y);
  }
  const Eigen::Vector3d found = squares.ldlt().solve(right);
  if (!found.allFinite()) return false;
  if (!isCone) {
    // The third unknown is the squared radius minus the squared distance of the centre from
    // `base`, which is added again here. When the result is not positive, `form` has been
    // overwritten all the same, although false is returned.
    const double square = found[2] + found[0] * found[0] + found[1] * found[1];
    form = {.kind = kind,
            .origin = base + u * found[0] + v * found[1],
            .direction = axis,
            .radius = std::sqrt(std::max(square, 0.0))};
    return square > 0;
  }
  const QORMathPoint apex = base + QORMathVector(found[0], found[1], found[2]);
  QORMathVector middle;
  for (const QORMathPoint& point : points) middle += point - apex;
  // Turns the axis from the apex towards the points, so that the half angle below stays within 90
  // degrees.
  if (middle * axis < 0) axis = -axis;
  double across = 0;  // sums, so that a point at the apex has no say
  for (const QORMathPoint& point : points) across += (axis ^ (point - apex)).Norm();
  const double angle = std::atan2(across, middle * axis);
  form = {
      .kind = kind, .origin = apex, .direction = axis, .cosine = std::cos(angle), .sine = std::sin(angle)};
  return true;
}

// One Gauss-Newton step: each row tells how the distance of a point changes with each column, and
// the step makes the squares of the remaining distances least.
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
  // The origin of a plane or cylinder slides within the form to the middle of the points. The
  // surface stays the same, but tilts now turn about that middle and hardly mix with the shifts.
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
    const double distance = DistanceTo(point);
    const QORMathVector normal = GetNormalAt(point);
    const QORMathVector away = point - origin;
    if (isCone && away.Norm() < 1e-3 * size) {  // the apex is drawn to it from all sides: a rim cannot tell
      // Columns 0, 1 and 4 are the shifts of a cone's origin, so these equations ask for the apex
      // to move by `away`.
      for (const auto& [column, way] : {std::pair(0, u), std::pair(1, v), std::pair(4, along)})
        squares(column, column) += 1, right[column] += away * way;
      continue;
    }
    if (isPlane) {
      row << -1, away * u / size, away * v / size;
    } else if (isSphere) {
      row << -(normal * u), -(normal * v), -(normal * along), -1;
    } else {
      const double height = away * direction;
      const QORMathVector across = (away - direction * height).Normalized();
      // For a cone this is the way along its wall from the apex: height 4 and distance 3 with
      // cosine 0.8 and sine 0.6 give 3.2 + 1.8 = 5. It is the lever by which a tilt or a wider
      // angle moves the wall.
      const double slant = height * cosine + (away * across) * sine;
      const double tiltU = -slant * (across * u) / size, tiltV = -slant * (across * v) / size;
      if (isCone)
        row << -(normal * u), -(normal * v), tiltU, tiltV, -(normal * along), -slant / size;
      else
        row << -(normal * u), -(normal * v), tiltU, tiltV, -1;
    }
    for (int i = 0; i < nbColumns; ++i) {
      // Only the lower half is filled, which is the half that the solver is told to read.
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
      // Uses `along`, the direction before the tilt, because the row was set up with it and
      // `direction` has changed by now.
      origin += along * step[4];
      // Goes through the angle so that cosine and sine still belong together after the step.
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
