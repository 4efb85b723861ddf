#include "MeshSides.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "Program.h"

namespace {

/// A prism of 4 mm over an L of 6 x 6 mm with legs of 2 mm: 80 mm3.
Mesh MakeAngle() {
  Mesh mesh;
  for (const double z : {0.0, 4.0})
    for (const auto& [x, y] : {std::pair{0, 0}, {6, 0}, {6, 2}, {2, 2}, {2, 6}, {0, 6}})
      mesh.points.emplace_back(x, y, z);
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

/// Adds a box that is inside out, and joins its corners to equal points of the mesh.
void AddInvertedBox(Mesh& mesh, const QORMathPoint& low, const QORMathPoint& high) {
  int corners[8];
  for (int i = 0; i < 8; ++i) {
    const QORMathPoint corner(i & 1 ? high.x : low.x, i & 2 ? high.y : low.y, i & 4 ? high.z : low.z);
    const auto found = std::find(mesh.points.begin(), mesh.points.end(), corner);
    corners[i] = static_cast<int>(found - mesh.points.begin());
    if (found == mesh.points.end()) mesh.points.push_back(corner);
  }
  for (const auto& [a, b, c, d] :
       {std::array{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}}) {
    mesh.triangles.push_back({corners[a], corners[c], corners[b]});
    mesh.triangles.push_back({corners[a], corners[d], corners[c]});
  }
}

TEST(JoinEqualPoints, JoinsLooseTrianglesAndTakesOutFlatOnes) {
  const Mesh angle = MakeAngle();
  Mesh loose;
  for (const auto& corners : angle.triangles) {
    const int first = static_cast<int>(loose.points.size());
    for (const int corner : corners) loose.points.push_back(angle.points[corner]);
    loose.triangles.push_back({first, first + 1, first + 2});
  }
  loose.points.push_back(loose.points[0]);
  loose.triangles.push_back({0, 1, static_cast<int>(loose.points.size()) - 1});
  EXPECT_FALSE(IsClosed(loose));
  EXPECT_EQ(JoinEqualPoints(loose).size(), 1u);
  EXPECT_EQ(loose.triangles.size(), angle.triangles.size());
  EXPECT_TRUE(IsClosed(loose));
  EXPECT_NEAR(GetVolume(loose), 80, 1e-9);
}

TEST(ChooseSides, TurnsEachSolidByItself) {
  const struct {
    const char* where;
    QORMathPoint low, high;
    double volume;
  } boxes[] = {
      {"apart", {3, 3, 1}, {4, 4, 2}, 81},
      {"at a point", {6, 2, 4}, {7, 3, 5}, 81},
      {"along a line", {6, 2, 0}, {7, 3, 4}, 84},
      {"half in a wall", {1, 1, 1}, {5, 5, 3}, 112},
      {"a cavity", {0.5, 0.5, 1}, {1.5, 1.5, 3}, 78},
  };
  for (const auto& box : boxes) {
    Mesh mesh = MakeAngle();
    AddInvertedBox(mesh, box.low, box.high);
    ChooseSides(mesh, Mesh());
    EXPECT_NEAR(GetVolume(mesh), box.volume, 1e-9) << box.where;
  }
}

/// A box of 2 mm3 in the angle is a cavity if its triangles face as those around it do, and else a solid.
TEST(ChooseSides, BelievesMostTrianglesOfAShellInAnother) {
  Mesh hollow = MakeAngle();
  AddInvertedBox(hollow, {0.5, 0.5, 1}, {1.5, 1.5, 3});
  Mesh full = hollow;
  for (std::size_t i = MakeAngle().triangles.size(); i < full.triangles.size(); ++i)
    std::swap(full.triangles[i][0], full.triangles[i][1]);
  for (const auto& [mesh, volume] : {std::pair(hollow, 78), {full, 82}}) {
    Mesh insideOut = mesh, uneven = mesh, result = mesh;
    for (auto& corners : insideOut.triangles) std::swap(corners[0], corners[1]);
    std::swap(uneven.triangles.back()[0], uneven.triangles.back()[1]);
    ChooseSides(result, uneven);
    EXPECT_NEAR(GetVolume(result), volume, 1e-9);
    result = insideOut;
    ChooseSides(result, insideOut);
    EXPECT_NEAR(GetVolume(result), volume, 1e-9);
  }
}

/// Two holes may touch at a point. With a side in common they would be one, whose lid may cross the cavity.
TEST(ChooseSides, KeepsACavityInAPartWithHoles) {
  const Mesh angle = MakeAngle();
  for (const auto& first : angle.triangles)
    for (const auto& second : angle.triangles) {
      const auto isInFirst = [&](int corner) { return std::ranges::find(first, corner) != first.end(); };
      if (std::ranges::count_if(second, isInFirst) == 2) continue;
      Mesh mesh = angle;
      std::erase_if(mesh.triangles,
                    [&](const auto& corners) { return corners == first || corners == second; });
      AddInvertedBox(mesh, {0.5, 0.5, 1}, {1.5, 1.5, 3});
      const auto triangles = mesh.triangles;
      ChooseSides(mesh, Mesh());
      EXPECT_EQ(mesh.triangles, triangles);
    }
}

}  // namespace
