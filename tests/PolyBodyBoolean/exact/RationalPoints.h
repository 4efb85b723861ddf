#pragma once

#include <algorithm>
#include <array>
#include <vector>

#include "PolyExactPoint.h"
#include "Rational.h"
#include "Soup.h"

/// Points and triangles in rational numbers, to judge arrangements by.
namespace test {

using RationalPoint = std::array<Rational, 3>;

inline RationalPoint ToRational(const QORMathPoint& p) { return {p.x, p.y, p.z}; }
inline Rational ToRational(const QORExpFloatRingExtension& x) {
  mpz_class whole;
  mpz_import(whole.get_mpz_t(), x.digits.size(), -1, 8, 0, 0, x.digits.data());
  const Rational value(whole * x.sign);
  return x.exponent >= 0 ? Rational(value << x.exponent) : Rational(value >> -x.exponent);
}
inline RationalPoint ToRational(const Poly::Exact::Point& point) {
  const Poly::Exact::ExactCoordinates at = point.GetExactCoordinates();
  RationalPoint result;
  for (int axis = 0; axis < 3; ++axis)
    result[axis] = ToRational(at[axis].numerator) / ToRational(at[axis].denominator);
  return result;
}

inline RationalPoint NormalOf(const RationalPoint& a, const RationalPoint& b, const RationalPoint& c) {
  const auto component = [&](int i, int j) -> Rational {
    return (b[i] - a[i]) * (c[j] - a[j]) - (b[j] - a[j]) * (c[i] - a[i]);
  };
  return {component(1, 2), component(2, 0), component(0, 1)};
}

struct RationalTriangle {
  RationalTriangle(const RationalPoint& a, const RationalPoint& b, const RationalPoint& c)
      : corners{a, b, c}, normal(NormalOf(a, b, c)) {}

  /// Of a triangle in the same plane, as a part of this one's; negative when it turns the other way.
  Rational AreaOf(const RationalPoint& a, const RationalPoint& b, const RationalPoint& c) const {
    const int axis = normal[0] != 0 ? 0 : normal[1] != 0 ? 1 : 2;
    return NormalOf(a, b, c)[axis] / normal[axis];
  }
  bool HasInPlane(const RationalPoint& p) const {
    return normal[0] * (p[0] - corners[0][0]) + normal[1] * (p[1] - corners[0][1]) +
               normal[2] * (p[2] - corners[0][2]) ==
           0;
  }
  /// -1 when the point is not on the triangle; else bit k tells that it lies on edge k.
  int Locate(const RationalPoint& p) const {
    if (!HasInPlane(p)) return -1;
    int edges = 0;
    for (int k = 0; k < 3; ++k) {
      const int side = sgn(AreaOf(corners[k], corners[(k + 1) % 3], p));
      if (side < 0) return -1;
      if (side == 0) edges |= 1 << k;
    }
    return edges;
  }

  std::array<RationalPoint, 3> corners;
  RationalPoint normal;
};

/// A few triangles on a grid so small that they touch, overlap and meet in every way; often many in one
/// plane, often sheared so that no plane is across an axis; at times scaled to the ends of the range of
/// doubles, or so that rounding leaves them just beside each other. Each has three points of its own.
inline Soup CrowdedTriangles(Random& random) {
  const int size = UniformInt(random, 2, 4), flat = UniformInt(random, 0, 3),
            shear = UniformInt(random, 0, 1);
  constexpr double scales[] = {1, 1, 1, 1, 0.1, 0x1p1019, 1e-300, 5e-324};
  const double scale = scales[UniformInt(random, 0, 7)];
  Soup soup;
  for (int count = UniformInt(random, 2, 8); std::ssize(soup.triangles) < count;) {
    const bool isFlat = UniformInt(random, 0, 3) < flat;
    QORMathPoint corners[3];
    for (QORMathPoint& p : corners) {
      p = QORMathPoint(UniformInt(random, 0, size), UniformInt(random, 0, size),
                       isFlat ? 1 : UniformInt(random, 0, size));
      if (shear) p = {p.x + 2 * p.z, p.y - p.x, p.z + 3 * p.y + p.x};
      p = p * scale;
    }
    if (NormalOf(ToRational(corners[0]), ToRational(corners[1]), ToRational(corners[2])) == RationalPoint())
      continue;
    const int first = static_cast<int>(soup.points.size());
    soup.points.insert(soup.points.end(), corners, corners + 3);
    soup.triangles.push_back({first, first + 1, first + 2});
  }
  return soup;
}

inline std::vector<RationalTriangle> ToRational(const Soup& soup) {
  std::vector<RationalTriangle> triangles;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t)
    triangles.emplace_back(ToRational(soup.Corner(t, 0)), ToRational(soup.Corner(t, 1)),
                           ToRational(soup.Corner(t, 2)));
  return triangles;
}

}  // namespace test
