#include <gtest/gtest.h>

#include "PolyOverlayPieceTree.h"
#include "RandomCases.h"

namespace {

// Passes that do not converge leave heaps of triangles of a few units in the last place.
TEST(PieceTree, FindsEveryItemInHeapsOfAllSizes) {
  test::Random random(1);
  std::vector<std::array<QORMathPoint, 3>> triangles;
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
    const QORMathPoint point[3] = {corner, corner, corner};
    tree.FindNear(point, 0, PolyOverlay::AllGroups, found);
    ASSERT_EQ(std::count(found.items.begin(), found.items.end(), item), 1) << item;
  }
}

}  // namespace
