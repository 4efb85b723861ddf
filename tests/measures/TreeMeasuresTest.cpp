#include <gtest/gtest.h>

#include <optional>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBVHDirectionalMinimalDistance.h"
#include "QORPolyBVHMaximalDistance.h"
#include "QORPolyBVHMaximalDistance1To2.h"
#include "QORPolyBVHMinimalDistance.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyLine.h"
#include "QORPolyMathGeoDistanceUtil.h"

namespace {

using test::Random;
using Util = QORPolyMathGeoDistanceUtil;

QORMathTransformation RandomPlacement(Random& random, double distance) {
  QORMathTransformation turn = test::RandomMotion(random);
  const auto away = [&] { return test::Uniform(random, -distance, distance); };
  return QORMathTransformation(QORMathVector(away(), away(), away())) * turn;
}

/// A body in a place: one part of the way there is in its tree, the other is given to the measure.
struct Placed {
  QORMathTransformation position, toWorld;
  test::Soup world;
  zul::SharedPtr<QORBVHTree> tree;

  Placed(const test::Soup& soup, const QORMathTransformation& inTree, const QORMathTransformation& position_)
      : position(position_),
        toWorld(position * inTree),
        world(test::Moved(soup, toWorld)),
        tree(QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(soup).get(), &inTree)) {}

  /// How far a point is from the body's surface.
  double GetDistance(const QORMathPoint& p) const {
    double square = HUGE_VAL;
    for (std::size_t t = 0; t < world.triangles.size(); ++t)
      square = std::min(square, Util::SqDistanceMin_PointTriangle(p, GetTriangle(t)));
    return std::sqrt(square);
  }
  Util::Triangle GetTriangle(std::size_t t) const {
    return {world.Corner(t, 0), world.Corner(t, 1), world.Corner(t, 2)};
  }
};

/// The smallest value over all pairs of triangles.
template <class Kernel>
double BestPair(const Placed& a, const Placed& b, const Kernel& kernel) {
  double best = HUGE_VAL;
  for (std::size_t s = 0; s < a.world.triangles.size(); ++s)
    for (std::size_t t = 0; t < b.world.triangles.size(); ++t)
      best = std::min(best, kernel(a.GetTriangle(s), b.GetTriangle(t)));
  return best;
}

/// What has to be true of every result, with the squared value expected.
void ExpectResult(const QORPolyBVHMeasureBetween& measure, const Placed& a, const Placed& b, double expected,
                  double rounding, QORMathPoint& p, QORMathPoint& q) {
  double square;
  QORPolyBVHMeasureBetween::DistanceType type;
  ASSERT_EQ(measure.GetResult(square, p, q, type), S_OK);
  EXPECT_NEAR(std::sqrt(square), std::sqrt(expected), rounding);
  EXPECT_EQ(type, QORPolyBVHMeasureBetween::SurfaceSurface);
  EXPECT_NEAR(p.DistanceTo(q), std::sqrt(square), rounding);
  EXPECT_LE(a.GetDistance(p), rounding);
  EXPECT_LE(b.GetDistance(q), rounding);

  zul::SharedPtr<QORIPolyPoint> onA, onB;
  QORMathPoint inA, inB;
  ASSERT_EQ(measure.GetResultPolyPoints(onA, onB), S_OK);
  onA->GetPosition(inA), onB->GetPosition(inB);
  EXPECT_LE((a.toWorld * inA).DistanceTo(p), rounding);
  EXPECT_LE((b.toWorld * inB).DistanceTo(q), rounding);
}

TEST(TreeMeasures, EqualAllPairsOfTriangles) {
  Random random(1);
  for (int i = 0; i < test::Cases(100); ++i) {
    SCOPED_TRACE(i);
    // Apart, touching each other or crossing; every third time far away from the origin.
    const double distance = i % 2 ? 3 : 1, rounding = i % 3 ? 1e-12 : 1e-8;
    const QORMathTransformation away(QORMathVector(i % 3 ? 0 : 1e6, 0, 0));
    const auto place = [&](int n) {
      return Placed(test::RandomPolyhedron(random, n), RandomPlacement(random, distance),
                    away * RandomPlacement(random, distance));
    };
    const Placed a = place(3), b = place(2);
    QORMathPoint p, q, swappedP, swappedQ;

    QORPolyBVHMinimalDistance minimal;
    ASSERT_EQ(minimal.Run(a.tree.get(), b.tree.get(), &a.position, &b.position), S_OK);
    const double distanceKnown = test::Distance(a.world, b.world), least = distanceKnown * distanceKnown;
    ExpectResult(minimal, a, b, least, rounding, p, q);
    ASSERT_EQ(minimal.Run(b.tree.get(), a.tree.get(), &b.position, &a.position), S_OK);
    ExpectResult(minimal, b, a, least, rounding, swappedQ, swappedP);
    if (least > 0) {
      EXPECT_LE(p.DistanceTo(swappedP), 1e3 * rounding);
      EXPECT_LE(q.DistanceTo(swappedQ), 1e3 * rounding);
    }

    QORPolyBVHMaximalDistance maximal;
    ASSERT_EQ(maximal.Run(a.tree.get(), b.tree.get(), &a.position, &b.position), S_OK);
    double largest = 0;
    for (const QORMathPoint& corner : a.world.points)
      for (const QORMathPoint& other : b.world.points)
        largest = std::max(largest, corner.SquareDistanceTo(other));
    ExpectResult(maximal, a, b, largest, rounding, p, q);

    QORPolyBVHMaximalDistance1To2 stray;
    ASSERT_EQ(stray.Run(a.tree.get(), b.tree.get(), &a.position, &b.position), S_OK);
    const double farthest = -BestPair(a, b, [](const Util::Triangle& s, const Util::Triangle& t) {
      double most = 0;
      for (const QORMathPoint* corner : t.corners)
        most = std::max(most, Util::SqDistanceMin_PointTriangle(*corner, s));
      return -most;
    });
    ExpectResult(stray, a, b, farthest, rounding, p, q);

    QORPolyBVHDirectionalMinimalDistance directional;
    const QORMathVector direction(test::Uniform(random, -2, 2), test::Uniform(random, -2, 2), 1);
    ASSERT_EQ(directional.Run(a.tree.get(), b.tree.get(), direction, &a.position, &b.position), S_OK);
    const double way = BestPair(a, b, [&](const Util::Triangle& s, const Util::Triangle& t) {
      double square;
      return Util::SqDistanceMinDir_TriangleTriangle(s, t, direction, 1e-6, square) ? square : HUGE_VAL;
    });
    ASSERT_EQ(directional.HasDistance(), way < HUGE_VAL);
    if (!directional.HasDistance()) continue;
    ExpectResult(directional, a, b, way, std::max(rounding, 1e-6), p, q);
    EXPECT_LE((p + direction.Normalized() * std::sqrt(way)).DistanceTo(q), 1e-5);
  }
}

}  // namespace
