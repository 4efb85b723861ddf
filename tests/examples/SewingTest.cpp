/*
 * Builds closed solids that touch, turns one or two of their triangles over, and checks that Sew
 * returns a closed mesh that still has the volume of the solids.
 */
#include "Sewing.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <utility>

#include "MeshSides.h"
#include "Program.h"

namespace {

/// Two square tubes, one inside the other.
TEST(Sew, KeepsSolidsThatTouchApartWhereATriangleIsTurnedOver) {
  Mesh tubes;
  for (const double inside : {1.0, 2.0}) {
    const int first = static_cast<int>(tubes.points.size());
    for (const auto& [x, y] : {std::array{1, 0}, {0, 1}, {-1, 0}, {0, -1}})
      for (const auto& [radius, z] : {std::array{inside, 0.0}, {inside + 1, 0}, {inside + 1, 3}, {inside, 3}})
        tubes.points.push_back({x * radius, y * radius, z});
    for (int side = 0; side < 4; ++side)
      for (int k = 0; k < 4; ++k) {
        // Within a side, k goes around the section of the wall: bottom, outside, top, inside. Here
        // a and b are neighbours in this section, and c and d are the same two on the next side.
        const int a = first + 4 * side + k, b = first + 4 * side + (k + 1) % 4;
        const int next = first + 4 * ((side + 1) % 4), c = next + k, d = next + (k + 1) % 4;
        tubes.triangles.push_back({a, c, d});
        tubes.triangles.push_back({a, d, b});
      }
  }
  // A square with its corners at radius r has the area 2 * r * r, so the tubes hold 2 * (4 - 1) *
  // 3 = 18 and 2 * (9 - 4) * 3 = 30.
  ASSERT_NEAR(GetVolume(tubes), 48, 1e-12);
  // Triangle 2 lies on the outside of the inner tube, at radius 2, where the other tube has its
  // inside.
  std::swap(tubes.triangles[2][0], tubes.triangles[2][1]);
  const Mesh sewn = Sew(tubes, 0.001);
  EXPECT_TRUE(IsClosed(sewn));
  // The result may be inside out as a whole, so only the size of the volume counts.
  EXPECT_NEAR(std::abs(GetVolume(sewn)), 48, 1e-12);
}

/// Two boxes of 2 x 2 x 2 with a common wall, around which four triangles meet at each side. They share its
/// points, or each triangle has its own. The diagonals of the wall cross.
TEST(Sew, TurnsBackTrianglesBesideACommonWall) {
  Mesh boxes;
  for (const double x : {0.0, 2.0, 4.0})
    for (const auto& [y, z] : {std::array{0, 0}, {2, 0}, {2, 2}, {0, 2}}) boxes.points.emplace_back(x, y, z);
  // The points form three layers of four, and each box lies between two of them. The middle layer,
  // points 4 to 7, gets triangles from both boxes.
  for (const int first : {0, 4}) {
    for (const auto& [a, b, c] : {std::array{0, 2, 1}, {0, 3, 2}, {4, 5, 7}, {5, 6, 7}})
      boxes.triangles.push_back({first + a, first + b, first + c});
    for (int i = 0; i < 4; ++i) {
      const int a = first + i, b = first + (i + 1) % 4;
      boxes.triangles.push_back({a, b, b + 4});
      boxes.triangles.push_back({a, b + 4, a + 4});
    }
  }
  ASSERT_NEAR(GetVolume(boxes), 16, 1e-12);
  // Turning a triangle a second time undoes the first, which is how the loop restores the boxes
  // for the next pair.
  const auto turn = [&](std::size_t triangle) {
    std::swap(boxes.triangles[triangle][1], boxes.triangles[triangle][2]);
  };
  // Takes each of the 276 pairs among the 24 triangles once.
  for (std::size_t first = 0; first < boxes.triangles.size(); ++first)
    for (std::size_t second = 0; second < first; ++second) {
      turn(first);
      turn(second);
      Mesh loose;
      for (const auto& [a, b, c] : boxes.triangles) {
        const int corner = static_cast<int>(loose.points.size());
        for (const int point : {a, b, c}) loose.points.push_back(boxes.points[point]);
        loose.triangles.push_back({corner, corner + 1, corner + 2});
      }
      for (const Mesh& mesh : {boxes, loose}) {
        const Mesh sewn = Sew(mesh, 0.001);
        EXPECT_TRUE(IsClosed(sewn)) << first << ' ' << second;
        EXPECT_NEAR(GetVolume(sewn), 16, 1e-12) << first << ' ' << second;
      }
      turn(first);
      turn(second);
    }
}

}  // namespace
