/*
 * Projects single faces and whole bodies onto a plane and compares the polygons with areas,
 * lengths and counts taken from the input. The first test uses one side of a convex body, where
 * projected triangles do not overlap and their areas simply add up. The second follows how the
 * results for faces and for free edges are put into the output vectors.
 */
#include <gtest/gtest.h>

#include <numeric>

#include "Bodies.h"
#include "PlanarMeasures.h"
#include "QORPolyBodyToPolygon2DConverter.h"
#include "QORPolyLine.h"
#include "QORPolyVertexIter2D.h"

namespace {

using test::Random, test::Soup;
using Polygon = QORPolyBodyToPolygon2DConverter::Polygon;
using Positions = QORPolyBodyToPolygon2DConverter::Positions;

/// Above 0 for triangles that look along the normal.
double ProjectedArea(const Soup& soup, std::size_t t, const QORMathVector& normal) {
  // Half the cross product of two sides is as long as the triangle's area; its part along a unit
  // normal is the projected area.
  return ((soup.Corner(t, 1) - soup.Corner(t, 0)) ^ (soup.Corner(t, 2) - soup.Corner(t, 0))) * normal / 2;
}

TEST(Projection, OfSeenSidesCoversTheSumOfTheirTriangles) {
  Random random(1);
  for (int i = 0; i < test::Cases(300); ++i) {
    SCOPED_TRACE(i);
    // What a convex body shows to the plane or hides from it, full of random holes that touch each other.
    const Soup hull = test::RandomHull(random, 60);
    const QORMathTransformation motion =
        i % 2 ? test::RandomMotion(random)
              : QORMathTransformation::Mirror(QORMathPlane({1, 2, 3}, {3, 2, 1}));
    const QORMathPlane plane({test::Uniform(random, -9, 9), 2, 3}, {test::Uniform(random, -1, 1), 1, 1});
    const double side = i % 4 < 2 ? 1 : -1;
    Soup part = hull;
    part.triangles.clear();
    double area = 0;
    for (std::size_t t = 0; t < hull.triangles.size(); ++t) {
      const double seen = ProjectedArea(hull, t, plane.GetNormal()) * side;
      // About one triangle in six is left out, which makes the holes.
      if (seen > 0 && test::UniformInt(random, 0, 5))
        part.triangles.push_back(hull.triangles[t]), area += seen;
    }
    const Soup moved = test::Moved(part, motion);
    // The body is moved but its areas were measured before, so the converter gets the inverse to
    // bring it back.
    QORMathTransformation back;
    ASSERT_EQ(motion.ComputeInverse(back), S_OK);

    const auto body = test::MakeBody(moved);
    QORPolyBodyToPolygon2DConverter converter;
    converter.Set3DLayerMode(i % 3 == 0);
    Polygon polygon;
    Positions positions;
    ASSERT_EQ(converter.Project(*body->GetFace(1), polygon, plane, &positions, &back, i % 5 < 2), S_OK);
    EXPECT_NEAR(test::Area(*polygon), area, 1e-13);
    for (QORPolyVertexIter2D vertex(*polygon); !vertex.End(); ++vertex) {
      const QORMathPoint position = *positions.Get(*vertex);
      const QORMathPoint2D& flat = (*vertex)->position;
      EXPECT_LE(plane.Project(position).DistanceTo(plane.EvalPoint(flat.x, flat.y)), 1e-13);
      // In 3D layer mode, when i % 3 is 0, the stored positions lie in the plane themselves;
      // otherwise they need only project to the right place.
      EXPECT_TRUE(i % 3 || plane.DistanceTo(position) <= 1e-13);
    }
    // Loops that are turned wind +1 around what they cover.
    for (QORPolyFaceIter2D face(*polygon); !face.End(); ++face)
      EXPECT_TRUE(i % 5 >= 2 || (*face)->winding[0] == 1);
  }
}

TEST(Projection, OfABodyGivesAPolygonForEachFaceAndOneForItsWires) {
  const Soup box = test::Box({0, 0, 0}, {1, 2, 3});
  const auto body = test::MakeBody(box, test::SidesOfBox(box));
  std::vector<Polygon> polygons;
  ASSERT_EQ(QORPolyBodyToPolygon2DConverter().Project(*body, polygons, QORMathPlane()), S_OK);
  ASSERT_EQ(polygons.size(), 6);  // no edge is free
  const QORMathPlane none({0, 0, 0}, {0, 0, 0});
  EXPECT_EQ(QORPolyBodyToPolygon2DConverter().Project(*body, polygons, none), E_INVALIDARG);
  // The last two sides measure 1 by 2 and are parallel to the plane; the others are seen edge on.
  const double areas[] = {0, 0, 0, 0, 2, 2};
  for (int i = 0; i < 6; ++i) EXPECT_EQ(test::Area(*polygons[i]), areas[i]);

  // Two wires that cross in the picture, one of them a closed square.
  const auto add = [&](std::initializer_list<QORMathPoint> points, bool isClosed) {
    const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
    for (const QORMathPoint& point : points) line->AppendVertex(point);
    line->SetClosed(isClosed);
    body->MakeEdge(line.get());
  };
  add({{0, 0, 5}, {2, 0, 6}, {2, 2, 7}, {0, 2, 8}}, true);
  add({{1, -1, 0}, {1, 3, 0}}, false);
  std::vector<Positions> positions;
  ASSERT_EQ(QORPolyBodyToPolygon2DConverter().Project(*body, polygons, QORMathPlane(), &positions), S_OK);
  // Polygons are appended: 6 from the first run, then 6 faces and one for the wires. The positions
  // come from this run alone.
  ASSERT_EQ(polygons.size(), 13);
  ASSERT_EQ(positions.size(), 7);
  const QORPolyPolygon2D& wires = *polygons.back();
  // Seen from above, the square has length 8 and the straight wire 4. The wire crosses two sides,
  // which makes 3 pieces of wire, 4 half sides and 2 whole ones.
  EXPECT_EQ(test::Length(wires), 12);
  EXPECT_EQ(wires.GetNbBars(), 9);
  EXPECT_EQ(test::Area(wires), 0);
}

}  // namespace
