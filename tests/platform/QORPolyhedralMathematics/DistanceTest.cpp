/*
 * Compares the distance functions with a slow reference and with cases of known answer. The
 * reference splits an element into faces, solves for the closest points of two faces at a time and
 * keeps the smallest distance that counts. A random element converts to the argument of the tested
 * function and also yields its faces, shifted by a vector, so one reference serves both for the
 * distance and for the way until contact along a direction. The later tests cover largest
 * distances, boxes, nearly parallel segments, places on a triangle, contact, angles and thin
 * triangles.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "ExactPredicates.h"
#include "QORMathConstants.h"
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
  // Free with no ways is a point, with one a line and with two a plane; Simplex with one way is a
  // segment and with two a triangle; Positive with one is a half-line.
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
  // With b's ways negated, the gap between the points is the gap of the origins plus a sum over
  // all ways, and both sets of parameters are solved together.
  for (const Vector& way : b.ways) ways.push_back(-way);
  const size_t n = ways.size();
  // Four directions in space cannot be independent, so there is no single solution; faces with
  // fewer ways cover such pairs.
  if (n > 3) return INFINITY;
  long double gap[3], parameters[3] = {};
  for (int axis = 0; axis < 3; ++axis) gap[axis] = a.origin[axis] - b.origin[axis];

  for (int pass = 0; pass < 2; ++pass) {  // the second takes away the rounding of the first
    long double m[3][4];
    for (size_t i = 0; i < n; ++i) {
      // The normal equations: at the closest points the gap stands at right angles to all ways.
      for (size_t j = 0; j < n; ++j) m[i][j] = ways[i] * ways[j];
      m[i][n] = -(ways[i].x * gap[0] + ways[i].y * gap[1] + ways[i].z * gap[2]);
    }
    for (size_t i = 0; i < n; ++i) {
      size_t pivot = i;
      for (size_t k = i; k < n; ++k)
        if (std::abs(m[k][i]) > std::abs(m[pivot][i])) pivot = k;
      std::swap(m[i], m[pivot]);
      // The ways are dependent or of no length, as for a segment with equal ends; its end points,
      // listed as faces of their own, then give the distance.
      if (std::abs(m[i][i]) < 1e-10L) return INFINITY;
      for (size_t k = 0; k < n; ++k) {
        // Clears the column above and below the pivot, so that no substitution backwards is
        // needed; the factor 0 spares the pivot row itself.
        const long double factor = k == i ? 0 : m[k][i] / m[i][i];
        for (size_t j = i; j <= n; ++j) m[k][j] -= factor * m[i][j];
      }
    }
    for (size_t i = 0; i < n; ++i) {
      const long double step = m[i][n] / m[i][i];
      // The second pass solves for the gap that remains, so its steps are small corrections added
      // to the first.
      parameters[i] += step;
      for (int axis = 0; axis < 3; ++axis) gap[axis] += ways[i][axis] * step;
    }
  }
  if (!a.Holds(parameters) || !b.Holds(parameters + a.ways.size())) return INFINITY;
  return static_cast<double>(std::sqrt(gap[0] * gap[0] + gap[1] * gap[1] + gap[2] * gap[2]));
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
Point AnyPoint(test::Random& random) {
  const double x = test::Uniform(random, -3, 3), y = test::Uniform(random, -3, 3);
  return {x, y, test::Uniform(random, -3, 3)};
}
using PointMaker = Point (*)(test::Random&);

// Random elements; on the grid they are parallel, touching, flat and of no length more often than not.
struct APoint {
  Point p;
  explicit APoint(test::Random& r, PointMaker make = GridPoint) : p(make(r)) {}
  operator const Point&() const { return p; }
  Shape Moved(const Vector& v) const { return {{Face::Free, p + v, {}}}; }
  std::vector<Point> Corners() const { return {p}; }
};
struct ASegment {
  Point p, q;
  explicit ASegment(test::Random& r, PointMaker make = GridPoint) : p(make(r)), q(make(r)) {}
  operator Util::Segment() const { return {p, q}; }
  Shape Moved(const Vector& v) const {
    return {{Face::Free, p + v, {}}, {Face::Free, q + v, {}}, {Face::Simplex, p + v, {q - p}}};
  }
  std::vector<Point> Corners() const { return {p, q}; }
};
struct AHalfLine : ASegment {
  explicit AHalfLine(test::Random& r, PointMaker make = GridPoint) : ASegment(r, make) {}
  operator Util::HalfLine() const { return {p, q}; }
  Shape Moved(const Vector& v) const { return {{Face::Free, p + v, {}}, {Face::Positive, p + v, {q - p}}}; }
};
struct ALine : ASegment {
  explicit ALine(test::Random& r, PointMaker make = GridPoint) : ASegment(r, make) {}
  operator Util::Line() const { return {p, q}; }
  Shape Moved(const Vector& v) const { return {{Face::Free, p + v, {}}, {Face::Free, p + v, {q - p}}}; }
};
struct ATriangle {
  Point p[3];
  explicit ATriangle(test::Random& r, PointMaker make = GridPoint) : p{make(r), make(r), make(r)} {}
  operator Util::Triangle() const { return p; }
  Shape Moved(const Vector& v) const {
    // The inside, then for each k a corner and the edge leaving it: seven faces, since the closest
    // point may lie on any of them.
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
  explicit APlane(test::Random& r, PointMaker make = GridPoint) : p(make(r)) {
    while (normal == Vector()) normal = make(r).ToVector();
    // Points x of the plane satisfy normal * x = offset; the normal keeps the length it was drawn
    // with.
    offset = normal * p.ToVector();
  }
  operator Util::Plane() const { return {normal, offset}; }
  Shape Moved(const Vector& v) const {
    // Crossing with y when normal.x is not zero, else with x, cannot give zero: (2, 0, 0) yields u
    // = (0, 0, 2) and w = (0, -4, 0). The single lines are needed against another plane, where
    // four ways have no single solution; if the planes cross, at least one of u and w cuts the
    // other.
    const Vector u = normal ^ (normal.x != 0 ? Vector(0, 1, 0) : Vector(1, 0, 0)), w = normal ^ u;
    return {{Face::Free, p + v, {}},
            {Face::Free, p + v, {u}},
            {Face::Free, p + v, {w}},
            {Face::Free, p + v, {u, w}}};
  }
};

const Point& StartOf(const Point& p) { return p; }
const Point& StartOf(const Point (&corners)[3]) { return corners[0]; }

Shape At(const Point& p) { return {{Face::Free, p, {}}}; }

/// The distance is right and lies between points of the two elements; so does the way along a direction, and
/// nothing shorter makes them meet: the distance of two convex elements has one valley along the way.
template <class A, class B, class Smallest, class Way>
void Check(const char* name, const Smallest& smallest, const Way& smallestWay) {
  constexpr double Near = 1e-9, Epsilon = 1e-7;
  test::Random random(3);
  int reached = 0;
  for (int i = 0, n = test::Cases(1000); i < n; ++i) {
    SCOPED_TRACE(testing::Message() << name << " case " << i);
    const PointMaker make = i % 4 == 0 ? AnyPoint : GridPoint;
    const A a(random, make);
    const B b(random, make);
    const Shape shapeA = a.Moved({}), shapeB = b.Moved({});
    Util::Points at;
    const double distance = std::sqrt(smallest(a, b, &at));
    ASSERT_NEAR(distance, Distance(shapeA, shapeB), Near);
    ASSERT_NEAR(at.first.DistanceTo(at.second), distance, Near);
    // Several pairs may be equally close, so the points are asked only to lie on their elements.
    ASSERT_LT(Distance(At(at.first), shapeA) + Distance(At(at.second), shapeB), Near);

    // Half of the directions aim at a point of b, so that curves meet more than by chance.
    Vector direction = i % 2 == 0 ? StartOf(b.p) - StartOf(a.p) : make(random).ToVector();
    if (direction == Vector()) direction = {0.5, 0, 0};
    const Vector unit = direction.Normalized();
    const auto distanceAfter = [&](double way) { return Distance(a.Moved(unit * way), shapeB); };
    double square;
    if (smallestWay(a, b, direction, Epsilon, square, &at)) {
      ++reached;
      const double way = std::sqrt(square);
      // Moved by the way, the first point must land on the second.
      ASSERT_LT((at.second - at.first - unit * way).Norm(), 2 * Epsilon);
      ASSERT_LT(Distance(At(at.first), shapeA) + Distance(At(at.second), shapeB), 2 * Epsilon);
      if (way > Epsilon) {
        // A hundredth earlier the elements must still be apart, or the way was not the smallest; a
        // way below 0.01 is tested from 0.
        ASSERT_GT(distanceAfter(std::max(0.0, way - 0.01)), 2 * Epsilon);
      }
    } else {
      // No contact was reported, so the nearest position is searched: two inner points are
      // compared and one outer third is dropped, the one that cannot hold the only minimum of a
      // convex function. From 1e4 down to 1e-9 this takes about 74 steps.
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
// CHECK_PAIR(Point, Line) calls Check for APoint and ALine with the name PointLine and the two
// functions ending in _PointLine, so a new pair needs both types and both functions under such
// names.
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
  // SqDistanceMin_PointTriangle is overloaded, and a template argument cannot be deduced from its
  // bare name; the lambda picks one form.
  const auto pointTriangle = [](const Point& p, Util::Triangle t, Util::Points* at) {
    return Util::SqDistanceMin_PointTriangle(p, t, at);
  };
  Check<APoint, ATriangle>("PointTriangle", pointTriangle, Util::SqDistanceMinDir_PointTriangle);
}

TEST(Distances, LargestDistances) {
  test::Random random(4);
  const auto pointOf = [&](const std::vector<Point>& corners) {
    double weights[3], sum = 0;
    for (double& w : weights) sum += w = test::Uniform(random, 0, 1);
    Point p;
    // Weights that sum to 1 keep the point inside; for a segment the third weight goes to the last
    // corner again.
    for (size_t k = 0; k < 3; ++k) p = p + corners[std::min(k, corners.size() - 1)] * (weights[k] / sum);
    return p;
  };
  for (int i = 0, n = test::Cases(5000); i < n; ++i) {
    const ATriangle a(random), b(random);
    const ASegment s(random);
    const AHalfLine h(random);
    const APlane plane(random);
    Util::Points at;
    const double largest = std::sqrt(Util::SqDistanceMax_TriangleTriangle(a, b, &at));
    const double fromTriangle = std::sqrt(Util::SqDistanceMax1To2_TriangleSegment(a, s));
    const double fromHalfLine = std::sqrt(Util::SqDistanceMax1To2_HalfLineTriangle(h, a));
    const double fromPlane = std::sqrt(Util::SqDistanceMax1To2_PlaneTriangle(plane, b));
    EXPECT_EQ(at.first.DistanceTo(at.second), largest);
    // The distance to a convex element is a convex function, so over a segment or triangle it is
    // largest at a corner. The first element in the function's name is the one measured to, the
    // second supplies the corners.
    double corner[3] = {};
    for (const Point& p : s.Corners()) corner[0] = std::max(corner[0], Distance(At(p), a.Moved({})));
    for (const Point& p : a.Corners()) corner[1] = std::max(corner[1], Distance(At(p), h.Moved({})));
    for (const Point& p : b.Corners()) corner[2] = std::max(corner[2], Distance(At(p), plane.Moved({})));
    ASSERT_NEAR(fromTriangle, corner[0], 1e-9);
    ASSERT_NEAR(fromHalfLine, corner[1], 1e-9);
    ASSERT_NEAR(fromPlane, corner[2], 1e-9);
    for (int sample = 0; sample < 5; ++sample) {
      const Point onA = pointOf(a.Corners()), onB = pointOf(b.Corners());
      ASSERT_LE(onA.DistanceTo(onB), largest + 1e-9);
      ASSERT_LE(Distance(At(pointOf(s.Corners())), a.Moved({})), fromTriangle + 1e-9);
      ASSERT_LE(Distance(At(onA), h.Moved({})), fromHalfLine + 1e-9);
    }
  }
}

TEST(Distances, BoxesBoundWhatTheyHold) {
  test::Random random(5);
  for (int i = 0, n = test::Cases(20000); i < n; ++i) {
    const ATriangle a(random), b(random);
    const QORMathBox boxA(a.p[0], a.p[1], a.p[2]), boxB(b.p[0], b.p[1], b.p[2]);
    const Vector direction = GridPoint(random).ToVector() + Vector(0.5, 0, 0);
    double square, bound;
    ASSERT_LE(Util::SqDistanceMax_TriangleTriangle(a, b), Util::SqDistanceMax_BoxBox(boxA, boxB));
    if (Util::SqDistanceMinDir_TriangleTriangle(a, b, direction, 1e-7, square)) {
      ASSERT_TRUE(Util::SqDistanceMinDir_BoxBox(boxA, boxB, direction, 1e-7, bound));
      ASSERT_LE(bound, square);
    }
  }
  double square;
  EXPECT_FALSE(Util::SqDistanceMinDir_PointBox({0, 0, 0}, {{1, 0, 0}, {2, 1, 1}}, {-1, 0, 0}, 1e-7, square));
  // The way is a length whatever the direction's own: from 0 to the box at x = 1 it is 1, though
  // the direction has length 3.
  EXPECT_TRUE(Util::SqDistanceMinDir_PointBox({0, 0, 0}, {{1, 0, 0}, {2, 1, 1}}, {3, 0, 0}, 1e-7, square));
  EXPECT_NEAR(square, 1, 1e-6);
}

TEST(Distances, NearlyParallelSegmentsLoseNoPrecision) {
  test::Random random(6);
  for (int i = 0, n = test::Cases(100000); i < n; ++i) {
    // Two segments that cross at a height h above each other, at any angle down to none.
    const Vector u = Vector{test::Uniform(random, -1, 1), test::Uniform(random, -1, 1), 1}.Normalized();
    // The z of 1 in u keeps it off the x axis, so the cross product is not zero.
    const Vector across = (u ^ Vector(1, 0, 0)).Normalized(), up = u ^ across;
    const double angle = std::pow(10.0, test::Uniform(random, -18, 0)),
                 h = std::pow(10.0, test::Uniform(random, -6, 1));
    const Vector v = u * std::cos(angle) + across * std::sin(angle);
    const Point centre(test::Uniform(random, -1, 1), 0.3, -0.7), above = centre + up * h;
    // Both segments pass through the common perpendicular, one at centre and one at above, so the
    // distance is h at any angle.
    const double square = Util::SqDistanceMin_SegmentSegment(
        {centre - u, centre + u * 2}, {above - v * test::Uniform(random, 0.1, 3), above + v});
    ASSERT_NEAR(std::sqrt(square), h, 1e-9 * h + 1e-14) << angle;
  }
}

TEST(Distances, PlaceOfTheClosestPointOfATriangle) {
  test::Random random(7);
  for (int i = 0, n = test::Cases(50000); i < n; ++i) {
    const ATriangle t(random);
    const Point p = GridPoint(random);
    if (((t.p[1] - t.p[0]) ^ (t.p[2] - t.p[0])) == Vector()) continue;

    Point closest;
    int place;
    const double square = Util::SqDistanceMin_PointTriangle(p, Util::TriangleData(t.p), closest, place);
    ASSERT_NEAR(std::sqrt(square), Distance(At(p), t.Moved({})), 1e-9);
    // A place has one bit for each corner that carries the point: 1, 2, 4 for corners, 3, 6, 5 for
    // edges, 0 for the inside. Corners are tried first, since a corner also lies on two edges.
    int expected = 0;
    for (int k = 0; k < 3 && expected == 0; ++k)
      if (closest.DistanceTo(t.p[k]) < 1e-9) expected = 1 << k;
    for (int k = 0; k < 3 && expected == 0; ++k) {
      const Point &from = t.p[k], &to = t.p[(k + 1) % 3];
      if (Distance(At(closest), {{Face::Simplex, from, {to - from}}}) < 1e-9)
        expected = 1 << k | 1 << (k + 1) % 3;
    }
    ASSERT_EQ(place, expected);

    // The closest point, rounded as it is, has its own place again, and weights that say the same.
    double again, w[3];
    ASSERT_TRUE(
        Poly::SqDistanceMin::PointTriangle(closest, t.p[0], t.p[1], t.p[2], again, w[0], w[1], w[2], 1e-20));
    // Weights must be exactly zero off the carrying corners. Inside, all three count, which gives
    // 7 where place says 0.
    const int carriers = (w[0] != 0.0) | (w[1] != 0.0) << 1 | (w[2] != 0.0) << 2;
    ASSERT_EQ(carriers, place == 0 ? 7 : place);
    ASSERT_LT((t.p[0] * w[0] + t.p[1] * w[1] + t.p[2] * w[2]).DistanceTo(closest), 1e-12);
  }
  double square, w;
  EXPECT_FALSE(
      Poly::SqDistanceMin::PointTriangle({0, 0, 2}, {0, 0, 0}, {1, 0, 0}, {0, 1, 0}, square, w, w, w, 3.9));

  const Point corners[3] = {{0, 0, 0}, {10, 0, 0}, {0, 10, 0}};
  const Util::TriangleData triangle(corners);
  // With a snap of 0.1 a closest point this near to an edge or corner moves onto it. In the second
  // case (5, 0.05, 0) goes to (5, 0, 0) on edge 3, and the square becomes 1 + 0.0025; in the
  // fourth the corner at (10, 0, 0) is about 0.051 away and wins over the edge.
  const struct {
    Point p;
    double snap;
    int place;
    Point closest;
  } cases[] = {{{5, 0.05, 1}, 0, 0, {5, 0.05, 0}},
               {{5, 0.05, 1}, 0.1, 3, {5, 0, 0}},
               {{5, 0.2, 1}, 0.1, 0, {5, 0.2, 0}},
               {{9.95, 0.01, 1}, 0.1, 2, {10, 0, 0}},
               {{0.05, -3, 0}, 0.1, 1, {0, 0, 0}}};
  for (const auto& c : cases) {
    Point closest;
    int place;
    square = Util::SqDistanceMin_PointTriangle(c.p, triangle, closest, place, c.snap);
    EXPECT_EQ(place, c.place);
    EXPECT_LT(closest.DistanceTo(c.closest), 1e-12);
    EXPECT_EQ(square, c.p.SquareDistanceTo(closest));
  }
}

TEST(Distances, ContactIsADistanceUpToTheThreshold) {
  test::Random random(8);
  int contacts = 0;
  for (int i = 0, n = test::Cases(50000); i < n; ++i) {
    const ATriangle a(random), b(random);
    // The threshold is a squared distance; whole numbers on the grid let exact equality occur,
    // which still counts as contact.
    const double threshold = test::UniformInt(random, 0, 4),
                 exact = Util::SqDistanceMin_TriangleTriangle(a, b);
    // Stays -1 unless there is contact: the function must not write it otherwise.
    double square = -1;
    Point p, q;
    const bool isContact =
        QORPolyMathGeoUtil::FastTriangleToTriangleContact(a.p, b.p, threshold, square, p, q);
    ASSERT_EQ(isContact, exact <= threshold);
    ASSERT_EQ(square, isContact ? exact : -1);
    if (isContact) {
      ASSERT_NEAR(p.SquareDistanceTo(q), exact, 1e-12);
    }
    contacts += isContact;
  }
  EXPECT_GT(contacts, 0);
}

TEST(Distances, AnglesBetweenTheChosenSides) {
  test::Random random(9);
  for (int i = 0, n = test::Cases(10000); i < n; ++i) {
    // Two half-lines or half-planes that leave one place at a known angle; directions and normals of any
    // sign.
    const Vector u = Vector{test::Uniform(random, -1, 1), test::Uniform(random, -1, 1), 1}.Normalized();
    const Vector across = (u ^ Vector(1, 0, 0)).Normalized(), axis = u ^ across;
    const double angle = test::Uniform(random, 0.01, QORPI - 0.01);
    const Vector v = u * std::cos(angle) + across * std::sin(angle);
    const auto any = [&] {
      return test::Uniform(random, 0.5, 9) * (test::UniformInt(random, 0, 1) ? 1 : -1);
    };
    // The points pick the sides: p lies on the leg along u and q on the one along v, so the signs
    // of the directions passed below must not matter.
    const Point start = GridPoint(random), p = start + u * std::abs(any()), q = start + v * std::abs(any());
    const Vector shift = axis * any();
    ASSERT_NEAR(Util::Angle_LineLine(p, u * any(), q + shift, v * any(), 1e-6, 1e-6), angle, 1e-9);
    ASSERT_NEAR(Util::Angle_PlanePlane(p, (u ^ axis) * any(), q + shift, (v ^ axis) * any(), 1e-6, 1e-6),
                angle, 1e-9);
    // Near a right angle the line projects onto the plane as almost nothing, so that band is left
    // out.
    if (std::abs(angle - QORPIBY2) > 0.01) {
      ASSERT_NEAR(Util::Angle_LinePlane(p, u * any(), q + shift, (v ^ axis) * any(), 1e-6, 1e-6), angle,
                  1e-9);
    }
    // Parallel elements have the angle 0, even when their directions are opposite.
    EXPECT_EQ(Util::Angle_LineLine(p, u * any(), q, u * any(), 1e-6, 1e-6), 0);
    EXPECT_EQ(Util::Angle_LinePlane(p, u * any(), q, axis * any(), 1e-6, 1e-6), 0);
    EXPECT_EQ(Util::Angle_PlanePlane(p, u * any(), q, u * any(), 1e-6, 1e-6), 0);
  }
}

/// The normal of a needle or a flat triangle is mostly rounding; distances must not be.
TEST(Distances, ThinTrianglesAreMeasuredAsWellAsOthers) {
  test::Random random(12);
  const auto uniform = [&](double low, double high) { return test::Uniform(random, low, high); };
  const auto any = [&] { return Vector(uniform(-1, 1), uniform(-1, 1), uniform(-1, 1)); };
  // The factor runs from 1e-18 up to 1, so an offset may vanish in rounding or be as large as the
  // triangle.
  const auto small = [&] { return any() * std::pow(10, uniform(-18, 0)); };
  for (int i = 0; i < test::Cases(2000) && !HasFailure(); ++i) {
    SCOPED_TRACE(i);
    // Every third c lies next to b, at any offset small gives; the others start on the line
    // through a and b, a little beyond the ends at most.
    const Point a = Point() + any(), b = Point() + any(),
                c = a + (b - a) * (i % 3 ? uniform(-0.2, 1.2) : 1) + small();
    test::Triangle thin{a, b, c};
    std::shuffle(thin.begin(), thin.end(), random);
    const Point p = a + (b - a) * uniform(-0.1, 0.6) + (c - a) * uniform(0, 0.6) + small();
    const double toPoint = std::sqrt(test::SquareDistance(p, thin));
    EXPECT_NEAR(std::sqrt(Util::SqDistanceMin_PointTriangle(p, thin.data())), toPoint, 1e-14);
    EXPECT_NEAR(Util::ClosestPoint(p, Util::TriangleData(thin.data())).point.DistanceTo(p), toPoint, 1e-14);

    const Vector way = any();
    // In odd cases p is a corner, in even ones the middle of the first edge.
    const test::Triangle other{i % 2 ? p : p - way, p + way, p + way * uniform(-1, 1) + small()};
    Util::Points at;
    double square = Util::SqDistanceMin_TriangleTriangle(other.data(), thin.data(), &at);
    EXPECT_NEAR(std::sqrt(square), std::sqrt(test::SquareDistance(other, thin)), 1e-14);
    EXPECT_LT(test::SquareDistance(at.first, other) + test::SquareDistance(at.second, thin), 1e-20);
    // The square just found is the threshold itself, and equality must count as contact.
    EXPECT_TRUE(QORPolyMathGeoUtil::FastTriangleToTriangleContact(other.data(), thin.data(), square, square,
                                                                  at.first, at.second));
  }
}
