/*
 * Checks the math types against geometry worked out a second way, such as orientation signs, gaps
 * per axis or undoing a step. The loops draw their input from a Random with a fixed seed, and the
 * order of the draws decides which cases come up, so an extra draw shifts the later ones of that
 * test. Singular matrices, denormal lengths, empty boxes and single-point boxes are too rare in
 * random input and have cases of their own.
 */
#include <gtest/gtest.h>

#include "ExactPredicates.h"
#include "QORMathOBB.h"
#include "QORPolyBoxf.h"
#include "QORTolerance.h"
#include "Soup.h"

namespace {

using namespace test;

// constinit refuses to compile unless the value is a constant expression, so the tolerance can be
// used during static initialization whatever the order of translation units.
constinit const double ReadAtLoad = QORGetDefaultTolerance().GetResolution();

QORMathPoint Draw(Random& random, double size = 1.0) {
  return {Uniform(random, -size, size), Uniform(random, -size, size), Uniform(random, -size, size)};
}

TEST(Transformation, MapsAsItsNamesSay) {
  Random random(1);
  for (int i = 0; i < Cases(2000); ++i) {
    const QORMathPoint p = Draw(random), origin = Draw(random);
    const QORMathLine line(origin, Draw(random));
    const double angle = Uniform(random, 0.01, 3.1);

    // A rotation keeps the distance to its line and the place along it, and turns counter-clockwise around
    // it.
    const QORMathTransformation turn(angle, line);
    // Both vectors start at the foot of the unturned point. If the turn also slid the point along
    // the line by d, the second would grow from r to sqrt(r² + d²), so equal lengths check radius
    // and slide at once.
    const QORMathVector from = p - line.Project(p), to = turn * p - line.Project(p);
    EXPECT_NEAR(from.Norm(), to.Norm(), 1e-13);
    EXPECT_NEAR(from.GetAngleTo(to, line.GetDirection()), angle, 1e-9);

    const QORMathPlane plane(origin, Draw(random).ToVector());
    const QORMathPoint mirrored = QORMathTransformation::Mirror(plane) * p;
    EXPECT_NEAR(plane.SignedDistanceTo(mirrored), -plane.SignedDistanceTo(p), 1e-13);
    EXPECT_NEAR(plane.Project(mirrored).DistanceTo(plane.Project(p)), 0.0, 1e-13);
    EXPECT_TRUE(QORMathTransformation::Mirror(plane).IsReflection());

    const QORMathTransformation scale = QORMathTransformation::Scaling(3.0, origin);
    EXPECT_NEAR((scale * p).DistanceTo(origin), 3.0 * p.DistanceTo(origin), 1e-13);
    EXPECT_FALSE(scale.IsIsometry());

    // The right factor acts first: scale, then turn.
    const QORMathTransformation both = turn * scale;
    EXPECT_NEAR((both * p).DistanceTo(turn * (scale * p)), 0.0, 1e-13);
    QORMathTransformation back;
    ASSERT_EQ(both.ComputeInverse(back), S_OK);
    EXPECT_NEAR((back * (both * p)).DistanceTo(p), 0.0, 1e-12);
    EXPECT_TRUE((back * both).IsIdentity());

    double coefficients[12];
    both.GetCoefficients(coefficients);
    EXPECT_EQ(QORMathTransformation::FromCoefficients(coefficients), both);
  }
  QORMathTransformation untouched = RandomMotion(random), copy = untouched;
  // Singular whichever way the triples are read: the first plus the third is twice the second, (8,
  // 10, 12). The inverse has to fail and leave its output argument as it was.
  const QORMath3x3Matrix flat({1, 2, 3}, {4, 5, 6}, {7, 8, 9});
  EXPECT_EQ(QORMathTransformation(flat, {}).ComputeInverse(untouched), E_FAIL);
  EXPECT_EQ(untouched, copy);
}

TEST(Transformation, GoesBetweenFrames) {
  const QORMathAxis frame({1, 2, 3}, {0, 0, 1}, {1, 0, 0}, {0, 1, 0});
  QORMathTransformation toFrame, toStandard;
  toFrame.SetFromOIJKToAxis(frame);
  ASSERT_EQ(toStandard.SetFromAxisToOIJK(frame), S_OK);
  EXPECT_EQ(toFrame * QORMathPoint(), frame.GetOrigin());
  EXPECT_EQ(toFrame * QORMathVector(1, 0, 0), frame.GetFirstDirection());
  EXPECT_EQ(toStandard * QORMathPoint(1, 2, 4), QORMathPoint(1, 0, 0));
}

TEST(Vector, IsNormalizedAtAnyLength) {
  const QORMathVector direction(2.0 / 7, 3.0 / 7, -6.0 / 7);
  // Plain squares would underflow to 0 at 1e-200 and overflow at 1e300. 1e-320 is denormal, only
  // about 2000 steps of the smallest double, which is why its tolerance is wider.
  for (const double length : {1e-320, 1e-200, 1e-12, 1.0, 1e12, 1e300})
    EXPECT_NEAR((direction * length).Normalized() * direction, 1.0, length < 1e-300 ? 1e-3 : 1e-15) << length;
  EXPECT_EQ(QORMathVector().Normalized(), QORMathVector());
}

TEST(Plane, FrameTurnsAboutTheNormal) {
  Random random(2);
  for (int i = 0; i < Cases(2000); ++i) {
    const Triangle t = {Draw(random), Draw(random), Draw(random)};
    const QORMathPoint away = Draw(random);
    const QORMathPlane plane(t[0], t[1], t[2]);
    QORMathPoint2D flat[3];
    for (int corner = 0; corner < 3; ++corner) plane.Project(t[corner], flat[corner].x, flat[corner].y);
    EXPECT_EQ(Orientation(flat[0], flat[1], flat[2]), 1);
    EXPECT_NEAR(flat[1].DistanceTo(flat[2]), t[1].DistanceTo(t[2]), 1e-13);
    double u, v;
    plane.Project(away, u, v);
    EXPECT_NEAR(plane.EvalPoint(u, v).DistanceTo(plane.Project(away)), 0.0, 1e-13);
    EXPECT_EQ(plane.SignedDistanceTo(away) > 0, Orientation(t[0], t[1], t[2], away) > 0);
  }
}

TEST(Box, AgreesWithItsSides) {
  Random random(3);
  int hits = 0;
  for (int i = 0; i < Cases(20000); ++i) {
    const QORMathBox a(Draw(random), Draw(random)), b(Draw(random), Draw(random));
    const QORMathPoint p = Draw(random);
    double apart = 0;
    for (int axis = 0; axis < 3; ++axis) {
      // At most one of the two differences is positive. Sides 0..1 and 3..4 give max(2, -4) = 2,
      // while overlapping or touching ones give no more than 0.
      const double gap = std::max(b.GetLow()[axis] - a.GetHigh()[axis], a.GetLow()[axis] - b.GetHigh()[axis]);
      apart += gap > 0 ? gap * gap : 0;
    }
    EXPECT_DOUBLE_EQ(a.SquareDistanceTo(b), apart);
    EXPECT_EQ(a.IsIntersecting(b), apart == 0);
    EXPECT_EQ(a.IsContaining(p), a.SquareDistanceTo(p) == 0);

    // A line meets the box when the stretches that it spends between each pair of sides overlap.
    const QORMathLine line(p, Draw(random) * 2.0);
    double enter = -1e300, leave = 1e300;
    for (int axis = 0; axis < 3; ++axis) {
      const double s = (a.GetLow()[axis] - p[axis]) / line.GetDirection()[axis];
      const double t = (a.GetHigh()[axis] - p[axis]) / line.GetDirection()[axis];
      // min and max sort the two crossings, because a negative direction swaps them. From -1 with
      // direction 0.5, the sides 0 and 1 are crossed at 2 and 4. The latest entry must precede the
      // earliest exit.
      enter = std::max(enter, std::min(s, t)), leave = std::min(leave, std::max(s, t));
    }
    // A line that grazes an edge is decided by rounding, so near ties are not compared.
    if (std::abs(enter - leave) > 1e-9) {
      EXPECT_EQ(a.IsIntersecting(line), enter < leave);
    }
    hits += enter < leave;

    const QORMathPoint distant = Draw(random, 1e6);
    const QORPolyBoxf small{QORMathBox(p, distant)};
    // Rounding on the way into the other box type may only enlarge the box, or a corner would drop
    // out.
    EXPECT_TRUE(QORMathBox(small).IsContaining(p) && QORMathBox(small).IsContaining(distant));
  }
  EXPECT_GT(hits, 0);
}

TEST(Box, EmptyStaysEmpty) {
  const QORMathBox other({0, 0, 0}, {1, 1, 1});
  QORMathBox empty;
  empty.Inflate(5);
  empty.LocalScale(2);
  empty.AddInside(QORMathBox());
  double limit = 7;
  EXPECT_TRUE(empty.IsEmpty());
  EXPECT_FALSE(empty.IsIntersecting(other, 1e6) || empty.IsIntersecting(empty) ||
               empty.IsContaining({}, 1e6));
  EXPECT_EQ(empty.GetLimits(limit, limit, limit, limit, limit, limit), E_FAIL);
  // The same variable stands for all six outputs, so a write to one of them would show here.
  EXPECT_EQ(limit, 7);
  EXPECT_EQ(empty.Volume(), 0);
  EXPECT_TRUE(QORPolyBoxf(empty).IsEmpty() && QORMathBox(QORPolyBoxf()).IsEmpty());
  empty.AddInside(other);
  EXPECT_EQ(empty.Volume(), 1);
}

TEST(OrientedBox, FitsATurnedBlock) {
  Random random(4);
  for (int i = 0; i < Cases(500); ++i) {
    const Soup block = Moved(Box({-3, -2, -1}, {3, 2, 1}), RandomMotion(random));
    const QORMathOBB box(block.points);
    for (const QORMathPoint& p : block.points) EXPECT_TRUE(box.IsContaining(p, 1e-12));
    const QORMathVector half = box.GetHalfExtents();
    EXPECT_NEAR(half.x, 3, 1e-9);
    // The half extents of the 6 x 4 x 2 block are 3, 2 and 1. The longest is expected in x; the
    // product 6 covers the other two without fixing their order.
    EXPECT_NEAR(half.x * half.y * half.z, 6, 1e-9);
    const QORMathOBB again(box.GetCorners());
    EXPECT_NEAR(again.GetCenter().DistanceTo(box.GetCenter()), 0, 1e-12);
  }
  const QORMathPoint p(1, 2, 3);
  EXPECT_TRUE(QORMathOBB(p, p, p).IsContaining(p));
  EXPECT_FALSE(QORMathOBB().IsContaining({}, 1e6));
}

TEST(Tolerance, IsReadyAtLoad) { EXPECT_EQ(ReadAtLoad, 1e-3); }

}  // namespace
