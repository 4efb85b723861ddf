/*
 * Takes random whole points through a convex hull, an overlay of the hull's border, a
 * triangulation and a final flipping of bars, each stage working on the polygon that the one
 * before left behind. Coordinates stay small whole numbers, so orientations and areas are compared
 * without tolerances. At the end the overlay runs again and must find nothing to change.
 */
#include <gtest/gtest.h>

#include "QORPolyBarIter2D.h"
#include "QORPolyBooleanOper2D.h"
#include "QORPolyConvexHullOper2D.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyRegularizeOper2D.h"
#include "QORPolyTriangulateOper2D.h"
#include "QORPolyVertexIter2D.h"
#include "RandomCases.h"
#include "RationalPlane.h"

namespace {

const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);

/// Small whole numbers: all that follows is exact in doubles.
double Turn(const QORPolyVertex2D* a, const QORPolyVertex2D* b, const QORPolyVertex2D* c) {
  return (b->position - a->position) ^ (c->position - a->position);
}

/// Answers about whole positions, but tells none: triangles come out as they are found.
struct BlindPlane : test::RationalPlane {
  using RationalPlane::RationalPlane;
  bool Estimate(QORPolyVertex2D*, QORMathPoint2D&) override { return false; }
};

void AddVertices(QORPolyPolygon2D& polygon, BlindPlane& plane, int count, int size, test::Random& random) {
  while (count-- > 0) {
    const int x = test::UniformInt(random, 0, size), y = test::UniformInt(random, 0, size);
    QORPolyVertex2D* vertex;
    ASSERT_EQ(polygon.AddVertex({double(x), double(y)}, vertex), S_OK);
    plane.points[vertex->index] = {x, y, 1};
  }
}

void CheckHull(const QORPolyPolygon2D& polygon, const std::vector<QORPolyVertex2D*>& corners) {
  const std::size_t count = corners.size();
  for (std::size_t i = 0; i < count; ++i) {
    const QORPolyVertex2D *a = corners[i], *b = corners[(i + 1) % count], *c = corners[(i + 2) % count];
    EXPECT_TRUE(count < 3 || Turn(a, b, c) > 0);
    for (QORPolyVertexIter2D vertex(polygon); !vertex.End(); ++vertex) {
      EXPECT_GE(Turn(a, b, *vertex), 0);
      // With two corners the product is at most 0 only for vertices between them. With a single
      // one a equals b, so each vertex has to coincide with it.
      EXPECT_TRUE(count > 2 ||
                  (a->position - (*vertex)->position) * (b->position - (*vertex)->position) <= 0);
      // Of several vertices at one place, the corner is the one with the lowest index.
      EXPECT_FALSE((*vertex)->position == a->position && (*vertex)->index < a->index);
      const QORMathVector2D after = (*vertex)->position - corners[0]->position;
      // The first corner has the smallest x and, among equals, the smallest y.
      EXPECT_TRUE(after.x > 0 || (after.x == 0 && after.y >= 0));
    }
  }
}

/// Twice the area of a triangle, and its corners.
double GetCorners(const QORPolyPolygon2D& polygon, int end, QORPolyVertex2D* (&corners)[3]) {
  for (QORPolyVertex2D*& corner : corners) {
    // An end is coded as twice the bar index plus 0 or 1, so 7 is end 1 of bar 3. The prev of the
    // opposite end leads on to the next bar around the same loop.
    const QORPolyBar2D* bar = polygon.GetBar(end >> 1);
    corner = polygon.GetVertex(bar->ends[end & 1].vertex);
    end = bar->ends[~end & 1].prev;
  }
  return Turn(corners[0], corners[1], corners[2]);
}

TEST(HullAndFlips, HullsHoldAllPointsAndTheirTrianglesBecomeDelaunay) {
  test::Random random(5);
  for (int round = 0; round < test::Cases(2000) && !testing::Test::HasFailure(); ++round) {
    SCOPED_TRACE(round);
    QORPolyPolygon2D polygon;
    BlindPlane plane(polygon);
    // The 5 x 5 grid of odd rounds brings many duplicates and points in line.
    AddVertices(polygon, plane, test::UniformInt(random, 1, 30), round % 2 ? 4 : 100, random);
    std::vector<QORPolyVertex2D*> corners;
    ASSERT_EQ(QORPolyConvexHullOper2D(arithmetic).Run(polygon, corners), S_OK);
    CheckHull(polygon, corners);
    if (corners.size() < 3) continue;

    double area = 0;
    QORPolyPolygonOverlayOptions2D options(arithmetic);
    options.SetBentleyOttmann(&plane);
    QORPolyBooleanOper2D boolean(options);
    boolean.Set(polygon);
    for (std::size_t i = 0; i < corners.size(); ++i) {
      QORPolyVertex2D* next = corners[(i + 1) % corners.size()];
      QORPolyBar2D* bar;
      ASSERT_EQ(boolean.AddBar(0, corners[i], next, bar), S_OK);
      area += Turn(corners[0], corners[i], next);
    }
    ASSERT_EQ(boolean.Run(QORPolyBooleanOper2D::Overlay), S_OK);
    ASSERT_EQ(QORPolyTriangulateOper2D(options).Run(polygon), S_OK);

    std::vector<QORPolyBar2D*> bars;
    for (QORPolyBarIter2D bar(polygon); !bar.End(); ++bar) bars.push_back(*bar);
    // This bar is left out of the list, so the regularizer may not flip it; a flip would change
    // its start vertex.
    QORPolyBar2D* const kept = bars[test::UniformInt(random, 0, static_cast<int>(bars.size()) - 1)];
    const QORPolyVertex2D* const keptStart = Poly::StartVertex(kept);
    std::erase(bars, kept);
    ASSERT_EQ(QORPolyRegularizeOper2D(arithmetic).Regularize(polygon, bars), S_OK);

    EXPECT_EQ(Poly::StartVertex(kept), keptStart);
    for (QORPolyFaceIter2D face(polygon, true); !face.End(); ++face) {
      QORPolyVertex2D* triangle[3];
      const double size = GetCorners(polygon, polygon.GetLoop((*face)->firstLoop)->end, triangle);
      EXPECT_GT(size, 0);
      // The triangles have to use up twice the hull's area with nothing over, each with a positive
      // share.
      area -= size;
    }
    EXPECT_EQ(area, 0);
    for (const QORPolyBar2D* bar : bars) {
      QORPolyVertex2D *left[3], *right[3];
      // Border bars and bars without a proper triangle on both sides have no fourth corner to
      // test.
      if (bar->multiplicity[0] || GetCorners(polygon, 2 * bar->index, left) <= 0 ||
          GetCorners(polygon, 2 * bar->index + 1, right) <= 0)
        continue;
      // 0 is allowed: for four corners on one circle, such as a grid square, both diagonals are
      // Delaunay.
      EXPECT_LE(
          arithmetic.InCircle(left[0]->position, left[1]->position, left[2]->position, right[2]->position),
          0);
    }
    // The bars still meet in vertices only.
    const int nbFaces = polygon.GetNbFaces();
    plane.edits = 0;
    ASSERT_EQ(boolean.Run(QORPolyBooleanOper2D::Overlay), S_OK);
    EXPECT_EQ(plane.edits, 0);
    EXPECT_EQ(polygon.GetNbFaces(), nbFaces);
  }
}

}  // namespace
