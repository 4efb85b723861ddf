#include "PolyExactImplicitPoint.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "QORExpShewchuk.h"

namespace Poly::Exact {

namespace {

/// A vector in intervals or in exact numbers.
template <class Number>
struct Vector {
  Number x, y, z;

  Vector operator*(const Number& factor) const { return {x * factor, y * factor, z * factor}; }
  Vector operator+(const Vector& v) const { return {x + v.x, y + v.y, z + v.z}; }
  Vector operator^(const Vector& v) const {
    return {y * v.z - z * v.y, z * v.x - x * v.z, x * v.y - y * v.x};
  }
  Number operator*(const Vector& v) const { return x * v.x + y * v.y + z * v.z; }
};

template <class Number>
Vector<Number> Between(const QORMathPoint& from, const QORMathPoint& to) {
  return {Number(to.x) - Number(from.x), Number(to.y) - Number(from.y), Number(to.z) - Number(from.z)};
}

template <class Number>
Vector<Number> Normal(const QORMathPoint plane[3]) {
  return Between<Number>(plane[0], plane[1]) ^ Between<Number>(plane[0], plane[2]);
}

bool IsBounded(const QORExpInterval& interval) {
  return interval.lower > -INFINITY && interval.upper < INFINITY;
}

/// For each number a word with its exponent, size and sign, then its digits.
std::unique_ptr<const std::uint64_t[]> Pack(const ExactCoordinates& exact) {
  const QORExpFloatRingExtension* numbers[] = {&exact.at[0], &exact.at[1], &exact.at[2], &exact.weight};
  std::size_t size = 0;
  for (const QORExpFloatRingExtension* number : numbers) size += 1 + number->digits.size();
  auto packed = std::make_unique_for_overwrite<std::uint64_t[]>(size);
  std::uint64_t* to = packed.get();
  for (const QORExpFloatRingExtension* number : numbers) {
    const std::uint64_t count = number->digits.size();
    *to++ = static_cast<std::uint64_t>(number->exponent) << 32 | count << 2 | (number->sign + 1);
    to = std::copy_n(number->digits.data(), count, to);
  }
  return packed;
}

ExactCoordinates Unpack(const std::uint64_t* from) {
  const auto next = [&from] {
    const std::uint64_t head = *from++, count = (head & 0xFFFFFFFF) >> 2;
    QORExpFloatRingExtension number(count, static_cast<int>(head & 3) - 1,
                                    static_cast<std::int32_t>(head >> 32));
    std::copy_n(from, count, number.digits.data());
    from += count;
    return number;
  };
  return {{next(), next(), next()}, next()};  // braces keep this order
}

}  // namespace

void ImplicitPoint::SetInterval(const Offset<QORExpInterval>& offset) {
  for (int axis = 0; axis < 3; ++axis) {
    const QORExpInterval along = offset.along[axis] / offset.weight;
    _interval.at[axis] = along.IsZero() ? offset.origin[axis] : offset.origin[axis] + along;
  }
}

void ImplicitPoint::SetKnownCoordinates(std::initializer_list<QORMathPoint> pointsOfLineOrPlane) {
  const QORMathPoint& first = *pointsOfLineOrPlane.begin();
  for (int axis = 0; axis < 3; ++axis) {
    bool isConstant = true;
    for (const QORMathPoint& point : pointsOfLineOrPlane) isConstant &= point[axis] == first[axis];
    // Unbounded means that the point may not exist, which `IsValid` still has to see.
    if (isConstant && IsBounded(_interval.at[axis])) _interval.at[axis] = first[axis];
  }
}

ExactCoordinates ImplicitPoint::GetExactCoordinates() const {
  if (const std::uint64_t* known = _exact.load(std::memory_order_acquire)) return Unpack(known);
  ExactCoordinates result = ComputeExactCoordinates();
  std::unique_ptr<const std::uint64_t[]> packed = Pack(result);
  const std::uint64_t* none = nullptr;  // another thread may have been faster, with the same result
  if (_exact.compare_exchange_strong(none, packed.get(), std::memory_order_acq_rel)) packed.release();
  return result;
}

ExactCoordinates ImplicitPoint::ComputeExactCoordinates() const {
  Offset<QORExpFloatRingExtension> offset = ComputeExactOffset();
  ExactCoordinates result;
  for (int axis = 0; axis < 3; ++axis) {
    result.at[axis] = QORExpFloatRingExtension(offset.origin[axis]) * offset.weight + offset.along[axis];
    if (offset.weight.sign < 0) result.at[axis].sign = -result.at[axis].sign;
  }
  result.weight = std::move(offset.weight);
  result.weight.sign = result.weight.sign != 0;
  return result;
}

bool ImplicitPoint::IsValid() const {
  // Bounds are finite only where the weight's own bounds exclude 0.
  for (const QORExpInterval& interval : _interval.at)
    if (!IsBounded(interval)) return GetExactCoordinates().weight.sign != 0;
  return true;
}

QORMathPoint ImplicitPoint::GetApproximation() const {
  // Asked once for each point of a result: not worth the memory of keeping the exact coordinates.
  const std::uint64_t* known = _exact.load(std::memory_order_acquire);
  const ExactCoordinates exact = known ? Unpack(known) : ComputeExactCoordinates();
  const auto along = [&exact](int axis) {
    return QORExpFloatRingExtension::Quotient(exact.at[axis], exact.weight);
  };
  return {along(0), along(1), along(2)};
}

LineLinePoint::LineLinePoint(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c,
                             const QORMathPoint& d)
    : _a(a), _b(b), _c(c), _d(d), _axis(0) {
  // Look along the axis in which the lines cross at the widest angle, among those that surely show them
  // crossing.
  const QORMathVector cross = (b - a) ^ (d - c);
  double widest = -1;
  for (int axis = 0; axis < 3; ++axis) {
    const int u = (axis + 1) % 3, v = (axis + 2) % 3;
    const double p[4][2] = {{b[u], b[v]}, {d[u], d[v]}, {a[u], a[v]}, {c[u], c[v]}};
    if (std::fabs(cross[axis]) > widest && QORExpShewchuk::orient2d(p[0], p[1], p[2], p[3]) != 0) {
      widest = std::fabs(cross[axis]);
      _axis = axis;
    }
  }
  SetInterval(Compute<QORExpInterval>());
  SetKnownCoordinates({a, b});
  SetKnownCoordinates({c, d});
}

template <class Number>
ImplicitPoint::Offset<Number> LineLinePoint::Compute() const {
  const int i = (_axis + 1) % 3, j = (_axis + 2) % 3;
  const auto along = [](const QORMathPoint& from, const QORMathPoint& to, int axis) {
    return Number(to[axis]) - Number(from[axis]);
  };
  const Number ui = along(_a, _b, i), uj = along(_a, _b, j);
  const Number weight = ui * along(_c, _d, j) - uj * along(_c, _d, i);
  const Number way = ui * along(_a, _c, j) - uj * along(_a, _c, i);
  return {_c, {way * along(_d, _c, 0), way * along(_d, _c, 1), way * along(_d, _c, 2)}, weight};
}

ImplicitPoint::Offset<QORExpFloatRingExtension> LineLinePoint::ComputeExactOffset() const {
  return Compute<QORExpFloatRingExtension>();
}

LinePlanePoint::LinePlanePoint(const QORMathPoint& p, const QORMathPoint& q, const QORMathPoint& r,
                               const QORMathPoint& s, const QORMathPoint& t)
    : _p(p), _q(q), _plane{r, s, t} {
  SetInterval(Compute<QORExpInterval>());
  SetKnownCoordinates({p, q});
  SetKnownCoordinates({r, s, t});
}

template <class Number>
ImplicitPoint::Offset<Number> LinePlanePoint::Compute() const {
  const Vector<Number> normal = Normal<Number>(_plane), line = Between<Number>(_p, _q);
  const Vector<Number> offset = line * (normal * Between<Number>(_p, _plane[0]));
  return {_p, {offset.x, offset.y, offset.z}, normal * line};
}

ImplicitPoint::Offset<QORExpFloatRingExtension> LinePlanePoint::ComputeExactOffset() const {
  return Compute<QORExpFloatRingExtension>();
}

ThreePlanesPoint::ThreePlanesPoint(const QORMathPoint first[3], const QORMathPoint second[3],
                                   const QORMathPoint third[3])
    : _planes{
          {first[0], first[1], first[2]}, {second[0], second[1], second[2]}, {third[0], third[1], third[2]}} {
  SetInterval(Compute<QORExpInterval>());
  for (const auto& plane : _planes) SetKnownCoordinates({plane[0], plane[1], plane[2]});
}

template <class Number>
ImplicitPoint::Offset<Number> ThreePlanesPoint::Compute() const {
  // Seen from a corner of the first plane, only the other two have a distance.
  const QORMathPoint& origin = _planes[0][0];
  const Vector<Number> n0 = Normal<Number>(_planes[0]), n1 = Normal<Number>(_planes[1]),
                       n2 = Normal<Number>(_planes[2]);
  const Vector<Number> n01 = n0 ^ n1;
  const Vector<Number> offset = (n2 ^ n0) * (n1 * Between<Number>(origin, _planes[1][0])) +
                                n01 * (n2 * Between<Number>(origin, _planes[2][0]));
  return {origin, {offset.x, offset.y, offset.z}, n01 * n2};
}

ImplicitPoint::Offset<QORExpFloatRingExtension> ThreePlanesPoint::ComputeExactOffset() const {
  return Compute<QORExpFloatRingExtension>();
}

}  // namespace Poly::Exact
