/*
 * Checks how flat regions of a mesh are rebuilt from few triangles, and how the outlines of such
 * regions lose vertices. The fixture sends the library's messages to a string while a test runs,
 * and its Run hands the simplifier a body with a transformation and takes ownership of the result.
 * The outline tests need no body: they build a polygon through QORPolyBooleanOper2D and then call
 * DecimateOutline on it. Expected areas and counts follow from the simple shapes.
 */
#include <cmath>
#include <sstream>

#include "../Shapes.h"
#include "DecimateOutline.h"
#include "QORMathConstants.h"
#include "QORPolyBodyPlaneSimplifier.h"
#include "QORPolyBooleanOper2D.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyPolygon2D.h"
#include "QORZULOutput.h"

namespace {

using test::Body;

class PlaneSimplifier : public testing::Test {
 protected:
  // The old stream has to be back before text, which receives the messages, is destroyed with the
  // other members.
  ~PlaneSimplifier() override { QORZULOutput::SetOut(_before); }

  // The result comes out in transformed coordinates: with the default scaling a unit square has an
  // area of 20 * 20 = 400.
  Body Run(const QORPolyBody& body,
           const QORMathTransformation& transformation = QORMathTransformation::Scaling(20)) {
    QORPolyBody* result;
    EXPECT_EQ(simplifier.Run(body, transformation, result), S_OK);
    return Body::Attach(result);
  }

  QORPolyBodyPlaneSimplifier simplifier;
  std::ostringstream text;

 private:
  // Declared after text, because members are initialized in order and text must exist before it is
  // installed.
  std::ostream* _before = QORZULOutput::SetOut(&text);
};

TEST_F(PlaneSimplifier, AFineCubeGivesTwelveTriangles) {
  simplifier.SetDecimateClusterTolerance(0.1);
  const Body cube = Run(*test::FineCube(20),
                        QORMathTransformation(QORMathVector(-50, 7, 3)) * QORMathTransformation::Scaling(20));
  EXPECT_EQ(test::CountCells(*cube), (std::array{6, 0, 0}));
  // Six sides of 20 * 20 give 2400 and the volume is 20 * 20 * 20 = 8000; the shift changes
  // neither.
  EXPECT_NEAR(test::Area(test::ToSoup(*cube)), 2400, 1e-9);
  EXPECT_NEAR(test::Volume(test::ToSoup(*cube)), 8000, 1e-6);
  EXPECT_LE(Poly::GetNbFacets(*cube), 12);
  EXPECT_NE(text.str().find("Detecting clusters... 6 OK\nOptimizing"), std::string::npos);
  EXPECT_EQ(Run(*QORPolyBody::New())->GetNbFaces(), 0);
}

TEST_F(PlaneSimplifier, HolesAreFilledOnRequestAndTexturesFollow) {
  test::Soup frame = test::CubeSide(5, 4);
  std::erase_if(frame.triangles, [&](const std::array<int, 3>& corners) {
    const QORMathPoint sum = frame.points[corners[0]] + frame.points[corners[1]] + frame.points[corners[2]];
    // The sum of three corners is three times the centre, so this picks centres within 0.25 of the
    // middle (0.5, 0.5). These are the inner 2 * 2 squares of the 4 * 4 grid, a quarter of the
    // area.
    return std::abs(sum.x - 1.5) < 0.75 && std::abs(sum.y - 1.5) < 0.75;
  });
  const Body body = test::MakeBody(frame, std::vector<int>(frame.triangles.size()));
  test::ForEachVertex(*body, [](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
    mesh.AddVertexTextureCoordLayer();
    mesh.GetVertexTextureCoordLayer()->Set(vertex, {p.x, p.y});
  });
  simplifier.ProcessTexCoords(true);
  for (const bool fills : {true, false}) {
    simplifier.FillHolesFaces(fills);
    const Body result = Run(*body);
    EXPECT_NEAR(test::Area(test::ToSoup(*result)), fills ? 400 : 300, 1e-9);
    // Filled, the square needs 2 triangles. With the hole there are 8 outline vertices, and a ring
    // with 8 vertices takes 8 triangles.
    EXPECT_EQ(Poly::GetNbFacets(*result), fills ? 2 : 8);
    test::ForEachVertex(*result, [](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
      QORMathPoint2D uv;
      mesh.GetVertexTextureCoordLayer()->Get(vertex, uv);
      // Texture coordinates were set to the unscaled position, so 20 times their value must give
      // the scaled point.
      EXPECT_NEAR(std::hypot(20 * uv.x - p.x, 20 * uv.y - p.y), 0, 1e-9);
    });
  }
}

TEST_F(PlaneSimplifier, NearClustersMergeAndSmallOnesGo) {
  const auto at = [](double x, double z, double size) {
    return test::Moved(test::CubeSide(2, 1),
                       QORMathTransformation(QORMathVector(x, 0, z)) * QORMathTransformation::Scaling(size));
  };
  // Two 10 * 10 plates lie 1 apart in height and 5 apart in x; a 2 * 2 plate lies far above them.
  const Body plates = test::MakeBody(test::Together({at(0, 0, 10), at(5, 1, 10), at(0, 20, 2)}));
  EXPECT_EQ(Run(*plates, {})->GetNbFaces(), 3);
  simplifier.SetClusterMerging(true);
  // Merged into one plane, the large plates overlap in 5 * 10, so they cover 200 - 50 = 150, and
  // the small one adds 4.
  EXPECT_NEAR(test::Area(test::ToSoup(*Run(*plates, {}))), 154, 1e-9);
  simplifier.SetMinClusterlArea(5);
  // The small plate with its area of 4 is below the limit of 5, which leaves one 15 * 10
  // rectangle.
  EXPECT_EQ(Poly::GetNbFacets(*Run(*plates, {})), 2);
}

TEST(DecimateOutline, NoVertexIsLeftFartherThanTheTolerance) {
  const std::vector<QORMathPoint2D> circle = test::RegularPolygon(100, 10);
  for (const double tolerance : {0.0, 0.1, 0.5, 1.0, 100.0}) {
    QORPolyPolygon2D polygon;
    const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
    QORPolyBooleanOper2D boolean(arithmetic);
    boolean.Set(polygon);
    QORPolyVertex2D* vertices[100];
    QORPolyBar2D* bar;
    for (int i = 0; i < 100; ++i) boolean.AddVertex(0, circle[i], vertices[i]);
    // AddVertex hands out the pointers that AddBar needs, so all vertices come first. The modulo
    // closes the ring.
    for (int i = 0; i < 100; ++i) boolean.AddBar(0, vertices[i], vertices[(i + 1) % 100], bar);
    ASSERT_EQ(boolean.Run(QORPolyBooleanOper2D::Union), S_OK);
    ASSERT_EQ(DecimateOutline(polygon, tolerance), S_OK);

    // A chord over k sides leaves its middle vertex by this much.
    const auto sag = [](int k) { return 10 * (std::cos(k % 2 * QORPI / 100) - std::cos(k * QORPI / 100)); };
    int most = 1;
    while (most < 99 && sag(most + 1) <= tolerance) ++most;
    // This is 100 / most rounded up, but at least a triangle. For a tolerance of 0.1, four sides
    // leave 0.079 and five 0.118, so most is 4 and 25 vertices stay. For 0, most is 1 and all 100
    // stay.
    EXPECT_EQ(polygon.GetNbVertices(), std::max(3, (99 + most) / most)) << tolerance;
    EXPECT_EQ(polygon.GetNbBars(), polygon.GetNbVertices());
  }
}

TEST(DecimateOutline, NeighboursLoseTheVerticesOfTheirCommonSide) {
  // Two squares, with a vertex in the middle of the side between them.
  QORPolyPolygon2D polygon;
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  QORPolyBooleanOper2D boolean(arithmetic);
  boolean.Set(polygon);
  QORPolyVertex2D* v[7];
  QORPolyBar2D* bar;
  const QORMathPoint2D points[] = {{0, 0}, {2, 0}, {2.01, 1}, {2, 2}, {0, 2}, {4, 0}, {4, 2}};
  for (int i = 0; i < 7; ++i) boolean.AddVertex(0, points[i], v[i]);
  for (const auto& [a, b] : {std::pair(0, 1), {1, 2}, {2, 3}, {3, 4}, {4, 0}, {1, 5}, {5, 6}, {6, 3}})
    boolean.AddBar(0, v[a], v[b], bar);
  ASSERT_EQ(boolean.Run(QORPolyBooleanOper2D::Overlay), S_OK);
  ASSERT_EQ(DecimateOutline(polygon, 0.1), S_OK);
  // Vertex 2 is only 0.01 off the side from (2, 0) to (2, 2). It goes for both squares at once,
  // and its two bars become one: 7 - 1 vertices, 8 - 1 bars.
  EXPECT_EQ(polygon.GetNbVertices(), 6);
  EXPECT_EQ(polygon.GetNbBars(), 7);
  EXPECT_EQ(polygon.GetNbFaces(), 0);
  EXPECT_EQ(DecimateOutline(polygon, 100), S_OK);  // without faces, there is nothing to go round
  EXPECT_EQ(polygon.GetNbVertices(), 6);
}

}  // namespace
