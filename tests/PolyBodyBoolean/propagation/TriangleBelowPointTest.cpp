/*
 * Checks the searches that find the triangle under a point, under a part of an operand, or on the
 * way from an element to a point. Each finds a triangle and the side of it that matters. On random
 * solids this is compared with the winding number, which tells inside from outside without any
 * search; on two boxes the answer is known by its height. The overlays come without records, so a
 * test that walks over tips, bars and triangles has to add them first.
 */
#include <gtest/gtest.h>

#include "Overlays.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayFindTriangleBelow.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlayTriangleBelowPoint.h"
#include "PolyOverlayTriangleTowardPoint.h"
#include "QORBVHTree.h"

namespace {

using namespace PolyOverlay;

// The first triangle below a point looks up exactly when the point is outside. Rays through vertices and
// along edges, also where the surface folds under itself, must not meet the wrong one.
TEST(TriangleBelowPoint, TellsInsideFromOutsideAlsoOnRaysThroughVerticesAndEdges) {
  test::Random random(1);
  int nbFound = 0;
  for (int run = 0; run < test::Cases(20); ++run) {
    test::Soup soup = test::RandomPolyhedron(random, 3);
    // Whole coordinates make the middle of an edge exact in doubles. The vertical line through q
    // then truly meets the vertex or the edge instead of passing beside it by rounding.
    for (QORMathPoint& p : soup.points)
      p = {std::round(1024 * p.x), std::round(1024 * p.y), std::round(1024 * p.z)};
    const auto overlay = test::MakeOverlay({test::MakeBody(soup, test::FacesByDirection(soup))});
    ASSERT_EQ(BuildTriangleKDTree(*overlay, 0), S_OK);
    for (std::size_t t = 0; t < soup.triangles.size(); ++t)
      for (const double weight : {1.0, 0.5}) {
        // Weight 1 gives corner 0 of the triangle, weight 0.5 the middle of its edge from corner 0
        // to corner 1.
        const QORMathPoint onSurface = soup.Corner(t, 0) * weight + soup.Corner(t, 1) * (1 - weight);
        const QORMathPoint q = onSurface + QORMathVector(0, 0, test::Uniform(random, -300, 900));
        Triangle found;
        const HRESULT code = FindTriangleBelowPoint(*GetTriangleKDTree(*overlay), q, found,
                                                    [](const Triangle&) { return true; });
        ASSERT_GE(code, 0);
        QORMathPoint p[3];
        // A code that is neither S_OK nor a failure means that nothing lies below. It leaves this
        // false, as for a point outside.
        const bool looksDown = code == S_OK && GetTrianglePositions(*overlay, found, p) == S_OK &&
                               test::Orientation(p[0], p[1], p[2], q) < 0;
        ASSERT_EQ(looksDown, test::WindingNumber(soup, q) > 0.5) << run << ' ' << t << ' ' << weight;
        nbFound += code == S_OK;
      }
  }
  // Without this the loop could pass with points that have nothing below them.
  EXPECT_GT(nbFound, 50);
}

TEST(TriangleBelow, IsFoundThroughTheTreeOfFacesOrOfTriangles) {
  const auto overlay = test::MakeOverlay(test::Box({0, 0, 0}, {4, 4, 1}), test::Box({1, 1, 2}, {2, 2, 3}));
  ASSERT_EQ(BuildTriangleKDTree(*overlay, 0), S_OK);
  const auto faces = BuildOperandBVHTree(*overlay, 2, AllOperands);
  const FindTriangleBelow search;
  for (const bool usesFaces : {false, true}) {
    QORPolyOverlayFace *face = overlay->GetOperand(1)->faces[0], *below = nullptr;
    int triangle = 1, vertex = 0, triangleBelow = 0, orientation = 0;
    const HRESULT code =
        usesFaces ? search.Run(*faces, face, triangle, vertex, below, triangleBelow, orientation)
                  : search.FindSeedVertexAndTriangleBelow(*GetTriangleKDTree(*overlay), face, triangle,
                                                          vertex, below, triangleBelow, orientation);
    ASSERT_EQ(code, S_OK);
    QORMathPoint p[3], seed;
    ASSERT_EQ(face->GetVertexPosition(vertex, seed), S_OK);
    // The search has to go down from the given triangle to the bottom of the upper box, which
    // spans z = 2 to 3.
    EXPECT_EQ(seed.z, 2);
    ASSERT_TRUE(below);
    ASSERT_EQ(below->mesh->GetTrianglePoints(triangleBelow, p[0], p[1], p[2]), S_OK);
    // Only the top of the lower box has three corners at height 1. Its sides and bottom give less
    // than 3, and the upper box gives at least 6.
    EXPECT_EQ(p[0].z + p[1].z + p[2].z, 3);
    EXPECT_EQ(orientation, 1);
  }
}

// The answer is that of the winding number at a place just off the surface on the way to the point.
TEST(TriangleTowardPoint, TellsOnWhichSideAWayLeavesATipABarOrATriangle) {
  test::Random random(2);
  int nbFound = 0, nbAsked = 0;
  for (int run = 0; run < test::Cases(10); ++run) {
    const test::Soup soup = test::RandomPolyhedron(random, 3);
    const auto overlay = test::MakeOverlay({test::MakeBody(soup, test::FacesByDirection(soup))});
    test::AddAllElements(*overlay->GetOperand(0));
    // A failed ASSERT leaves only this lambda, so the other kinds of elements are still checked.
    const auto check = [&](const auto& records) {
      for (QORPolyOverlayElement* const element : records) {
        QORMathPoint start;
        const int nbCorners = element->GetDimension() + 1;
        // The mean of the corners: the tip itself, the middle of a bar or the centre of a
        // triangle.
        for (int i = 0; i < nbCorners; ++i)
          start += (GetVertexPosition(element, i) - QORMathPoint()) / nbCorners;
        const QORMathVector way{test::Uniform(random, -1, 1), test::Uniform(random, -1, 1),
                                test::Uniform(random, -1, 1)};
        QORPolyOverlayFace* face = nullptr;
        int triangle = 0, side = 0;
        const HRESULT code = FindTriangleTowardPoint(element, start + way, face, triangle, side);
        ASSERT_GE(code, 0);
        ++nbAsked;
        if (code != S_OK) continue;
        ++nbFound;
        // A positive side means that the way leads out of the solid, so the winding number a
        // millionth of the way along is near 0 and not near 1.
        ASSERT_EQ(side > 0, test::WindingNumber(soup, start + way * 1e-6) < 0.5)
            << run << ' ' << element->GetDimension();
      }
    };
    check(overlay->Tips());
    check(overlay->Bars());
    check(overlay->Triangles());
  }
  // Ways without an answer were skipped above, and this makes sure that there were none.
  EXPECT_EQ(nbFound, nbAsked);
}

}  // namespace
