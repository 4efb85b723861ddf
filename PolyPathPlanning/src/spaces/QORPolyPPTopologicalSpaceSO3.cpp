/*
 * Handles orientations, stored as a unit quaternion or as three Euler angles depending on _type.
 * Distance, image and interpolation turn both forms into quaternions, while random rotations
 * around a centre are multiplied as matrices; the results are then written back in the stored
 * form. Since q and -q mean the same rotation, distance and interpolation use the nearer of the
 * two. When an orientation is drawn around a centre, rotationLength or a ready rotation is an
 * input, so the translation that yields it has to be drawn before.
 */
#include "QORPolyPPTopologicalSpaceSO3.h"

#include <algorithm>
#include <cmath>

#include "QORPolyPPRandomDirection.h"
#include "QORTolerance.h"

// Letters: aij is row i, column j of a rotation matrix; c and s are the cosine and sine of an angle.

struct QORPolyPPTopologicalSpaceSO3::UnitQuaternion {
  double w, x, y, z;

  // The dot product, not the product of rotations; for unit quaternions it is the cosine of half
  // the angle between the two orientations, up to its sign.
  double operator*(const UnitQuaternion& q) const { return w * q.w + x * q.x + y * q.y + z * q.z; }
  /// `own` times this one plus `other` times q.
  UnitQuaternion Blend(double own, const UnitQuaternion& q, double other) const {
    return {own * w + other * q.w, own * x + other * q.x, own * y + other * q.y, own * z + other * q.z};
  }
  QORMath3x3Matrix ToMatrix() const;
  static UnitQuaternion FromMatrix(const QORMath3x3Matrix& m);
};

auto QORPolyPPTopologicalSpaceSO3::ConvertToQuaternion(const double* p) const -> UnitQuaternion {
  if (_type == Quaternion) return {p[0], p[1], p[2], p[3]};
  // Each angle gives a quaternion of its half, and the formulas are their products in the order
  // that Convert uses for matrices. For EulerZYX, (pi/2, 0, 0) gives (0.707, 0, 0, 0.707), a
  // quarter turn about z.
  const double c1 = std::cos(p[0] / 2), c2 = std::cos(p[1] / 2), c3 = std::cos(p[2] / 2);
  const double s1 = std::sin(p[0] / 2), s2 = std::sin(p[1] / 2), s3 = std::sin(p[2] / 2);
  if (_type == EulerZYX)
    return {c1 * c2 * c3 + s1 * s2 * s3, c1 * c2 * s3 - s1 * s2 * c3, c1 * s2 * c3 + s1 * c2 * s3,
            s1 * c2 * c3 - c1 * s2 * s3};
  return {c1 * c2 * c3 - s1 * c2 * s3, c1 * s2 * c3 + s1 * s2 * s3, s1 * s2 * c3 - c1 * s2 * s3,
          c1 * c2 * s3 + s1 * c2 * c3};
}

void QORPolyPPTopologicalSpaceSO3::ConvertFromQuaternion(const UnitQuaternion& q, double* point) const {
  if (_type == Quaternion) {
    point[0] = q.w, point[1] = q.x, point[2] = q.y, point[3] = q.z;
    return;
  }
  Convert(q.ToMatrix(), point);
  // An angle with narrower limits than a full turn is clamped here, which can change the
  // orientation.
  for (int i = 0; i < 3; ++i) point[i] = BoundedAngle(i, point[i]);
}

QORMath3x3Matrix QORPolyPPTopologicalSpaceSO3::UnitQuaternion::ToMatrix() const {
  // Holds for length 1 only. Each product has two factors from the quaternion, so q and -q give
  // the same matrix.
  return {1 - 2 * (y * y + z * z), 2 * (x * y - w * z),     2 * (x * z + w * y),
          2 * (x * y + w * z),     1 - 2 * (x * x + z * z), 2 * (y * z - w * x),
          2 * (x * z - w * y),     2 * (y * z + w * x),     1 - 2 * (x * x + y * y)};
}

/// Divides by the largest of the four, so that nothing small is divided by.
auto QORPolyPPTopologicalSpaceSO3::UnitQuaternion::FromMatrix(const QORMath3x3Matrix& m) -> UnitQuaternion {
  const double a11 = m.GetCoef(1, 1), a22 = m.GetCoef(2, 2), a33 = m.GetCoef(3, 3);
  // Four times the squares of w, x, y and z. They add up to 4, so the largest is at least 1 and so
  // is its root.
  const double fourSquares[4] = {1 + a11 + a22 + a33, 1 + a11 - a22 - a33, 1 - a11 + a22 - a33,
                                 1 - a11 - a22 + a33};
  const int largest = std::max_element(fourSquares, fourSquares + 4) - fourSquares;
  const double twice = std::sqrt(fourSquares[largest]), f = 0.5 / twice;
  const double x = (m.GetCoef(3, 2) - m.GetCoef(2, 3)) * f, y = (m.GetCoef(1, 3) - m.GetCoef(3, 1)) * f,
               z = (m.GetCoef(2, 1) - m.GetCoef(1, 2)) * f;
  const double xy = (m.GetCoef(1, 2) + m.GetCoef(2, 1)) * f, xz = (m.GetCoef(1, 3) + m.GetCoef(3, 1)) * f,
               yz = (m.GetCoef(2, 3) + m.GetCoef(3, 2)) * f;
  // x, y and z above are right only if w is the largest; otherwise the one named after the largest
  // holds w. A half turn about x gives squares 0, 4, 0, 0 and so (0, 1, 0, 0).
  switch (largest) {
    case 0:
      return {twice / 2, x, y, z};
    case 1:
      return {x, twice / 2, xy, xz};
    case 2:
      return {y, xy, twice / 2, yz};
    default:
      return {z, xz, yz, twice / 2};
  }
}

QORPolyPPTopologicalSpaceSO3::QORPolyPPTopologicalSpaceSO3(QORPolyUniformRandomGenerator& generator,
                                                           RotationType type)
    : QORPolyPPTopologicalSpace(type == Quaternion ? 4 : 3, generator), _type(type) {
  if (type == Quaternion) _limits.assign(4, {-1, 1});
  // MiddleAngles reads _type, which is already set here, but was not yet when the base class was
  // built.
  if (type == EulerZYX || type == EulerZXZ) _limits = {{-QORPI, QORPI}, MiddleAngles(), {-QORPI, QORPI}};
}

QORPolyPPTopologicalSpaceSO3::QORPolyPPTopologicalSpaceSO3(const QORPolyPPTopologicalSpaceSO3& other,
                                                           QORPolyUniformRandomGenerator& generator)
    : QORPolyPPTopologicalSpace(other, generator),
      _type(other._type),
      _maximumRadius(other._maximumRadius),
      _axisRadii(other._axisRadii) {}

void QORPolyPPTopologicalSpaceSO3::SetMaximumRadius(double a, double b, double c) {
  // Each is the distance of the corner (a, b, c) from one axis: 3, 4, 0 gives 4, 3 and 5.
  _axisRadii = {std::hypot(b, c), std::hypot(a, c), std::hypot(a, b)};
}

QORPolyPPTopologicalSpace::Interval QORPolyPPTopologicalSpaceSO3::MiddleAngles() const {
  return _type == EulerZYX ? Interval{-QORPIBY2, QORPIBY2} : Interval{0, QORPI};
}

bool QORPolyPPTopologicalSpaceSO3::HasStraightSegments() const {
  // Narrower limits could cut off orientations on the way between two allowed ones.
  return _type == Quaternion || (IsFullTurn(0) && IsFullTurn(2) && _limits[1].low <= MiddleAngles().low &&
                                 _limits[1].high >= MiddleAngles().high);
}

void QORPolyPPTopologicalSpaceSO3::SampleAngles(const Interval (&angles)[3], double* point) const {
  const double u1 = _generator->DoubleRand(), u2 = _generator->DoubleRand(), u3 = _generator->DoubleRand();
  point[0] = angles[0].At(u1);
  // Orientations are spread evenly when the sine (or cosine) of the middle angle is. Angles beyond the usual
  // ones would fold it back and narrow the interval.
  const double low = std::max(angles[1].low, MiddleAngles().low),
               high = std::min(angles[1].high, MiddleAngles().high);
  // The cosine falls as the angle grows, hence its swapped ends. For EulerZYX between 0 and pi/2 a
  // sine halfway, 0.5, gives 30 degrees and not 45. An interval wholly outside the usual angles is
  // sampled evenly.
  point[1] = low > high          ? angles[1].At(u2)
             : _type == EulerZYX ? std::asin(Interval{std::sin(low), std::sin(high)}.At(u2))
                                 : std::acos(Interval{std::cos(high), std::cos(low)}.At(u2));
  point[2] = angles[2].At(u3);
}

void QORPolyPPTopologicalSpaceSO3::GetRandomPoint(double* point) const {
  if (_type != Quaternion) return SampleAngles({_limits[0], _limits[1], _limits[2]}, point);
  // u divides the unit length: w and z have squares that sum to u, x and y to 1 - u, so no scaling
  // is needed.
  const double u = _generator->DoubleRand(), a = QOR2PI * _generator->DoubleRand(),
               b = QOR2PI * _generator->DoubleRand();
  point[0] = std::sqrt(u) * std::cos(b), point[1] = std::sqrt(1 - u) * std::sin(a);
  point[2] = std::sqrt(1 - u) * std::cos(a), point[3] = std::sqrt(u) * std::sin(b);
}

void QORPolyPPTopologicalSpaceSO3::GetRandomPoint(const double* low, const double* high, double margin,
                                                  double* point) const {
  if (_type == Quaternion) return GetRandomPoint(point);
  const double angle = margin / _maximumRadius;
  SampleAngles({Widened(0, low[0], high[0], angle), Widened(1, low[1], high[1], angle),
                Widened(2, low[2], high[2], angle)},
               point);
}

void QORPolyPPTopologicalSpaceSO3::GetRandomPoint(const double* center, double /*rMin*/, double /*rMax*/,
                                                  double /*ratio*/, double& rotationLength,
                                                  double* point) const {
  const QORMathVector axis = QORPolyPPRandomDirection(*_generator);
  const double radius =
      std::abs(axis.x) * _axisRadii.x + std::abs(axis.y) * _axisRadii.y + std::abs(axis.z) * _axisRadii.z;
  // Turns the wanted path of a far point into an angle: a length of 0.5 at a radius of 2 gives
  // 0.25. The sign of rotationLength sets the sense of the turn, and a tiny radius means no turn.
  const double angle = radius < 1e-11 ? 0.0 : rotationLength / radius;
  QORMath3x3Matrix start;
  Convert(center, start);
  // Multiplying from the left turns about the axes of the space, not those of the turned body.
  Convert(QORMath3x3Matrix(angle, axis) * start, point);
}

void QORPolyPPTopologicalSpaceSO3::GetRandomPoint(const double* center, double rMin, double rMax,
                                                  QORPolyConcentricIterator*, double ratio,
                                                  double& rotationLength, double* rotation,
                                                  double* point) const {
  if (!(ratio > 0) || !rotation) return GetRandomPoint(center, rMin, rMax, ratio, rotationLength, point);
  const QORMathVector axis(rotation[0], rotation[1], rotation[2]);
  QORMath3x3Matrix start;
  Convert(center, start);
  // rotation holds an axis and then the angle; a zero axis has no direction and leaves the centre
  // as it is.
  Convert(axis.SquareNorm() > 0 ? QORMath3x3Matrix(rotation[3], axis) * start : start, point);
}

double QORPolyPPTopologicalSpaceSO3::SqDistance(const double* a, const double* b) const {
  // By the chord: the cosine would lose half the digits of a small angle.
  const UnitQuaternion p = ConvertToQuaternion(a), q = ConvertToQuaternion(b);
  // With a negative product -q is nearer, and p + q is the chord to it.
  const UnitQuaternion chord = p.Blend(1, q, p * q < 0 ? 1 : -1);
  // The chord is twice the sine of a quarter of the angle. For a quarter turn it is 0.765, and 4
  // asin(0.383) gives 1.571. The minimum keeps rounding from pushing asin out of its range.
  const double angle = 4.0 * std::asin(std::min(std::sqrt(chord * chord) / 2, 1.0));
  return angle * angle;
}

double QORPolyPPTopologicalSpaceSO3::SqDistanceInterval(int index, double x, double low, double high) const {
  if (_type != Quaternion) return SqAngleInterval(index, x, low, high);
  const auto plain = [&](double y) {
    return QORPolyPPTopologicalSpace::SqDistanceInterval(index, y, low, high);
  };
  return std::min(plain(x), plain(-x));  // q and -q are the same rotation
}

// Between two matrices, the squares of all differences add up to 8 sin^2 of half the angle.
void QORPolyPPTopologicalSpaceSO3::GetImage(const double* point, double* image) const {
  // The factor halves the squares, so images are 2 sin of half the angle apart, which never
  // exceeds the angle: 2 for a half turn of 3.14.
  const QORMath3x3Matrix matrix = ConvertToQuaternion(point).ToMatrix();
  for (int row = 1; row <= 3; ++row)
    for (int column = 1; column <= 3; ++column) *image++ = std::sqrt(0.5) * matrix.GetCoef(row, column);
}

void QORPolyPPTopologicalSpaceSO3::Interpolate(const double* a, const double* b, double t,
                                               double* result) const {
  const UnitQuaternion p = ConvertToQuaternion(a), q = ConvertToQuaternion(b);
  const double cosine = p * q;
  double wp = 1.0 - t, wq = t;
  constexpr double NoTurn = 1e-11;  // below it the sine is too small to divide by, and straight is as good
  if (1.0 - std::abs(cosine) >= NoTurn) {
    const double angle = std::acos(std::min(std::abs(cosine), 1.0)), sine = std::sin(angle);
    wp = std::sin((1.0 - t) * angle) / sine, wq = std::sin(t * angle) / sine;
  }
  if (cosine < 0) wq = -wq;
  const UnitQuaternion r = p.Blend(wp, q, wq);
  // Straight weights shorten the result slightly, and ToMatrix needs length 1.
  const double length = std::sqrt(r * r);
  ConvertFromQuaternion({r.w / length, r.x / length, r.y / length, r.z / length}, result);
}

HRESULT QORPolyPPTopologicalSpaceSO3::ClampToLimits(double* point) const {
  // Clamping single components would spoil the unit length.
  if (_type == Quaternion) return S_FALSE;
  for (int i = 0; i < 3; ++i)
    if (!IsFullTurn(i)) point[i] = Clamped(i, point[i]);
  return S_OK;
}

HRESULT QORPolyPPTopologicalSpaceSO3::Convert(RotationType type, const QORMath3x3Matrix& m, double& first,
                                              double& second, double& third) {
  if (type == Quaternion) return E_INVALIDARG;
  const double a12 = m.GetCoef(1, 2), a22 = m.GetCoef(2, 2);
  const double degenerate = QORGetDefaultTolerance().GetNumericEpsilon();
  // Once the first angle is fixed, the third follows from the matrix turned back by it. That is exact for
  // any first angle, so nothing is lost close to the degenerate positions.
  if (type == EulerZYX) {
    const double a11 = m.GetCoef(1, 1), a21 = m.GetCoef(2, 1);
    const double c2 = std::hypot(a11, a21);
    second = std::atan2(-m.GetCoef(3, 1), c2);
    // When the cosine of the middle angle vanishes, the first and third turn about the same line
    // and only their combination is fixed. The first takes all of it, and the third comes out as
    // 0.
    first = c2 > degenerate ? std::atan2(a21, a11) : std::atan2(-a12, a22);
    const double c = std::cos(first), s = std::sin(first);
    third = std::atan2(s * m.GetCoef(1, 3) - c * m.GetCoef(2, 3), c * a22 - s * a12);
  } else {
    const double a13 = m.GetCoef(1, 3), a23 = m.GetCoef(2, 3), a11 = m.GetCoef(1, 1), a21 = m.GetCoef(2, 1);
    const double s2 = std::hypot(a13, a23);
    second = std::atan2(s2, m.GetCoef(3, 3));
    first = s2 > degenerate ? std::atan2(a13, -a23) : std::atan2(a21, a11);
    const double c = std::cos(first), s = std::sin(first);
    third = std::atan2(-c * a12 - s * a22, c * a11 + s * a21);
  }
  return S_OK;
}

void QORPolyPPTopologicalSpaceSO3::Convert(RotationType type, double first, double second, double third,
                                           double fourth, QORMath3x3Matrix& matrix) {
  if (type == Quaternion) {
    matrix = UnitQuaternion{first, second, third, fourth}.ToMatrix();
    return;
  }
  const QORMathVector x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
  matrix = type == EulerZYX
               ? QORMath3x3Matrix(first, z) * QORMath3x3Matrix(second, y) * QORMath3x3Matrix(third, x)
               : QORMath3x3Matrix(first, z) * QORMath3x3Matrix(second, x) * QORMath3x3Matrix(third, z);
}

void QORPolyPPTopologicalSpaceSO3::Convert(const double* point, QORMath3x3Matrix& matrix) const {
  Convert(_type, point[0], point[1], point[2], _type == Quaternion ? point[3] : 0.0, matrix);
}

void QORPolyPPTopologicalSpaceSO3::Convert(const QORMath3x3Matrix& matrix, double* point) const {
  // ConvertFromQuaternion calls back here for Euler angles only, so the two never loop. Euler
  // angles are written without regard to the limits.
  if (_type == Quaternion)
    ConvertFromQuaternion(UnitQuaternion::FromMatrix(matrix), point);
  else
    Convert(matrix, point[0], point[1], point[2]);
}
