/*
 * Removes tiny faces and edges from chamfered cubes, a crumb and random polyhedra, and checks that
 * the rest is closed and keeps its volume. The first test also follows the origins of cells: the
 * copy and the removal report to the same records, and Result and Ends have to come before the
 * listener is questioned. S_OK stands for a body that was changed and S_FALSE for one left as it
 * was.
 */
#include <gtest/gtest.h>

#include <set>

#include "BarOpsSupport.h"
#include "Origins.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyNaryObserverConcatenator.h"
#include "QORPolyBodySmallCellRemoval.h"
#include "QORPolyBodySplitRefiner.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"

namespace {

/// A unit cube with a strip of that width along one edge: 7 faces, 15 edges and 10 vertices.
zul::SharedPtr<QORPolyBody> MakeChamferedCube(double width, bool volume) {
  // The corner at (1, 1) is cut off from (1, 1 - width) to (1 - width, 1), so a width of 1e-4
  // gives short edges of about 1.41e-4.
  const test::Soup soup = test::Prism({{0, 0}, {1, 0}, {1, 1 - width}, {1 - width, 1}, {0, 1}}, 0, 1);
  std::vector<QORMathVector> normals;
  std::vector<int> faces;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
    const QORMathVector normal =
        ((soup.Corner(t, 1) - soup.Corner(t, 0)) ^ (soup.Corner(t, 2) - soup.Corner(t, 0))).Normalized();
    const auto same =
        std::ranges::find_if(normals, [&](const QORMathVector& known) { return known * normal > 0.99; });
    // For a new normal `same` is the end, and its distance from the start is the next free face
    // number. It has to be read before push_back, which may invalidate the iterator.
    faces.push_back(static_cast<int>(same - normals.begin()));
    if (same == normals.end()) normals.push_back(normal);
  }
  return test::MakeBody(soup, faces, volume);
}

std::array<int, 3> CountCells(const QORPolyBody& body) {
  return {body.GetNbFaces(), body.GetNbEdges(), body.GetNbVertices()};
}

TEST(SmallCellRemoval, ATinyChamferGoesAndItsOriginsStay) {
  for (const int implementation : {QORPolyBodyCopier::Editable, QORPolyBodyCopier::Compact}) {
    const auto source = MakeChamferedCube(1e-4, false);
    for (QORPolyEdge* const edge : source->GetEdges()) {  // the tiny edges get inner vertices
      double length = BarSquareLength({1, 2, edge});
      int middle;
      // The limit is a squared length and means 1e-3. The two short edges have about 2e-8 and are
      // split, the others are near 1. The removal then has to take away edges of more than one
      // bar.
      if (length < 1e-6) edge->GetUses().front().curve->SplitBar(1, 2, middle);
    }
    test::OriginRecorder listener(/*withGeometry=*/true);
    QORPolyBodyNaryObserverConcatenator records(&listener);
    const QORPolyBodyOperandInfo operand{source.get(), nullptr, 1};
    records.Begins({&operand, 1});
    const auto body =
        QORPolyBodyCopier(implementation).DoCopy(*source, nullptr, records.LocalUnaryObserver());
    QORPolyBodySmallCellRemoval removal(QORGetDefaultTolerance(), nullptr);
    ASSERT_EQ(removal.Run(*body, QORPolyBodySmallCellRemoval::New(*body, records).get()), S_OK);

    // The strip takes its two short edges along and its two long ones become one: 7 - 1 faces, 15
    // - 2 - 1 edges and 10 - 2 vertices.
    EXPECT_EQ(CountCells(*body), (std::array{6, 12, 8}));
    EXPECT_EQ(test::FindBrokenRuleOfSolid(*body, 2), "");
    EXPECT_NEAR(test::Volume(test::ToSoup(*body)), 1, 1e-3);
    EXPECT_EQ(Poly::IsFullyEditable(body.get()), implementation == QORPolyBodyCopier::Editable);
    std::set<const QORPolyCell*> origins;
    const auto gather = [&](const auto& cells) {
      for (const QORPolyCell* const cell : cells)
        for (const QORPolyBodyOperandCell& origin : records.GetOperandCells(cell))
          origins.insert(origin.cell);
    };
    gather(body->GetFaces());
    gather(body->GetEdges());
    gather(body->GetVertices());
    // All 32 cells of the source must be found again, so the merged cells have to name the
    // vanished ones among their origins.
    EXPECT_EQ(origins.size(), 7u + 15 + 10);
    EXPECT_EQ(removal.Run(*body, nullptr), S_FALSE);

    // The triangles beside the chamfer have grown by its width; no point that is left has moved.
    records.Result(body.get(), nullptr);
    records.Ends(S_OK);
    EXPECT_TRUE(listener.AreTrueOf(*body, 2e-4));
    EXPECT_EQ(listener.GetNbTriangles(), static_cast<int>(test::ToSoup(*body).triangles.size()));
    // One point for each of 8 vertices, two ends for each of 12 edges and four corners for each of
    // 6 faces, so the inner vertices of the short edges are gone too.
    EXPECT_EQ(listener.GetNbPoints(), 8 + 12 * 2 + 6 * 4);
  }
}

TEST(SmallCellRemoval, WhatHasToStayStays) {
  const auto run = [](QORPolyBody& body, int level) {
    const QORSoftwareConfiguration configuration(static_cast<std::int16_t>(level));
    return QORPolyBodySmallCellRemoval(QORGetDefaultTolerance(), &configuration).Run(body, nullptr);
  };
  EXPECT_EQ(run(*MakeChamferedCube(1e-3, false), 30000), S_FALSE);  // the edges are longer by the root of 2
  const auto solid = MakeChamferedCube(1e-4, true);
  // This run has to leave the chamfer alone, for the next one, a level higher, to find it in the
  // same body.
  EXPECT_EQ(run(*solid, 29999), S_FALSE);
  EXPECT_EQ(run(*solid, 30000), S_OK);
  EXPECT_EQ(solid->GetVolume(1)->GetFaceUses().size(), 6u);

  // The ball becomes smaller than the strip that was removed above, so its size is no reason for
  // it to stay.
  const QORMathTransformation shrink = QORMathTransformation::Scaling(1e-5);
  const auto seamed = QORPolyBodyCopier().DoCopy(*test::MakeBallWithSeam(5, 4, true), &shrink);
  EXPECT_EQ(run(*seamed, 30000), S_FALSE);  // two loops and a seam
}

/// Its curves lose their faces before they are merged to the end.
TEST(SmallCellRemoval, ACrumbGoesWithItsFaces) {
  // The crumb is flat, with all its points at y = 0, and adds no volume. The 1000 expected below
  // is the box alone.
  const test::Soup crumb{{{0, 0, 0}, {2e-4, 0, 0}, {2e-4, 0, 1e-4}, {1e-4, 0, 1e-4}},
                         {{1, 2, 0}, {1, 0, 3}, {3, 0, 2}}};
  const test::Soup soup = test::Together({crumb, test::Box({5, 0, 0}, {15, 10, 10})});
  std::vector<int> faces(soup.triangles.size(), 1);
  std::fill_n(faces.begin(), 3, 0);
  const auto body = test::MakeBody(soup, faces);
  // Accepts S_FALSE as well as S_OK, since failures are negative.
  EXPECT_GE(QORPolyBodySmallCellRemoval(QORGetDefaultTolerance(), nullptr).Run(*body), S_OK);
  EXPECT_NEAR(test::Volume(test::ToSoup(*body)), 1000, 1e-9);
}

/// All edges are small here, so this goes on until the rules stop it.
TEST(SmallCellRemoval, TinyBodiesStayClosed) {
  test::Random random(12);
  for (int round = 0; round < test::Cases(200); ++round) {
    const test::Soup soup = test::Moved(test::RandomPolyhedron(random, 3),
                                        QORMathTransformation::Scaling(test::Uniform(random, 1e-4, 2e-3)));
    const auto body = test::MakeBody(soup, test::RandomFaces(soup, 4 + round % 20, random));
    ASSERT_GE(QORPolyBodySmallCellRemoval(QORGetDefaultTolerance(), nullptr).Run(*body), S_OK) << round;
    // The volume is not compared, as bodies of this size may lose much of their shape.
    ASSERT_EQ(test::FindBrokenRule(*body), "") << round;
    ASSERT_TRUE(test::IsClosed(test::Welded(test::ToSoup(*body)))) << round;
  }
}

}  // namespace
