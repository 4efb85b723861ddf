// The formulas of the three kinds of implicit points: where the lines ab and cd cross, where the line pq
// meets the plane rst, and where three planes meet. Each is an input point plus `along` / `weight`, and the
// same formula is computed in three kinds of `Number`: filtered values, intervals, or exact numbers if
// neither of these is certain. So the sign of an expression in such points is exact, since no rounded
// coordinate enters it (Attene's *indirect predicates*).
//
// Two lines in space are crossed in one of the three coordinate planes, that of the axes k and j = k + 1. A
// *mask* has a bit for each axis on which a line or a plane has only one coordinate; the point then has that
// one, and nothing is computed. Normals are written n, and n01 is the cross product of n0 and n1.

#include <algorithm>
#include <bit>
#include <cmath>
#include <ostream>

#include "PolyExactLineLinePoint.h"
#include "PolyExactLinePlanePoint.h"
#include "PolyExactThreePlanesPoint.h"
#include "PolyExceptionHR.h"
#include "QORExpShewchuk.h"
#include "QORMathBox.h"

namespace Poly::Exact {

namespace {

template <class Number>
using Vector = std::array<Number, 3>;

template <class Number>
Number Difference(double a, double b) {
  return Number(a) - Number(b);
}
/// Of two inputs, the error is that of one rounding of the result, however large they are.
template <>
FilteredValue Difference(double a, double b) {
  return {a - b, std::fabs(a - b), 1};
}

template <class Number>
Vector<Number> Between(const QORMathPoint& from, const QORMathPoint& to) {
  return {Difference<Number>(to.x, from.x), Difference<Number>(to.y, from.y),
          Difference<Number>(to.z, from.z)};
}
template <class Number>
Vector<Number> Scaled(const Vector<Number>& v, const Number& factor) {
  return {v[0] * factor, v[1] * factor, v[2] * factor};
}
template <class Number>
Number Dot(const Vector<Number>& u, const Vector<Number>& v) {
  return u[0] * v[0] + u[1] * v[1] + u[2] * v[2];
}
template <class Number>
Vector<Number> Cross(const Vector<Number>& u, const Vector<Number>& v) {
  return {u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]};
}
template <class Number>
Vector<Number> Normal(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  return Cross(Between<Number>(a, b), Between<Number>(a, c));
}
template <class Number>
Vector<Number> Normal(const Point::Plane& plane) {
  return Normal<Number>(plane[0], plane[1], plane[2]);
}

/// origin + along / weight. Intervals divide, the others keep the denominator.
template <class Coordinate, class Number>
Coordinate Shifted(double origin, const Number& along, const Number& weight) {
  return {Number(origin) * weight + along, weight};
}
template <>
QORExpInterval Shifted(double origin, const QORExpInterval& along, const QORExpInterval& weight) {
  const QORExpInterval offset = along / weight;
  return offset.IsZero() ? origin : origin + offset;
}

/// The axes along which two points agree.
std::uint8_t MaskOf(const QORMathPoint& a, const QORMathPoint& b) {
  return (a.x == b.x) | (a.y == b.y) << 1 | (a.z == b.z) << 2;
}
std::uint8_t MaskOf(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  return MaskOf(a, b) & MaskOf(a, c);
}
bool Has(unsigned mask, int axis) { return mask >> axis & 1; }
bool Has(const Point::Plane& plane, const QORMathPoint& corner) {
  return std::find(plane.begin(), plane.end(), corner) != plane.end();
}

/// The first point along the axes of the mask, the second along the others.
QORMathPoint Mix(unsigned mask, const QORMathPoint& a, const QORMathPoint& b) {
  return {Has(mask, 0) ? a.x : b.x, Has(mask, 1) ? a.y : b.y, Has(mask, 2) ? a.z : b.z};
}

}  // namespace

// ---- all kinds ----

template <class Kind>
template <class Number, class Coordinate>
std::array<Coordinate, 3> ImplicitPoint<Kind>::ComputeCoordinates() const {
  const Kind& self = static_cast<const Kind&>(*this);
  const Origin origin = self.GetOrigin();
  if (origin.directMask == 7) return {origin.position.x, origin.position.y, origin.position.z};
  const Offset<Number> offset = self.template ComputeOffset<Number>();
  const auto along = [&](int axis) {
    return Has(origin.directMask, axis)
               ? Coordinate(origin.position[axis])
               : Shifted<Coordinate>(origin.position[axis], offset.along[axis], offset.weight);
  };
  return {along(0), along(1), along(2)};
}

template <class Kind>
ExactCoordinates ImplicitPoint<Kind>::GetExactCoordinates() const {
  return ComputeCoordinates<QORExpFloatRingExtension, Fraction>();
}
template <class Kind>
FilteredCoordinates ImplicitPoint<Kind>::GetFilteredCoordinates() const {
  return ComputeCoordinates<FilteredValue, FilteredFraction>();
}
template <class Kind>
IntervalCoordinates ImplicitPoint<Kind>::GetIntervalCoordinates() const {
  return ComputeCoordinates<QORExpInterval, QORExpInterval>();
}

template <class Kind>
QORMathPoint ImplicitPoint<Kind>::GetApproximation() const {
  const ExactCoordinates exact = ImplicitPoint::GetExactCoordinates();
  return {exact[0].Estimate(), exact[1].Estimate(), exact[2].Estimate()};
}

template <class Kind>
zul::SharedPtr<Point> ImplicitPoint<Kind>::CreateCachedCopy() const {
  return zul::MakeShared<CachingPoint<Kind>>(static_cast<const Kind&>(*this));
}

// ---- two lines ----

UncachedLineLinePoint::UncachedLineLinePoint(const QORMathPoint& a, const QORMathPoint& b,
                                             const QORMathPoint& c, const QORMathPoint& d)
    : _a(a), _b(b), _c(c), _d(d), _firstMask(MaskOf(a, b)), _secondMask(MaskOf(c, d)) {
  // Of the planes in which the lines surely cross, the one with the widest angle gives the tightest bounds.
  const QORMathVector cross = (b - a) ^ (d - c);
  double widest = 0;
  for (std::uint8_t k = 0; k < 3; ++k) {
    const int j = (k + 1) % 3;
    const double width = std::fabs(cross[(k + 2) % 3]);
    if (_projection != Parallel && !(width > widest)) continue;
    const double p[4][2] = {{b[k], b[j]}, {d[k], d[j]}, {a[k], a[j]}, {c[k], c[j]}};
    if (QORExpShewchuk::orient2d(p[0], p[1], p[2], p[3]) != 0) widest = width, _projection = k;
  }
}

bool UncachedLineLinePoint::IsValid() const { return _projection != Parallel; }

bool UncachedLineLinePoint::IsDefinedIn(const Plane& plane) const {
  return (Has(plane, _a) && Has(plane, _b)) || (Has(plane, _c) && Has(plane, _d));
}

void UncachedLineLinePoint::AddToBox(QORMathBox& box) const {
  for (const QORMathPoint& point : {_a, _b, _c, _d}) box.AddInside(point);
}

void UncachedLineLinePoint::Print(std::ostream& out) const {
  out << "LL " << _a << ", " << _b << " - " << _c << ", " << _d;
}

auto UncachedLineLinePoint::GetOrigin() const -> Origin {
  return {Mix(_firstMask, _a, _c), static_cast<unsigned>(_firstMask | _secondMask)};
}

template <class Number>
auto UncachedLineLinePoint::ComputeOffset() const -> Offset<Number> {
  if (_projection == Parallel) ThrowExceptionHR(E_FAIL);
  const int k = _projection, j = (k + 1) % 3;
  const Number uk = Difference<Number>(_b[k], _a[k]), uj = Difference<Number>(_b[j], _a[j]);
  const Vector<Number> v = Between<Number>(_c, _d);
  const Number way = uk * Difference<Number>(_a[j], _c[j]) - uj * Difference<Number>(_a[k], _c[k]);
  return {Scaled(v, way), uk * v[j] - uj * v[k]};
}

// ---- a line and a plane ----

UncachedLinePlanePoint::UncachedLinePlanePoint(const QORMathPoint& p, const QORMathPoint& q,
                                               const QORMathPoint& r, const QORMathPoint& s,
                                               const QORMathPoint& t)
    : _p(p), _q(q), _plane{r, s, t}, _lineMask(MaskOf(p, q)), _planeMask(MaskOf(r, s, t)) {}

bool UncachedLinePlanePoint::IsValid() const {
  const auto& [r, s, t] = _plane;
  return QORExpShewchuk::orient3d(s.data(), t.data(), _q.data(), r.data(), r.data(), _p.data()) != 0;
}

bool UncachedLinePlanePoint::IsDefinedIn(const Plane& plane) const {
  return plane == _plane || (Has(plane, _p) && Has(plane, _q));
}

void UncachedLinePlanePoint::AddToBox(QORMathBox& box) const {
  for (const QORMathPoint& point : {_p, _q, _plane[0], _plane[1], _plane[2]}) box.AddInside(point);
}

void UncachedLinePlanePoint::Print(std::ostream& out) const {
  out << "LP " << _p << ", " << _q << " - " << _plane[0] << ", " << _plane[1] << ", " << _plane[2];
}

auto UncachedLinePlanePoint::GetOrigin() const -> Origin {
  return {Mix(_planeMask, _plane[0], _p), static_cast<unsigned>(_lineMask | _planeMask)};
}

template <class Number>
auto UncachedLinePlanePoint::ComputeOffset() const -> Offset<Number> {
  const Vector<Number> line = Between<Number>(_p, _q);
  if (_planeMask) {  // the normal is an axis
    const int axis = std::countr_zero(_planeMask);
    return {Scaled(line, Difference<Number>(_plane[0][axis], _p[axis])), line[axis]};
  }
  const Vector<Number> normal = Normal<Number>(_plane);
  return {Scaled(line, Dot(normal, Between<Number>(_p, _plane[0]))), Dot(normal, line)};
}

// ---- three planes ----

UncachedThreePlanesPoint::UncachedThreePlanesPoint(const Plane& first, const Plane& second,
                                                   const Plane& third)
    : _planes{first, second, third} {
  const auto maskOf = [](const Plane& plane) { return MaskOf(plane[0], plane[1], plane[2]); };
  _axisMask = maskOf(first) | maskOf(second) | maskOf(third);
  unsigned occupied = _axisMask;
  for (const Plane* plane : {&first, &second, &third}) PlacePlane(*plane, maskOf(*plane), occupied);
}

/// Of two planes across one axis the later takes the slot. Some plane then stands twice, and the point is as
/// invalid as it should be.
void UncachedThreePlanesPoint::PlacePlane(const Plane& plane, unsigned mask, unsigned& occupied) {
  const int slot = mask ? std::countr_zero(mask) : std::countr_one(occupied);
  if (std::popcount(mask) > 1 || slot > 2) ThrowExceptionHR(E_FAIL);
  _planes[slot] = plane;
  occupied |= 1u << slot;
}

bool UncachedThreePlanesPoint::IsValid() const {
  const auto denominator = [this]<class Number>() {
    return Dot(Cross(Normal<Number>(_planes[0]), Normal<Number>(_planes[1])), Normal<Number>(_planes[2]));
  };
  return GetFilteredSign(denominator.operator()<FilteredValue>()) != -2 || QORExpSignOf(denominator) != 0;
}

bool UncachedThreePlanesPoint::IsDefinedIn(const Plane& plane) const {
  return std::find(_planes.begin(), _planes.end(), plane) != _planes.end();
}

void UncachedThreePlanesPoint::AddToBox(QORMathBox& box) const {
  for (const Plane& plane : _planes)
    for (const QORMathPoint& point : plane) box.AddInside(point);
}

void UncachedThreePlanesPoint::Print(std::ostream& out) const {
  const char* before = "LL ";
  for (const auto& [a, b, c] : _planes) out << std::exchange(before, " - ") << a << ", " << b << ", " << c;
}

auto UncachedThreePlanesPoint::GetOrigin() const -> Origin {
  return {Mix(_axisMask, {_planes[0][0].x, _planes[1][0].y, _planes[2][0].z}, _planes[0][0]), _axisMask};
}

template <class Number>
auto UncachedThreePlanesPoint::ComputeOffset() const -> Offset<Number> {
  // Seen from a corner of the first plane, only the other two have a distance.
  const QORMathPoint& origin = _planes[0][0];
  const Vector<Number> n0 = Normal<Number>(_planes[0]);
  const Vector<Number> n1 = Normal<Number>(_planes[1]);
  const Vector<Number> n2 = Normal<Number>(_planes[2]);
  const Vector<Number> n01 = Cross(n0, n1);
  const Vector<Number> u = Scaled(Cross(n2, n0), Dot(n1, Between<Number>(origin, _planes[1][0])));
  const Vector<Number> v = Scaled(n01, Dot(n2, Between<Number>(origin, _planes[2][0])));
  return {{u[0] + v[0], u[1] + v[1], u[2] + v[2]}, Dot(n01, n2)};
}

template class ImplicitPoint<UncachedLineLinePoint>;
template class ImplicitPoint<UncachedLinePlanePoint>;
template class ImplicitPoint<UncachedThreePlanesPoint>;

}  // namespace Poly::Exact
