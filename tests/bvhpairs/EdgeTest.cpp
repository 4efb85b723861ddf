/*
 * Checks where edges cross faces against crossings computed for each bar with each triangle. The
 * first test sends wires through a ball, files each crossing under its edge, face, bar and
 * triangle, and compares this map with the cells that the operator reports. The second gives a
 * single edge to the operator for one edge and one face and looks at the points and indices that
 * pile up over the calls. The numbers of edges, faces, bars and triangles count from 1.
 */
#include <gtest/gtest.h>

#include <map>

#include "Bodies.h"
#include "BruteForce.h"
#include "PolyGetLength.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyEdgeFaceClashOper.h"
#include "QORPolyBodySimpleClashResultIterator.h"
#include "QORPolyLine.h"

namespace {

using Oper = QORPolyBodySimpleClashOper;

/// Wires through a ball of several faces, also through its corners and along its edges.
TEST(EdgeClash, FindsEachBarAndTriangleThatCross) {
  test::Random random(7);
  for (int i = 0; i < test::Cases(12); ++i) {
    const test::Soup ball = test::Sphere({}, 4, 4);
    std::vector<int> faces;
    // Deals the triangles out to three faces in turn, so triangle t is number t / 3 + 1 of face t
    // % 3 + 1. Triangle 7 is the third of face 2, and the keys below rely on this.
    for (std::size_t t = 0; t < ball.triangles.size(); ++t) faces.push_back(static_cast<int>(t % 3));
    const auto solid = test::MakeBody(ball, faces);

    const auto wires = QORPolyBody::New();
    std::vector<std::vector<QORMathPoint>> curves;  // with the first point again when closed
    for (int wire = 0; wire < 4; ++wire) {
      const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
      std::vector<QORMathPoint>& points = curves.emplace_back();
      for (int k = 0; k < 12; ++k) {
        const auto draw = [&] { return test::Uniform(random, -5, 5); };
        const QORMathPoint& corner = ball.points[test::UniformInt(random, 0, ball.points.size() - 1)];
        // About one point in three is a corner of the ball, so that wires also touch corners and
        // run along edges, where several triangles report the same point.
        points.push_back(test::UniformInt(random, 0, 2) ? QORMathPoint(draw(), draw(), draw()) : corner);
        line->AppendVertex(points.back());
      }
      // With the first point repeated, bar k runs from point k - 1 to point k in closed wires too:
      // 12 points give 12 bars when closed and 11 when open.
      if (wire % 2) line->SetClosed(true), points.push_back(points[0]);
      const QORPolyEdge& edge = *wires->MakeEdge(line.get());
      double length, sum = 0;
      for (std::size_t k = 1; k < points.size(); ++k) sum += points[k].DistanceTo(points[k - 1]);
      EXPECT_EQ(Poly::GetLength(edge, length), S_OK);
      EXPECT_NEAR(length, sum, 1e-12 * sum);
    }

    const QORMathTransformation place = i % 2 ? test::RandomMotion(random) : QORMathTransformation();
    const test::Soup placedBall = test::Moved(ball, place);
    for (const bool excludeExtremities : {false, true}) {
      using Key = std::tuple<int, int, int, int>;  // edge, face, bar, triangle of the face
      std::map<Key, QORMathPoint> expected, found;
      for (std::size_t wire = 0; wire < curves.size(); ++wire) {
        std::vector<QORMathPoint> points = curves[wire];
        for (QORMathPoint& point : points) point = place * point;
        // Wires with an even index are open. The closed ones have no extremities, so nothing is
        // left out for them.
        const bool skipEnds = excludeExtremities && wire % 2 == 0;
        for (std::size_t bar = 1; bar < points.size(); ++bar)
          for (std::size_t t = 0; t < ball.triangles.size(); ++t) {
            const auto point =
                test::FindCrossing(points[bar - 1], points[bar], test::GetTriangle(placedBall, t));
            if (!point) continue;
            // Leaves out just the crossings at the very end of the wire; others on the first or
            // last bar still count.
            if (skipEnds && ((bar == 1 && point->DistanceTo(points[0]) < 1e-9) ||
                             (bar == points.size() - 1 && point->DistanceTo(points.back()) < 1e-9)))
              continue;
            expected[{wire + 1, t % 3 + 1, bar, t / 3 + 1}] = *point;
          }
      }

      const QORPolyBodyBVHTreeBuilder builder;
      // The wires' place is either given to the run or built into their tree.
      const auto edgeTree =
          builder.Run(wires.get(), i % 4 == 1 ? &place : nullptr, QORPolyBodyBVHTreeBuilder::Edges);
      Oper oper;
      // When the place is already built into the tree of the wires, the run must not get it again,
      // or it would be applied twice.
      oper.SetTrees(builder.Run(solid.get()).get(), edgeTree.get(), &place, i % 4 == 1 ? nullptr : &place);
      const auto results = zul::MakeShared<QORPolyBodySimpleClashResultIterator>();
      EXPECT_EQ(oper.RunOneAgainstOne(Oper::AllCurves, Oper::EdgeFace, results.get(), 1, 2), S_OK);
      EXPECT_TRUE(results->End()) << "only edges of the second body were there, and nobody asked for them";
      EXPECT_EQ(oper.RunOneAgainstOne(Oper::AllCurves, Oper::FaceEdge, results.get(), 1, 2, false,
                                      excludeExtremities),
                S_OK);
      const auto cells = results->GetFaceEdgeIterator();
      // The iterator may be null when nothing crosses, hence the check.
      for (; cells && !cells->End(); ++*cells)
        for (int k = 0; k < cells->GetNbOfIntersections(); ++k)
          found[{cells->GetSecondEdgeIndex(), cells->GetFirstFaceIndex(), cells->GetBarIndex(k),
                 cells->GetTriangleIndex(k)}] = cells->GetIntersectionPoint(k);

      // With equal sizes, finding each expected key below also proves that there is none too many.
      ASSERT_EQ(found.size(), expected.size());
      for (const auto& [key, point] : expected) {
        ASSERT_TRUE(found.count(key));
        EXPECT_LT(found[key].DistanceTo(point), 1e-8);
      }
    }
  }
}

TEST(EdgeClash, TellsWhereAnEdgeCrossesOneFace) {
  const test::Soup box = test::Box({}, {1, 1, 1});
  const auto wire = QORPolyBody::New();
  const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  // The first bar ends at x = -1, before the box. The second runs from -1 to 3 and crosses the
  // sides x = 0 and x = 1.
  for (const double x : {-2.0, -1.0, 3.0}) line->AppendVertex({x, 0.25, 0.5});
  wire->MakeEdge(line.get());
  const QORPolyBodyBVHTreeBuilder builder;
  const auto faces = builder.Run(test::MakeBody(box, test::SidesOfBox(box)).get()),
             edges = builder.Run(wire.get(), nullptr, QORPolyBodyBVHTreeBuilder::Edges);
  const QORMathTransformation up(QORMathVector(0, 0, 0.125));
  const QORPolyBodyEdgeFaceClashOper oper(nullptr, &up);
  std::vector<double> points;
  std::vector<int> indices;
  for (int i = 0; i < faces->GetNbNodes(); ++i) {
    const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(faces->GetNode(i));
    // Nodes that stand for no face are passed over. Each call adds to the same lists, so the two
    // crossings make six coordinates and four indices.
    if (!attribute || !attribute->IsFace()) continue;
    EXPECT_EQ(oper.ClashEdgeAgainstFace(*edges->GetRoot()->GetChild(1), faces->GetNode(i), points, indices),
              S_OK);
  }
  ASSERT_EQ(points.size(), 6u);
  // Which side comes first depends on the order of the nodes in the tree, so the two x values are
  // compared as smallest and largest.
  EXPECT_EQ(std::minmax({points[0], points[3]}), std::pair(0.0, 1.0));
  EXPECT_EQ(points[4], 0.25);
  EXPECT_EQ(points[5], 0.5);
  ASSERT_EQ(indices.size(), 4u);
  EXPECT_EQ(indices[2], 2) << "the second bar";
  // The two nodes are in each other's place here, which has to be refused.
  EXPECT_EQ(oper.ClashEdgeAgainstFace(*faces->GetRoot(), *edges->GetRoot(), points, indices), E_INVALIDARG);
}

}  // namespace
