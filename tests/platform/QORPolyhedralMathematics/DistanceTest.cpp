#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyMathGeoUtil.h"
#include "QORPolySqDistanceMin.h"
#include "RandomCases.h"

namespace {

using Util = QORPolyMathGeoDistanceUtil;
using Point = QORMathPoint;
using Vector = QORMathVector;

/// Part of an element: origin + s * ways[0] + t * ways[1], each parameter from 0, or free, or from 0 with a
/// sum to 1.
struct Face {
  enum Range { Free, Positive, Simplex } range;
  Point origin;
  std::vector<Vector> ways;

  bool Holds(const long double* parameters) const {
    long double sum = 0;
    for (size_t i = 0; i < ways.size(); ++i) {
      if (range != Free && parameters[i] < -1e-12L) return false;
      sum += parameters[i];
    }
    return range != Simplex || sum <= 1 + 1e-12L;
  }
};
using Shape = std::vector<Face>;

/// Smallest distance of two faces where the equations have one solution and it lies in both; else infinite.
double FaceDistance(const Face& a, const Face& b) {
  std::vector<Vector> ways = a.ways;
  for (const Vector& way : b.ways) ways.push_back(-way);
  const size_t n = ways.size();
  if (n > 3) return INFINITY;
  const Vector gap = a.origin - b.origin;
  long double m[3][4], x[3] = {};
  for (size_t i = 0; i < n; ++i) {
    for (size_t j = 0; j < n; ++j) m[i][j] = ways[i] * ways[j];
    m[i][n] = -(ways[i] * gap);
  }
  for (size_t i = 0; i < n; ++i) {
    size_t pivot = i;
    for (size_t k = i; k < n; ++k)
      if (std::abs(m[k][i]) > std::abs(m[pivot][i])) pivot = k;
    std::swap(m[i], m[pivot]);
    if (std::abs(m[i][i]) < 1e-10L) return INFINITY;
    for (size_t k = 0; k < n; ++k) {
      if (k == i) continue;
      const long double factor = m[k][i] / m[i][i];
      for (size_t j = i; j <= n; ++j) m[k][j] -= factor * m[i][j];
    }
  }
  for (size_t i = 0; i < n; ++i) x[i] = m[i][n] / m[i][i];
  if (!a.Holds(x) || !b.Holds(x + a.ways.size())) return INFINITY;
  Vector way = gap;
  for (size_t i = 0; i < n; ++i) way += ways[i] * static_cast<double>(x[i]);
  return way.Norm();
}

/// The closest points always lie on two faces with one solution: take the best of all.
double Distance(const Shape& a, const Shape& b) {
  double best = INFINITY;
  for (const Face& f : a)
    for (const Face& g : b) best = std::min(best, FaceDistance(f, g));
  return best;
}

Point GridPoint(test::Random& random) {
  const auto any = [&] { return static_cast<double>(test::UniformInt(random, -3, 3)); };
  const double x = any(), y = any();
  return {x, y, any()};
}

// Random elements on a small grid: parallel, touching, flat and of no length more often than not.
struct APoint {
  Point p;
  explicit APoint(test::Random& r) : p(GridPoint(r)) {}
  operator const Point&() const { return p; }
  Shape Moved(const Vector& v) const { return {{Face::Free, p + v, {}}}; }
  std::vector<Point> Corners() const { return {p}; }
};
struct ASegment {
  Point p, q;
  explicit ASegment(test::Random& r) : p(GridPoint(r)), q(GridPoint(r)) {}
  operator Util::Segment() const { return {p, q}; }
  Shape Moved(const Vector& v) const {
    return {{Face::Free, p + v, {}}, {Face::Free, q + v, {}}, {Face::Simplex, p + v, {q - p}}};
  }
  std::vector<Point> Corners() const { return {p, q}; }
};
struct AHalfLine : ASegment {
  explicit AHalfLine(test::Random& r) : ASegment(r) {}
  operator Util::HalfLine() const { return {p, q}; }
  Shape Moved(const Vector& v) const { return {{Face::Free, p + v, {}}, {Face::Positive, p + v, {q - p}}}; }
};
struct ALine : ASegment {
  explicit ALine(test::Random& r) : ASegment(r) {}
  operator Util::Line() const { return {p, q}; }
  Shape Moved(const Vector& v) const { return {{Face::Free, p + v, {}}, {Face::Free, p + v, {q - p}}}; }
};
struct ATriangle {
  Point p[3];
  explicit ATriangle(test::Random& r) : p{GridPoint(r), GridPoint(r), GridPoint(r)} {}
  operator Util::Triangle() const { return p; }
  Shape Moved(const Vector& v) const {
    Shape shape{{Face::Simplex, p[0] + v, {p[1] - p[0], p[2] - p[0]}}};
    for (int k = 0; k < 3; ++k) {
      shape.push_back({Face::Free, p[k] + v, {}});
      shape.push_back({Face::Simplex, p[k] + v, {p[(k + 1) % 3] - p[k]}});
    }
    return shape;
  }
  std::vector<Point> Corners() const { return {p[0], p[1], p[2]}; }
};
struct APlane {
  Vector normal;
  Point p;
  double offset;
  explicit APlane(test::Random& r) : p(GridPoint(r)) {
    while (normal == Vector()) normal = GridPoint(r).ToVector();
    offset = normal * p.ToVector();
  }
  operator Util::Plane() const { return {normal, offset}; }
  Shape Moved(const Vector& v) const {
    const Vector u = normal ^ (normal.x != 0 ? Vector(0, 1, 0) : Vector(1, 0, 0)), w = normal ^ u;
    return {{Face::Free, p + v, {}},
            {Face::Free, p + v, {u}},
            {Face::Free, p + v, {w}},
            {Face::Free, p + v, {u, w}}};
  }
};

Shape At(const Point& p) { return {{Face::Free, p, {}}}; }

/// The distance is right and lies between points of the two elements; so does the way along a direction, and
/// nothing shorter makes them meet: the distance of two convex elements has one valley along the way.
template <class A, class B, class Smallest, class Way>
void Check(const char* name, const Smallest& smallest, const Way& smallestWay) {
  constexpr double Near = 1e-9, Epsilon = 1e-7;
  test::Random random(3);
  int reached = 0;
  for (int i = 0, n = test::Cases(10000); i < n; ++i) {
    SCOPED_TRACE(testing::Message() << name << " case " << i);
    const A a(random);
    const B b(random);
    const Shape shapeA = a.Moved({}), shapeB = b.Moved({});
    Util::Points at;
    const double distance = std::sqrt(smallest(a, b, &at));
    ASSERT_NEAR(distance, Distance(shapeA, shapeB), Near);
    ASSERT_NEAR(at.first.DistanceTo(at.second), distance, Near);
    ASSERT_LT(Distance(At(at.first), shapeA) + Distance(At(at.second), shapeB), Near);

    Vector direction = GridPoint(random).ToVector();
    if (direction == Vector()) direction = {0.5, 0, 0};
    const Vector unit = direction.Normalized();
    const auto distanceAfter = [&](double way) { return Distance(a.Moved(unit * way), shapeB); };
    double square;
    if (smallestWay(a, b, direction, Epsilon, square, &at)) {
      ++reached;
      const double way = std::sqrt(square);
      ASSERT_LT((at.second - at.first - unit * way).Norm(), 2 * Epsilon);
      ASSERT_LT(Distance(At(at.first), shapeA) + Distance(At(at.second), shapeB), 2 * Epsilon);
      if (way > Epsilon) {
        ASSERT_GT(distanceAfter(std::max(0.0, way - 0.01)), 2 * Epsilon);
      }
    } else {
      double low = 0, high = 1e4;
      while (high - low > 1e-9) {
        const double third = (high - low) / 3;
        if (distanceAfter(low + third) <= distanceAfter(high - third)) {
          high -= third;
        } else {
          low += third;
        }
      }
      ASSERT_GT(distanceAfter(low), Epsilon);
    }
  }
  EXPECT_GT(reached, 0) << name;
}

}  // namespace

TEST(Distances, SmallestDistancesAndWays) {
#define CHECK_PAIR(a, b) Check<A##a, A##b>(#a #b, Util::SqDistanceMin_##a##b, Util::SqDistanceMinDir_##a##b)
  CHECK_PAIR(Point, Line);
  CHECK_PAIR(Point, HalfLine);
  CHECK_PAIR(Point, Segment);
  CHECK_PAIR(Point, Plane);
  CHECK_PAIR(Line, Line);
  CHECK_PAIR(Line, HalfLine);
  CHECK_PAIR(HalfLine, HalfLine);
  CHECK_PAIR(HalfLine, Segment);
  CHECK_PAIR(Line, Segment);
  CHECK_PAIR(Segment, Segment);
  CHECK_PAIR(Line, Triangle);
  CHECK_PAIR(HalfLine, Triangle);
  CHECK_PAIR(Segment, Triangle);
  CHECK_PAIR(Line, Plane);
  CHECK_PAIR(HalfLine, Plane);
  CHECK_PAIR(Segment, Plane);
  CHECK_PAIR(Triangle, Triangle);
  CHECK_PAIR(Triangle, Plane);
  CHECK_PAIR(Plane, Plane);
#undef CHECK_PAIR
  const auto pointTriangle = [](const Point& p, Util::Triangle t, Util::Points* at) {
    return Util::SqDistanceMin_PointTriangle(p, t, at);
  };
  Check<APoint, ATriangle>("PointTriangle", pointTriangle, Util::SqDistanceMinDir_PointTriangle);
}
