#include "Sewing.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <numbers>
#include <utility>

#include "MeshSides.h"
#include "Program.h"

namespace {

/// A box without a lid, and a lid a little above it whose borders have points in between.
Mesh MakeBox(double gap) {
  const double z = 2 + gap;
  return {{{0, 0, 0},
           {2, 0, 0},
           {2, 2, 0},
           {0, 2, 0},
           {0, 0, 2},
           {2, 0, 2},
           {2, 2, 2},
           {0, 2, 2},
           {0, 0, z},
           {1, 0, z},
           {2, 0, z},
           {2, 1, z},
           {2, 2, z},
           {1, 2, z},
           {0, 2, z},
           {0, 1, z},
           {1, 1, z}},
          {{0, 2, 1},
           {0, 3, 2},
           {0, 1, 5},
           {0, 5, 4},
           {1, 2, 6},
           {1, 6, 5},
           {2, 3, 7},
           {2, 7, 6},
           {3, 0, 4},
           {3, 4, 7},
           {16, 8, 9},
           {16, 9, 10},
           {16, 10, 11},
           {16, 11, 12},
           {16, 12, 13},
           {16, 13, 14},
           {16, 14, 15},
           {16, 15, 8}}};
}

TEST(SewGaps, JoinsBordersWhosePointsDoNotAnswerEachOther) {
  // The larger tolerance is wider than the box, but most of it is not needed.
  for (const double tolerance : {0.011, 4.0}) {
    const Mesh sewn = SewGaps(MakeBox(0.01), tolerance);
    EXPECT_TRUE(IsClosed(sewn));
    EXPECT_NEAR(GetVolume(sewn), 8, 0.05);
  }
}

/// The crack is four times as wide as the triangles on its sides are long there.
TEST(SewGaps, ClosesCracksThatAreWiderThanTheTrianglesBesideThem) {
  constexpr int Count = 200;
  constexpr double Gap = 0.06;
  Mesh tube;  // two halves of a prism, each with its end
  for (int half = 0; half < 2; ++half) {
    const double crack = half == 0 ? 1 : 1 + Gap, end = half == 0 ? 0 : 2 + Gap;
    const int first = static_cast<int>(tube.points.size());
    for (int i = 0; i < Count; ++i) {
      const double angle = 2 * std::numbers::pi * (i + 0.3 * half) / Count;
      for (const double z : {crack, end})
        tube.points.push_back({std::cos(angle) / 2, std::sin(angle) / 2, z});
    }
    tube.points.push_back({0, 0, end});
    for (int i = 0; i < Count; ++i) {
      const int a = first + 2 * i, b = first + 2 * ((i + 1) % Count);
      for (std::array corners :
           {std::array{a, a + 1, b}, {b, a + 1, b + 1}, {a + 1, first + 2 * Count, b + 1}}) {
        if (half == 1) std::swap(corners[0], corners[1]);
        tube.triangles.push_back(corners);
      }
    }
  }
  const Mesh sewn = SewGaps(tube, 1.1 * Gap);
  EXPECT_LT(CountFreeSides(sewn), 2 * Count / 10);
  EXPECT_NEAR(GetVolume(sewn), std::numbers::pi / 4 * 2, 0.1);
}

TEST(SewGaps, LeavesWiderGapsAsTheyAre) {
  const Mesh mesh = MakeBox(0.01), sewn = SewGaps(mesh, 0.005);
  EXPECT_EQ(sewn.triangles, mesh.triangles);
  EXPECT_EQ(CountFreeSides(sewn), 12u);
}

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
        const int a = first + 4 * side + k, b = first + 4 * side + (k + 1) % 4;
        const int next = first + 4 * ((side + 1) % 4), c = next + k, d = next + (k + 1) % 4;
        tubes.triangles.push_back({a, c, d});
        tubes.triangles.push_back({a, d, b});
      }
  }
  ASSERT_NEAR(GetVolume(tubes), 48, 1e-12);
  std::swap(tubes.triangles[2][0], tubes.triangles[2][1]);
  const Mesh sewn = Sew(tubes, 0.001);
  EXPECT_TRUE(IsClosed(sewn));
  EXPECT_NEAR(std::abs(GetVolume(sewn)), 48, 1e-12);
}

/// Two boxes of 2 x 2 x 2 with a common wall, around which four triangles meet at each side. They share its
/// points, or each triangle has its own. The diagonals of the wall cross.
TEST(Sew, TurnsBackTrianglesBesideACommonWall) {
  Mesh boxes;
  for (const double x : {0.0, 2.0, 4.0})
    for (const auto& [y, z] : {std::array{0, 0}, {2, 0}, {2, 2}, {0, 2}}) boxes.points.emplace_back(x, y, z);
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
  const auto turn = [&](std::size_t triangle) {
    std::swap(boxes.triangles[triangle][1], boxes.triangles[triangle][2]);
  };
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
