#include <gtest/gtest.h>

#include "Bodies.h"
#include "Measures.h"
#include "QOR3DPointSetKDTree.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyDeviation.h"
#include "QORPolyMathGeoDistanceUtil.h"

namespace {

using test::Random;
using Util = QORPolyMathGeoDistanceUtil;

/// Distance to the nearest of all triangles, negative inside.
double SignedDistance(const test::Soup& solid, const QORMathPoint& p) {
  double square = HUGE_VAL;
  for (std::size_t t = 0; t < solid.triangles.size(); ++t)
    square =
        std::min(square, Util::SqDistanceMin_PointTriangle(
                             p, Util::Triangle(solid.Corner(t, 0), solid.Corner(t, 1), solid.Corner(t, 2))));
  return std::sqrt(square) * (test::WindingNumber(solid, p) > 0.5 ? -1 : 1);
}

QORMathPoint RandomPoint(Random& random, double size) {
  const auto draw = [&] { return test::Uniform(random, -size, size); };
  return {draw(), draw(), draw()};
}

/// Anywhere, and close to corners, edges and triangles of the solid.
std::vector<QORMathPoint> RandomPoints(Random& random, const test::Soup& solid, int count) {
  std::vector<QORMathPoint> points;
  for (int i = 0; i < count; ++i) {
    const std::size_t t = test::UniformInt(random, 0, static_cast<int>(solid.triangles.size()) - 1);
    double w[3] = {1, 0, 0};
    if (i % 4 == 1) w[1] = test::Uniform(random, 0, 1), w[0] -= w[1];
    if (i % 4 == 2)
      w[1] = test::Uniform(random, 0, 1), w[2] = test::Uniform(random, 0, 1 - w[1]), w[0] -= w[1] + w[2];
    const QORMathPoint onSolid =
        solid.Corner(t, 0) * w[0] + solid.Corner(t, 1) * w[1] + solid.Corner(t, 2) * w[2];
    const double away = std::pow(10, test::Uniform(random, -7, 0));
    points.push_back(i % 4 == 3 ? RandomPoint(random, 1.5)
                                : onSolid + RandomPoint(random, 1).ToVector().Normalized() * away);
  }
  return points;
}

TEST(Deviation, EqualsAllTrianglesWithTheSideOfTheWindingNumber) {
  Random random(1);
  for (int i = 0; i < test::Cases(200); ++i) {
    SCOPED_TRACE(i);
    test::Soup solid;
    if (i % 4 == 0)  // a needle: all its angles are sharp
      solid = test::Tetrahedron({0, 0, 0}, {-0.01, 0.05, -0.01}, {0.01, 0.05, -0.01}, {0, 1, -0.01});
    else if (i % 4 == 1)
      solid = test::RandomHull(random, 8);
    else
      solid = test::RandomPolyhedron(random, 5);
    if (test::Volume(solid) < 0) solid = test::Reversed(solid);

    const QORMathTransformation inTree = test::RandomMotion(random), placement = test::RandomMotion(random);
    const QORMathTransformation position =
        i % 3 ? test::RandomMotion(random)
              : QORMathTransformation(QORMath3x3Matrix({1, 0.2, 0}, {0, 2, 0}, {0, 0, 0.5}), {1, 2, 3});
    const test::Soup placed = test::Moved(solid, position * placement * inTree);
    const std::vector<QORMathPoint> points = RandomPoints(random, placed, 300);

    const QOR3DPointSetKDTree cloud(points);
    const auto tree = QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(solid).get(), &inTree);
    QORPolyDeviation deviation;
    ASSERT_EQ(deviation.Initialize(&cloud, tree.get(), &placement), S_OK);
    ASSERT_EQ(deviation.Run(&position), S_OK);
    const auto map = deviation.GetDeviationMap();
    double minimum = HUGE_VAL, maximum = -HUGE_VAL;
    for (std::size_t k = 0; k < points.size(); ++k) {
      const double expected = SignedDistance(placed, points[k]);
      ASSERT_NEAR((*map)[k], expected, 1e-12) << k << points[k];
      EXPECT_NEAR((*map)(k).DistanceTo(points[k]), std::abs(expected), 1e-12);
      minimum = std::min(minimum, (*map)[k]), maximum = std::max(maximum, (*map)[k]);
    }
    EXPECT_EQ(deviation.GetMin(), minimum);
    EXPECT_EQ(deviation.GetMax(), maximum);
  }
}

}  // namespace
