#include <gtest/gtest.h>

#include "Bodies.h"
#include "QORPolyBodyOrientedBoundingBox.h"
#include "QORPolyOrientedBoundingBox.h"

namespace {

double GetVolume(const QORMathOBB& box) {
  const QORMathVector& half = box.GetHalfExtents();
  return 8 * half.x * half.y * half.z;
}

TEST(OrientedBoundingBox, FitsTurnedBlocks) {
  test::Random random(9);
  int worse = 0;
  for (int i = 0; i < test::Cases(300); ++i) {
    const auto draw = [&] { return test::UniformInt(random, 1, 3); };
    const QORMathPoint size(draw(), draw(), draw());
    const auto block = test::MakeBody(test::Box({}, size));
    const auto ball = test::MakeBody(test::Sphere({0.5, 0.5, 0.5}, 0.4, 12));
    // A block, and a ball inside it.
    const QORMathTransformation place = test::RandomMotion(random);
    const QORPolyBodyOrientedBoundingBoxPolyBodyTransformation bodies[] = {{ball, &place}, {block, &place}};
    const auto box = QORPolyBodyOrientedBoundingBox().Run(bodies);
    ASSERT_EQ(box.GetHRESULT(), S_OK);
    worse += GetVolume(box) > size.x * size.y * size.z * (1 + 1e-9);
    for (const QORMathPoint& corner : test::Box({}, size).points)
      EXPECT_TRUE(box.IsContaining(place * corner, 1e-9));
  }
  EXPECT_EQ(worse, 0);

  const auto nothing = QORPolyBodyOrientedBoundingBox().Run(QORPolyBody::New());
  EXPECT_EQ(nothing.GetHRESULT(), S_FALSE);
  EXPECT_TRUE(nothing.IsEmpty());
}

/// A slanted block whose corners are doubled by the rounding of a file. Who follows the tiny sides between
/// them to the end is still at it after half a minute.
TEST(OrientedBoundingBox, DoesNotCreepAlongTinySides) {
  constexpr double Rounding = 8e-9;
  const QORMathVector moves[] = {{0, 0, 0}, {1, 1, 1}, {0, 1, 1}, {0, 0, 0},
                                 {0, 0, 1}, {0, 0, 0}, {1, 1, 0}, {1, 0, 1}};
  std::vector<QORMathPoint> points;
  for (const double rounding : {0.0, Rounding})
    for (int i = 0; i < 8; ++i) {
      const QORMathVector p = QORMathVector(i & 1, i >> 1 & 1, i >> 2 & 1) + moves[i] * rounding;
      points.emplace_back(p.x, 0.2 * p.x + p.y, 0.4 * p.x + 0.05 * p.y + p.z);
    }
  points.resize(200, {0.5, 0.5, 0.5});
  const QORMathOBB box = QORPolyOrientedBoundingBox::Run(points);
  for (const QORMathPoint& point : points) EXPECT_TRUE(box.IsContaining(point, 1e-9));
  EXPECT_LT(GetVolume(box), 1 * 1.2 * 1.45);  // as the box along the coordinate axes has
}

}  // namespace
