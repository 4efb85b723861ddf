/*
 * Checks the least distance from a point or a cloud to a placed set of bodies against a plain
 * minimum over all points and triangles. Each round fills a tree set with solids at random
 * positions, moves copies of their triangles the same way for the reference, and runs the measure
 * on the set. The same cloud is then measured against one body made of the already placed
 * triangles.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "PlainDistances.h"
#include "QOR3DPointSetKDTree.h"
#include "QORBVHTreeSet.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyPCAssemblyMinimalDistance.h"

namespace {

QORMathTransformation RandomPosition(test::Random& random) {
  const auto anywhere = [&] { return test::Uniform(random, -6, 6); };
  return QORMathTransformation(QORMathVector{anywhere(), anywhere(), anywhere()}) *
         test::RandomMotion(random);
}

TEST(CloudToAssembly, EqualsAllPointsAndTriangles) {
  test::Random random(2);
  for (int i = 0; i < test::Cases(100); ++i) {
    SCOPED_TRACE(i);
    const QORMathTransformation placement = RandomPosition(random);
    QORBVHTreeSet set;
    std::vector<test::Soup> active;
    for (int id = 0; id < 8; ++id) {
      const test::Soup soup = test::RandomPolyhedron(random, 2);
      const QORMathTransformation position = RandomPosition(random);
      set.AddTree(id, QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(soup).get()).get(), &position);
      // Tree 3 is added and then switched off, and its triangles stay out of the reference: a
      // measure that still searched it could come out too small.
      if (id == 3)
        set.DesactivateTree(id);
      else
        active.push_back(test::Moved(soup, placement * position));
    }
    const test::Soup assembly = test::Together(active);
    // Odd rounds measure a single point through RunOnePoint, even ones 300 points through the
    // cloud.
    std::vector<QORMathPoint> points(i % 2 ? 1 : 300);
    double least = HUGE_VAL;
    for (QORMathPoint& point : points) {
      point = RandomPosition(random) * QORMathPoint();
      least = std::min(least, test::Distance(point, assembly));
    }

    QORPolyPCAssemblyMinimalDistance measure;
    const QOR3DPointSetKDTree cloud(points);
    double distance;
    QORMathPoint p, q;
    EXPECT_EQ(measure.Run(), E_FAIL);
    ASSERT_EQ(measure.SetAssembly(set), S_OK);
    if (i % 2) {
      ASSERT_EQ(measure.RunOnePoint(points[0], &placement), S_OK);
    } else {
      measure.SetPointCLoud(&cloud);
      EXPECT_EQ(measure.RunOnePoint(points[0]), E_FAIL);
      ASSERT_EQ(measure.Run(&placement), S_OK);
    }
    ASSERT_EQ(measure.GetResult(distance, p, q), S_OK);
    EXPECT_NEAR(distance, least, 1e-12);
    EXPECT_NEAR(p.DistanceTo(q), distance, 1e-12);
    EXPECT_LE(test::Distance(q, assembly), 1e-12);
    EXPECT_TRUE(std::find(points.begin(), points.end(), p) != points.end());

    // The same triangles as a single body.
    QORPolyPCAssemblyMinimalDistance toBody;
    EXPECT_EQ(toBody.SetAssembly(nullptr), E_INVALIDARG);
    ASSERT_EQ(toBody.SetAssembly(QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(assembly).get()).get()),
              S_OK);
    toBody.SetPointCLoud(&cloud);
    // No placement here: it is already in the corners of the assembly, and passing it would apply
    // it twice.
    ASSERT_EQ(toBody.Run(), S_OK);
    ASSERT_EQ(toBody.GetResult(distance, p, q), S_OK);
    EXPECT_NEAR(distance, least, 1e-12);
  }
}

}  // namespace
