#include <gtest/gtest.h>

#include <array>
#include <thread>
#include <vector>

#include "PolyExactImplicitPoint.h"
#include "PolyExactPointLayer.h"
#include "PolyExactPredicates.h"
#include "QORSharedPtr.h"
#include "RandomCases.h"
#include "Rational.h"

using namespace Poly::Exact;
using test::Random;
using test::Rational;
using test::UniformInt;

namespace {

using Vector = std::array<Rational, 3>;

Vector FromDoubles(const QORMathPoint& p) { return {Rational(p.x), Rational(p.y), Rational(p.z)}; }
Vector operator-(const Vector& a, const Vector& b) { return {a[0] - b[0], a[1] - b[1], a[2] - b[2]}; }
Rational Dot(const Vector& a, const Vector& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }
Vector Cross(const Vector& a, const Vector& b) {
  return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}
Rational Determinant(const Vector& a, const Vector& b, const Vector& c) { return Dot(a, Cross(b, c)); }
Vector Normal(const QORMathPoint* p) {
  return Cross(FromDoubles(p[1]) - FromDoubles(p[0]), FromDoubles(p[2]) - FromDoubles(p[0]));
}

/// A point under test beside its coordinates in rationals, which are found by other formulas.
struct Case {
  zul::SharedPtr<Point> point;
  bool isValid = true;
  Vector exact;
};

template <class Kind, class... Arguments>
zul::SharedPtr<Point> Make(const Arguments&... arguments) {
  return zul::SharedPtr<Point>::Attach(new Kind(arguments...));
}

Vector AtParameter(const Vector& origin, const Vector& along, const Rational& numerator,
                   const Rational& denominator) {
  const Rational t = denominator == 0 ? Rational(0) : Rational(numerator / denominator);
  return {origin[0] + t * along[0], origin[1] + t * along[1], origin[2] + t * along[2]};
}

Case Explicit(const QORMathPoint& p) { return {Make<UncachedExplicitPoint>(p), true, FromDoubles(p)}; }

Case LineLine(const QORMathPoint* p) {
  const Vector a = FromDoubles(p[0]), c = FromDoubles(p[2]);
  const Vector u = FromDoubles(p[1]) - a, v = FromDoubles(p[3]) - c, cross = Cross(u, v);
  const Rational size = Dot(cross, cross);
  return {Make<LineLinePoint>(p[0], p[1], p[2], p[3]), size != 0,
          AtParameter(a, u, Dot(Cross(c - a, v), cross), size)};
}

Case LinePlane(const QORMathPoint* p) {
  const Vector a = FromDoubles(p[0]), u = FromDoubles(p[1]) - a, normal = Normal(p + 2);
  const Rational slope = Dot(normal, u);
  return {Make<LinePlanePoint>(p[0], p[1], p[2], p[3], p[4]), slope != 0,
          AtParameter(a, u, Dot(normal, FromDoubles(p[2]) - a), slope)};
}

Case ThreePlanes(const QORMathPoint* p) {
  Vector normals[3];
  Vector distances;
  for (int i = 0; i < 3; ++i) {
    normals[i] = Normal(p + 3 * i);
    distances[i] = Dot(normals[i], FromDoubles(p[3 * i]));
  }
  const Rational determinant = Determinant(normals[0], normals[1], normals[2]);
  Case result{Make<ThreePlanesPoint>(p, p + 3, p + 6), determinant != 0, {}};
  if (!result.isValid) return result;
  for (int axis = 0; axis < 3; ++axis) {
    Vector rows[3] = {normals[0], normals[1], normals[2]};
    for (int i = 0; i < 3; ++i) rows[i][axis] = distances[i];
    result.exact[axis] = Determinant(rows[0], rows[1], rows[2]) / determinant;
  }
  return result;
}

/// Corners from a small pool, so that points share lines and planes and often coincide.
class Corners {
 public:
  explicit Corners(Random& random) : _random(random), _isOnGrid(UniformInt(random, 0, 1)) {
    static constexpr double scales[] = {1, 0.1, 1e6, 1e-9, 1e-60};
    const double scale = scales[UniformInt(random, 0, 4)];
    const QORMathVector shift =
        UniformInt(random, 0, 2) ? QORMathVector() : QORMathVector(1e6, 3e6, -2e6) * scale;
    for (QORMathPoint& p : _pool) {
      for (int axis = 0; axis < 3; ++axis)
        p[axis] = _isOnGrid ? UniformInt(random, 0, 4) : test::Uniform(random, -1, 1);
      p = QORMathPoint(p.x * scale, p.y * scale, p.z * scale) + shift;
    }
    if (!_isOnGrid && UniformInt(random, 0, 1))  // a nearly flat pool
      for (QORMathPoint& p : _pool) p.z = 0.3 * p.x - 0.7 * p.y;
  }

  const QORMathPoint& Any() { return _pool[UniformInt(_random, 0, 7)]; }

  /// Two lines in one plane: exactly so on a grid of powers of two, or in a plane across an axis.
  std::array<QORMathPoint, 4> FourInOnePlane() {
    std::array<QORMathPoint, 4> p = {Any(), Any(), Any(), Any()};
    const int axis = UniformInt(_random, 0, 2);
    if (UniformInt(_random, 0, 1)) {
      for (QORMathPoint& q : p) q[axis] = p[0][axis];
      return p;
    }
    const double step = std::ldexp(1.0, UniformInt(_random, -30, 30));
    const auto whole = [&](int size) { return step * UniformInt(_random, -size, size); };
    const QORMathPoint origin(whole(1 << 20), whole(1 << 20), whole(1 << 20));
    const QORMathVector u(whole(9), whole(9), whole(9)), v(whole(9), whole(9), whole(9));
    for (QORMathPoint& q : p) q = origin + u * UniformInt(_random, -5, 5) + v * UniformInt(_random, -5, 5);
    return p;
  }

 private:
  Random& _random;
  bool _isOnGrid;
  QORMathPoint _pool[8];
};

std::vector<Case> RandomPoints(Random& random) {
  Corners corners(random);
  std::vector<Case> cases;
  for (int i = 0; i < 8; ++i) {
    QORMathPoint p[9];
    for (QORMathPoint& q : p) q = corners.Any();
    switch (UniformInt(random, 0, 4)) {
      case 0:
        cases.push_back(Explicit(p[0]));
        break;
      case 1:
        cases.push_back(LineLine(corners.FourInOnePlane().data()));
        break;
      case 2:
        cases.push_back(LinePlane(p));
        break;
      case 3:
        cases.push_back(ThreePlanes(p));
        break;
      default:  // the nearest explicit neighbour of an earlier point
        if (cases.empty() || !cases.back().isValid) break;
        cases.push_back(Explicit(cases.back().point->GetApproximation()));
    }
  }
  return cases;
}

}  // namespace

TEST(ExactPoints, AgreeWithRationals) {
  static constexpr int modes[] = {FE_TONEAREST, FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO};
  Random random(5);
  int zeros = 0, nbInvalid = 0;
  const int cases = test::Cases(60000);
  for (int i = 0; i < cases; ++i) {
    std::vector<Case> points = RandomPoints(random);
    std::fesetround(modes[UniformInt(random, 0, 3)]);
    for (std::size_t k = points.size(); k-- > 0;) {
      const Case& c = points[k];
      ASSERT_EQ(c.isValid, c.point->IsValid()) << "case " << i;
      if (!c.isValid) {
        ++nbInvalid;
        points.erase(points.begin() + k);
        continue;
      }
      const QORMathPoint position = c.point->GetApproximation();
      const IntervalCoordinates bounds = c.point->GetIntervalCoordinates();
      for (int axis = 0; axis < 3; ++axis) {
        ASSERT_EQ(test::Nearest(c.exact[axis]), position[axis]) << "case " << i;
        ASSERT_TRUE(bounds.at[axis].lower == -INFINITY || Rational(bounds.at[axis].lower) <= c.exact[axis]);
        ASSERT_TRUE(bounds.at[axis].upper == INFINITY || Rational(bounds.at[axis].upper) >= c.exact[axis]);
      }
    }
    const int count = static_cast<int>(points.size());
    for (int k = 0; k < count; ++k) {
      const auto any = [&]() -> const Case& { return points[UniformInt(random, 0, count - 1)]; };
      const Case &a = any(), &b = any(), &c = any(), &d = any();
      int order = 0;
      for (int axis = 0; axis < 3; ++axis) {
        const int sign = cmp(a.exact[axis], b.exact[axis]) > 0   ? 1
                         : cmp(a.exact[axis], b.exact[axis]) < 0 ? -1
                                                                 : 0;
        ASSERT_EQ(sign, CompareAlongAxis(axis, *a.point, *b.point)) << "case " << i;
        if (order == 0) order = sign;
      }
      ASSERT_EQ(order, Compare(*a.point, *b.point)) << "case " << i;
      const Vector normal = Cross(b.exact - a.exact, c.exact - a.exact);
      ASSERT_EQ(sgn(normal[2]), Orient2DXY(*a.point, *b.point, *c.point)) << "case " << i;
      ASSERT_EQ(-sgn(normal[1]), Orient2DXZ(*a.point, *b.point, *c.point)) << "case " << i;
      ASSERT_EQ(sgn(normal[0]), Orient2DYZ(*a.point, *b.point, *c.point)) << "case " << i;
      const int side = sgn(Dot(normal, d.exact - a.exact));
      ASSERT_EQ(-side, Orient3D(*a.point, *b.point, *c.point, *d.point)) << "case " << i;
      zeros += side == 0 && &a != &b && &b != &c && &a != &c && &d != &a && &d != &b && &d != &c;
    }
  }
  std::fesetround(FE_TONEAREST);
  EXPECT_GT(zeros, cases / 20) << "the generator no longer makes degenerate cases";
  EXPECT_GT(nbInvalid, cases / 20);
}

TEST(ExactPoints, MayBeReadByManyThreadsAtOnce) {
  Random random(6);
  std::vector<Case> points;
  while (points.size() < 500)
    for (const Case& c : RandomPoints(random))
      if (c.isValid) points.push_back(c);
  std::vector<std::vector<int>> signs(4);
  std::vector<std::thread> threads;
  for (std::vector<int>& own : signs)
    threads.emplace_back([&points, &own] {
      for (std::size_t i = 3; i < points.size(); ++i)
        own.push_back(
            Orient3D(*points[i - 3].point, *points[i - 2].point, *points[i - 1].point, *points[i].point));
    });
  for (std::thread& thread : threads) thread.join();
  for (const std::vector<int>& own : signs) EXPECT_EQ(signs[0], own);
}

TEST(ExactPointLayer, FollowsTheNumbersOfTheMesh) {
  const auto layer = PointLayer::New();
  const auto point = Make<UncachedExplicitPoint>(QORMathPoint(1, 2, 3)),
             other = Make<UncachedExplicitPoint>(QORMathPoint());
  layer->Set(5, point);
  layer->Set(2, other);
  EXPECT_EQ(point.get(), layer->Get(5));
  for (const int vertex : {0, 1, 3, 4, 6}) EXPECT_EQ(nullptr, layer->Get(vertex));

  const auto copy = layer->Clone();
  QORRawCollint numbers;  // vertices 1 to 5 become 1, 0, 0, 2, 3: the second is gone
  for (const int now : {1, 0, 0, 2, 3}) numbers.Append(now);
  layer->Compact(numbers, {});
  EXPECT_EQ(point.get(), layer->Get(3));
  EXPECT_EQ(nullptr, layer->Get(2));
  EXPECT_EQ(1u + 1u, other->GetRefCount()) << "held here and by the copy alone";
  EXPECT_EQ(point.get(), static_cast<PointLayer*>(copy.get())->Get(5));
}
