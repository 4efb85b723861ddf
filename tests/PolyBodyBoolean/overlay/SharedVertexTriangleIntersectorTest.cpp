/*
 * Compares an intersector for two triangles with a common vertex against a plain integer search,
 * for each choice of four corners from a small grid. The common vertex is the origin, so two
 * vectors describe a triangle and its plane passes through zero. The intersector holds the contact
 * of its last call, so the contact queries have to follow Intersect directly.
 */
#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "PolyOverlaySharedVertexTriangleIntersector.h"

namespace {

using Intersector = PolyOverlay::SharedVertexTriangleIntersector;
using Vector = std::array<int, 3>;

Vector Cross(const Vector& p, const Vector& q) {
  return {p[1] * q[2] - p[2] * q[1], p[2] * q[0] - p[0] * q[2], p[0] * q[1] - p[1] * q[0]};
}
int Dot(const Vector& p, const Vector& q) { return p[0] * q[0] + p[1] * q[1] + p[2] * q[2]; }
Vector Sum(const Vector& p, const Vector& q) { return {p[0] + q[0], p[1] + q[1], p[2] + q[2]}; }

/// The answer of Intersect, with kind and index of both triangles. An index counts only with kind 1.
using Answer = std::array<int, 5>;

/// A triangle from the origin.
struct Wedge {
  Vector corners[2];
  Vector normal = Cross(corners[0], corners[1]);

  bool IsFlat() const { return normal == Vector{}; }
  // A negative product puts the origin between the two corners; a corner on the origin gives 0 and
  // so -8.
  int ClassifyFlat() const { return Dot(corners[0], corners[1]) < 0 ? -9 : -8; }
  /// Writes p, a vector of the triangle's plane, as a sum of both corners, times the square of the normal.
  std::array<int, 2> GetWeights(const Vector& p) const {
    // For p = u * corners[0] + v * corners[1], Cross(p, corners[1]) is u * normal, as the other
    // share cancels. This holds only for p in the plane.
    return {Dot(Cross(p, corners[1]), normal), Dot(Cross(corners[0], p), normal)};
  }
  bool Holds(const Vector& ray, bool strictly) const {
    const auto [u, v] = GetWeights(ray);
    return u >= strictly && v >= strictly;
  }
};

Answer Search(const Wedge& a, const Wedge& b) {
  const auto [a1, a2] = a.corners;
  if (a.IsFlat()) {
    // If b is flat too, its zero normal makes both products 0, so the class of a is the answer for
    // two flat triangles.
    const int first = Dot(b.normal, a1), second = Dot(b.normal, a2);
    if (first == 0 && second == 0) return {a.ClassifyFlat()};
    return {first * second > 0 ? 0 : -2};
  }
  if (b.IsFlat()) return {b.ClassifyFlat()};

  const Vector line = Cross(a.normal, b.normal);
  if (line == Vector{}) {
    // Where two coplanar wedges overlap, two of these four rays bound the overlap, and the sum of
    // those two lies strictly inside both.
    const Vector rays[4] = {a1, a2, b.corners[0], b.corners[1]};
    for (const Vector& p : rays)
      for (const Vector& q : rays)
        if (a.Holds(Sum(p, q), true) && b.Holds(Sum(p, q), true)) return {2};
    for (const int i : {0, 1})
      for (const int j : {0, 1})
        if (a.Holds(b.corners[j], false) && b.Holds(a.corners[i], false) &&
            Cross(a.corners[i], b.corners[j]) == Vector{})
          return {1, 1, i, 1, j};
    return {0};
  }
  // A wedge spans less than a half turn, so at most one of the two directions can lie in it.
  for (const Vector& ray : {line, Vector{-line[0], -line[1], -line[2]}}) {
    if (!a.Holds(ray, false) || !b.Holds(ray, false)) continue;
    // The ray leaves a triangle at the multiple of `ray` that is (square of the normal) / (sum of the
    // weights).
    const auto weightsA = a.GetWeights(ray), weightsB = b.GetWeights(ray);
    // Multiplied crosswise to compare the ends without dividing; both sums are positive. With
    // squares 1 and 4 and weight sums 2 and 4, a ends at 1/2 and b at 1, which gives 4 < 8.
    const int endA = Dot(a.normal, a.normal) * (weightsB[0] + weightsB[1]);
    const int endB = Dot(b.normal, b.normal) * (weightsA[0] + weightsA[1]);
    // Only the triangle that ends first, or both on a tie, can have its corner there. A zero first
    // weight means the ray runs through corner 1.
    const bool isCornerA = endA <= endB && (weightsA[0] == 0 || weightsA[1] == 0);
    const bool isCornerB = endB <= endA && (weightsB[0] == 0 || weightsB[1] == 0);
    return {1, isCornerA ? 1 : 2, isCornerA && weightsA[0] == 0, isCornerB ? 1 : 2,
            isCornerB && weightsB[0] == 0};
  }
  return {0};
}

TEST(SharedVertexTriangleIntersector, AllTrianglesOfASmallGridMeetAsASearchSays) {
  std::vector<Vector> places;
  std::vector<QORPolyOverlayExactPoint> points;
  // Going up to z = 2 puts corners at different distances on one ray, such as (0, 0, 1) and (0, 0,
  // 2). The grid also holds the origin, which yields flat triangles.
  for (int x = -1; x <= 1; ++x)
    for (int y = -1; y <= 1; ++y)
      for (int z = -1; z <= 2; ++z) {
        places.push_back({x, y, z});
        points.emplace_back(QORMathPoint(x, y, z));
      }
  const QORPolyOverlayExactPoint origin(QORMathPoint(0, 0, 0));
  Intersector intersector(&origin);
  const std::size_t count = places.size();
  for (std::size_t i = 0; i < count; ++i)
    for (std::size_t j = 0; j < count; ++j)
      for (std::size_t k = 0; k < count; ++k)
        for (std::size_t l = 0; l < count; ++l) {
          Answer found = {intersector.Intersect(points[i], points[j], points[k], points[l])};
          for (const unsigned side : {0, 1}) {
            found[1 + 2 * side] = intersector.GetContactKind(side);
            if (found[1 + 2 * side] == Intersector::AtCorner)
              found[2 + 2 * side] = intersector.GetContactIndex(side);
          }
          ASSERT_EQ(found, Search({{places[i], places[j]}}, {{places[k], places[l]}}))
              << testing::PrintToString(places[i]) << testing::PrintToString(places[j])
              << testing::PrintToString(places[k]) << testing::PrintToString(places[l]);
        }
  EXPECT_EQ(intersector.GetContactKind(2), -1);

  const QORPolyOverlayExactPoint p(QORMathPoint(1, 2, 0)), q(QORMathPoint(-2, -4, 0)),
      r(QORMathPoint(-2, -3, 0));
  EXPECT_TRUE(intersector.PassesThroughSharedVertex(p, q));
  EXPECT_FALSE(intersector.PassesThroughSharedVertex(p, r));
  EXPECT_FALSE(intersector.PassesThroughSharedVertex(p, origin));
}

}  // namespace
