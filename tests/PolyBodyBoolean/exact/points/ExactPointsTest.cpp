/*
 * Checks the exact points and their predicates against the same geometry worked out in rationals.
 * Each Case pairs a point with coordinates found by separate formulas; Corners supplies input that
 * is often degenerate, and RandomPoints mixes the kinds of points, some of them as cached copies.
 * The main test compares positions, bounds, filters and predicates under four rounding modes. The
 * other tests use fixed or specially built points for nearly parallel lines, plane membership,
 * printing, the order of evaluation stages, caching, use by several threads and the layer that
 * keeps points by vertex number.
 */
#include <gtest/gtest.h>

#include <array>
#include <sstream>
#include <thread>
#include <vector>

#include "PolyExactLineLinePoint.h"
#include "PolyExactLinePlanePoint.h"
#include "PolyExactPointLayer.h"
#include "PolyExactPredicates.h"
#include "PolyExactTaggedExplicitPoint.h"
#include "PolyExactThreePlanesPoint.h"
#include "QORMathBox.h"
#include "QORSharedPtr.h"
#include "RandomCases.h"
#include "Rational.h"

using namespace Poly::Exact;
using test::Random;
using test::Rational;
using test::UniformInt;

namespace {

using Vector = std::array<Rational, 3>;

// Doubles convert to rationals without rounding, so what is derived from these vectors is exact
// for the given input.
Vector FromDoubles(const QORMathPoint& p) { return {Rational(p.x), Rational(p.y), Rational(p.z)}; }
Vector operator-(const Vector& a, const Vector& b) { return {a[0] - b[0], a[1] - b[1], a[2] - b[2]}; }
Rational Dot(const Vector& a, const Vector& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }
Vector Cross(const Vector& a, const Vector& b) {
  return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}
Rational Determinant(const Vector& a, const Vector& b, const Vector& c) { return Dot(a, Cross(b, c)); }
// Takes three consecutive corners. The result is not scaled to unit length and is zero when the
// corners lie on one line.
Vector Normal(const QORMathPoint* p) {
  return Cross(FromDoubles(p[1]) - FromDoubles(p[0]), FromDoubles(p[2]) - FromDoubles(p[0]));
}

/// A point under test beside its coordinates in rationals, which are found by other formulas.
struct Case {
  zul::SharedPtr<Point> point;
  // Whether the rationals find a single point. When false, the exact coordinates mean nothing and
  // must not be compared.
  bool isValid = true;
  Vector exact;
};

// Returns the base type, so that different kinds fit into one Case or one list.
template <class Kind, class... Arguments>
zul::SharedPtr<Point> Make(const Arguments&... arguments) {
  return zul::MakeShared<Kind>(arguments...);
}

UncachedThreePlanesPoint::Plane PlaneOf(const QORMathPoint* p) { return {p[0], p[1], p[2]}; }

// A zero denominator yields the origin of the line instead of a division by zero, which rationals
// do not survive. Callers mark such a case invalid.
Vector AtParameter(const Vector& origin, const Vector& along, const Rational& numerator,
                   const Rational& denominator) {
  const Rational t = denominator == 0 ? Rational(0) : Rational(numerator / denominator);
  return {origin[0] + t * along[0], origin[1] + t * along[1], origin[2] + t * along[2]};
}

Case Explicit(const QORMathPoint& p) { return {Make<UncachedExplicitPoint>(p), true, FromDoubles(p)}; }

// Crosses line p[0]p[1] with line p[2]p[3], which must lie in one plane, as the formula does not
// check it. For (0, 0, 0), (2, 2, 0) and (0, 2, 0), (2, 0, 0) the cross product is (0, 0, -8), so
// size is 64, the numerator is 32 and t = 1/2 gives (1, 1, 0). Size is 0 for parallel lines or
// when the two ends of a line coincide.
Case LineLine(const QORMathPoint* p) {
  const Vector a = FromDoubles(p[0]), c = FromDoubles(p[2]);
  const Vector u = FromDoubles(p[1]) - a, v = FromDoubles(p[3]) - c, cross = Cross(u, v);
  const Rational size = Dot(cross, cross);
  return {Make<UncachedLineLinePoint>(p[0], p[1], p[2], p[3]), size != 0,
          AtParameter(a, u, Dot(Cross(c - a, v), cross), size)};
}

// Crosses line p[0]p[1] with the plane of p[2] to p[4]. From (0, 0, 0) to (2, 3, 4) through the
// plane of (2, 0, 0), (0, 2, 0), (0, 0, 2), the normal is (4, 4, 4), the slope 36 and t = 8/36,
// which gives (4/9, 2/3, 8/9). The slope is 0 when the line runs along the plane, its ends
// coincide or the three corners lie on one line.
Case LinePlane(const QORMathPoint* p) {
  const Vector a = FromDoubles(p[0]), u = FromDoubles(p[1]) - a, normal = Normal(p + 2);
  const Rational slope = Dot(normal, u);
  return {Make<UncachedLinePlanePoint>(p[0], p[1], p[2], p[3], p[4]), slope != 0,
          AtParameter(a, u, Dot(normal, FromDoubles(p[2]) - a), slope)};
}

// Solves normal · x = distance for three planes by Cramer's rule. Each plane takes three
// consecutive corners of the nine.
Case ThreePlanes(const QORMathPoint* p) {
  Vector normals[3];
  Vector distances;
  for (int i = 0; i < 3; ++i) {
    normals[i] = Normal(p + 3 * i);
    distances[i] = Dot(normals[i], FromDoubles(p[3 * i]));
  }
  const Rational determinant = Determinant(normals[0], normals[1], normals[2]);
  Case result{nullptr, determinant != 0, {}};
  // The constructor may refuse corners that span no plane. That is right only if the determinant
  // is zero too; an explicit point then takes the place of the missing one, so that callers always
  // get a usable case.
  try {
    result.point = Make<UncachedThreePlanesPoint>(PlaneOf(p), PlaneOf(p + 3), PlaneOf(p + 6));
  } catch (const Poly::ExceptionHR&) {
    EXPECT_FALSE(result.isValid);
    return Explicit(p[0]);
  }
  // Must come before the division by the determinant below.
  if (!result.isValid) return result;
  for (int axis = 0; axis < 3; ++axis) {
    Vector rows[3] = {normals[0], normals[1], normals[2]};
    // Puts the distances into the column of this axis, as Cramer's rule asks; the determinant of
    // that matrix over the plain one is the coordinate.
    for (int i = 0; i < 3; ++i) rows[i][axis] = distances[i];
    result.exact[axis] = Determinant(rows[0], rows[1], rows[2]) / determinant;
  }
  return result;
}

/// Corners from a small pool, so that points share lines and planes and often coincide.
class Corners {
 public:
  explicit Corners(Random& random) : _random(random), _isOnGrid(UniformInt(random, 0, 1)) {
    static constexpr double scales[] = {1, 0.1, 1e6, 1e-9, 1e-60, 1e-20, 1e30, 1e-200, 1e150};
    const double scale = scales[UniformInt(random, 0, 8)];
    // One pool in three is moved far from the origin compared with its own size, so that
    // differences of coordinates lose leading digits.
    const QORMathVector shift =
        UniformInt(random, 0, 2) ? QORMathVector() : QORMathVector(1e6, 3e6, -2e6) * scale;
    for (QORMathPoint& p : _pool) {
      // Grid coordinates take only the values 0 to 4, which makes coinciding, collinear and
      // coplanar corners frequent.
      for (int axis = 0; axis < 3; ++axis)
        p[axis] = _isOnGrid ? UniformInt(random, 0, 4) : test::Uniform(random, -1, 1);
      p = QORMathPoint(p.x * scale, p.y * scale, p.z * scale) + shift;
    }
    // z is computed in doubles, so its rounding leaves the corners just beside a common plane
    // rather than exactly in it.
    if (!_isOnGrid && UniformInt(random, 0, 1))  // a nearly flat pool
      for (QORMathPoint& p : _pool) p.z = 0.3 * p.x - 0.7 * p.y;
  }

  // Successive calls may return the same corner, which is how degenerate lines and triangles
  // arise.
  const QORMathPoint& Any() { return _pool[UniformInt(_random, 0, 7)]; }

  /// Two lines in one plane: exactly so on a grid of powers of two, or in a plane across an axis.
  std::array<QORMathPoint, 4> FourInOnePlane() {
    std::array<QORMathPoint, 4> p = {Any(), Any(), Any(), Any()};
    const int axis = UniformInt(_random, 0, 2);
    // Giving the four points the same coordinate on one axis puts them in one plane exactly,
    // whatever the scale and the earlier rounding.
    if (UniformInt(_random, 0, 1)) {
      for (QORMathPoint& q : p) q[axis] = p[0][axis];
      return p;
    }
    // Each coordinate is a whole multiple of step, at most 2^20 + 2 * 45 in size. That fits easily
    // into the 53 bits of a double, so nothing is rounded and the points stay exactly in the plane
    // of u and v.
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

// Makes at most eight cases from one pool; the last branch may add none. Sharing the pool is what
// makes the points of different cases meet.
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
        // An invalid point has no position to take over. Otherwise the new point lies within
        // rounding of the earlier one, or exactly on it, which is hard for filters and intervals
        // to decide.
        if (cases.empty() || !cases.back().isValid) break;
        cases.push_back(Explicit(cases.back().point->GetApproximation()));
    }
  }
  // About half of the points are replaced by cached copies, so that predicates meet both forms,
  // also mixed in one call.
  for (Case& c : cases)
    if (UniformInt(random, 0, 1)) c.point = c.point->CreateCachedCopy();
  return cases;
}

}  // namespace

TEST(ExactPoints, AgreeWithRationals) {
  static constexpr int modes[] = {FE_TONEAREST, FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO};
  Random random(5);
  int zeros = 0, nbInvalid = 0;
  const int cases = test::Cases(30000);
  for (int i = 0; i < cases; ++i) {
    std::vector<Case> points = RandomPoints(random);
    // Results must not depend on the rounding mode. The mode stays set while the next round builds
    // its points and is put back after the loop.
    std::fesetround(modes[UniformInt(random, 0, 3)]);
    // Runs backwards so that erasing an invalid point does not shift those still to be visited.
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
        // The approximation has to be the double nearest to the true coordinate in each of the
        // modes, not just a close one.
        ASSERT_EQ(test::Nearest(c.exact[axis]), position[axis]) << "case " << i;
        // An infinite bound is let through first because a rational cannot hold infinity.
        ASSERT_TRUE(bounds[axis].lower == -INFINITY || Rational(bounds[axis].lower) <= c.exact[axis]);
        ASSERT_TRUE(bounds[axis].upper == INFINITY || Rational(bounds[axis].upper) >= c.exact[axis]);
        ASSERT_EQ(position[axis], c.point->GetExactCoordinates()[axis].Estimate());
        // The filter may be uncertain, but never wrong, not even against the nearest double.
        const int side = GetFilteredFractionSign(c.point->GetFilteredCoordinates()[axis] - position[axis]);
        ASSERT_TRUE(side == -2 || side == sgn(c.exact[axis] - position[axis])) << "case " << i;
      }
    }
    // May be 0 when all points were invalid; the loop below then does not run and any() is not
    // called with an empty range.
    const int count = static_cast<int>(points.size());
    for (int k = 0; k < count; ++k) {
      const auto any = [&]() -> const Case& { return points[UniformInt(random, 0, count - 1)]; };
      const Case &a = any(), &b = any(), &c = any(), &d = any();
      int order = 0;
      for (int axis = 0; axis < 3; ++axis) {
        // cmp promises only the sign of its result, while the predicate is compared with exactly
        // -1, 0 or 1.
        const int sign = cmp(a.exact[axis], b.exact[axis]) > 0   ? 1
                         : cmp(a.exact[axis], b.exact[axis]) < 0 ? -1
                                                                 : 0;
        ASSERT_EQ(sign, CompareAlongAxis(axis, *a.point, *b.point)) << "case " << i;
        // The first axis that differs decides, so Compare must order by x, then y, then z: (1, 5,
        // 0) comes after (1, 3, 9).
        if (order == 0) order = sign;
      }
      ASSERT_EQ(order, Compare(*a.point, *b.point)) << "case " << i;
      const Vector normal = Cross(b.exact - a.exact, c.exact - a.exact);
      ASSERT_EQ(sgn(normal[2]), Orient2DXY(*a.point, *b.point, *c.point)) << "case " << i;
      // The y component of a cross product is z·x - x·z, the negative of the determinant in x and
      // z. For (0, 0, 0), (1, 0, 0), (0, 0, 1) it is -1, so 1 is expected.
      ASSERT_EQ(-sgn(normal[1]), Orient2DXZ(*a.point, *b.point, *c.point)) << "case " << i;
      ASSERT_EQ(sgn(normal[0]), Orient2DYZ(*a.point, *b.point, *c.point)) << "case " << i;
      const int side = sgn(Dot(normal, d.exact - a.exact));
      // Orient3D is negative on the side the normal points to. For (0, 0, 0), (1, 0, 0), (0, 1, 0)
      // the normal is (0, 0, 1), and d = (0, 0, 1) must give -1.
      ASSERT_EQ(-side, Orient3D(*a.point, *b.point, *c.point, *d.point)) << "case " << i;
      // Counts only zeros from four different entries of the list, as drawing an entry twice gives
      // zero trivially.
      zeros += side == 0 && &a != &b && &b != &c && &a != &c && &d != &a && &d != &b && &d != &c;
    }
  }
  std::fesetround(FE_TONEAREST);
  EXPECT_GT(zeros, cases / 20) << "the generator no longer makes degenerate cases";
  EXPECT_GT(nbInvalid, cases / 20);
}

/// The denominators of two such points are the same doubles, but not the same numbers.
TEST(ExactPoints, NearlyParallelLinesAreComparedRight) {
  Random random(7);
  for (int i = 0; i < test::Cases(20000); ++i) {
    QORMathPoint p[4] = {{0, 0, 0}, {1, 1, 0}, {0, 1e-4, 0}, {1, 1 + test::Uniform(random, 1e-5, 9e-5), 0}};
    const double height = p[2].y;
    const auto next = [&] {
      // The change exceeds the spacing of doubles near 1e-4, about 1.4e-20, so p[2].y itself
      // differs. It is below their spacing near 1, about 2.2e-16, so it is lost in differences
      // with the other line's end.
      p[2].y = height + test::Uniform(random, 1e-19, 1e-16);
      return LineLine(p);
    };
    const Case a = next(), b = next();
    const int expected = sgn(a.exact[1] - b.exact[1]);
    ASSERT_EQ(expected, CompareAlongY(*a.point, *b.point)) << i;
  }
}

TEST(ExactPoints, KnowTheirPlanesWithoutArithmetic) {
  const QORMathPoint a(0, 0, 1), b(5, 1, 0), c(1, 4, 2), d(1, 1, -3), e(2, 1, 7), f(3, 2, 9), far(9, 8, 7);
  const Point::Plane plane{a, b, c}, second{a, d, far}, third{b, e, f};
  // A point counts as in the plane when it is one of its corners, when its line joins two of them,
  // or when the plane is among those that define it. Sharing only one corner of the line, or two
  // corners of a plane, is not enough.
  for (const auto& [point, isInPlane] : std::initializer_list<std::pair<zul::SharedPtr<Point>, bool>>{
           {Make<UncachedExplicitPoint>(b), true},
           {Make<UncachedExplicitPoint>(d), false},
           {Make<UncachedLinePlanePoint>(d, e, a, b, c), true},
           {Make<UncachedLinePlanePoint>(c, a, d, e, f), true},
           {Make<UncachedLinePlanePoint>(c, d, b, e, f), false},
           {Make<UncachedThreePlanesPoint>(second, plane, third), true},
           {Make<UncachedThreePlanesPoint>(second, Point::Plane{a, c, d}, third), false}}) {
    std::ostringstream text;
    point->Print(text);
    EXPECT_EQ(isInPlane, point->IsDefinedIn(plane)) << text.str();
  }
}

TEST(ExactPoints, TellWhatDefinesThem) {
  const QORMathPoint o(0, 0, 0), x(2, 0, 0), y(0, 2, 0), z(0, 0, 2), xy(2, 2, 0), far(2, 3, 4);
  const struct {
    zul::SharedPtr<Point> point;
    const char* text;
    // The upper corner of the box after AddToBox. It covers the defining corners, not just the
    // point: the two crossing lines meet at (1, 1, 0), yet (2, 2, 0) is expected.
    QORMathPoint high;
  } cases[] = {
      {Make<UncachedExplicitPoint>(far), "E (2, 3, 4)", far},
      {Make<UncachedLineLinePoint>(o, xy, y, x), "LL (0, 0, 0), (2, 2, 0) - (0, 2, 0), (2, 0, 0)", xy},
      {Make<UncachedLinePlanePoint>(o, far, x, y, z),
       "LP (0, 0, 0), (2, 3, 4) - (2, 0, 0), (0, 2, 0), (0, 0, 2)", far},
      {Make<UncachedThreePlanesPoint>(std::array{x, y, z}, std::array{o, z, far}, std::array{x, xy, far}),
       "LL (2, 0, 0), (2, 2, 0), (2, 3, 4) - (2, 0, 0), (0, 2, 0), (0, 0, 2) - (0, 0, 0), (0, 0, 2), (2, 3, "
       "4)",
       far}};
  for (const auto& c : cases)
    for (const auto& point : {c.point, c.point->CreateCachedCopy()}) {
      std::ostringstream text;
      point->Print(text);
      EXPECT_EQ(c.text, text.str());
      QORMathBox box;
      point->AddToBox(box);
      EXPECT_EQ(c.high, box.GetHigh());
      // Only the first entry is explicit, and its cached copy has to say so as well.
      EXPECT_EQ(&c == cases, point->IsExplicit());
    }
  // The repeated z leaves the second plane without a normal, so the constructor itself must throw.
  EXPECT_THROW(UncachedThreePlanesPoint({x, y, z}, {o, z, z}, {x, xy, far}), Poly::ExceptionHR);
  // The lines y = 0 and y = 2 are parallel, so there are no coordinates to bound.
  EXPECT_THROW(LineLinePoint(o, x, y, xy).GetIntervalCoordinates(), Poly::ExceptionHR);
}

namespace {

/// A kind from outside the kernel, at the origin, whose filter and intervals decide nothing.
class VaguePoint : public Point {
 public:
  explicit VaguePoint(bool isDetermined) : _isDetermined(isDetermined) {}
  bool IsValid() const override { return true; }
  void AddToBox(QORMathBox&) const override {}
  QORMathPoint GetApproximation() const override { return {}; }
  zul::SharedPtr<Point> CreateCachedCopy() const override { return nullptr; }
  void Print(std::ostream&) const override {}
  ExactCoordinates GetExactCoordinates() const override {
    // Each getter adds its letter, so the string tells which stages were asked and in what order.
    requests += 'e';
    // Default coordinates have no determined sign, which lets a test reach the end of all stages
    // without an answer.
    return _isDetermined ? ExactCoordinates{0.0, 0.0, 0.0} : ExactCoordinates();
  }
  FilteredCoordinates GetFilteredCoordinates() const override {
    requests += 'f';
    const FilteredFraction vague({0, 1e15, 10}, 1.0);
    return {vague, vague, vague};
  }
  IntervalCoordinates GetIntervalCoordinates() const override {
    requests += 'i';
    return {{{-1, 1}, {-1, 1}, {-1, 1}}};
  }

  mutable std::string requests;

 private:
  bool _isDetermined;
};

}  // namespace

TEST(ExactPoints, CheaperStagesComeFirstAndCachesComputeOnce) {
  // The filter settles 100 alone. It cannot settle 2, but that lies outside the interval from -1
  // to 1. 0.5 lies inside it, so only the exact coordinates decide.
  for (const auto& [x, requests] : {std::pair(100.0, "f"), {2.0, "fi"}, {0.5, "fie"}}) {
    const VaguePoint vague(true);
    EXPECT_EQ(1, CompareAlongX(UncachedExplicitPoint({x, 0, 0}), vague));
    EXPECT_EQ(requests, vague.requests);
  }
  const CachingPoint<VaguePoint> cached(true);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(0, CompareAlongZ(ExplicitPoint(QORMathPoint()), cached));
    EXPECT_EQ(1e15, cached.GetFilteredCoordinates()[0].numerator.magnitude);
  }
  // Each letter occurs once although the loop asks twice, so later requests were served from the
  // cache. Here the intervals were asked before the filter, unlike with the uncached point above.
  EXPECT_EQ("ief", cached.requests);
  // When even the exact stage has no sign, the comparison must throw rather than return one.
  EXPECT_THROW(CompareAlongX(cached, VaguePoint(false)), Poly::ExceptionHR);
}

TEST(ExactPoints, TaggedOnesAreValues) {
  const UncachedLineLinePoint crossing({0, 0, 0}, {1, 1, 0}, {0, 1, 0}, {1, 0, 0});
  std::vector<TaggedExplicitPoint> points(2);
  // Reads the default point, which lies at the origin, before it is overwritten, so that stale
  // cached values would show in the comparison below.
  EXPECT_EQ(0, points[0].Get().GetExactCoordinates()[0].GetSign());
  points[0] = TaggedExplicitPoint({0.5, 0.5, 0});
  // This one refers to another point, which also lies at (0.5, 0.5, 0). It is declared before the
  // vector and so outlives it.
  points[1] = TaggedExplicitPoint(&crossing);
  EXPECT_EQ(0, Compare(points[0].Get(), points[1].Get())) << "nothing of the origin is left in the caches";
}

// Nothing asks the new copies for coordinates before the threads start, so the threads compete for
// the first computation. The exact coordinates stay empty, as only the agreement of the threads is
// checked.
TEST(ExactPoints, MayBeReadByManyThreadsAtOnce) {
  Random random(6);
  std::vector<Case> points;
  while (points.size() < 500)
    for (const Case& c : RandomPoints(random))
      if (c.isValid) points.push_back({c.point->CreateCachedCopy(), true, {}});
  // Sized before the threads start, since each holds a reference to its own element and a
  // reallocation would break it.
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
  EXPECT_EQ(point, layer->Get(5));
  // Vertices without a point give null, including 0 and numbers beyond the last one set.
  for (const int vertex : {0, 1, 3, 4, 6}) EXPECT_EQ(nullptr, layer->Get(vertex));

  // Cloned before Compact, to show that renumbering one layer leaves the other with its old
  // numbers.
  const auto copy = layer->Clone();
  QORRawCollint numbers;  // vertices 1 to 5 become 1, 0, 0, 2, 3: the second is gone
  for (const int now : {1, 0, 0, 2, 3}) numbers.Append(now);
  layer->Compact(numbers, {});
  EXPECT_EQ(point, layer->Get(3));
  EXPECT_EQ(nullptr, layer->Get(2));
  EXPECT_EQ(1u + 1u, other->GetRefCount()) << "held here and by the copy alone";
  EXPECT_EQ(point, static_cast<PointLayer*>(copy.get())->Get(5));
}
