/*
 * Compares the voxel grid, which finds pairs of nearby triangles, with a plain search over all
 * pairs. The first test puts a torus into the grid, takes a third of its triangles out again and
 * lets a set of triangles look for partners in the grid and among themselves; Recorder gathers
 * what is found. The second test checks which voxels a single triangle occupies.
 */
#include <gtest/gtest.h>

#include <set>

#include "Overlays.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTrianglePairOperators.h"
#include "PolyOverlayTriangleVoxelGrid.h"

namespace test {
namespace {

using PolyOverlay::TriangleVoxelGrid;
using Key = PolyOverlay::Triangle;
using Pairs = std::multiset<std::pair<Key, Key>>;

// Keeps the order within a pair and counts repeated pairs, so a pair that is reported twice or the
// wrong way round does not compare equal.
class Recorder final : public PolyOverlay::TrianglePairOperator {
 public:
  HRESULT Process(const PolyOverlay::FaceTrianglePair& pair) override {
    pairs.emplace(Key(pair.faces[0], pair.triangles[0]), Key(pair.faces[1], pair.triangles[1]));
    return S_OK;
  }
  bool IsTolerant() const override { return false; }
  bool HandlesCoplanarPairs() const override { return true; }

  Pairs pairs;
};

struct Corners {
  Corners(const QORPolyBodyOverlay& overlay, const Key& key) { GetTrianglePositions(overlay, key, p); }
  QORMathBox GetBox() const { return {p[0], p[1], p[2]}; }
  QORMathPoint p[3];
};

TEST(TriangleVoxelGrid, FindsThePairsThatASearchFinds) {
  const OverlayPtr overlay = MakeOverlay(Torus({0, 0, 0}, 2, 0.7, 14, 9), Sphere({2, 0.1, 0.2}, 0.8, 4));
  const unsigned torus = (*overlay->GetOperand(0)->faces.begin())->id;
  PolyOverlay::KeySet<Key> set;
  // All of the sphere is in the set, but just every tenth triangle of the torus, so that some
  // triangles are both in the set and in the grid.
  for (const Key& key : PolyOverlay::OverlayFaceIterator(*overlay))
    if (key.cellId != torus || key.triangle % 10 == 0) set.Insert(key);

  for (const auto mode : {TriangleVoxelGrid::ByBox, TriangleVoxelGrid::BySurface}) {
    // The torus reaches out of the partition.
    const QORPolyVoxelPartition partition({{-2, -2, -0.5}, {2.5, 2.5, 0.5}}, 0.3);
    TriangleVoxelGrid grid(*overlay, partition, mode);
    PolyOverlay::VoxelGridUpdater updater(grid);
    FillVoxelGrid(*overlay, grid, [&](const QORPolyOverlayFace* face) { return face->id == torus; });
    const auto isLeft = [](const Key& key) { return key.triangle % 3 != 0; };
    // The overlay keeps these triangles and only the grid loses them, so those that are in the set
    // still take part as its members.
    for (const Key& key : PolyOverlay::OverlayFaceIterator(*overlay))
      if (!isLeft(key)) updater.PrepareToRemoveTriangle(overlay->GetFace(key.cellId), key.triangle);

    Pairs near, touching;
    QORPolyTriangleIntersector intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
    const auto search = [&](const Key& first, const Key& second) {
      const Corners a(*overlay, first), b(*overlay, second);
      if (first == second || !a.GetBox().IsIntersecting(b.GetBox())) return;
      near.emplace(first, second);
      if (intersector.Intersect(a.p, b.p) > 0) touching.emplace(first, second);
    };
    // Two triangles that are both in the set and in the grid are expected three times: once as
    // members of the set, and once for each of them as the partner from the grid, which comes
    // first in the pair.
    for (unsigned i = 0; i < set.Size(); ++i) {
      for (unsigned j = i + 1; j < set.Size(); ++j) search(set[i], set[j]);
      for (const Key& key : PolyOverlay::OverlayFaceIterator(*overlay))
        if (key.cellId == torus && isLeft(key)) search(key, set[i]);
    }
    // With no touching pairs the test for inclusion below would hold whatever the grid finds.
    ASSERT_GT(touching.size(), 100u);

    Recorder found;
    EXPECT_EQ(grid.IntersectTriangles(set, found, true), S_OK);
    EXPECT_TRUE(std::ranges::includes(found.pairs, touching));
    if (mode == TriangleVoxelGrid::ByBox)
      EXPECT_EQ(found.pairs, near);
    else
      EXPECT_TRUE(std::ranges::includes(near, found.pairs));
    EXPECT_EQ(grid.IntersectTriangles({}, found, true), S_OK);
  }
}

TEST(TriangleVoxelGrid, ASurfacePassesThroughFewerVoxelsThanItsBoxCovers) {
  const QORPolyVoxelPartition partition({{0, 0, 0}, {4, 4, 4}}, 1);
  std::vector<std::int64_t> voxels;
  QORPolyVoxelPartitionTriangleIntersector(partition).Run({0.5, 0.5, 1.5}, {3.4, 0.5, 1.5}, {0.5, 3.4, 1.5},
                                                          0, voxels);
  // Height 1.5 is in the layer that starts at 16, with four voxels to a row. The slanting side is
  // x + y = 3.9, so the rows hold 4, 3, 2 and 1 voxels: ten of the sixteen in the box.
  EXPECT_EQ(voxels, (std::vector<std::int64_t>{16, 17, 18, 19, 20, 21, 22, 24, 25, 28}));
}

}  // namespace
}  // namespace test
