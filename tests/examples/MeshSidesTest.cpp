/*
 * Tears a closed prism into loose triangles, adds one without area, and checks that
 * JoinEqualPoints gives back a closed mesh with the triangle count and volume of the prism.
 */
#include "MeshSides.h"

#include <gtest/gtest.h>

#include <array>
#include <utility>

#include "Program.h"

namespace {

/// A prism of 4 mm over an L of 6 x 6 mm with legs of 2 mm: 80 mm3.
Mesh MakeAngle() {
  Mesh mesh;
  for (const double z : {0.0, 4.0})
    for (const auto& [x, y] : {std::pair{0, 0}, {6, 0}, {6, 2}, {2, 2}, {2, 6}, {0, 6}})
      mesh.points.emplace_back(x, y, z);
  // All four triangles meet at the inner corner 3, from which the whole L can be seen. The upper
  // ones keep their turn and the lower ones are reversed, so both ends face outwards.
  for (const auto& [a, b, c] : {std::array{0, 1, 3}, {1, 2, 3}, {0, 3, 5}, {3, 4, 5}}) {
    mesh.triangles.push_back({a + 6, b + 6, c + 6});
    mesh.triangles.push_back({a, c, b});
  }
  for (int i = 0; i < 6; ++i) {
    const int next = (i + 1) % 6;
    mesh.triangles.push_back({i, next, next + 6});
    mesh.triangles.push_back({i, next + 6, i + 6});
  }
  return mesh;
}

TEST(JoinEqualPoints, JoinsLooseTrianglesAndTakesOutFlatOnes) {
  const Mesh angle = MakeAngle();
  Mesh loose;
  for (const auto& corners : angle.triangles) {
    const int first = static_cast<int>(loose.points.size());
    for (const int corner : corners) loose.points.push_back(angle.points[corner]);
    loose.triangles.push_back({first, first + 1, first + 2});
  }
  // Point 0 again under a new number: once the two are joined, this triangle has the same corner
  // twice and must go.
  loose.points.push_back(loose.points[0]);
  loose.triangles.push_back({0, 1, static_cast<int>(loose.points.size()) - 1});
  EXPECT_GT(CountFreeSides(loose), 0);
  JoinEqualPoints(loose);
  EXPECT_EQ(loose.triangles.size(), angle.triangles.size());
  EXPECT_EQ(CountFreeSides(loose), 0);
  EXPECT_NEAR(GetVolume(loose), 80, 1e-9);
}

}  // namespace
