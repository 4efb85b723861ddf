/*
 * Checks the operator that makes a coarse twin of a body, a projection body whose points lie on
 * that twin, and a mapping between the two. The Read functions turn a mapped place on a face or an
 * edge into a position, so that the asked and the mapped point can be compared directly. The
 * second test hands the mapping to a subdivision and expects the result to lie on the input again.
 */
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyLoopSubdivisionImpl.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodySimplifiedParamSubdivComputer.h"
#include "QORPolyBodySimplifiedParametrisationOperator.h"
#include "QORPolyCellQueries.h"
#include "RemeshingFixtures.h"

namespace {

using namespace test;
using Mapping = QORIPolyBodiesPositionMapping;

QORMathPoint Read(const QORPolyBody& body, const Mapping::PolyMeshPoint& point) {
  QORMathPoint a, b, c;
  EXPECT_EQ(body.GetFace(point.face)->GetMesh()->GetTrianglePoints(point.triangle, a, b, c), S_OK);
  // The first weight is not read. It is taken as what the other two leave of 1.
  return a + (b - a) * point.weights[1] + (c - a) * point.weights[2];
}

QORMathPoint Read(const QORPolyBody& body, const Mapping::PolyEdgePoint& point) {
  const QORIPolyCurve& curve = *Poly::GetCurve(body.GetEdge(point.edge));
  std::vector<QORMathPoint> points;
  for (const int vertex : QORPolyCurveVertexIterator(curve))
    curve.GetVertexPosition(vertex, points.emplace_back());
  // Bars count from 1, and the remainder below closes a closed curve: with four points, bar 4 runs
  // from the last point to the first.
  const QORMathPoint start = points.at(point.bar - 1);
  return start + (points[point.bar % points.size()] - start) * point.parameter;
}

TEST(Parametrisation, MappedPointsLieWhereTheyWereAskedFor) {
  Random random(1);
  // On a curved face a triangle of the projection body that spans a bar of the twin cuts that corner.
  for (const auto& [soup, tolerance] :
       {std::pair(FineCube(4), 1e-9), {Sphere({}, 10, 16), 0.35}, {Torus({}, 10, 4, 48, 24), 0.35}}) {
    const auto body = SixFaces(soup, RandomMotion(random));
    QORPolyBodySimplifiedParametrisationOperator oper(body.get());
    EXPECT_EQ(oper.GetPositionMapping(), nullptr);
    ASSERT_EQ(oper.Run(), S_OK);
    const auto twin = oper.GetSimplifiedPolyBody(), projection = oper.GetProjectionPolyBody();
    const auto mapping = oper.GetPositionMapping();
    for (const auto& result : {twin, projection, oper.GetInitClonePolyBody()}) ExpectSameKind(*result, *body);
    EXPECT_TRUE(IsManifold(Welded(ToSoup(*twin))));
    EXPECT_LT(Poly::GetNbFacets(*twin), Poly::GetNbFacets(*body) / 3);
    EXPECT_LT(FarthestPoint(ToSoup(*projection), ToSoup(*twin)), 1e-11);
    std::unique_ptr<QORMapOfPtrToPtr> cells;
    ASSERT_EQ(oper.GetCellMap(cells), S_OK);
    // The map leads from the cells of the input to those of the twin, which keep their numbers.
    EXPECT_EQ(*cells->Find(body->GetEdge(2)), twin->GetEdge(2));
    EXPECT_EQ(*cells->Find(body->GetVolume(1)), twin->GetVolume(1));

    for (int face = 1; face <= twin->GetNbFaces(); ++face)
      for (const int triangle : QORIPolyMeshTriangleIterator(twin->GetFace(face)->GetMesh())) {
        // Drawing v up to 1 - u keeps all three weights at zero or above, with a sum of 1.
        const double u = Uniform(random, 0, 1), v = Uniform(random, 0, 1 - u), weights[] = {1 - u - v, u, v};
        Mapping::PolyMeshPoint asked(face, triangle, weights), mapped;
        ASSERT_EQ(mapping->MapMeshPoint(asked, twin.get(), mapped), S_OK);
        EXPECT_LT(Read(*projection, mapped).DistanceTo(Read(*twin, asked)), tolerance);
        // The mapping starts from the twin, so a point said to lie on the input body is refused.
        EXPECT_EQ(mapping->MapMeshPoint(asked, body.get(), mapped), E_FAIL);
      }
    for (int edge = 1; edge <= twin->GetNbEdges(); ++edge) {
      const QORIPolyCurve& curve = *Poly::GetCurve(twin->GetEdge(edge));
      // A closed curve has as many bars as vertices and an open one has one less: 6 vertices make
      // 5 bars.
      const int nbBars = curve.GetNbVertices() - !curve.IsClosed();
      Mapping::PolyEdgePoint mapped;
      for (int bar = 1; bar <= nbBars; ++bar)
        for (const double parameter : {0.0, Uniform(random, 0, 1), 0.999, 1.0}) {
          const Mapping::PolyEdgePoint asked(edge, bar, parameter);
          ASSERT_EQ(mapping->MapEdgePoint(asked, twin.get(), mapped), S_OK);
          EXPECT_LT(Read(*projection, mapped).DistanceTo(Read(*twin, asked)), 1e-9);
        }
      EXPECT_EQ(mapping->MapEdgePoint({edge, nbBars + 1, 0}, twin.get(), mapped), E_FAIL);
    }
  }
}

TEST(Parametrisation, SubdividingTheTwinLeadsBackToTheInput) {
  Random random(2);
  const Soup ball = Sphere({}, 10, 16);
  for (const auto& body : {SixFaces(ball, RandomMotion(random)), MakeBody(ball), MakeBody(FineCube(3))}) {
    QORPolyBodySimplifiedParametrisationOperator oper(body.get());
    ASSERT_EQ(oper.Run(), S_OK);
    zul::SharedPtr<QORPolyBody> copy;
    QORMapOfPtrToPtr origins;
    // Create also fills the copy that is subdivided below and the map from its cells back to those
    // of the twin.
    const auto computer = QORPolyBodySimplifiedParamSubdivComputer::Create(
        oper.GetPositionMapping().get(), oper.GetInitClonePolyBody().get(), copy, origins);
    ASSERT_EQ(QORPolyBodyLoopSubdivisionImpl(3, computer.get()).Run(*copy), S_OK);

    ExpectSameKind(*copy, *body);
    EXPECT_EQ(*origins.Find(copy->GetFace(1)), oper.GetSimplifiedPolyBody()->GetFace(1));
    // Loop subdivision by itself averages neighbours and would shrink the ball. The new points lie
    // on the input because the computer places them through the mapping.
    EXPECT_LT(FarthestPoint(ToSoup(*copy), ToSoup(*body)), 1e-11);
    EXPECT_NEAR(Volume(ToSoup(*copy)) / Volume(ToSoup(*body)), 1, 0.01);
  }
}

}  // namespace
