/*
 * Checks small geometric helpers against answers known beforehand: a brute-force search for the
 * tree of points, a 3-4-5 triangle, a matrix with simple eigenvalues, and a box whose corner
 * normals lie on its diagonals. A last test checks what a curve reports to its observer. Each test
 * builds its own input and shares no state with the others.
 */
#include <gtest/gtest.h>

#include <set>

#include "Bodies.h"
#include "PolyComparePoints.h"
#include "QORIPolyCurveObserver.h"
#include "QORMath3x3SymMatrix.h"
#include "QORPolyBarycentricUtil.h"
#include "QORPolyComputeTriangleArea.h"
#include "QORPolyMeshCurve.h"
#include "QORPolyMeshNormalComputer.h"
#include "QORPolyTriangleUtil.h"
#include "QORPolyVertexKDTree.h"

TEST(VertexKDTree, FindsWhatBruteForceFindsWhilePointsComeAndGo) {
  test::Random random(1);
  for (const Poly::ThreadMode mode : {Poly::CallingThread, Poly::AllThreads}) {
    // On a coarse grid far from the origin: many points coincide, lie on a split, or exactly on the ball.
    const auto draw = [&] {
      return QORMathPoint{1e9 + test::UniformInt(random, 0, 9), 1.0 * test::UniformInt(random, 0, 9), 7.0};
    };
    std::vector<QORMathPoint> points(500);
    std::generate(points.begin(), points.end(), draw);
    // The tree fetches positions by key through this callback. It indexes the captured vector anew
    // on each call, so the reallocations that push_back causes below do no harm.
    QORPolyVertexKDTree<int> tree(
        [&](int key, QORMathPoint& position) {
          position = points[key];
          return S_OK;
        },
        mode);
    std::set<int> present;
    EXPECT_EQ(tree.Build(present), S_FALSE);
    for (int key = 0; key < 500; ++key) present.insert(key);
    ASSERT_EQ(tree.Build(present), S_OK);
    for (int step = 0; step < test::Cases(2000); ++step) {
      // The point must be stored before its key is inserted, since the callback reads it. Even
      // steps lay points along a row of growing x, odd steps fall on the grid again.
      points.push_back(step % 2 ? draw() : QORMathPoint(1e9 + step, 0, 7));
      present.insert(500 + step);
      ASSERT_EQ(tree.Insert(500 + step), S_OK);
      const int key = test::UniformInt(random, 0, 500 + step);
      // A key drawn twice is already gone; erase then returns 0 and the tree has to refuse as
      // well.
      ASSERT_EQ(tree.Remove(key, points[key]), present.erase(key) ? S_OK : E_FAIL);

      const QORMathPoint center = draw();
      // Radius 0 must still find the points that coincide with the center. All coordinates are
      // whole numbers, so the squares are exact and can be compared for equality.
      const double radius = step % 4;
      std::vector<std::pair<int, double>> found, expected;
      tree.FindInRadius(center, radius, found);
      std::sort(found.begin(), found.end());
      for (const int other : present)
        if (const double square = points[other].SquareDistanceTo(center); square <= radius * radius)
          expected.emplace_back(other, square);
      ASSERT_EQ(found, expected);
    }
  }
}

TEST(SmallGeometry, TrianglesAndOrders) {
  const QORMathPoint a(0, 0, 1), b(3, 0, 1), c(0, 4, 1);
  int side;
  // The legs are 3 and 4 and the area is 6, so the height over the side of length 5 is 2 * 6 / 5 =
  // 2.4. That side, from b to c, has number 1.
  EXPECT_DOUBLE_EQ(QORPolyTriangleUtil::GetTriangleSqThickness(a, b, c, side), 2.4 * 2.4);
  EXPECT_EQ(side, 1);
  double lengths[3], height, cosines[3];
  QORPolyTriangleUtil::GetBarLengthsAndHeightAndCosines(a, b, c, lengths, height, cosines);
  EXPECT_DOUBLE_EQ(height, 2.4);
  EXPECT_DOUBLE_EQ(cosines[1], 0.6);
  EXPECT_EQ(QORPolyComputeTriangleArea(a, b, c), 6.0);
  EXPECT_LT(QORPolyBarycentricUtil::GetCoords(a, b, c, {1.5, 1, 9}).DistanceTo({0.25, 0.5, 0.25}), 1e-15);
  // Two corners coincide, so the weights are those along the segment from a to c: 1 of 4 gives c
  // 0.25, and the second corner takes the other 0.75.
  EXPECT_EQ(QORPolyBarycentricUtil::GetCoords(a, a, c, {0, 1, 1}), QORMathPoint(0, 0.75, 0.25));
  EXPECT_EQ(Poly::CompareLeftRight(b, c), 2);
  EXPECT_EQ(Poly::CompareBelowAbove(b, c), -1);
}

TEST(SmallGeometry, EigenVectorsAscend) {
  double values[3];
  bool valid[3];
  QORMathVector vectors[3];
  // The rows are (7, 0, 0), (0, 2, 1) and (0, 1, 2). The lower block has eigenvalues 2 - 1 = 1,
  // along (0, 1, -1), and 2 + 1 = 3. The sign of an eigenvector is free, hence the absolute value
  // below.
  ASSERT_EQ(QORMath3x3SymMatrix(7, 0, 0, 2, 1, 2).EigenVectors(values, valid, vectors), 3);
  EXPECT_LT(QORMathPoint(values[0], values[1], values[2]).DistanceTo({1, 3, 7}), 1e-14);
  EXPECT_NEAR(std::abs(vectors[0] * QORMathVector(0, 1, -1).Normalized()), 1.0, 1e-14);
}

TEST(MeshNormalComputer, CornersOfABoxPointAlongTheDiagonals) {
  const test::Soup box = test::Box({-1, -1, -1}, {1, 1, 1});
  const auto mesh = test::MakeMesh(box);
  EXPECT_EQ(QORPolyMeshNormalComputer::ComputeVertexNormals(*mesh), S_FALSE);
  ASSERT_EQ(mesh->AddVertexNormalLayer(), S_OK);
  ASSERT_EQ(QORPolyMeshNormalComputer::ComputeVertexNormals(*mesh), S_OK);
  for (int vertex = 1; vertex <= 8; ++vertex) {
    QORMathVector stored, single;
    mesh->GetVertexNormalLayer()->Get(vertex, stored);
    QORPolyMeshNormalComputer::ComputeVertexNormal(*mesh, vertex, single);
    // A side of the box may bring one or two triangles to a corner. It must weigh the same either
    // way, or the normal would leave the diagonal.
    EXPECT_LT((stored - box.points[vertex - 1].ToVector().Normalized()).Norm(), 1e-15);
    EXPECT_EQ(stored, single);
  }
}

TEST(MeshCurve, TellsWhereItsPointsGo) {
  struct Listener final : QORIPolyCurveObserver {
    HRESULT ReactToUpdateMeshPoint(QORIPolyCurve&, int vertex, const QORPolyMeshPointDef& point) override {
      updates.emplace_back(vertex, point);
      return S_OK;
    }
    std::vector<std::pair<int, QORPolyMeshPointDef>> updates;
  } listener;
  const auto mesh = test::MakeMesh(test::Box({0, 0, 0}, {1, 1, 1}));
  const auto curve = zul::SharedPtr<QORPolyMeshCurve>::Attach(QORPolyMeshCurve::New(mesh.get()));
  for (const int vertex : {1, 2}) curve->AppendVertex(QORPolyMeshPointDef(vertex));
  // Registered after the two vertices are appended, so that only SetMeshPoint can add updates. The
  // refused call for vertex 3 must add none.
  curve->RegisterObserver(&listener);
  const QORPolyMeshPointDef middle(1, 2, 0.5, 0.5);
  EXPECT_EQ(curve->SetMeshPoint(2, middle), S_OK);
  EXPECT_EQ(curve->SetMeshPoint(3, middle), E_INVALIDARG);
  EXPECT_EQ(listener.updates, (std::vector{std::pair(2, middle)}));
}
