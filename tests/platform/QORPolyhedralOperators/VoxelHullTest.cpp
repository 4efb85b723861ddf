/*
 * Builds voxel hulls of solids on a cubic grid and checks that merging the triangles of flat sides
 * lowers their number without changing the surface. MakeHull goes through the calls in order:
 * options and grid first, then the bodies, then Run, which fills the mesh. Each case is built
 * unmerged, merged, and merged with four threads.
 */
#include <gtest/gtest.h>

#include <vector>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBody.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyVoxelConvexHull.h"

namespace {

struct Counter : QORPolyVoxelConvexHullObserver {
  void TriangleRead() override { ++count; }
  size_t count = 0;
};

test::Soup MakeHull(const std::vector<test::Soup>& solids, int nbCells, int nbThreads, bool mergeSides) {
  QORPolyVoxelConvexHull hull;
  Counter counter;
  hull.SetObserver(&counter);
  hull.SetNbThreads(nbThreads);
  hull.MergeSides(mergeSides);
  EXPECT_EQ(hull.DefineGrid({{-8, -8, -8}, {8, 8, 8}}, nbCells, nbCells, nbCells), S_OK);
  size_t nbTriangles = 0;
  for (const test::Soup& solid : solids) {
    EXPECT_EQ(hull.AddPolyBody(*test::MakeBody(solid), nullptr), S_OK);
    nbTriangles += solid.triangles.size();
  }
  // Compared before Run, so the observer must have heard of each input triangle while the bodies
  // were being added.
  EXPECT_EQ(counter.count, nbTriangles);
  const auto mesh = zul::SharedPtr<QORIPolyMesh>::Attach(QORPolyMeshImpl::New());
  EXPECT_EQ(hull.Run(*mesh), S_OK);
  return test::ToSoup(*mesh);
}

TEST(VoxelHull, MergedSidesMakeTheSameSurface) {
  const test::Soup box = test::Box({-3.5, -2.5, -1.5}, {3.5, 2.5, 1.5});
  const test::Soup ring = test::Torus({0, 0, 0}, 5, 1.2, 60, 24);
  const struct {
    std::vector<test::Soup> solids;
    int nbCells;
    size_t most;  ///< how many of the triangles may be left, in percent
  } cases[] = {{{box}, 16, 3}, {{ring}, 16, 60}, {{ring, box}, 48, 60}, {{}, 4, 0}};
  for (const auto& [solids, nbCells, most] : cases) {
    const test::Soup all = MakeHull(solids, nbCells, 1, false);
    const test::Soup merged = MakeHull(solids, nbCells, 1, true);
    const test::Soup byThreads = MakeHull(solids, nbCells, 4, true);
    EXPECT_TRUE(test::IsClosed(all) && test::IsClosed(merged));
    for (size_t t = 0; t < merged.triangles.size(); ++t) {
      const QORMathPoint& corner = merged.Corner(t, 0);
      // The length of this cross product is twice the area, so slivers left by the merging fail
      // here.
      ASSERT_GT(((merged.Corner(t, 1) - corner) ^ (merged.Corner(t, 2) - corner)).Norm(), 1e-3);
    }
    EXPECT_NEAR(test::Volume(merged), test::Volume(all), 1e-9);
    EXPECT_NEAR(test::Area(merged), test::Area(all), 1e-9);
    // A percentage in whole numbers: 12 triangles under a limit of 3 need at least 400 unmerged
    // ones. Without solids both sides are 0.
    EXPECT_LE(100 * merged.triangles.size(), most * all.triangles.size());
    EXPECT_EQ(byThreads.triangles, merged.triangles);
    EXPECT_EQ(byThreads.points, merged.points);
  }
  // Six rectangular sides of two triangles each.
  EXPECT_EQ(MakeHull({box}, 16, 1, true).triangles.size(), 12u);
}

}  // namespace
