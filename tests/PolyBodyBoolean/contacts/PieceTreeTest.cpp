/*
 * Checks PieceTree answers against what is known from how the triangles were laid out. The tree
 * gets at an item through a callback that writes its corners and returns its group, so the
 * triangles are stored before items are built or appended. One test looks for items at their own
 * corners; the other compares queries on two fans with whole-number arithmetic and limits how fast
 * the answers grow in number.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "PolyOverlayPieceTree.h"
#include "RandomCases.h"

namespace {

// Passes that do not converge leave heaps of triangles of a few units in the last place.
TEST(PieceTree, FindsEveryItemInHeapsOfAllSizes) {
  test::Random random(1);
  std::vector<std::array<QORMathPoint, 3>> triangles;
  // Sizes run from 1 down to 7^-20, about 1.25e-17, which makes 21 heaps. Doubles from 1 to 2 lie
  // 2.2e-16 apart, so corners of the last heaps fall together on a few values.
  for (double size = 1; size > 1e-17; size /= 7) {
    const QORMathPoint centre{test::Uniform(random, 1, 2), test::Uniform(random, 1, 2), 1};
    for (int i = 0; i < 200; ++i)
      for (QORMathPoint& corner : triangles.emplace_back())
        corner =
            centre +
            QORMathVector{test::Uniform(random, i % 20, i % 20 + 2), test::Uniform(random, 0, 3), 0} * size;
  }
  PolyOverlay::PieceTree tree([&](int item, QORMathPoint corners[3]) {
    std::copy_n(triangles[item].begin(), 3, corners);
    return 0;
  });
  const int count = static_cast<int>(triangles.size());
  ASSERT_EQ(tree.Build(count / 2, Poly::AllThreads), S_OK);
  for (int item = count / 2; item < count; ++item) ASSERT_EQ(tree.Append(), S_OK);
  tree.Rebuild(Poly::AllThreads);

  PolyOverlay::PieceTree::Found found;
  for (int item = 0; item < count; ++item) {
    const QORMathPoint& corner = triangles[item][item % 3];
    // A corner of the item itself, so even a distance of 0 has to find it.
    const QORMathPoint point[3] = {corner, corner, corner};
    tree.FindNear(point, 0, PolyOverlay::AllGroups, found);
    ASSERT_EQ(std::count(found.items.begin(), found.items.end(), item), 1) << item;
  }
}

/// Two round caps of so many triangles that lie on each other, with their middles in one place.
struct Caps {
  std::array<int, 2> nbSides;
  std::vector<std::array<QORMathPoint, 3>> triangles;
  PolyOverlay::PieceTree tree;

  // The callback keeps this, so a copied Caps would read the triangles of its source.
  Caps(int first, int second)
      : nbSides{first, second}, tree([this](int item, QORMathPoint corners[3]) {
          std::copy_n(triangles[item].begin(), 3, corners);
          return GetCap(item);
        }) {
    for (const int cap : {0, 1})
      for (int i = 0; i < nbSides[cap]; ++i)
        triangles.push_back({QORMathPoint(3, 2, 1), GetRim(cap, i), GetRim(cap, i + 1)});
    EXPECT_EQ(tree.Build(first + second, Poly::CallingThread), S_OK);
  }

  int GetCap(int item) const { return item >= nbSides[0]; }
  QORMathPoint GetRim(int cap, int i) const {
    // The remainder takes the last rim point back to angle 0, so it equals the first one bit for
    // bit and the fan closes.
    const double angle = 2 * std::numbers::pi * (i % nbSides[cap]) / nbSides[cap];
    return {3 + 5 * std::cos(angle), 2 + 5 * std::sin(angle), 1};
  }
  /// By whole numbers: i / first and j / second are shares of the full turn.
  bool DoSectorsOverlap(int i, int j) const {
    const auto [first, second] = nbSides;
    // With 800 and 700 sides, i = 7 and j = 6 overlap: 4900 < 5600 and 4800 < 5600. For i = 8 and
    // j = 6 the first test is 5600 < 5600 and fails, as they share only a spoke.
    return i * second < (j + 1) * first && j * first < (i + 1) * second;
  }
};

// All triangles of both caps meet in the middle. Naming each pair would cost the square of their number.
TEST(PieceTree, NamesOnlyThosePairsOfTwoFansThatLieOnEachOther) {
  std::size_t nbNamed[2] = {};
  for (const int size : {0, 1}) {
    const Caps caps(800 << size, 700 << size);
    std::vector<int> all(caps.triangles.size());
    std::iota(all.begin(), all.end(), 0);
    const PolyOverlay::PieceTree::Neighbours neighbours(caps.tree, all);
    PolyOverlay::PieceTree::Neighbours::Found pairs;
    PolyOverlay::PieceTree::Found found;
    for (int i = 0; i < caps.nbSides[0]; ++i) {
      neighbours.Find(i, PolyOverlay::MaskOfGroup(1), pairs);
      for (const double distance : {0.0, 1e-3}) {
        caps.tree.FindNear(caps.triangles[i].data(), distance, PolyOverlay::MaskOfGroup(1), found);
        for (const std::vector<int>& named : {found.items, pairs.numbers}) {
          nbNamed[size] += named.size();
          for (int j = 0; j < caps.nbSides[1]; ++j) {
            if (!caps.DoSectorsOverlap(i, j)) continue;
            ASSERT_EQ(std::ranges::count(named, caps.nbSides[0] + j), 1) << i << " and " << j;
          }
        }
      }
    }
  }
  // Twice the sides give twice the overlapping pairs (1400, then 2800) but four times the pairs in
  // all, so a factor of 3 tells the two apart.
  EXPECT_LT(nbNamed[1], 3 * nbNamed[0]);
}

}  // namespace
