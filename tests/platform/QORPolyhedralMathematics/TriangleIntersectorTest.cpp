/*
 * Tests the intersectors of a triangle with a triangle, a segment and a ray. For the first two,
 * MakePair draws mostly degenerate corners, rational clipping gives the wanted points, and both
 * sides are compared as codes: three bits for the edges of the first triangle that pass through a
 * point, and the bits above them for the second. Rays are compared with orientation signs and with
 * distances from their line. Counts at the end make sure that the kinds of outcome really came up.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "QORPolyRayTriangleIntersector.h"
#include "QORPolyTriangleIntersector.h"
#include "QORPolyTriangleSegmentIntersector.h"
#include "RandomCases.h"
#include "RationalClipping.h"

namespace {

const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);

/// Six corners among which nearly everything is degenerate: tiny grids, common corners, one oblique plane,
/// points on elements of the other triangle, and all that moved and scaled so that the last bits count.
void MakePair(test::Random& random, QORMathPoint a[3], QORMathPoint b[3]) {
  const int size = test::UniformInt(random, 2, 5);
  const bool inOnePlane = test::UniformInt(random, 0, 2) == 0;
  const auto gridPoint = [&] {
    const double i = test::UniformInt(random, 0, size), j = test::UniformInt(random, 0, size);
    // The map is linear with whole coefficients, so these corners are exactly in one plane through
    // the origin, but in none that is parallel to an axis.
    if (inOnePlane) return QORMathPoint(2 * i - j, i + 3 * j, 5 * i + j);
    return QORMathPoint(i, j, test::UniformInt(random, 0, size));
  };
  for (int k = 0; k < 3; ++k) a[k] = gridPoint(), b[k] = gridPoint();
  // Only the draws 1 and 2 enter the loop, so a third of the pairs get one or two common corners.
  for (int common = test::UniformInt(random, -3, 2); common > 0; --common)
    b[test::UniformInt(random, 0, 2)] = a[test::UniformInt(random, 0, 2)];

  if (test::UniformInt(random, 0, 2) == 0) {
    const double scale = std::ldexp(test::Uniform(random, 0.5, 1.0), test::UniformInt(random, -30, 30));
    const QORMathVector move{test::Uniform(random, -1, 1), test::Uniform(random, -1, 1), 0.1};
    // Rounding takes corners slightly out of a common plane, while common corners stay equal bit
    // for bit because both go through the same operations.
    for (int k = 0; k < 3; ++k) a[k] = (a[k] + move) * scale, b[k] = (b[k] + move) * scale;
    if (test::UniformInt(random, 0, 1) == 0) b[0] = (a[0] + a[1]) * 0.5;
    if (test::UniformInt(random, 0, 1) == 0) b[1] = a[0] * 0.25 + a[1] * 0.25 + a[2] * 0.5;
  }
}

struct Expected {
  int result;
  std::vector<int> codes;   // around the overlap, or along the segment
  bool isDirected = false;  // a segment in which two planes cross
};

Expected Intersect(const QORMathPoint a[3], const QORMathPoint b[3]) {
  const rational::Triangle first(a), second(b);
  if (first.IsFlat() || second.IsFlat()) {
    // A flat triangle has no plane of its own, so only the other one can tell them apart. When
    // both are flat, or the corners are not on one side, the wanted result is -6.
    const bool apart = (!first.IsFlat() && first.HasOnOneSide(second.corners)) ||
                       (!second.IsFlat() && second.HasOnOneSide(first.corners));
    return {apart ? 0 : -6, {}};
  }
  rational::Polygon common = rational::Clip({first.corners.begin(), first.corners.end()}, second);
  // Two planes that cross give the segment a direction, that of the cross product of their
  // normals. For parallel normals the product is 0, and the order of the two points means nothing.
  const mpq_class along = common.size() == 2 ? (common[1] - common[0]) * (first.normal ^ second.normal) : 0;
  if (along < 0) std::swap(common[0], common[1]);
  // The result stops at 3 while codes keeps all points: an overlap with six corners gives 3 and
  // six codes.
  Expected expected{static_cast<int>(std::min<size_t>(3, common.size())), {}, along != 0};
  for (const auto& p : common) expected.codes.push_back(first.EdgesThrough(p) | second.EdgesThrough(p) << 3);
  return expected;
}

/// Smallest list among the turned and mirrored ones of a polygon.
std::vector<int> Canonical(std::vector<int> codes) {
  std::vector<int> best = codes;
  // A full round of turns restores the list before it is reversed. {4, 1, 2} yields {1, 2, 4}, {2,
  // 4, 1} and itself, then the same from {2, 1, 4}; the smallest is {1, 2, 4}. An empty list stays
  // empty.
  for (int mirrored = 0; mirrored < 2; ++mirrored, std::reverse(codes.begin(), codes.end()))
    for (size_t i = 0; i < codes.size(); ++i) {
      std::rotate(codes.begin(), codes.begin() + 1, codes.end());
      best = std::min(best, codes);
    }
  return best;
}

/// Edges of a triangle whose corners were passed in the given order, back in their own numbers.
int EdgesBefore(int edges, const int order[3]) {
  int result = 0;
  for (int k = 0; k < 3; ++k) {
    // Edge k runs from corner k to the next one. With the order {0, 2, 1}, passed edge 0 joins
    // corners 0 and 2, which is edge 2 in the triangle's own numbers.
    const int from = order[k], to = order[(k + 1) % 3];
    if (edges >> k & 1) result |= 1 << ((from + 1) % 3 == to ? from : to);
  }
  return result;
}

// The first three only turn the triangle, the last three mirror it; the test relies on this when
// it asks for an index of 3 or more.
constexpr int Orders[6][3] = {{0, 1, 2}, {1, 2, 0}, {2, 0, 1}, {0, 2, 1}, {2, 1, 0}, {1, 0, 2}};

}  // namespace

TEST(TriangleIntersector, EqualsRationalClippingInEveryOrderOfArguments) {
  test::Random random(1);
  QORPolyTriangleIntersector intersector(arithmetic);
  int met[4] = {}, flat = 0;
  for (int i = 0, n = test::Cases(100000); i < n; ++i) {
    QORMathPoint a[3], b[3];
    MakePair(random, a, b);
    const Expected expected = Intersect(a, b);
    expected.result < 0 ? ++flat : ++met[expected.result];

    const int orders = i % 10 == 0 ? 72 : 1;
    for (int order = 0; order < orders; ++order) {
      const int *orderA = Orders[order % 6], *orderB = Orders[order / 6 % 6];
      const bool swapped = order >= 36;
      const QORMathPoint pa[3] = {a[orderA[0]], a[orderA[1]], a[orderA[2]]};
      const QORMathPoint pb[3] = {b[orderB[0]], b[orderB[1]], b[orderB[2]]};
      const int result = swapped ? intersector.Intersect(pb, pa) : intersector.Intersect(pa, pb);

      int count;
      const QORPolyIntersectionPoint* points = intersector.GetIntersectionPoints(count);
      std::vector<int> codes;
      for (int k = 0; k < count; ++k) {
        const int one = points[k].code & 7, two = points[k].code >> 3;
        codes.push_back(EdgesBefore(swapped ? two : one, orderA) | EdgesBefore(swapped ? one : two, orderB)
                                                                       << 3);
      }
      std::vector<int> wanted = expected.codes;
      // Mirroring one triangle or swapping the arguments turns the cross product of the normals
      // around, and two such changes cancel out. So a directed segment is reversed only after an
      // odd number of them.
      if (!expected.isDirected) {
        codes = Canonical(codes), wanted = Canonical(wanted);
      } else if (swapped ^ (order % 6 >= 3) ^ (order / 6 % 6 >= 3)) {
        std::reverse(codes.begin(), codes.end());
      }
      ASSERT_EQ(result, expected.result) << "case " << i << " order " << order;
      ASSERT_EQ(codes, wanted) << "case " << i << " order " << order;
    }
  }
  for (int kind : {met[0], met[1], met[2], met[3], flat}) EXPECT_GT(kind, test::Cases(100000) / 100);
}

TEST(TriangleIntersector, CommonCornerFormKeepsTheNumbersOfBothTriangles) {
  // The edge from b1 to b2 passes through (2, 1, 0), inside the first triangle because 2 + 1 < 4.
  // The overlap therefore runs from the common corner to a point on edge 1 of the second triangle.
  const QORMathPoint common(0, 0, 0), b1(2, 1, -1), b2(2, 1, 1);
  QORPolyTriangleIntersector intersector(arithmetic);
  EXPECT_EQ(intersector.Intersect(common, {4, 0, 0}, {0, 4, 0}, b1, b2), 2);
  int count;
  const QORPolyIntersectionPoint* points = intersector.GetIntersectionPoints(count);
  ASSERT_EQ(count, 2);
  const auto& corner = points[0].GetKind(0) == 1 ? points[0] : points[1];
  const auto& other = points[0].GetKind(0) == 1 ? points[1] : points[0];
  EXPECT_TRUE(corner.GetNumber(0) == 0 && corner.GetKind(1) == 1 && corner.GetNumber(1) == 0);
  EXPECT_TRUE(other.GetKind(0) == 3 && other.GetKind(1) == 2 && other.GetNumber(1) == 1);
}

TEST(TriangleSegmentIntersector, EqualsRationalClipping) {
  test::Random random(2);
  QORPolyTriangleSegmentIntersector intersector(arithmetic), onlyCrossing(arithmetic);
  onlyCrossing.IgnoreCoplanarTriangles();
  int met[3] = {};
  for (int i = 0, n = test::Cases(50000); i < n; ++i) {
    QORMathPoint t[3], ends[3];
    MakePair(random, t, ends);
    const rational::Triangle triangle(t);
    const rational::Vector start(ends[0]), end(ends[1]);
    std::vector<int> wanted, codes;
    // The segment counts as edge 0 of a triangle: its start has code 5 for edges 0 and 2, its end
    // 3 for edges 0 and 1, a point between them 1. A flat triangle is expected to give no points.
    if (!triangle.IsFlat())
      for (const auto& p : rational::Clip({start, end}, triangle))
        wanted.push_back(triangle.EdgesThrough(p) | (p == start ? 5 : p == end ? 3 : 1) << 3);

    const int result = intersector.Intersect(t[0], t[1], t[2], ends[0], ends[1]);
    int count;
    const QORPolyIntersectionPoint* points = intersector.GetIntersectionPoints(count);
    for (int k = 0; k < count; ++k) codes.push_back(points[k].code);
    ASSERT_EQ(result, count);
    ASSERT_EQ(Canonical(codes), Canonical(wanted)) << "case " << i;
    ++met[count];

    const bool isInPlane = triangle.normal * (start - triangle.corners[0]) == 0 &&
                           triangle.normal * (end - triangle.corners[0]) == 0;
    ASSERT_EQ(onlyCrossing.Intersect(t[0], t[1], t[2], ends[0], ends[1]), isInPlane ? 0 : count)
        << "case " << i;
  }
  for (int kind : met) EXPECT_GT(kind, test::Cases(50000) / 100);
}

TEST(RayTriangleIntersector, HitsWhatItMeetsAndNeverSlipsBetweenNeighbours) {
  test::Random random(10);
  const auto any = [&] {
    return QORMathPoint{test::Uniform(random, -1, 1), test::Uniform(random, -1, 1),
                        test::Uniform(random, -1, 1)};
  };
  QORPolyRayTriangleIntersector ray;
  int hits = 0;
  for (int i = 0, n = test::Cases(50000); i < n; ++i) {
    const QORMathPoint origin = any(), t[3] = {any(), any(), any()};
    const QORMathVector way = any().ToVector();
    int turns = 0;
    // The line passes through the triangle if it has all three edges on the same side, which sums
    // up to 3 or -3. Hits behind the origin count as well, since the signs know only the line.
    for (int k = 0; k < 3; ++k) turns += arithmetic.Orientation3D(origin, origin + way, t[k], t[(k + 1) % 3]);
    const bool isHit = ray.Run(origin, way, t[0], t[1], t[2]) == 0;
    ASSERT_EQ(isHit, std::abs(turns) == 3);
    if (!isHit) continue;
    ++hits;
    const QORMathVector toHit = t[0] * ray.w0 + t[1] * ray.w1 + t[2] * ray.w2 - origin;
    ASSERT_LT((toHit ^ way).Norm(), 1e-9 * (1 + toHit.Norm()));
  }
  EXPECT_GT(hits, 0);

  // A line in the triangle's plane, as far as rounding lets it, may hit or miss; but a hit lies on the line.
  for (int i = 0, n = test::Cases(20000); i < n; ++i) {
    const QORMathPoint a = any(), b = any(), c = any();
    const auto inPlane = [&] {
      return a + (b - a) * test::Uniform(random, -2, 2) + (c - a) * test::Uniform(random, -2, 2);
    };
    const QORMathPoint origin = inPlane();
    const QORMathVector way = (inPlane() - origin).Normalized();
    if (ray.Run(origin, way, a, b, c) != 0) continue;
    // As way has length 1, the cross product is the distance of the hit from the line.
    ASSERT_LT(((a * ray.w0 + b * ray.w1 + c * ray.w2 - origin) ^ way).Norm(), 1e-11) << "case " << i;
  }

  // Rays at the middle and at the edges of a fan of triangles, as far as rounding lets them aim.
  for (int i = 0, n = test::Cases(20000); i < n; ++i) {
    const QORMathPoint top = any(), origin = any() + QORMathVector(0, 0, 9);
    QORMathPoint rim[6];
    for (int k = 0; k < 6; ++k)
      rim[k] = {std::cos(k * 1.0471976) * 3, std::sin(k * 1.0471976) * 3, test::Uniform(random, -0.3, 0.3)};
    // Even cases aim at the common corner, odd ones at the edge that triangles 0 and 5 share. Both
    // neighbours may report a hit, but at least one has to.
    const QORMathPoint target = i % 2 == 0 ? top : top + (rim[0] - top) * test::Uniform(random, 0, 0.9);
    int met = 0;
    for (int k = 0; k < 6; ++k) met += ray.Run(origin, target - origin, top, rim[k], rim[(k + 1) % 6]) == 0;
    ASSERT_GT(met, 0) << "case " << i;
  }
}
