/*
 * Checks the weights that curvature gives to mesh vertices, first against a closed formula and
 * then on a sheet with one extreme vertex. For tori the weights are computed twice, as a layer on
 * the meshes of bodies and as a layer of a bar graph, and both must follow the formula within
 * 0.01.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "QORPolyBodyBarGraph.h"
#include "QORPolyBodyBarGraphBuilder.h"
#include "QORPolyBodyCurvatureForDecimation.h"
#include "QORPolyVertexArrayLayer.h"

namespace {

using Curvature = QORPolyBodyCurvatureForDecimation;

/// Mean curvature of a torus with radii 3 and 1 about the z axis, times `scale`.
double OnTorus(const QORMathPoint& p, double scale) {
  // The distance from the axis, brought back to radii 3 and 1, is 3 plus the cosine of the angle
  // around the tube. The outer rim at distance 4 gives 5 / 8 = 0.625, the inner rim at 2 gives 1 /
  // 4 = 0.25.
  const double cosine = std::hypot(p.x, p.y) / scale - 3;
  return (3 + 2 * cosine) / (2 * (3 + cosine)) / scale;
}

/// The weights of tori are known from a formula, and both forms give them.
TEST(Curvature, WeightsOfTori) {
  const auto first = test::MakeBody(test::Torus({0, 0, 0}, 3, 1, 240, 120)),
             second = test::MakeBody(test::Torus({0, 0, 0}, 3.75, 1.25, 240, 120));
  for (const double exponent : {1.0, 2.0})
    for (const bool both : {false, true}) {
      QORUnicodeString name;
      // The null entry must be passed over, so the second torus sits at index 2 and is found below
      // as 2 * k.
      QORPolyBody* const bodies[] = {first.get(), nullptr, both ? second.get() : nullptr};
      ASSERT_EQ(Curvature::Compute(bodies, name, exponent), S_OK);
      EXPECT_EQ(name, Curvature::GetCurvatureLayerId());
      QORPolyBodyBarGraph graph;
      QORPolyBodyBarGraphBuilder().Run(*first, nullptr, nullptr, graph);
      if (both) QORPolyBodyBarGraphBuilder().Run(*second, nullptr, nullptr, graph);
      ASSERT_EQ(Curvature::Compute(graph, exponent), S_OK);

      // Both bodies share one range. The larger torus spans 0.2 to 0.5, so it lowers the minimum
      // from 0.25 to 0.2 but leaves the maximum at 0.625.
      const double low = 0.25 / (both ? 1.25 : 1), high = 0.625;
      for (int k = 0; k <= both; ++k) {
        const QORIPolyMesh& mesh = *bodies[2 * k]->GetFace(1)->GetMesh();
        const auto layer = mesh.GetLayer(Poly::LayerClass::VertexDoubles, name.ConvertToChar());
        const auto& weights = dynamic_cast<const QORIPolySurfaceVertexDoublesLayer&>(*layer);
        for (int vertex = 1; vertex <= mesh.GetNbVertices(); ++vertex) {
          QORMathPoint p;
          double weight = -1;
          mesh.GetVertexPosition(vertex, p);
          weights.Get(vertex, weight);
          const double expected = std::pow((OnTorus(p, k ? 1.25 : 1) - low) / (high - low), exponent);
          ASSERT_NEAR(weight, expected, 0.01);
        }
      }
      const auto& weights =
          *graph.GetSurfaceLayers().FindLayer(QORPolyBodyBarGraphDataVector::Doubles, name.ToString());
      for (int node = 1; node <= graph.GetNbNodes(); ++node)
        for (const int bar : QORPolyBarGraphNodeBarIterator(graph, node)) {
          // Face 2 comes from the second Run on the same graph, so its points need the scale of
          // the larger torus.
          const int face = graph.GetAdjacentFace(node, bar);
          const QORMathPoint p = graph.GetPosition(node);
          const double weight = weights.Get(0, graph.GetSurfaceVertex(node, bar))->x;
          const double expected = std::pow((OnTorus(p, face == 2 ? 1.25 : 1) - low) / (high - low), exponent);
          ASSERT_NEAR(weight, expected, 0.01);
        }
    }
}

/// A single spike does not squeeze all others together, and what is flat has the weight 0.
TEST(Curvature, OutliersAreCut) {
  test::Random random(1);
  test::Soup sheet = test::Sheet(40, 40, 40, 40, 0, random);
  for (QORMathPoint& p : sheet.points)
    if (p.x > 20) p.z = (p.x - 20) * (p.x - 20) / 100;
  // The spike must follow the bend, which assigns z and would wipe it out. It lifts the vertex
  // from 1 to 51; a range stretched to that extreme would press the bend towards 0.
  for (QORMathPoint& p : sheet.points)
    if (p.x == 30 && p.y == 20) p.z += 50;
  const auto body = test::MakeBody(sheet);
  QORUnicodeString name;
  Curvature::Compute(*body, name, 1.0);
  const QORIPolyMesh& mesh = *body->GetFace(1)->GetMesh();
  const auto layer = mesh.GetLayer(Poly::LayerClass::VertexDoubles, name.ConvertToChar());
  const auto weightAt = [&](double x, double y) {
    for (int vertex = 1; vertex <= mesh.GetNbVertices(); ++vertex) {
      QORMathPoint p;
      double weight = -1;
      mesh.GetVertexPosition(vertex, p);
      dynamic_cast<const QORIPolySurfaceVertexDoublesLayer&>(*layer).Get(vertex, weight);
      if (p.x == x && p.y == y) return weight;
    }
    // Without a vertex there, -1 fails both equalities and the lower bound.
    return -1.0;
  };
  EXPECT_EQ(weightAt(30, 20), 1);
  EXPECT_EQ(weightAt(10, 20), 0);
  EXPECT_GT(weightAt(25, 10), 0.2);
  EXPECT_LT(weightAt(25, 10), 0.9);
}

}  // namespace
