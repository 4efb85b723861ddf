/*
 * Sends lines through closed solids and checks the crossings reported: their order, their heights
 * above a place and the change in depth at each. The changes above a place must add up to its
 * winding number, which is computed separately, and those of a whole line must cancel. Triangles
 * are added first, then Build is called, and after that GetCrossings may be asked repeatedly,
 * refilling the same vector.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "Measures.h"
#include "PolyLineDepths.h"

namespace {

using namespace test;
using Poly::LineDepths;

struct Enclosures {
  int first = 0, second = 0;
  // Multiplying by a sign lets one value per triangle serve for entering and for leaving.
  Enclosures operator*(int sign) const { return {sign * first, sign * second}; }
};

/// For solids that cross themselves and each other.
TEST(LineDepths, AgreeWithWindingNumbers) {
  Random random(1);
  std::vector<LineDepths<Enclosures>::Crossing> met;
  for (int round = 0; round < Cases(10) + 3; ++round) {
    const double size = std::pow(10, Uniform(random, -6, 6));
    // The box has a corner at the centre of the ball, so both overlap there and the first soup
    // reaches a winding number of 2.
    const Soup ball = Moved(Sphere({}, 1, 6), QORMathTransformation::Scaling(size)),
               box = Box(QORMathPoint(0, 0, 0), QORMathPoint(size, size, size)),
               first = Together({ball, box}),
               second = Moved(Torus({}, 0.7 * size, 0.3 * size, 20, 12), RandomMotion(random));
    LineDepths<Enclosures> depths;
    for (std::size_t t = 0; t < first.triangles.size(); ++t) depths.Add(GetTriangle(first, t), {1, 0});
    for (std::size_t t = 0; t < second.triangles.size(); ++t) depths.Add(GetTriangle(second, t), {0, 1});
    // Odd rounds build on all threads, even ones on the calling thread, under the same checks.
    depths.Build(round % 2 ? Poly::AllThreads : Poly::CallingThread);

    const auto getDepths = [&](const QORMathPoint& place) {
      // The direction is random, as the depth of a place must not depend on it.
      depths.GetCrossings(place, RandomMotion(random) * QORMathVector(1, 0, 0), met);
      Enclosures above, all;
      double last = -HUGE_VAL;
      for (const auto& [height, slope, change, triangle] : met) {
        // Heights may repeat, as when a line meets an edge, but must not fall.
        EXPECT_LE(std::exchange(last, height), height);
        all.first += change.first, all.second += change.second;
        if (height > 0) above.first += change.first, above.second += change.second;
      }
      EXPECT_EQ(std::pair(all.first, all.second), std::pair(0, 0));  // a line leaves what it enters
      return above;
    };
    for (int i = 0; i < 100; ++i) {
      const QORMathPoint place =
          QORMathPoint(0, 0, 0) + RandomMotion(random) * QORMathVector(Uniform(random, 0, 1.5) * size, 0, 0);
      const Enclosures found = getDepths(place);
      EXPECT_NEAR(found.first, WindingNumber(first, place), 1e-6);
      EXPECT_NEAR(found.second, WindingNumber(second, place), 1e-6);
      // Through a corner, where several sides meet.
      getDepths(first.Corner(UniformInt(random, 0, static_cast<int>(first.triangles.size()) - 1), 0));
    }
  }
}

TEST(LineDepths, MeasureAlongTheNormalTheyAreAskedFor) {
  LineDepths<int> depths;
  std::vector<LineDepths<int>::Crossing> met;
  const Soup box = Box({0, 0, 0}, {1, 1, 1});
  for (std::size_t t = 0; t < box.triangles.size(); ++t) depths.Add(GetTriangle(box, t), 1);
  depths.Build(Poly::CallingThread);
  for (const int axis : {0, 1, 2})
    for (const double side : {-1, 1}) {
      QORMathVector normal;
      normal[axis] = side;
      // In front of a face by a tenth: the line leans by 55 degrees at most.
      depths.GetCrossings(QORMathPoint(0.5, 0.5, 0.5) + 0.6 * normal, normal, met);
      // The place is at 1.1 on the axis, and the line enters and leaves the cube below it. The
      // last crossing is the highest: the face at 1, with height -0.1.
      ASSERT_EQ(met.size(), 2u);
      EXPECT_EQ(met.back().change, 1);
      EXPECT_NEAR(-met.back().height, 0.1, 1e-12);
      // The root of 2 is the tangent of about 54.7 degrees. The height above is still 0.1, as it
      // is measured along the normal and not along the leaning line.
      EXPECT_LT(met.back().slope, std::sqrt(2.0));
    }
}

}  // namespace
