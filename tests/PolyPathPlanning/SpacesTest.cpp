/*
 * Checks the configuration spaces of the path planner against results worked out independently:
 * matrices for rotations, a second generator for samples, plain arithmetic for limits, distances
 * and step counts. The first tests take single spaces, for rotations, translations and plane
 * angles. Later ones join such spaces into products with positions and checkers, and the last go
 * through the interpolator that turns placements into configurations and back. Two numberings run
 * side by side: calls that set limits count coordinates from 1, while indexing a point or a
 * position counts from 0.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "PlanningWorld.h"
#include "QORPolyAssemblyPathInterpolator.h"
#include "QORPolyPPTopologicalSpaceR3.h"
#include "RandomCases.h"

using SO3 = QORPolyPPTopologicalSpaceSO3;

namespace {

// Loops over these forms share buffers of four doubles: the quaternion needs all four, the Euler
// forms use the first three.
constexpr SO3::RotationType Types[] = {SO3::EulerZYX, SO3::EulerZXZ, SO3::Quaternion};

/// Angle of the turn from one matrix to another.
double AngleBetween(const QORMath3x3Matrix& a, const QORMath3x3Matrix& b) {
  // A quarter turn about z differs from the identity by 1 in four coefficients, so the sum is 4
  // and 2 asin(sqrt(4 / 8)) gives a right angle. Unlike the arc cosine of the trace, this stays
  // accurate for tiny angles. The min keeps rounding near a half turn, where the sum is 8, from
  // pushing asin out of its domain.
  double square = 0;  // of the difference: 8 sin^2 of the half angle
  for (int i = 0; i < 9; ++i) square += (a.data()[i] - b.data()[i]) * (a.data()[i] - b.data()[i]);
  return 2 * std::asin(std::min(1.0, std::sqrt(square / 8)));
}

QORMath3x3Matrix MatrixOf(const SO3& space, const double* point) {
  QORMath3x3Matrix matrix;
  space.Convert(point, matrix);
  return matrix;
}

TEST(Spaces, SampledRotationsAreUniform) {
  // A uniform rotation carries any direction evenly over the sphere, so each coordinate of the image is
  // uniform between -1 and 1: also in the far corners of all three ways to write a rotation.
  QORPolyUniformRandomGenerator generator(5, 0);
  for (const auto type : Types) {
    const SO3 space(generator, type);
    // With these numbers 1000 samples are expected in each bin.
    constexpr int Count = 20000, Bins = 20;
    int bins[3][3][Bins] = {};
    for (int i = 0; i < Count; ++i) {
      double point[4];
      space.GetRandomPoint(point);
      const QORMath3x3Matrix matrix = MatrixOf(space, point);
      // Maps -1..1 to bins 0..19: a coefficient of 0 lands in bin 10. Exactly 1 would give 20, one
      // past the end, so the clamp is needed for that as well as for rounding slightly beyond
      // either limit.
      for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
          ++bins[row][column][std::clamp(
              static_cast<int>((matrix.GetCoef(row + 1, column + 1) + 1) / 2 * Bins), 0, Bins - 1)];
    }
    for (const auto& row : bins)
      for (const auto& coefficient : row) {
        // Each of the nine coefficients is judged by itself. A bin holding 1100 instead of 1000
        // adds 100 * 100 / 1000 = 10 to the sum.
        double chiSquare = 0;
        for (const int count : coefficient)
          chiSquare += std::pow(count - Count / Bins, 2) / (static_cast<double>(Count) / Bins);
        EXPECT_LT(chiSquare, 50) << "type " << type;  // 19 degrees of freedom: 1 in 10000 exceeds this
      }
  }
}

// Coordinates are not compared directly, since different ones can describe the same rotation.
// Everything goes through matrices instead, which are unique.
TEST(Spaces, RotationsKeepTheirMeaningInEveryForm) {
  test::Random random(1);
  QORPolyUniformRandomGenerator generator(3, 0);
  for (const auto type : Types) {
    const SO3 space(generator, type);
    for (int i = 0; i < test::Cases(20000); ++i) {
      double a[4], b[4], between[4];
      space.GetRandomPoint(a), space.GetRandomPoint(b);
      if (type != SO3::Quaternion &&
          i % 3 == 0) {  // near and at the positions where two angles mean the same
        const double edge = type == SO3::EulerZYX ? QORPIBY2 : QORPI;
        // Only multiples of 3 get here, so i % 2 alternates: 0, 6, 12 lie exactly on the edge,
        // while 3, 9, 15 lie below it by 1e-12 to 1e-3, spread evenly over the powers of ten.
        a[1] = edge - (i % 2) * std::pow(10, test::Uniform(random, -12, -3));
      }
      const QORMath3x3Matrix ma = MatrixOf(space, a), mb = MatrixOf(space, b);
      // The way back from a matrix may pick other coordinates than a, above all on the edge, but
      // they must stand for the same rotation.
      space.Convert(ma, between);
      ASSERT_LT(AngleBetween(ma, MatrixOf(space, between)), 1e-7) << "type " << type;
      const double angle = AngleBetween(ma, mb);
      // The metric of the space is the angle of the turn itself, in radians, squared.
      ASSERT_NEAR(std::sqrt(space.SqDistance(a, b)), angle, 1e-6);
      if (angle > 3.14) continue;  // both ways round are as short
      const double t = test::Uniform(random, 0, 1);
      space.Interpolate(a, b, t, between);
      // This check alone would accept a turn of the right size about a wrong axis. Together with
      // the next one, the two parts add up to the whole angle, which holds only on the shortest
      // way from a to b.
      ASSERT_NEAR(AngleBetween(ma, MatrixOf(space, between)), t * angle, 1e-6) << "type " << type;
      ASSERT_NEAR(AngleBetween(mb, MatrixOf(space, between)), (1 - t) * angle, 1e-6) << "type " << type;
    }
  }
}

// With a middle angle of 0 the first and third angles turn about the same axis, so only their sum
// counts: 0.2 for a and 1.0 for b, a turn of 0.8.
TEST(Spaces, TurnsAboutZSurviveTheGimbal) {
  QORPolyUniformRandomGenerator generator;
  const SO3 space(generator, SO3::EulerZXZ);
  const double a[] = {0.2, 0, 0}, b[] = {0.5, 0, 0.5};
  const SO3::Point from(space, a), to(space, b);
  // The unsigned argument asks for that many points strictly between the ends, not for a fraction.
  // Three points cut the turn of 0.8 into four parts of 0.2, hence the sums 0.4, 0.6 and 0.8.
  const auto points = space.Interpolate(from, to, 3u);
  ASSERT_EQ(points.size(), 3u);
  for (int k = 0; k < 3; ++k) EXPECT_NEAR(points[k][0] + points[k][2], 0.4 + 0.2 * k, 1e-12);
  EXPECT_EQ(space.SqDistance(to, to), 0);
  // A fraction of 1e-9 of the turn is 0.8e-9, whose square is 0.64e-18. A distance computed from a
  // cosine near 1 would lose so small an angle to rounding.
  EXPECT_NEAR(space.SqDistance(from, space.Interpolate(from, to, 1e-9)), 0.64e-18, 1e-23);
}

TEST(Spaces, SamplesFollowTheirFormulas) {
  // Both generators start from the same number and yield the same sequence. The twin must
  // therefore make as many draws as the spaces, in the same order; one draw too many or too few
  // shifts all later expectations.
  QORPolyUniformRandomGenerator generator(9), twin(9);
  // Takes exactly one draw. The calls inside braced lists below run from left to right by the
  // rules of the language, which keeps the draws in order; as ordinary function arguments they
  // could run in any order.
  const auto between = [&](double low, double high) { return low + twin.DoubleRand() * (high - low); };
  const auto expect = [](const QORPolyPPTopologicalPoint& point, const std::vector<double>& expected) {
    for (size_t i = 0; i < expected.size(); ++i)
      ASSERT_NEAR(point[i], expected[i], 1e-12) << "coordinate " << i;
  };
  QORPolyPPTopologicalSpaceR2 plane(generator);
  plane.SetLimits(1, 0, 10), plane.SetLimits(2, -5, 5);
  const QORPolyPPTopologicalSpaceR3 translations(generator);
  SO3 zyx(generator, SO3::EulerZYX), zxz(generator, SO3::EulerZXZ);
  zyx.SetLimits(2, -QORPI, QORPI);  // more than there is
  zxz.SetMaximumRadius(4);
  // Taken after the limits are set, so it carries them. It also draws from the same generator as
  // plane, or the twin would fall out of step.
  const auto clone = plane.Clone();
  for (int i = 0; i < 200; ++i) {
    expect(clone->GetRandomPoint(), {between(0, 10), between(-5, 5)});
    // The box is widened by 3 on each side, then cut to the limits: 0.5 - 3 becomes 0 and 2 + 3 is
    // 5, while 0.1 - 3 stays -2.9 and 2.5 + 3 becomes 5.
    const double low[] = {0.5, 0.1, 3}, high[] = {2, 2.5, 3};
    expect(plane.GetRandomPoint(low, high, 3), {between(0, 5), between(-2.9, 5)});
    // The distance is drawn before the angle and is uniform itself, so samples crowd towards the
    // centre. Only the first coordinate can leave its limits here, falling as low as -1.5, hence
    // the single max.
    const double distance = between(0, 2), angle = between(0, QOR2PI);
    expect(plane.GetRandomPoint(QORPolyPPTopologicalPoint(plane, low), 2),
           {std::max(0.0, 0.5 + distance * std::cos(angle)), 0.1 + distance * std::sin(angle)});
    // The sine of the middle angle is drawn, not the angle, as uniform rotations require. Its full
    // range from -1 to 1 shows that the wider limits set above count only as far as a quarter turn
    // either way.
    expect(zyx.GetRandomPoint(), {between(-QORPI, QORPI), std::asin(between(-1, 1)), between(-QORPI, QORPI)});
    // At a maximum radius of 4 a distance of 1 is a turn of 1 / 4, so each angle is widened by
    // 0.25. The middle range 0.1 to 2.5 becomes 0 to 2.75 and is drawn by its cosine; the last is
    // cut off at a half turn.
    expect(zxz.GetRandomPoint(low, high, 1),
           {between(0.25, 2.25), std::acos(between(std::cos(2.75), 1)), between(2.75, QORPI)});
    // Drawing z evenly, together with an even turn about that axis, spreads directions evenly over
    // the sphere. The order length, turn, z has to match that of the space.
    const double length = between(1, 2), turn = between(-QORPI, QORPI), z = between(-1, 1),
                 flat = length * std::sqrt(1 - z * z);
    // Starts at 1 so that the 0 expected below proves the call wrote to it: a space of
    // translations uses up no rotation.
    double rotationLength = 1;
    const QORPolyPPTopologicalPoint origin(translations);
    expect(translations.GetRandomPoint(origin, 1, 2, nullptr, 0, rotationLength, nullptr),
           {flat * std::cos(turn), flat * std::sin(turn), length * z});
    ASSERT_EQ(rotationLength, 0);
    // Without an iterator nothing says which way to go.
    expect(translations.GetPoint(origin, 2, nullptr, 0, rotationLength, nullptr), {0, 0, 0});
  }

  const double outside[] = {11, -7};
  QORPolyPPTopologicalPoint point(plane, outside);
  // The clone has equal limits but is not the space the point belongs to, so it refuses and leaves
  // the point outside. The point's own space then moves it from (11, -7) to (10, -5).
  EXPECT_EQ(clone->ClampToLimits(point), E_INVALIDARG);
  EXPECT_FALSE(point.IsInsideLimits());
  EXPECT_EQ(plane.ClampToLimits(point), S_OK);
  expect(point, {10, -5});
}

TEST(Spaces, ProductsNumberTheirCoordinatesThrough) {
  test::Output output;
  QORPolyUniformRandomGenerator generator;
  test::PlanningWorld world;
  world.motion = test::PlanningWorld::Turning;
  const auto space = world.MakeSpace(generator)->Clone();
  // Coordinates 0 and 1 belong to the first factor, so coordinate 2 is number 0 of factor 1.
  EXPECT_EQ(space->IdxSubSpace(2), 1u);
  EXPECT_EQ(space->IdxDim(2), 0u);
  EXPECT_EQ(space->SetSpaceLimits(4, 0, 1), E_INVALIDARG);
  EXPECT_EQ(space->SetSpaceLimits(3, -1, 1), S_OK);
  // Asking for the check only reports the coordinates out of limits; the position is still created
  // with them, and clamping it later gives 1, 20, 1.
  const auto position = space->CreatePosition({1, 21, 2}, true);
  EXPECT_EQ(output.Take(),
            "You try to create an invalid point (not in limit space) !!!\n[1.000000,21.000000,2.000000]"
            "QORPolyPPCartesianProduct( Dim = 3 ) \nDofLimit[0]=[0.000000,20.000000]\n"
            "DofLimit[1]=[0.000000,20.000000]\nDofLimit[2]=[-1.000000,1.000000]\n");
  EXPECT_EQ(space->ClampToLimits(*position), S_OK);
  // Factors count from 1 in this call, so 0 yields nothing, and 1 and 2 supply the parts for the
  // copy.
  EXPECT_FALSE(space->GetSubPoint(*position, 0));
  const auto again = zul::MakeShared<QORPolyPPPosition>(
      *space, std::vector{*space->GetSubPoint(*position, 1), *space->GetSubPoint(*position, 2)});
  EXPECT_EQ(again->toVector(), (std::vector{1.0, 20.0, 1.0}));

  // As many coordinates in fewer factors.
  QORPolyPPCartesianProduct::Factors one;
  one.push_back(std::make_unique<QORPolyPPTopologicalSpaceR3>(generator));
  const auto foreign =
      zul::MakeShared<QORPolyPPCartesianProduct>(std::move(one))->CreatePosition({1, 20, 0.5}, false);
  // The positions differ only in the third coordinate, 1 against 0.5, and the different split into
  // factors does not hinder the comparison.
  EXPECT_EQ(space->L2Distance(*again, *foreign), 0.5);
}

// From 3 to -3 the limited space has to go back through 0, a way of 6, while the full one crosses
// the half turn and needs only about 0.283.
TEST(Spaces, PlaneAnglesWrapOnlyOnAFullTurn) {
  test::Random random(2);
  QORPolyUniformRandomGenerator generator;
  QORPolyPPTopologicalSpaceSO2 full(generator), limited(generator);
  ASSERT_EQ(limited.SetLimits(1, -3.1, 3.1), S_OK);
  for (int i = 0; i < test::Cases(20000); ++i) {
    const double a = test::Uniform(random, -3.1, 3.1), b = test::Uniform(random, -3.1, 3.1),
                 t = test::Uniform(random, 0, 1);
    double result;
    limited.Interpolate(&a, &b, t, &result);
    ASSERT_NEAR(result, a + t * (b - a), 1e-12);
    ASSERT_NEAR(limited.SqDistance(&a, &b), (a - b) * (a - b), 1e-12);

    const double turn = std::remainder(b - a, QOR2PI);
    full.Interpolate(&a, &b, t, &result);
    // Compared modulo a full turn, because a + t * turn may pass the half turn where the result
    // has to wrap to stay within it.
    ASSERT_NEAR(std::remainder(result - a - t * turn, QOR2PI), 0, 1e-12);
    ASSERT_LE(std::abs(result), QORPI);
    ASSERT_NEAR(full.SqDistance(&a, &b), turn * turn, 1e-12);
    // The distance to an interval is that to the nearest of many angles in it.
    const double low = std::min(b, t), high = std::max(b, t);
    // The interval is at most 4.1 long, so neighbouring samples are at most 0.0041 apart and the
    // nearest misses the true distance by about 0.002, within the tolerance of 0.01.
    double nearest = 1e9;
    for (int k = 0; k <= 1000; ++k)
      nearest = std::min(nearest, std::abs(std::remainder(low + k * (high - low) / 1000 - a, QOR2PI)));
    ASSERT_NEAR(std::sqrt(full.SqDistanceInterval(0, a, low, high)), nearest, 0.01);
  }
}

TEST(Spaces, LimitsAreKeptAndBadOnesRefused) {
  QORPolyUniformRandomGenerator generator;
  QORPolyPPTopologicalSpaceR3 space(generator);
  double point[3] = {0, 0, 0};
  EXPECT_FALSE(space.IsInsideLimits(point));  // there are none yet
  for (int i = 1; i <= 3; ++i) EXPECT_EQ(space.SetLimits(i, -i, i), S_OK);
  const double nan = std::nan("");
  // Reversed, undefined and misnumbered limits are refused. The samples below are then held to the
  // limits set in the loop above.
  EXPECT_EQ(space.SetLimits(1, 2, 1), E_INVALIDARG);
  EXPECT_EQ(space.SetLimits(1, nan, 1), E_INVALIDARG);
  EXPECT_EQ(space.SetLimits(0, 0, 1), E_INVALIDARG);
  EXPECT_EQ(space.SetLimits(4, 0, 1), E_INVALIDARG);
  for (int i = 0; i < 1000; ++i) {
    space.GetRandomPoint(point);
    ASSERT_TRUE(space.IsInsideLimits(point));
    // A corner of the box, so much of the ball around it lies outside the limits, and samples have
    // to obey both the limits and the radius.
    const double center[3] = {1, -2, 3};
    space.GetRandomPoint(center, 0.5, point);
    ASSERT_TRUE(space.IsInsideLimits(point));
    ASSERT_LE(space.SqDistance(center, point), 0.25);
    double rotationLength;
    space.GetRandomPoint(center, 1, 2, 0.5, rotationLength, point);
    // Translation and rotation share one length as the legs of a right triangle; the range from 1
    // to 2 holds for the two together, not for either alone.
    const double whole = std::sqrt(space.SqDistance(center, point) + rotationLength * rotationLength);
    ASSERT_TRUE(whole > 1 - 1e-9 && whole < 2 + 1e-9);
  }
  // Comparisons with an undefined value are false, so a test written as "not below and not above"
  // would let this point pass.
  point[1] = nan;
  EXPECT_FALSE(space.IsInsideLimits(point));
}

TEST(Spaces, StepsThatCannotBeCountedAreNone) {
  test::PlanningWorld world;
  QORPolyUniformRandomGenerator generator;
  const auto space = world.MakeSpace(generator);
  const auto a = space->CreatePosition({0, 0}, false), b = space->CreatePosition({3, 4}, false);
  /// Makes as many configurations as it is asked for.
  struct Obedient : QORPolyPPCartesianProduct {
    using QORPolyPPCartesianProduct::QORPolyPPCartesianProduct;
    std::vector<QORPolyPPPositionPtr> Interpolate(const QORPolyPPPosition&, const QORPolyPPPosition&,
                                                  unsigned count) const override {
      // This is the real check: the count must be bounded before it is passed on. The empty result
      // returned here makes the later test for emptiness hold in any case.
      EXPECT_LE(count, MaxInterpolationSteps);
      return {};
    }
  };
  const auto obedient = zul::MakeShared<Obedient>(QORPolyPPCartesianProduct::Factors());
  // The distance from (0, 0) to (3, 4) is 5, and 5 / 1.5 is cut down to 3. Equal ends give 0,
  // which differs from ~0u, the answer when no count is possible.
  EXPECT_EQ(space->GetInterpolationStep(*a, *b, 1.5, true), 3u);
  EXPECT_EQ(space->GetInterpolationStep(*a, *a, 1.5, true), 0u);
  // The last step is positive and valid in itself, but 5 / 1e-300 is far beyond what an unsigned
  // count can hold.
  for (const double step : {0.0, -1.0, std::nan(""), 1e-300}) {
    EXPECT_EQ(space->GetInterpolationStep(*a, *b, step, true), ~0u);
    EXPECT_TRUE(space->Interpolates(*a, *b, step, true).empty());
    EXPECT_TRUE(obedient->Interpolates(*a, *b, step, true).empty());
    test::WorldChecker checker(world);  // no walls: everything would be free
    checker.SetDistanceScale(step);
    QORPolyPPPositionPtr lastValid;
    // An uncountable step must not pass for a free way, nor may it leave a last valid position
    // behind.
    EXPECT_EQ(checker.TestConfigurations(*a, *b), QORPolyPPConfigurationChecker::NoResult);
    EXPECT_EQ(checker.FastTestConfigurations(*a, *b), QORPolyPPConfigurationChecker::NoResult);
    EXPECT_EQ(checker.TestConfigurations(*a, b, lastValid, true), QORPolyPPConfigurationChecker::NoResult);
    EXPECT_EQ(checker.TestConfigurationsCached(*space, *a, b, lastValid, true),
              QORPolyPPConfigurationChecker::NoResult);
    EXPECT_EQ(lastValid, nullptr);
  }
}

TEST(Spaces, PositionsOutliveTheirSpace) {
  QORPolyPPPositionPtr position;
  {
    QORPolyUniformRandomGenerator generator;
    test::PlanningWorld world;
    world.motion = test::PlanningWorld::Free;
    const auto original = world.MakeSpace(generator)->CreatePosition({1, 2, 3, 0.1, 0.2, 0.3}, false);
    original->SetUserId(7);
    const auto clone = original->GetSpace().Clone(generator);
    // The copy goes into the cloned space and takes the user id along. After the block the local
    // pointers and the generator are gone, so the position itself has to keep its space alive;
    // nothing below draws random points.
    position = zul::MakeShared<QORPolyPPPosition>(*clone, *original);
  }
  EXPECT_TRUE(position->IsInsideLimits());
  EXPECT_EQ(position->GetUserId(), 7u);
  EXPECT_EQ(position->toJson(), "[1.000000,2.000000,3.000000,0.100000,0.200000,0.300000]");
  EXPECT_EQ(position->GetSpace().L2Distance(*position, *position), 0);
}

TEST(Spaces, PlacementsBecomeConfigurationsAndBack) {
  test::Random random(4);
  const auto vector = [&] {
    return QORMathVector{test::Uniform(random, -1, 1), test::Uniform(random, -1, 1),
                         test::Uniform(random, -1, 1)};
  };
  const auto turned = [&] {
    // The columns of a rotation matrix are perpendicular unit vectors, which makes them a valid
    // frame at any origin.
    const QORMath3x3Matrix m(test::Uniform(random, -3, 3), vector());
    return QORMathAxis(QORMathPoint() + vector() * 10, m.GetColumn(1), m.GetColumn(2), m.GetColumn(3));
  };
  for (const auto type : Types)
    for (int i = 0; i < test::Cases(500); ++i) {
      const QORMathAxis translations = turned();
      QORPolyAssemblyPathInterpolator interpolator(translations, turned(), type);
      const QORMathTransformation a(QORMath3x3Matrix(test::Uniform(random, -3, 3), vector()), vector() * 5);
      const auto near = [](const QORMathTransformation& s, const QORMathTransformation& t) {
        // Three points not on one line fix a rigid motion. The two at distance 9 make small turns
        // visible, and the negated comparison also rejects undefined distances.
        for (const QORMathPoint& p : {QORMathPoint(), QORMathPoint(9, 0, 0), QORMathPoint(0, 9, 0)})
          if (!((s * p).DistanceTo(t * p) < 1e-6)) return false;
        return true;
      };
      ASSERT_TRUE(near(interpolator.ConvertTo3D(*interpolator.ConvertToPP(a)), a));
      ASSERT_TRUE(near(interpolator.Interpolate(a, {}, 0), a));
      ASSERT_TRUE(near(interpolator.Interpolate(a, {}, 1), {}));
      // The first coordinate is a move along the first direction of the frame for translations.
      const QORMathTransformation along(translations.GetFirstDirection() * 4);
      ASSERT_NEAR((*interpolator.ConvertToPP(along))[0], 4, 1e-9);
      ASSERT_EQ(interpolator.SetLimits(1, 1, -1), E_INVALIDARG);
    }
}

TEST(Spaces, InterpolatedPlacementsKeepTheirLimits) {
  const QORMathTransformation moved(QORMath3x3Matrix(2, {0, 0, 1}), {8, 0, 0});
  QORPolyAssemblyPathInterpolator interpolator({}, {}, SO3::EulerZYX), without({}, {}, SO3::EulerZYX, true);
  // Captures by reference and computes anew on each call, so it sees limits set in between.
  // Without limits it gives half of the turn by 2 and half of the move by 8, that is 1 and 4.
  const auto halfWay = [&] { return interpolator.Convert(interpolator.Interpolate({}, moved, 0.5)); };
  EXPECT_NEAR((*halfWay())[3], 1, 1e-12);
  EXPECT_EQ(interpolator.SetLimits(7, 0, 1), E_INVALIDARG);
  // Number 4 is index 3, the turn about z, which is then cut from 1 to 0.5. In the same way the
  // move is later cut from 4 to 3.
  EXPECT_EQ(interpolator.SetLimits(4, -0.5, 0.5), S_OK);
  EXPECT_NEAR((*halfWay())[3], 0.5, 1e-12);
  EXPECT_NEAR((*halfWay())[0], 4, 1e-12);  // it has no limits
  EXPECT_EQ(interpolator.SetLimits(1, 0, 3), S_OK);
  EXPECT_NEAR((*halfWay())[0], 3, 1e-12);

  // The last constructor argument changes the outcome: no configuration is made, the interpolated
  // placement has no translation where the other would give 4, and even proper limits are refused.
  EXPECT_EQ(without.Convert(moved), nullptr);
  EXPECT_EQ(without.Interpolate({}, moved, 0.5).GetVector().Norm(), 0);
  EXPECT_EQ(without.SetLimits(1, 0, 1), E_FAIL);
}

TEST(Spaces, TheMovingBoxTellsBothSpacesItsRadii) {
  QORPolyAssemblyPathInterpolator interpolator({}, {}, SO3::EulerZYX);
  interpolator.SetMovingBox(QORMathBox(QORMathPoint(), QORMathPoint(2, 4, 6)));
  // The translations are the first factor of the product. The half sizes of the box are 1, 2 and
  // 3, and the radius about an axis is the diagonal of the other two: sqrt(4 + 9) for x, sqrt(1 +
  // 9) for y and sqrt(1 + 4) for z.
  const auto translations = dynamic_cast<const QORPolyPPTopologicalSpaceR3*>(
      interpolator.GetSpace()->GetListOfTopoSpaces().front().get());
  ASSERT_TRUE(translations);
  const QORMathVector& radii = translations->GetAxisRadii();
  EXPECT_NEAR(radii.x, std::sqrt(13), 1e-12);
  EXPECT_NEAR(radii.y, std::sqrt(10), 1e-12);
  EXPECT_NEAR(radii.z, std::sqrt(5), 1e-12);
}

}  // namespace
