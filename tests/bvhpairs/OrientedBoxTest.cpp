#include <gtest/gtest.h>

#include "Bodies.h"
#include "QORPolyBodyOrientedBoundingBox.h"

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

}  // namespace
