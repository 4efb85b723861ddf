#include "HoleRims.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <vector>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyMeshImpl.h"

namespace {

struct Ring {
  double radius, height;
};

/// A round surface through the rings, closed at the first one and open at the last.
Mesh MakeRound(const std::vector<Ring>& rings) {
  constexpr int NbSides = 24;
  Mesh mesh;
  for (const Ring& ring : rings)
    for (int i = 0; i < NbSides; ++i) {
      const double angle = 2 * std::numbers::pi * i / NbSides;
      mesh.points.push_back({ring.radius * std::cos(angle), ring.radius * std::sin(angle), ring.height});
    }
  for (int i = 2; i < NbSides; ++i) mesh.triangles.push_back({0, i, i - 1});
  for (int ring = 1; ring < std::ssize(rings); ++ring)
    for (int i = 0; i < NbSides; ++i) {
      const int a = (ring - 1) * NbSides + i, b = (ring - 1) * NbSides + (i + 1) % NbSides;
      mesh.triangles.push_back({a, b, b + NbSides});
      mesh.triangles.push_back({a, b + NbSides, a + NbSides});
    }
  return mesh;
}

bool WantsLid(Mesh mesh) {
  JoinEqualPoints(mesh);
  std::multimap<int, int> bars;
  for (const auto& [from, to] : GetFreeSides(mesh)) bars.emplace(from + 1, to + 1);
  const auto surface = ToPolyMesh(mesh);
  const std::vector<Loop> loops = FindLoops(*surface, bars);
  return loops.size() == 1 && Rim(*surface, loops[0]).WantsLid();
}

/// Where a can or a cone lacks its flat end, a dome would be wrong, however the edge is rounded. A ball that
/// lacks its top has to get one.
TEST(Rim, ARoundedEdgeIsNoDome) {
  for (const int nbRows : {1, 2, 5, 16}) {
    std::vector<Ring> can{{20, 0}}, cone{{20, 0}};
    for (int row = 0; row <= nbRows; ++row) {
      const double angle = std::numbers::pi / 2 * row / nbRows;
      can.push_back({17 + 3 * std::cos(angle), 27 + 3 * std::sin(angle)});
      cone.push_back({20 - 8.0 * row / nbRows, 1 + 8.0 * row / nbRows});
    }
    EXPECT_TRUE(WantsLid(MakeRound(can))) << nbRows;
    if (nbRows == 1) continue;  // of a single row nobody knows whether it goes on
    EXPECT_TRUE(WantsLid(MakeRound(cone))) << nbRows;
  }
  for (const int nbRows : {8, 16, 40}) {
    std::vector<Ring> ball;
    for (int row = 1; row < 0.85 * nbRows; ++row) {
      const double angle = std::numbers::pi * row / nbRows;
      ball.push_back({20 * std::sin(angle), -20 * std::cos(angle)});
    }
    EXPECT_FALSE(WantsLid(MakeRound(ball))) << nbRows;
  }
}

/// A wheel that lacks half of its tread gets it back from edge to edge, and no tyre. A torn ball is a ball.
TEST(Rim, AMissingWallIsNoBulge) {
  std::vector<Ring> ball;
  for (int row = 0; row <= 16; ++row)
    ball.push_back({20 * std::sin(std::numbers::pi * row / 16), -20 * std::cos(std::numbers::pi * row / 16)});
  for (const bool isWheel : {true, false}) {
    Mesh mesh = MakeRound(isWheel ? std::vector<Ring>{{20, 0}, {20, 10}, {0, 10}} : ball);
    std::erase_if(mesh.triangles, [&](const auto& corners) {
      return std::ranges::all_of(corners,
                                 [&](int corner) {
                                   const QORMathPoint& p = mesh.points[corner];
                                   return p.x > -0.001 && std::hypot(p.x, p.y) > 15;
                                 }) &&
             mesh.points[corners[0]].z + mesh.points[corners[1]].z + mesh.points[corners[2]].z != 0;
    });
    EXPECT_EQ(WantsLid(mesh), isWheel);
  }
}

}  // namespace
