/*
 * Tests distances and overlaps between bounding volumes against points known to lie inside them. A
 * Sample makes a volume and its points, RandomPlacement moves, turns or slants it, and the answers
 * must then hold for the pairs of placed points. Plain boxes with distances worked out by hand,
 * endless cylinders used as rays and the merging of two cylinders complete the checks.
 */
#include <gtest/gtest.h>

#include "QORMathConstants.h"
#include "QORPolyAABB.h"
#include "QORPolyBVBVOperations.h"
#include "QORPolyBVProperties.h"
#include "QORPolyBoundingCylinder.h"
#include "QORPolyOBB.h"
#include "RandomCases.h"

namespace {

using Operations = QORPolyBVBVOperations;

QORMathVector RandomVector(test::Random& random, double size) {
  return {test::Uniform(random, -size, size), test::Uniform(random, -size, size),
          test::Uniform(random, -size, size)};
}
QORMathPoint RandomPoint(test::Random& random, double size) {
  return QORMathPoint() + RandomVector(random, size);
}

/// A volume of any kind together with points in it, among them its farthest corners.
struct Sample {
  std::unique_ptr<QORPolyAABB> box;
  std::unique_ptr<QORPolyOBB> freeBox;
  std::unique_ptr<QORPolyBoundingCylinder> cylinder;
  const QORPolyBoundingVolume* volume;
  std::vector<QORMathPoint> points;

  explicit Sample(test::Random& random) {
    const QORMathPoint center = RandomPoint(random, 20);
    const double size = test::Uniform(random, 0, 10);
    const int kind = test::UniformInt(random, 0, 2);
    if (kind == 2) {
      const QORMathVector axis = RandomVector(random, 1).Normalized();
      const double radius = test::Uniform(random, 0, 3);
      cylinder = std::make_unique<QORPolyBoundingCylinder>();
      // The axis is handed over three units long while the points below use it at length 1, so the
      // cylinder must not take its height from the axis.
      cylinder->Set(center, axis * 3.0, radius, size);
      volume = cylinder.get();
      // Every second point lies on an end of the cylinder. The factor 0.999999 keeps the points
      // within the radius in spite of rounding.
      for (int i = 0; i < 30; ++i)
        points.push_back(center + axis * (i % 2 ? size : test::Uniform(random, -size, size)) +
                         (axis ^ RandomVector(random, 1)).Normalized() * radius * 0.999999);
      return;
    }
    for (int i = 0; i < 12; ++i) points.push_back(center + RandomVector(random, size));
    if (kind == 1) {
      freeBox = std::make_unique<QORPolyOBB>(QORMathOBB(points));
      volume = freeBox.get();
    } else {
      QORMathBox around;
      for (const QORMathPoint& p : points) around.AddInside(p);
      box = std::make_unique<QORPolyAABB>(around);
      volume = box.get();
    }
  }
};

QORMathTransformation RandomPlacement(test::Random& random, int kind) {
  if (kind == 0) return {};
  const QORMathTransformation moved =
      QORMathTransformation(RandomVector(random, 10)) *
      QORMathTransformation(test::Uniform(random, -3, 3), QORMathLine({}, RandomVector(random, 1)));
  if (kind == 1) return moved;
  // Slanted.
  return moved * QORMathTransformation(QORMath3x3Matrix(1, 0.5, 0, 0, 1, 0, 0, 0, 2), {});
}

// What is told of two volumes must hold for every two points in them.
TEST(BoundingVolumes, AnswersHoldForAllPointsInside) {
  test::Random random(5);
  int apart = 0, touching = 0;
  for (int i = 0; i < test::Cases(20000); ++i) {
    const Sample a(random), b(random);
    const QORMathTransformation placeA = RandomPlacement(random, i % 3);
    const QORMathTransformation placeB = RandomPlacement(random, i / 3 % 3);
    // The two remainders run through all nine pairs of placements in nine rounds; i = 5 gives
    // kinds 2 and 1. Kind 0 is passed as null, which must mean the same as the identity used for
    // the points.
    const QORMathTransformation *givenA = i % 3 ? &placeA : nullptr, *givenB = i / 3 % 3 ? &placeB : nullptr;

    // The points are a part of the volumes, so the smallest distance between them bounds the true
    // minimum from above and the largest bounds the maximum from below.
    double smallest = 1e9, largest = 0;
    for (const QORMathPoint& p : a.points)
      for (const QORMathPoint& q : b.points) {
        const double distance = (placeA * p).DistanceTo(placeB * q);
        smallest = std::min(smallest, distance), largest = std::max(largest, distance);
      }
    const double minimum = Operations::GetMinimumDistance(a.volume, b.volume, 0.0, givenA, givenB);
    EXPECT_LE(minimum, smallest);
    EXPECT_GE(Operations::GetMaximumDistance(a.volume, b.volume, 0.0, givenA, givenB), largest);
    EXPECT_TRUE(Operations::BVOverLap(a.volume, b.volume, smallest, givenA, givenB));
    (minimum > 0 ? apart : touching)++;

    // Straight from a point of one to a point of the other there is contact after the whole way at the
    // latest.
    const QORMathVector way = placeB * b.points[0] - placeA * a.points[0];
    // The direction is given at a tenth of the way's length, so the result has to be a squared
    // distance and not a multiple of the vector.
    double square = -1;
    ASSERT_TRUE(
        Operations::GetSquareMinDirDistance(a.volume, b.volume, way * 0.1, square, 0.0, givenA, givenB));
    EXPECT_LE(square, way.SquareNorm() * (1 + 1e-12));

    const QORMathPoint center = QORPolyBVProperties::GetCenter(*a.volume);
    const QORMathBox box = QORPolyBVProperties::GetEnclosingBox(*a.volume);
    for (const QORMathPoint& p : a.points) {
      EXPECT_LE(p.DistanceTo(center), QORPolyBVProperties::GetRadius(*a.volume) * (1 + 1e-15));
      EXPECT_TRUE(box.IsContaining(p));
    }
  }
  // A minimum of zero would pass the comparisons above for any pair, so most pairs must be found
  // apart.
  EXPECT_GT(apart, touching) << "volumes are much too large";
}

TEST(BoundingVolumes, DistancesOfPlainShapesAreExact) {
  const QORPolyAABB unit(QORMathBox({0, 0, 0}, {1, 1, 1})), far(QORMathBox({4, 5, 0}, {5, 6, 1}));
  // The gaps are 4 - 1 = 3 in x, 5 - 1 = 4 in y and none in z, so the square is 9 + 16 = 25. The
  // farthest corners, (0,0,0) and (5,6,1), are 5, 6 and 1 apart.
  EXPECT_EQ(Operations::GetSquareMinimumDistance(&unit, &far), 25.0);
  EXPECT_NEAR(Operations::GetMaximumDistance(&unit, &far), std::sqrt(25 + 36 + 1), 1e-12);
  const QORMathTransformation turned(QORPIBY4, QORMathLine({0.5, 0.5, 0}, QORMathVector(0, 0, 1)));
  // This is the gap along the normal (1,1) / sqrt(2) of a turned side: the corner (4,5) is (3.5 +
  // 4.5) / sqrt(2) from the centre (0.5,0.5), and the side is 0.5 from it.
  EXPECT_NEAR(Operations::GetMinimumDistance(&unit, &far, 0.0, &turned), 8 / std::sqrt(2) - 0.5, 1e-12);

  double square = 0;
  // Moving along x leaves the gap of 4 in y, so there is no contact. Along (3,4,0) both gaps close
  // at the same moment, after a way of 5.
  EXPECT_FALSE(Operations::GetSquareMinDirDistance(&unit, &far, {1, 0, 0}, square));
  EXPECT_TRUE(Operations::GetSquareMinDirDistance(&unit, &far, {3, 4, 0}, square));
  EXPECT_NEAR(square, 25.0, 1e-9);
  const QORPolyAABB shifted(QORMathBox({0.75, 0, 0}, {1.75, 1, 1}));
  EXPECT_NEAR(Operations::GetOverlapDistance(&unit, &shifted), 0.25, 1e-12);

  EXPECT_EQ(Operations::GetMinimumDistance(nullptr, &far), 0.0);
  EXPECT_FALSE(Operations::BVOverLap(&far, std::make_unique<QORPolyOBB>().get()));
}

// A thin endless cylinder is a ray that culls boxes: it has to tell near ones from those that it meets.
TEST(BoundingVolumes, EndlessCylindersMeetTheBoxesOnTheirLine) {
  test::Random random(6);
  for (int i = 0; i < test::Cases(20000); ++i) {
    const QORMathPoint origin = RandomPoint(random, 1000);
    const QORMathVector axis = RandomVector(random, 1).Normalized();
    QORPolyBoundingCylinder ray;
    ray.Set(origin, axis, 0.001, -1.0);
    const QORMathPoint onLine = origin + axis * test::Uniform(random, -1e4, 1e4);
    // The box has a corner on the line itself, so even a radius of 0.001 must reach it, thousands
    // of units from the origin.
    const QORPolyAABB hit(QORMathBox(onLine, onLine + RandomVector(random, 5)));
    EXPECT_TRUE(Operations::BVOverLap(&hit, &ray));
    const QORMathPoint aside = onLine + (axis ^ RandomVector(random, 1)).Normalized() * 2.0;
    const QORMathVector half(0.5, 0.5, 0.5);
    // Half the diagonal of this cube is about 0.87, so at 2 units from the line it stays clear of
    // the ray however it lies.
    const QORPolyAABB missed(QORMathBox(aside - half, aside + half));
    EXPECT_FALSE(Operations::BVOverLap(&missed, &ray));
  }
}

TEST(BoundingVolumes, AnAbsorbingCylinderEnclosesBoth) {
  test::Random random(7);
  for (int i = 0; i < test::Cases(5000); ++i) {
    QORPolyBoundingCylinder both, other;
    const QORMathPoint center = RandomPoint(random, 10);
    const QORMathVector axis = RandomVector(random, 1).Normalized();
    const double radius = test::Uniform(random, 0, 2), half = test::Uniform(random, 0, 10);
    other.Set(center, axis, radius, half);
    both.Set(RandomPoint(random, 10), RandomVector(random, 1), 1.0, test::Uniform(random, 0, 10));
    Operations::Absorb(both, other);
    // The points lie on the two rims of the absorbed cylinder. A cylinder is convex, so one that
    // holds both rims holds all that is between them.
    for (int k = 0; k < 20; ++k) {
      const QORMathPoint p =
          center + axis * (k % 2 ? half : -half) + (axis ^ RandomVector(random, 1)).Normalized() * radius;
      const QORMathVector way = p - both.GetCenter();
      // With an axis of length 1 the cross product gives the distance from the axis, and the
      // scalar product the height above the centre.
      EXPECT_LE((way ^ both.GetAxis()).Norm(), both.GetRadius() + 1e-9);
      EXPECT_LE(std::abs(way * both.GetAxis()), both.GetHalfHeight() + 1e-9);
    }
  }
}

}  // namespace
