/*
 * Holds the signs and values of the geometric predicates against the same formulas in rational
 * numbers, which do not round. Random points come from a few values, some shifted by a tiny
 * amount, so that ties and near ties occur often. A single fixed tetrahedron settles which sign
 * means which side, and a last part checks snapping to a grid. The predicates share one constant
 * object in floating mode, while each grid case makes its own.
 */
#include <gtest/gtest.h>

#include "QORPolyExactArithmetic.h"
#include "RandomCases.h"
#include "Rational.h"

using test::Random;
using test::Rational;
using test::UniformInt;

namespace {

const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);

/// Few values, so that equal distances, right angles and common planes are frequent, and some of them off by
/// a bit.
QORMathPoint RandomPoint(Random& random, double scale) {
  QORMathPoint p;
  for (int axis = 0; axis < 3; ++axis) {
    p[axis] = UniformInt(random, -3, 3) * scale;
    // At scale 1, 3 + 2^-50 is a number of its own, while 3 + 2^-60 rounds back to 3. A coordinate
    // of 0 keeps even the smallest shift.
    if (UniformInt(random, 0, 9) == 0) p[axis] += std::ldexp(scale, -UniformInt(random, 50, 70));
  }
  return p;
}

struct Exact {
  Rational x, y, z;
  explicit Exact(const QORMathPoint& p) : x(p.x), y(p.y), z(p.z) {}
  Exact(const QORMathPoint& from, const QORMathPoint& to)
      : x(Rational(to.x) - Rational(from.x)),
        y(Rational(to.y) - Rational(from.y)),
        z(Rational(to.z) - Rational(from.z)) {}
};

/// Height of the triangle's plane at the x and y of q, by weights of the corners.
Rational HeightAt(const QORMathPoint& q, const QORMathPoint t[3]) {
  // The triangle must have an area when seen along z, or the divisions below fail; the caller
  // tests for that first.
  const Exact u(t[0], t[1]), v(t[0], t[2]), w(t[0], q);
  const Rational area = u.x * v.y - u.y * v.x;
  const Rational s = (w.x * v.y - w.y * v.x) / area, r = (u.x * w.y - u.y * w.x) / area;
  return Exact(t[0]).z + s * u.z + r * v.z;
}

QORMathPoint2D Flat(const QORMathPoint& p) { return {p.x, p.y}; }

}  // namespace

TEST(ExactArithmetic, OneTetrahedronPinsAllOrientations) {
  const QORMathPoint o(0, 0, 0), x(1, 0, 0), y(0, 1, 0), above(0, 0, 1);
  EXPECT_EQ(1, arithmetic.Orientation3D(o, x, y, above));
  // For the same four points this predicate has the sign opposite to Orientation3D.
  EXPECT_EQ(-1.0,
            QORExpShewchuk::orient3d(o.data(), x.data(), y.data(), above.data(), above.data(), above.data()));
  EXPECT_EQ(1, arithmetic.Orientation2D(Flat(o), Flat(x), Flat(y)));
  EXPECT_EQ(1.0, arithmetic.Determinant2D(Flat(o), Flat(x), Flat(y)));
}

TEST(ExactArithmetic, AgreesWithRationals) {
  Random random(6);
  int ties = 0;
  const int cases = test::Cases(200000);
  for (int i = 0; i < cases; ++i) {
    const double scale = UniformInt(random, 0, 1) ? 1.0 : 0.1;
    QORMathPoint p[7];
    for (QORMathPoint& q : p) q = RandomPoint(random, scale);

    const Exact u(p[0], p[1]), v(p[0], p[2]);
    const Rational area = u.x * v.y - u.y * v.x;
    // The cross product of u and v must vanish in all three components; area is its z component.
    // Points that coincide count as a line too.
    const bool isLine = area == 0 && u.y * v.z == u.z * v.y && u.z * v.x == u.x * v.z;
    ASSERT_EQ(isLine, arithmetic.AreColinear(p[0], p[1], p[2]));
    const double determinant = arithmetic.Determinant2D(Flat(p[0]), Flat(p[1]), Flat(p[2]));
    // The error allowed is relative, so an area of 0 demands a determinant of exactly 0.
    ASSERT_TRUE(abs(Rational(determinant) - area) <= abs(area) * Rational(4e-15)) << "case " << i;

    const QORMathVector direction = p[3].ToVector();
    const Exact d(p[3]);
    ASSERT_EQ(sgn(Rational(u.x * d.x + u.y * d.y + u.z * d.z)), arithmetic.DotSign(p[0], p[1], direction));

    if (area > 0) {  // by the distance to the centre of the circle
      const Rational uu = u.x * u.x + u.y * u.y, vv = v.x * v.x + v.y * v.y;
      // The centre is taken relative to p[0], so its own square length is the square radius. For u
      // = (2, 0) and v = (0, 2) the area is 4 and the centre (1, 1).
      const Rational cx = (uu * v.y - vv * u.y) / (2 * area), cy = (vv * u.x - uu * v.x) / (2 * area);
      const Exact w(p[0], p[3]);
      const Rational dx = w.x - cx, dy = w.y - cy;
      const int inside = sgn(Rational(cx * cx + cy * cy - dx * dx - dy * dy));
      ASSERT_EQ(inside, arithmetic.InCircle(Flat(p[0]), Flat(p[1]), Flat(p[2]), Flat(p[3]))) << "case " << i;
      ties += inside == 0;
    }
    const Exact a(p[4], p[5]), b(p[4], p[6]);
    const int order = arithmetic.CompareTrianglesAlongVerticalRay(p[3], p, p + 4);
    // A triangle that is a line when seen along z has no single height there, and the order is
    // then 0. Otherwise it is 1 where the second triangle is the higher one at p[3].
    if (area == 0 || a.x * b.y == a.y * b.x) {
      ASSERT_EQ(0, order);
    } else {
      ASSERT_EQ(sgn(Rational(HeightAt(p[3], p + 4) - HeightAt(p[3], p))), order) << "case " << i;
    }
  }
  // Without enough points exactly on the circle, the hardest case would go unchecked.
  EXPECT_GT(ties, cases / 50);
}

TEST(ExactArithmetic, GridCoordinatesAreExactAsFloats) {
  Random random(7);
  for (int i = test::Cases(100000); i > 0; --i) {
    const double max = std::ldexp(test::Uniform(random, 0.5, 1), UniformInt(random, -20, 40));
    QORPolyExactArithmetic grid(QORPolyExactArithmetic::IntegerGrid);
    // The float next towards zero is below max even if the conversion rounded up, so max and -max
    // lie just beyond the announced bound.
    grid.SetMaxCoord(std::nextafter(static_cast<float>(max), 0.0f));
    for (const double value : {max, -max, max * test::Uniform(random, -1, 1)}) {
      const double snapped = grid.Grid(value);
      ASSERT_LE(std::fabs(snapped - value), grid.GetStep() / 2);
      // Snapping a grid value again must not move it.
      ASSERT_EQ(snapped, grid.Grid(snapped));
      ASSERT_EQ(snapped, static_cast<double>(static_cast<float>(snapped)));
    }
  }
  QORMathPoint p(0.1, 0.2, 0.3);
  // Without a grid, coordinates stay as they are.
  arithmetic.Normalize(p);
  EXPECT_EQ(QORMathPoint(0.1, 0.2, 0.3), p);
}
