/*
 * Decides how points, segments and triangles lie to each other by computing with fractions, so
 * that a comparison with 0 is a true test and needs no tolerance. The public functions turn
 * doubles into `Exact` values, which loses nothing as long as they are finite, and build on a few
 * distances and tests between points, segments and triangles. Cheap tests go first where they can
 * settle the matter: boxes and planes in `DoMeet`, plain doubles in the spatial `Orientation`.
 */
#include "ExactPredicates.h"

#include <gmpxx.h>

#include <algorithm>

#include "QORMathBox.h"

namespace test {
namespace {

// Serves as point and as vector. Between two of them `*` is the dot product and `^` the cross
// product; `^` binds more weakly than `+`, `*` and comparisons, so it needs brackets.
struct Exact {
  mpq_class x, y, z;

  Exact(mpq_class x_, mpq_class y_, mpq_class z_) : x(std::move(x_)), y(std::move(y_)), z(std::move(z_)) {}
  Exact(const QORMathPoint& p) : x(p.x), y(p.y), z(p.z) {}
  Exact operator+(const Exact& v) const { return {x + v.x, y + v.y, z + v.z}; }
  Exact operator-(const Exact& v) const { return {x - v.x, y - v.y, z - v.z}; }
  Exact operator*(const mpq_class& factor) const { return {x * factor, y * factor, z * factor}; }
  mpq_class operator*(const Exact& v) const { return x * v.x + y * v.y + z * v.z; }
  Exact operator^(const Exact& v) const { return {y * v.z - z * v.y, z * v.x - x * v.z, x * v.y - y * v.x}; }
  mpq_class Square() const { return *this * *this; }
};

using ExactTriangle = std::array<Exact, 3>;
ExactTriangle ToExact(const Triangle& t) { return {t[0], t[1], t[2]}; }

Exact Normal(const ExactTriangle& t) { return (t[1] - t[0]) ^ (t[2] - t[0]); }

/// For a point of the triangle's plane.
bool IsInside(const Exact& p, const ExactTriangle& t, const Exact& normal) {
  // Negative means that p lies outside that side; 0, on its line, still counts as inside. For
  // (0,0,0), (1,0,0), (0,1,0) the point (1,1,0) gives -1 at the second side.
  for (int i = 0; i < 3; ++i)
    if (normal * ((t[(i + 1) % 3] - t[i]) ^ (p - t[i])) < 0) return false;
  return true;
}

// Clamps the foot of the perpendicular to the segment: for p = (3,4,0) and the segment from
// (0,0,0) to (2,0,0), t = 6/4, so b is nearest and the result is 1 + 16 = 17.
mpq_class PointSegment(const Exact& p, const Exact& a, const Exact& b) {
  const Exact along = b - a;
  const mpq_class length = along.Square();
  if (length == 0) return (p - a).Square();
  const mpq_class t = (p - a) * along / length;
  return t <= 0 ? (p - a).Square() : t >= 1 ? (p - b).Square() : (p - (a + along * t)).Square();
}

mpq_class SegmentSegment(const Exact& a, const Exact& b, const Exact& c, const Exact& d) {
  mpq_class least =
      std::min({PointSegment(a, c, d), PointSegment(b, c, d), PointSegment(c, a, b), PointSegment(d, a, b)});
  // Both closest points lie inside their segments only where the common perpendicular of the lines does.
  const Exact u = b - a, v = d - c, w = c - a, normal = u ^ v;
  const mpq_class square = normal.Square();
  // Parallel lines, or a segment that is only a point: some closest pair then includes an end,
  // which `least` already covers.
  if (square == 0) return least;
  const mpq_class s = normal * (w ^ v) / square, t = normal * (w ^ u) / square;
  if (s > 0 && s < 1 && t > 0 && t < 1)
    least = std::min(least, mpq_class((w * normal) * (w * normal) / square));
  return least;
}

// `height` counts in lengths of the unscaled normal, hence the factor `square` in the result: a
// normal of length 4 and a point 3 above the plane give 3/4, and 9/16 * 16 = 9.
mpq_class PointTriangle(const Exact& p, const ExactTriangle& t) {
  const Exact normal = Normal(t);
  const mpq_class square = normal.Square();
  if (square != 0) {
    const mpq_class height = normal * (p - t[0]) / square;
    if (IsInside(p - normal * height, t, normal)) return height * height * square;
  }
  return std::min({PointSegment(p, t[0], t[1]), PointSegment(p, t[1], t[2]), PointSegment(p, t[2], t[0])});
}

bool SegmentMeetsAnEdge(const Exact& p, const Exact& q, const ExactTriangle& t) {
  for (int i = 0; i < 3; ++i)
    if (SegmentSegment(p, q, t[i], t[(i + 1) % 3]) == 0) return true;
  return false;
}

bool SegmentTriangle(const Exact& p, const Exact& q, const ExactTriangle& t) {
  const Exact normal = Normal(t);
  if (normal.Square() == 0) return SegmentMeetsAnEdge(p, q, t);
  const mpq_class above = normal * (p - t[0]), below = normal * (q - t[0]);
  // In the plane, testing p alone is enough: a segment that starts outside and reaches the
  // triangle has to cross a side.
  if (above == 0 && below == 0) return IsInside(p, t, normal) || SegmentMeetsAnEdge(p, q, t);
  if (sgn(above) * sgn(below) > 0) return false;
  // The signs differ or one is 0, so the divisor is not 0. With 3 above and -1 below, the plane is
  // met 3/4 of the way from p to q.
  return IsInside(p + (q - p) * mpq_class(above / (above - below)), t, normal);
}

/// All corners of b lie strictly on one side of a's plane.
bool IsBeside(const Triangle& a, const Triangle& b) {
  const int side = Orientation(a[0], a[1], a[2], b[0]);
  return side != 0 && Orientation(a[0], a[1], a[2], b[1]) == side &&
         Orientation(a[0], a[1], a[2], b[2]) == side;
}

}  // namespace

int Orientation(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c, const QORMathPoint& d) {
  const QORMathVector u = b - a, v = c - a, w = d - a;
  const double volume = (u ^ v) * w;
  // An upper bound for each product in the volume, and so a scale for its rounding error. Results
  // too close to 0 on that scale, or so small that underflow matters, are computed again with
  // fractions.
  const double size = std::max({std::abs(u.x), std::abs(u.y), std::abs(u.z)}) *
                      std::max({std::abs(v.x), std::abs(v.y), std::abs(v.z)}) *
                      std::max({std::abs(w.x), std::abs(w.y), std::abs(w.z)});
  if (std::abs(volume) > 1e-14 * size && size > 1e-250) return volume > 0 ? 1 : -1;
  return sgn(((Exact(b) - a) ^ (Exact(c) - a)) * (Exact(d) - a));
}

int Orientation(const QORMathPoint2D& a, const QORMathPoint2D& b, const QORMathPoint2D& c) {
  // With a as fractions the differences are fractions too; subtracting doubles first would round.
  const mpq_class ax(a.x), ay(a.y);
  return sgn(mpq_class((b.x - ax) * (c.y - ay) - (b.y - ay) * (c.x - ax)));
}

bool DoesSegmentMeet(const QORMathPoint& p, const QORMathPoint& q, const Triangle& triangle) {
  return SegmentTriangle(p, q, ToExact(triangle));
}

bool DoMeet(const Triangle& a, const Triangle& b) {
  if (!QORMathBox(a[0], a[1], a[2]).IsIntersecting(QORMathBox(b[0], b[1], b[2]))) return false;
  if (IsBeside(a, b) || IsBeside(b, a)) return false;
  // An extreme point of what they share lies on the border of one of them.
  const ExactTriangle s = ToExact(a), t = ToExact(b);
  for (int i = 0; i < 3; ++i)
    if (SegmentTriangle(s[i], s[(i + 1) % 3], t) || SegmentTriangle(t[i], t[(i + 1) % 3], s)) return true;
  return false;
}

double SquareDistance(const Triangle& a, const Triangle& b) {
  // Has to come first: where a side pierces the other's interior, the distances between corners
  // and sides below can all be greater than 0.
  if (DoMeet(a, b)) return 0.0;
  const ExactTriangle s = ToExact(a), t = ToExact(b);
  mpq_class least = PointTriangle(s[0], t);
  // Triangles that do not meet are closest at a corner of one of them or between two sides, which
  // makes 6 and 9 cases.
  for (int i = 0; i < 3; ++i) {
    least = std::min({least, PointTriangle(s[i], t), PointTriangle(t[i], s)});
    for (int j = 0; j < 3; ++j)
      least = std::min(least, SegmentSegment(s[i], s[(i + 1) % 3], t[j], t[(j + 1) % 3]));
  }
  return least.get_d();
}

double SquareDistance(const QORMathPoint& p, const Triangle& triangle) {
  return PointTriangle(p, ToExact(triangle)).get_d();
}

}  // namespace test
