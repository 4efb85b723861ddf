/*
 * Tests bar intersection on every pair of bars of a small grid, with the expected answer taken
 * from sets of common sample points rather than from a second intersector. The outline tests share
 * one path: the builder turns points into a polygon with a face, the triangulator cuts that face,
 * and an attached regularizer chooses between the two diagonals.
 */
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "QORPolyBarDefaultIntersector2D.h"
#include "QORPolyBuildSimplePolygonOper2D.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyRegularizeOper2D.h"
#include "QORPolySpatialPartitionBarPixelIter2D.h"
#include "QORPolyTriangulateOper2D.h"

namespace {

const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);

QORPolyBar2D* AddLoneBar(QORPolyPolygon2D& polygon, const QORMathPoint2D& from, const QORMathPoint2D& to) {
  // Each call makes two vertices of its own, so bars that touch share a position but no vertex. If
  // both positions are equal, the bar has no length.
  QORPolyVertex2D *start = nullptr, *end = nullptr;
  QORPolyBar2D* bar = nullptr;
  polygon.AddVertex(from, start);
  polygon.AddVertex(to, end);
  polygon.AddBar(start, end, bar);
  return bar;
}

/// On a grid of 3 x 3 points every common point of two bars divides each of them into 840ths.
TEST(BarIntersector2D, AgreesWithCommonSamplesOnAGrid) {
  // Bar directions have components from -2 to 2, so the cross product of two is at most 8 and a
  // crossing lies at a fraction with a denominator from 1 to 8. 840 is divisible by all of these,
  // so no crossing falls between samples.
  constexpr int Parts = 840;
  const QORPolySpatialPartition2D grid(QORMathBox2D({0, 0}, {2, 2}), 0.5);
  QORPolyPolygon2D polygon;
  std::vector<std::set<std::pair<int, int>>> samples;
  std::vector<std::set<int>> cells;
  for (int from = 0; from < 9; ++from)
    for (int to = 0; to < 9; ++to) {
      const int x0 = from % 3, y0 = from / 3, x1 = to % 3, y1 = to / 3;
      const QORMathPoint2D start(x0, y0), end(x1, y1);
      AddLoneBar(polygon, start, end);
      samples.emplace_back();
      for (int k = 0; k <= Parts; ++k)
        samples.back().insert({x0 * Parts + k * (x1 - x0), y0 * Parts + k * (y1 - y0)});
      cells.emplace_back();
      for (QORPolySpatialPartitionBarPixelIter2D cell(grid, start, end); !cell.End(); ++cell)
        cells.back().insert(*cell);
    }
  const auto countCommon = [](const auto& a, const auto& b) {
    std::vector<typename std::decay_t<decltype(a)>::value_type> common;
    std::set_intersection(a.begin(), a.end(), b.begin(), b.end(), std::back_inserter(common));
    return static_cast<int>(common.size());
  };
  for (int i = 0; i < polygon.GetNbBars(); ++i)
    for (int j = 0; j < i; ++j) {
      const QORPolyBar2D* bars[2] = {polygon.GetBar(i + 1), polygon.GetBar(j + 1)};
      const QORPolyIntersection meeting =
          QORPolyBarDefaultIntersector2D(arithmetic).Intersect(bars[0], bars[1]);
      // No common sample means None, one means Point, and two or more mean that the bars overlap
      // along a stretch.
      ASSERT_EQ(meeting.type, std::min(2, countCommon(samples[i], samples[j]))) << i << " " << j;
      if (meeting.type == QORPolyIntersection::None) continue;
      // A search by cells finds a pair only if both bars enter a common cell.
      EXPECT_GT(countCommon(cells[i], cells[j]), 0);
      if (meeting.type != QORPolyIntersection::Point) continue;
      for (const int k : {0, 1}) {
        const QORMathPoint2D start = Poly::StartVertex(bars[k])->position;
        const QORMathPoint2D end = Poly::EndVertex(bars[k])->position;
        EXPECT_NEAR(meeting.weights[k][0] * start.x + meeting.weights[k][1] * end.x, meeting.position.x,
                    1e-14);
        EXPECT_NEAR(meeting.weights[k][0] * start.y + meeting.weights[k][1] * end.y, meeting.position.y,
                    1e-14);
      }
    }
}

TEST(SimplePolygon2D, RefusesOutlinesThatMeetThemselvesAndIgnoresFreeVertices) {
  QORPolyBuildSimplePolygonOper2D builder(arithmetic);
  const QORMathPoint2D bowTie[] = {{0, 0}, {2, 2}, {2, 0}, {0, 2}};
  const QORMathPoint2D clockwise[] = {{0, 0}, {0, 2}, {2, 2}, {2, 0}};
  EXPECT_EQ(builder.Run(4, bowTie), S_FALSE);
  EXPECT_FALSE(builder.GetPolygon());
  ASSERT_EQ(builder.Run(4, clockwise), S_OK);
  const auto polygon = builder.GetPolygon();
  EXPECT_EQ(polygon->GetNbFaces(), 1);

  QORPolyVertex2D* free = nullptr;
  // Inside the square, this vertex would lead to four triangles instead of two if it were not
  // ignored.
  polygon->AddVertex({0.5, 1}, free);
  QORPolyTriangulateOper2D triangulator(arithmetic);
  triangulator.IgnoreFreeVertices(true);
  std::vector<QORPolyFace2D*> triangles;
  ASSERT_EQ(triangulator.Run(*polygon, nullptr, nullptr, &triangles), S_OK);
  EXPECT_EQ(triangles.size(), 2u);
}

TEST(Regularizer2D, ProvidedPositionsAndTheFlipFunctionChooseTheDiagonal) {
  // The long diagonal joins vertices 1 and 3. The angles facing it are about 127 degrees each,
  // above 180 together, so Delaunay takes the short one. With y stretched by 4 they shrink to
  // about 53 degrees and the long one wins.
  const QORMathPoint2D wideRhomb[] = {{-2, 0}, {0, -1}, {2, 0}, {0, 1}};
  const auto hasLongDiagonal = [&](const QORPolyRegularizeOper2D& regularizer) {
    QORPolyBuildSimplePolygonOper2D builder(arithmetic);
    builder.Run(4, wideRhomb);
    const auto polygon = builder.GetPolygon();
    QORPolyTriangulateOper2D triangulator(arithmetic);
    triangulator.SetRegularizeOperator(&regularizer);
    triangulator.Run(*polygon);
    return QORPolyPolygonTools2D::GetBar(polygon->GetVertex(1), polygon->GetVertex(3)) != nullptr;
  };
  QORPolyRegularizeOper2D regularizer(arithmetic);
  EXPECT_FALSE(hasLongDiagonal(regularizer));
  regularizer.SetPositionProvider(
      [](const QORPolyVertex2D* v) { return QORMathPoint2D(v->position.x, 4 * v->position.y); });
  EXPECT_TRUE(hasLongDiagonal(regularizer));
  regularizer.SetPositionProvider({});
  // The short diagonal has the even ends 2 and 4, the long one the odd ends 1 and 3, so parity
  // alone, not the shape, settles which stays.
  regularizer.SetExternalFlipBarFunction([](auto* a, auto*, auto*, auto*) { return a->index % 2 == 0; });
  EXPECT_TRUE(hasLongDiagonal(regularizer));
}

}  // namespace
