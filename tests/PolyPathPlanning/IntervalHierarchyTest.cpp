/*
 * Builds interval trees over triangle soups and compares the space they call occupied with true
 * distances to the triangles. ContentOf turns soups into content, a tree is built from that, and
 * IsOccupied walks the tree for a single point. The first four tests judge whole trees: precision,
 * a narrow tip, a clipped strip and huge coordinates. The last one drives the content's own steps,
 * splitting and shedding empty space, which change its box as they go.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "ExactPredicates.h"
#include "QORBIHTree.h"
#include "QORBIHTriangleContent.h"
#include "RandomCases.h"

namespace {

// The list holds plain pointers and the owning vector ends with this function, so the content has
// to take what it needs while it is constructed. The null after each body checks that gaps are
// skipped: two soups still give a content of size 2.
QORBIHContent::Ptr ContentOf(const std::vector<test::Soup>& soups, double tolerance) {
  std::vector<zul::SharedPtr<QORPolyBody>> bodies;
  QORRawCollPV list;
  for (const test::Soup& soup : soups) {
    bodies.push_back(test::MakeBody(soup));
    list.Append(bodies.back().get());
    list.Append(nullptr);
  }
  return zul::MakeShared<QORBIHContent>(list, tolerance);
}

// Goes down one child at a time. Each node cuts along one axis and leaves the gap between its
// planes empty: with planes at 1.5 and 6.5, a point at 4 ends in null. The global box is tested
// first because the planes do not bound the outer sides. Following a single child is enough only
// while the left plane does not pass the right one.
bool IsOccupied(const QORBIHTree& tree, const QORMathPoint& point) {
  if (!QORBIHContent::ToMathBox(tree.GetGlobalBox()).IsContaining(point)) return false;
  QORBIHNode* node = tree.GetRoot();
  while (node && !node->IsLeaf()) {
    const double at = point[node->GetDirection()];
    node = at < node->GetLeftPlane()     ? node->GetLeftNode()
           : at >= node->GetRightPlane() ? node->GetRightNode()
                                         : nullptr;
  }
  return node;
}

// Large and small triangles, one without area and one along the axes; points around them.
TEST(IntervalHierarchy, OccupiesWhatIsNearAndLittleElse) {
  test::Random random(1);
  const auto vector = [&](double size) {
    return QORMathVector{test::Uniform(random, -size, size), test::Uniform(random, -size, size),
                         test::Uniform(random, -size, size)};
  };
  for (int i = 0; i < test::Cases(40); ++i) {
    // Odd cases build the whole tree at tolerance 1; even ones use the fine 0.01 and expand on
    // demand, since a complete tree that fine would be huge for triangles tens of units across.
    const bool isComplete = i % 2;
    const double tolerance = isComplete ? 1 : 0.01;
    std::vector<test::Soup> triangles;
    for (const double size : {2, 10, 30, 30, 30}) {
      const QORMathPoint center = QORMathPoint() + vector(10);
      triangles.push_back(
          {{center + vector(size), center + vector(size), center + vector(size)}, {{0, 1, 2}}});
    }
    // The third corner becomes the middle of the other two, which leaves no area. The next
    // triangle gets one coordinate equal in all corners and so lies flat across an axis.
    triangles[2].points[2] = triangles[2].points[0] * 0.5 + triangles[2].points[1] * 0.5;
    for (QORMathPoint& corner : triangles[3].points) corner[i % 3] = 1;
    QORBIHTree tree;
    ASSERT_EQ(tree.Build(ContentOf(triangles, tolerance).get(),
                         isComplete ? QORBIHTree::Complete : QORBIHTree::OnDemand),
              S_OK);
    ASSERT_EQ(tree.GetRoot()->IsExpanded(), isComplete);

    for (int k = 0; k < 200; ++k) {
      const std::vector<QORMathPoint>& corners = triangles[k % 5].points;
      // For even k, t is 0 and the point starts on the edge between the first two corners;
      // otherwise it starts inside. It is then moved by up to one tolerance per axis, or by up to
      // eight for every third k.
      const double s = test::Uniform(random, 0, 1), t = k % 2 ? test::Uniform(random, 0, 1) : 0;
      const QORMathPoint point = (corners[0] * s + corners[1] * (1 - s)) * (1 - t) + corners[2] * t +
                                 vector(tolerance * (k % 3 ? 1 : 8));
      double distance = 1e9;
      for (const test::Soup& soup : triangles)
        distance = std::min(distance, std::sqrt(test::SquareDistance(
                                          point, {soup.points[0], soup.points[1], soup.points[2]})));
      // Anything nearer than one tolerance must be occupied, and anything from 1 + sqrt(3), about
      // 2.73 tolerances, must be free. Between the two either answer passes, as a cube with sides
      // of one tolerance measures sqrt(3) of them across.
      ASSERT_TRUE(IsOccupied(tree, point) ? distance < (1 + std::sqrt(3)) * tolerance : distance >= tolerance)
          << i << ": " << distance / tolerance;
    }
  }
}

// The tip reaches just into a row of wide cells, of which the triangle's box leaves only a thin strip.
TEST(IntervalHierarchy, LeavesTheSpaceBesideATipFree) {
  for (double tip = 125; tip < 131; tip += 0.5) {
    QORBIHTree tree;
    ASSERT_EQ(tree.Build(ContentOf({{{{0, 0, 0}, {200, 0, 0}, {100, tip, 0}}, {{0, 1, 2}}}}, 1).get()), S_OK);
    for (int x = 0; x < 200; ++x)
      if (const int away = std::abs(x - 100); away == 0 || away > 6) {
        // Half a unit above the tip is within the tolerance of 1, so x = 100 is occupied. Offsets
        // of 1 to 6 are left open, and farther ones must be free.
        ASSERT_EQ(IsOccupied(tree, {x + 0.0, tip + 0.5, 0}), away == 0) << tip << " " << x;
      }
  }
}

TEST(IntervalHierarchy, RefinesAThinStripOfALargeTriangle) {
  const auto mesh =
      QORBIHContent::Ptr((*ContentOf({{{{0, 0, 0}, {200, 0, 0}, {100, 100, 0}}, {{0, 1, 2}}}}, 1))[0]);
  QORBIHTree tree;
  // Low and high for x, y and z in turn. At y = 91 the triangle spans only x from 91 to 109, so
  // 100 is inside it and 80 is well clear.
  const double strip[6] = {0, 200, 90, 92, -1, 1};
  ASSERT_EQ(tree.Build(mesh->Copy(strip).get()), S_OK);
  EXPECT_TRUE(IsOccupied(tree, {100, 91, 0}));
  EXPECT_FALSE(IsOccupied(tree, {80, 91, 0}));
}

// There numbers lie farther apart than the tolerance, so a box cannot be divided for ever.
TEST(IntervalHierarchy, EndsVeryFarFromTheOrigin) {
  // Neighbouring doubles are 2 apart at 1e16, 16 at 1e17 and 16384 at 1e20, where far + 100 is far
  // again. The middle of a box can then round to one of its ends, so halving alone would never
  // finish.
  for (const double far : {1e16, 1e17, 1e20}) {
    QORBIHTree tree;
    const test::Soup soup{{{far, 0, 0}, {far + 100, 90, 0}, {far, 0, 80}}, {{0, 1, 2}}};
    EXPECT_EQ(tree.Build(ContentOf({soup}, 0.2).get(), QORBIHTree::Complete), S_OK) << far;
  }
}

TEST(IntervalHierarchy, ContentsSplitAndShedEmptySpace) {
  const auto content = ContentOf({test::Box({0, 0, 0}, {1, 1, 1}), test::Box({7, 0, 0}, {8, 1, 1})}, 1);
  content->SetTolerance(0.5);
  EXPECT_EQ(QORBIHContent::ToBox(content->GetContentBox()),
            (QORBIHContent::Box{-0.5, 8.5, -0.5, 1.5, -0.5, 1.5}));
  ASSERT_EQ(content->Size(), 2u);
  EXPECT_EQ((*content)[0]->Size(), 12u);
  const double away[6] = {20, 21, 0, 1, 0, 1}, inside[6] = {0, 1, 0, 1, 0, 1}, above[6] = {0, 1, 0, 9, 0, 1};
  EXPECT_EQ((*content)[0]->Copy(away)->Size(), 1u);  // a point, for nothing

  QORBIHContent::Ptr left, right;
  double leftPlane, rightPlane;
  // Both cubes cover the same range in y, so no plane parts them. Along x they end at 1 and begin
  // at 7, which the tolerance of 0.5 turns into planes at 1.5 and 6.5.
  EXPECT_EQ(content->SplitAlong(1, left, leftPlane, right, rightPlane), E_FAIL);
  ASSERT_EQ(content->SplitAlong(0, left, leftPlane, right, rightPlane), S_OK);
  EXPECT_EQ(std::pair(leftPlane, rightPlane), std::pair(1.5, 6.5));
  EXPECT_EQ((*right)[0], (*content)[1]);
  QORBIHContent::Ptr rest;
  // With a single cube left there is nothing to part.
  EXPECT_EQ(left->SplitAlong(0, rest, leftPlane, right, rightPlane), E_FAIL);

  EXPECT_EQ(content->ExtandBox(inside), S_FALSE);
  EXPECT_EQ(content->ExtandBox(above), S_OK);
  int direction;
  double plane;
  // The box now reaches y = 9 while the cubes end at 1.5 with tolerance, so the first call cuts
  // there. The second finds no more to cut and hands back one content with the triangles of both
  // cubes, 2 * 12.
  EXPECT_EQ(content->ReduceEmptySpace(direction, rest, plane), QORBIHContent::CutAbove);
  EXPECT_EQ(std::pair(direction, plane), std::pair(1, 1.5));
  EXPECT_EQ(content->ReduceEmptySpace(direction, rest, plane), QORBIHContent::Replaced);
  EXPECT_EQ(rest->Size(), 24u);

  // A needle is no better known by smaller boxes.
  QORBIHTriangleContent needle({{{0, 0, 0}, {50, 0, 0}, {0, 0.1, 0.1}}}, {-1, 51, -1, 1.1, -1, 1.1}, 1);
  EXPECT_EQ(needle.Size(), 0u);
  EXPECT_EQ(QORBIHTree().Build(nullptr), E_INVALIDARG);
}

}  // namespace
