/*
 * Puts boxes together whose shells are partly inside out, lets the turned triangles be found,
 * flips those and compares the signed volume with the one expected. Shells that lie in a solid
 * have to count as cavities, while those that overlap it or only touch it count as solids of their
 * own.
 */
#include <gtest/gtest.h>

#include "Measures.h"
#include "PolyMeshShells.h"

TEST(MeshShells, SolidsLookOutwardsAndCavitiesIntoThem) {
  using test::Box, test::Reversed;
  // Pushes a pocket through the block's top by far less than the volume tolerance. It still has to
  // be taken for a cavity.
  constexpr double Rounding = 1e-9;
  const test::Soup block = Box({0, 0, 0}, {4, 4, 4});
  test::Soup uneven = block;  // one triangle in two, which the neighbour at the cut side is not
  const auto [a, b, c] = uneven.triangles[0];
  const int middle = static_cast<int>(uneven.points.size());
  uneven.points.push_back(uneven.points[a] + (uneven.points[b] - uneven.points[a]) / 2);
  uneven.triangles[0] = {a, middle, c};
  uneven.triangles.push_back({middle, b, c});
  // Volumes are sums over shells, so an overlap counts twice: the pin of 2 by 2 by 5 adds its full
  // 20, though only 4 of it lie outside the block.
  const struct {
    const char* name;
    std::vector<test::Soup> shells;
    double volume;
  } cases[] = {
      {"cavity", {block, Reversed(Box({1, 1, 1}, {3, 3, 3}))}, 64 - 8},
      {"all turned, with a solid in the cavity",
       {Reversed(block), Box({1, 1, 1}, {3, 3, 3}), Reversed(Box({2, 2, 2}, {2.5, 2.5, 2.5}))},
       64 - 8 + 0.125},
      {"turned solid in a cavity",
       {block, Reversed(Box({1, 1, 1}, {3, 3, 3})), Reversed(Box({2, 2, 2}, {2.5, 2.5, 2.5}))},
       64 - 8 + 0.125},
      {"pocket that reaches out by rounding",
       {block, Reversed(Box({1, 1, 3}, {3, 3, 4 + Rounding}))},
       64 - 4},
      {"the same where a triangle ends on a longer side",
       {uneven, Reversed(Box({1, 1, 3}, {3, 3, 4 + Rounding}))},
       64 - 4},
      {"all turned, where a triangle ends on a longer side",
       {Reversed(uneven), Box({1, 1, 1}, {3, 3, 3})},
       64 - 8},
      {"turned pin that reaches out on both sides",
       {block, Reversed(Box({1, 1, -0.5}, {3, 3, 4.5}))},
       64 + 20},
      {"pin in a turned solid", {Reversed(block), Box({1, 1, 1}, {3, 3, 5})}, 64 + 16},
      {"turned pin through a wall", {block, Reversed(Box({0.5, 1, 1}, {5, 3, 3}))}, 64 + 18},
      {"thin turned pin through a wall", {block, Reversed(Box({0.5, 1, 1}, {5, 1.01, 1.01}))}, 64 + 0.00045},
      {"turned solid that reaches into another one", {block, Reversed(Box({3, 3, 3}, {6, 6, 6}))}, 64 + 27},
      {"turned solid with a common wall", {block, Reversed(Box({4, 0, 0}, {8, 4, 4}))}, 64 + 64}};
  test::Random random(0);
  // Five runs a case: the first keeps the order of the triangles, the other four shuffle it, as
  // the answer may not depend on it.
  for (int i = 0; i < 5 * std::ssize(cases); ++i) {
    const auto& [name, shells, volume] = cases[i / 5];
    test::Soup soup = test::Together(shells);
    if (i % 5 > 0) soup = test::Shuffled(soup, random);
    std::vector<std::array<QORMathPoint, 3>> triangles;
    for (std::size_t t = 0; t < soup.triangles.size(); ++t)
      triangles.push_back({soup.Corner(t, 0), soup.Corner(t, 1), soup.Corner(t, 2)});
    const std::vector<char> isTurned = Poly::FindTurnedTriangles(triangles);
    for (std::size_t t = 0; t < soup.triangles.size(); ++t)
      if (isTurned[t]) std::swap(soup.triangles[t][0], soup.triangles[t][1]);
    // The tolerance has to stay well below the thin pin's 4.5 * 0.01 * 0.01 = 0.00045, or a wrong
    // answer there would pass.
    EXPECT_NEAR(test::Volume(soup), volume, 1e-6) << name;
  }
}
