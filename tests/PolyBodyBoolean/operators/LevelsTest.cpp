// The passes at the later levels of behaviour: with tolerances, with many operands, and with what they do to
// simplify.
#include <numbers>
#include <numeric>
#include <set>

#include "BooleanJudge.h"
#include "CutSolids.h"
#include "Holes.h"
#include "LatticeBoxes.h"
#include "PolyOverlayClusterTransitivityKillerByAttraction.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayCutOperands.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyBodyOverlayOnePassProcessor.h"
#include "QORPolyOverlayQMDecimator.h"
#include "QORPolyTriangleUtil.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"
#include "QORZULOverlayLevels.h"

namespace {

using namespace test;

constexpr double Tolerance = 1e-3;

QORPolyBodyBooleanOptions AtLevel(std::int16_t level = INT16_MAX) {
  QORPolyBodyBooleanOptions options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>(level).get());
  return options;
}

QORPolyBodyBooleanOptions Tolerant(std::int16_t level = INT16_MAX) {
  QORPolyBodyBooleanOptions options = AtLevel(level);
  options.SetDoTolerant(true);
  options.SetOverlayingTolerance(Tolerance);
  return options;
}

Soup Cube(double low, double high) { return Box({low, low, low}, {high, high, high}); }

Soup GridBox(Random& random) {
  QORMathPoint low, high;
  for (int axis = 0; axis < 3; ++axis) {
    low[axis] = UniformInt(random, 0, 3);
    high[axis] = UniformInt(random, static_cast<int>(low[axis]) + 1, 4);
  }
  return Shuffled(Box(low, high), random);
}

/// Turns and shifts a body near the origin, so that no point moves by more than half of the tolerance.
Soup Nudged(const Soup& soup, Random& random) {
  const auto direction = [&] {
    return QORMathVector{Uniform(random, -1, 1), Uniform(random, -1, 1), Uniform(random, -1, 1)}.Normalized();
  };
  Soup nudged = Moved(soup, QORMathTransformation(0.03 * Tolerance, QORMathLine({0, 0, 0}, direction())));
  const QORMathVector shift = direction() * 0.25 * Tolerance;
  for (QORMathPoint& p : nudged.points) p = p + shift;
  return nudged;
}

Soup Combine(const Soup& a, Operation operation, const Soup& b, const QORPolyBodyBooleanOptions& options) {
  const BodyPtr first = MakeSolid(a), second = MakeSolid(b);
  const BodyPtr result = BooleanRun(Road::Passes, *first, *second, options)(operation);
  EXPECT_TRUE(IsSound(*result));
  return Welded(ToSoup(*result));
}

/// Each of these levels takes another way through the passes.
constexpr std::int16_t Levels[] = {QORZULVersionLevel_PolyOverlay_ActivateIterativeOverlay,
                                   QORZULVersionLevel_PolyOverlay_Decimation,
                                   QORZULVersionLevel_PolyOverlay_IterativePermanentMigration,
                                   QORZULVersionLevel_PolyOverlay_PermanentCCOrder, INT16_MAX};

TEST(TolerantPasses, BoxesThatMissByAHairAreBoxesThatTouch) {
  for (int i = 0; i < Cases(60); ++i) {
    Random random(i);
    const Soup a = GridBox(random), b = GridBox(random);
    const QORMathTransformation tilt = RandomMotion(random);
    const Soup first = Moved(a, tilt), second = Moved(Nudged(b, random), tilt);
    const Operation operation = AllOperations[i % 3];
    const Soup result = Combine(first, operation, second, Tolerant(Levels[i % std::size(Levels)])),
               expected = Combine(a, operation, b, {});
    ASSERT_NEAR(Area(result), Area(expected), 100 * Tolerance) << i;
    ASSERT_NEAR(Volume(result), Volume(expected), 100 * Tolerance) << i;
    ASSERT_EQ(NbCrossings(result), 0) << i;
    const Soup both = Together({first, second});
    for (const QORMathPoint& p : result.points) {
      double square = HUGE_VAL;
      for (std::size_t t = 0; t < both.triangles.size(); ++t)
        square = std::min(square, SquareDistance(p, GetTriangle(both, t)));
      ASSERT_LE(std::sqrt(square), Tolerance) << i;
    }
  }
}

TEST(TolerantPasses, StudsOfOneBodyMayLeanOnEachOther) {
  const Soup plate = Box({-1, -1, -1}, {4, 4, 0});
  for (const double y : {-0.5, 0.25, 1.5}) {
    // On the plate, a corner of the lower stud lies on an edge of the higher one.
    Soup studs = Together({Box({0, 0, 0}, {1, 2, 1}), Box({1, y, 0}, {2, y + 1, 0.5})});
    for (QORMathPoint& p : studs.points) p.z += 0.3 * Tolerance;
    for (const std::int16_t level : Levels) {
      const Soup sum = Combine(plate, Union, studs, Tolerant(level));
      EXPECT_NEAR(Volume(sum), Volume(plate) + Volume(studs), 10 * Tolerance) << y << " at level " << level;
    }
  }
}

/// Turned, the plate and the stud on it share a plane only up to rounding, and the tool cuts through both.
TEST(TolerantPasses, ABodyWhosePartsStandOnEachOtherCanBeCut) {
  const Soup plate = Box({0, 0, 0}, {4, 4, 1}), stud = Box({1.4, 1.2, 1}, {2.6, 2.5, 2});
  std::vector<int> seeds = {97};  // here the plane breeds cuts from the first search on
  for (int i = 0; i < Cases(15); ++i) seeds.push_back(i);
  for (const int i : seeds) {
    Random random(i);
    const QORMathTransformation tilt = RandomMotion(random);
    Soup tool = Moved(Cube(-1, 1), RandomMotion(random));
    for (QORMathPoint& p : tool.points) p = p + QORMathVector(2, 2, 1);
    const auto common = [&](const Soup& body) {
      return Volume(Combine(Moved(body, tilt), Intersection, Moved(tool, tilt),
                            Tolerant(Levels[i % std::size(Levels)])));
    };
    ASSERT_NEAR(common(Together({plate, stud})), common(plate) + common(stud), 10 * Tolerance) << i;
  }
}

/// The touching walls have common edges, but are not cut alike. Turned, they cross by rounding.
TEST(TolerantPasses, ARowOfBoxesThatTouchSideBySideCanBeCut) {
  for (int i = 0; i < Cases(40); ++i) {
    Random random(i);
    std::vector<Soup> boxes;
    for (double x = 0; boxes.size() < 5;) {
      const double end = x + Uniform(random, 0.5, 1.5);
      boxes.push_back(Box({x, 0, 0}, {end, 1, Uniform(random, 0.5, 2)}));
      x = end;
    }
    const QORMathTransformation tilt = RandomMotion(random);
    Soup tool = Moved(Cube(-1, 1), RandomMotion(random));
    for (QORMathPoint& p : tool.points) p = p + QORMathVector(2.5, 0.5, 1);
    tool = Moved(tool, tilt);
    double expected = 0;
    for (Soup& box : boxes) {
      box = Moved(box, tilt);
      expected += Volume(Combine(box, Subtraction, tool, Tolerant()));
    }
    ASSERT_NEAR(Volume(Combine(Together(boxes), Subtraction, tool, Tolerant())), expected, 10 * Tolerance)
        << i;
  }
}

/// The two sides of the wall have crossing diagonals, or the same.
TEST(TolerantPasses, SolidsWithACommonWallOnOneFaceAreCut) {
  const Soup box = Box({0, 0, 0}, {1, 1, 1});
  Soup mirrored = Reversed(box);
  for (QORMathPoint& point : mirrored.points) point.x = 2 - point.x;
  const BodyPtr tool = MakeSolid(Box({-1, -1, -1}, {1.5, 0.5, 0.5}));
  for (const Soup& other : {Box({1, 0, 0}, {2, 1, 1}), mirrored}) {
    const Soup pair = Welded(Together({box, other}));
    const BodyPtr body = MakeBody(pair, std::vector<int>(pair.triangles.size()));
    EXPECT_NEAR(Volume(ToSoup(*BooleanRun(Road::Passes, *body, *tool, Tolerant())(Intersection))), 0.375,
                1e-9);
  }
}

/// Turned, the four corners of the wall lie in one plane only up to rounding, so that its two sides enclose a
/// hair if their diagonals cross.
TEST(TolerantPasses, NoWallStaysBetweenSolidsOfOneBody) {
  const Soup box = Box({0, 0, 0}, {1, 1, 1}), tool = Cube(10, 11);
  Soup mirrored = Reversed(box);
  for (QORMathPoint& point : mirrored.points) point.x = 2 - point.x;
  for (int i = 0; i < Cases(20); ++i) {
    Random random(i);
    const QORMathTransformation tilt = RandomMotion(random);
    for (const Soup& other : {Box({1, 0, 0}, {2, 1, 1}), mirrored}) {
      const Soup pair = Welded(Moved(Together({box, other}), tilt));
      ASSERT_NEAR(Area(Combine(pair, Union, tool, Tolerant())), 10 + 6, 1e-9) << i;
    }
  }
}

/// Where several boxes meet at an edge, rounding lets some of their walls cross, and the corners of one lie
/// in the sides of others.
TEST(TolerantPasses, APileOfBoxesIsOneSolid) {
  constexpr int Size = 3;
  for (int i = 0; i < Cases(150); ++i) {
    Random random(i);
    std::set<LatticePoint> taken;
    std::vector<Soup> boxes;
    for (int k = 0; k < 40; ++k) {
      LatticePoint low, high;
      for (int axis = 0; axis < 3; ++axis) {
        low[axis] = UniformInt(random, 0, Size - 1);
        high[axis] = UniformInt(random, low[axis] + 1, std::min(low[axis] + 2, Size));
      }
      std::set<LatticePoint> cells;
      for (int x = low[0]; x < high[0]; ++x)
        for (int y = low[1]; y < high[1]; ++y)
          for (int z = low[2]; z < high[2]; ++z) cells.insert({x, y, z});
      if (std::ranges::any_of(cells, [&](const LatticePoint& cell) { return taken.contains(cell); }))
        continue;
      taken.merge(cells);
      boxes.push_back(
          Box({1.0 * low[0], 1.0 * low[1], 1.0 * low[2]}, {1.0 * high[0], 1.0 * high[1], 1.0 * high[2]}));
    }
    const Soup pile = Welded(Moved(Together(boxes), RandomMotion(random)));
    ASSERT_NEAR(Volume(Combine(pile, Subtraction, Cube(10, 11), Tolerant())),
                static_cast<double>(taken.size()), 1e-9)
        << i;
  }
}

/// The tool cuts a corner off the underside of the plate, so nothing brings out where the stud meets it.
TEST(TolerantPasses, AShellThatTheToolDoesNotTouchStays) {
  const Soup plate = Box({0, 0, 0}, {4, 4, 1}), tool = Box({-1, -1, -1}, {0.5, 0.5, 0.5});
  constexpr double VolumeOfBoth = 17, VolumeOfTool = 3.375, VolumeInBoth = 0.125;
  const double expected[] = {VolumeOfBoth + VolumeOfTool - VolumeInBoth, VolumeInBoth,
                             VolumeOfBoth - VolumeInBoth};
  for (const double depth : {0.0, 1e-9, 0.4 * Tolerance})
    for (int i = 0; i < Cases(12); ++i) {
      Random random(i);
      const QORMathTransformation tilt = RandomMotion(random);
      const Soup body = Moved(Together({plate, Box({2, 2, 1 - depth}, {3, 3, 2 - depth})}), tilt);
      for (int k = 0; k < 3; ++k)
        ASSERT_NEAR(Volume(Combine(body, AllOperations[k], Moved(tool, tilt), Tolerant())), expected[k],
                    10 * Tolerance)
            << depth << ' ' << i << ' ' << k;
    }
}

/// Two parts of the surface lie on each other: no contact between the operands tells which comes first.
TEST(TolerantPasses, ABodyMayHaveWallsWithoutThickness) {
  const Soup cube = Box({0, 0, 0}, {1, 1, 1});
  const auto addFin = [&](const QORMathPoint& tip) {
    Soup soup = cube;
    const int a = cube.triangles[0][0], b = cube.triangles[0][1], c = static_cast<int>(cube.points.size());
    soup.points.push_back(tip);
    soup.triangles.insert(soup.triangles.end(), {{a, b, c}, {b, a, c}});
    return soup;
  };
  const QORMathPoint onEdge = cube.Corner(0, 0) + (cube.Corner(0, 1) - cube.Corner(0, 0)) * 0.5;
  // Some walls have one diagonal on one side and the other one on the other side.
  const Soup boxes = Welded(Together({cube, Box({0, 0, 1}, {1, 1, 2}), Box({0, 1, 0}, {1, 2, 1})}));
  Soup mirrored = Reversed(cube);
  for (QORMathPoint& p : mirrored.points) p.x = 1 - p.x;
  const struct {
    const char* name;
    Soup body;
    double volume;
  } cases[] = {{"fin", addFin({2, 0.4, 0.3}), 1},
               {"fin without area", addFin(onEdge), 1},
               {"boxes", boxes, 3},
               {"the same box twice", Welded(Together({cube, mirrored})), 1}};
  const Soup cutting = Box({-1, -1, -1}, {0.5, 0.5, 0.5}), apart = Box({0, 0, 4}, {1, 1, 5});
  constexpr double CutOff = 0.125;
  for (const auto& shape : cases)
    for (int i = 0; i < 2 * std::ssize(Levels); ++i) {
      Random random(i);
      const QORMathTransformation tilt =
          i < std::ssize(Levels) ? QORMathTransformation() : RandomMotion(random);
      const auto subtract = [&](const Soup& tool) {
        return Volume(Combine(Moved(shape.body, tilt), Subtraction, Moved(tool, tilt),
                              Tolerant(Levels[i % std::size(Levels)])));
      };
      EXPECT_NEAR(subtract(apart), shape.volume, 1e-9) << shape.name << ' ' << i;
      EXPECT_NEAR(subtract(cutting), shape.volume - CutOff, 10 * Tolerance) << shape.name << ' ' << i;
    }
}

/// With this turn a triangle less remains where the two lie on each other. Far from the origin that changes
/// the sum which gives the volume by more than the volume.
TEST(TolerantPasses, BodiesMayStandOnEachOtherFarFromTheOrigin) {
  Random random(238);
  const auto makeStar = [](double turn, double bottom) {
    std::vector<QORMathPoint2D> outline;
    for (int i = 0; i < 20; ++i) {
      const double angle = turn + i * std::numbers::pi / 10, radius = i % 4 < 2 ? 10 : 5;
      outline.emplace_back(radius * std::cos(angle), radius * std::sin(angle));
    }
    return Prism(outline, bottom, bottom + 2);
  };
  Soup stars[] = {makeStar(0, 0), makeStar(Uniform(random, 0, 1), 2)};
  const QORMathTransformation tilt = RandomMotion(random);
  for (Soup& star : stars) {
    star = Moved(star, tilt);
    for (QORMathPoint& p : star.points) p = p + QORMathVector(1e5, 1e5, 1e5);
  }
  const double volume = Volume(Combine(stars[0], Union, stars[1], Tolerant()));
  EXPECT_NEAR(volume, 2 * Volume(makeStar(0, 0)), 100 * Tolerance);
}

TEST(TolerantPasses, OnlyANarrowGapCloses) {
  for (const auto& [gap, nbShells] : {std::pair(0.4 * Tolerance, 1), {10 * Tolerance, 2}})
    EXPECT_EQ(NbShells(Combine(Cube(0, 1), Union, Box({1 + gap, 0.3, 0.2}, {2, 1.4, 0.9}), Tolerant())),
              nbShells);
}

TEST(TolerantPasses, ANearCopyIsTheSameBody) {
  for (int i = 0; i < Cases(10); ++i) {
    Random random(i);
    const Soup body = RandomPolyhedron(random, 4), copy = Nudged(body, random);
    const QORPolyBodyBooleanOptions options = Tolerant(Levels[i % std::size(Levels)]);
    EXPECT_EQ(Combine(body, Union, copy, options).triangles.size(), body.triangles.size()) << i;
    EXPECT_TRUE(Combine(body, Subtraction, copy, options).triangles.empty()) << i;
  }
}

/// Its corners at (1, 0) are pairs. If only one of the operands lost such a short side, their long faces
/// would be cut along different diagonals and enclose a sliver.
TEST(TolerantPasses, ABodyWithSidesShorterThanTheToleranceAndItsNearCopyLeaveNothing) {
  for (int i = 0; i < Cases(40); ++i) {
    Random random(i);
    const Soup body =
        Prism({{1, 0}, {1, Uniform(random, 0.1, 0.9) * Tolerance}, {-0.5, 0.9}, {-0.5, -0.9}}, 0, 2);
    EXPECT_TRUE(Combine(body, Subtraction, Nudged(body, random), Tolerant()).triangles.empty()) << i;
  }
}

/// Long triangles run along the rounded corner. If corners of one body were merged with others than their
/// copies, the two would be cut along other diagonals there.
TEST(TolerantPasses, ABodyWithAFinelyRoundedCornerLeavesNothingInItsNearCopy) {
  const auto makePlate = [](double side, double radius) {
    const int nb = static_cast<int>(std::numbers::pi / 2 * radius / side);
    std::vector<QORMathPoint2D> outline = {{0, 1}, {0, 0}, {1, 0}};
    for (int k = 0; k <= nb; ++k) {
      const double angle = std::numbers::pi / 2 * k / nb;
      outline.emplace_back(1 - radius + radius * std::cos(angle), 1 - radius + radius * std::sin(angle));
    }
    return Prism(outline, 0, 0.5);
  };
  const auto expectNothing = [](const Soup& body, const Soup& copy, const char* name, int i) {
    const BodyPtr first = MakeSolid(body), second = MakeSolid(copy);
    EXPECT_EQ(BooleanRun(Road::Operator, *first, *second, Tolerant())(Subtraction)->GetNbFaces(), 0)
        << name << ' ' << i;
  };
  for (int i = 0; i < Cases(60); ++i) {
    Random random(i);
    const double side = Uniform(random, 0.5, 1) * Tolerance, radius = Uniform(random, 5, 25) * Tolerance;
    const Soup plate = makePlate(side, radius);
    expectNothing(plate, Nudged(plate, random), "nudged", i);
  }
  struct Shift {
    double side, radius;
    QORMathVector by;
  };
  int i = 0;
  // By the last two, most corners come nearest to the copies of their neighbours.
  for (const Shift& shift : {Shift{0.58, 25, {0.2, 0.2, 0.1}},
                             {0.58, 25, {0.2, 0.2, 0.2}},
                             {0.98, 11.3, {0.37, -0.5, -0.27}},
                             {0.99, 8.8, {0.1, -0.6, -0.3}}}) {
    const Soup plate = makePlate(shift.side * Tolerance, shift.radius * Tolerance);
    Soup copy = plate;
    for (QORMathPoint& p : copy.points) p = p + shift.by * Tolerance;
    expectNothing(plate, copy, "shifted", i++);
  }
}

/// The coarse one has 0.5 less volume, and each of the two changes by more than a body may that is not a near
/// copy of the other.
TEST(TolerantPasses, ACylinderThatIsMeshedMoreFinelyIsTheSameBody) {
  const Soup coarse = Prism(RegularPolygon(8, 1), 0, 2),
             fine = Moved(Prism(RegularPolygon(40, 1), 0, 2),
                          QORMathTransformation(0.07, QORMathLine({0, 0, 0}, QORMathVector(0, 0, 1))));
  QORPolyBodyBooleanOptions options = Tolerant();
  options.SetOverlayingTolerance(1.2 * (1 - std::cos(std::numbers::pi / 8)));
  const BodyPtr a = MakeSolid(coarse), b = MakeSolid(fine);
  const auto combine = [&](Operation operation) {
    return Welded(ToSoup(*BooleanRun(Road::Operator, *a, *b, options)(operation)));
  };
  const Soup sum = combine(Union), rest = combine(Subtraction);
  EXPECT_TRUE(IsClosed(sum));
  EXPECT_GE(Volume(sum), Volume(coarse));
  EXPECT_LE(Volume(sum), Volume(fine));
  EXPECT_LE(Area(rest), 0.01 * Area(coarse));
}

/// Bodies without edges are hard for the earliest level, and it may refuse them. Two corners are a pair.
TEST(TolerantPasses, ANearCopyIsTheSameBodyEvenWithoutEdges) {
  constexpr double Radius = 50 * Tolerance, HalfLength = 5 * Radius;
  int nbDone = 0;
  for (int i = 0; i < Cases(100); ++i) {
    Random random(i);
    std::vector<QORMathPoint2D> outline = RegularPolygon(8, Radius);
    outline.insert(outline.begin() + 1, {Radius, Uniform(random, 0.1, 0.9) * Tolerance});
    const QORMathVector axis{Uniform(random, -1, 1), Uniform(random, -1, 1), Uniform(random, -1, 1)};
    const QORMathTransformation turn(0.5 * Tolerance / HalfLength, QORMathLine({0, 0, 0}, axis.Normalized()));
    const Soup body = Prism(outline, -HalfLength, HalfLength);
    const BodyPtr first = MakeBody(body), second = MakeBody(Moved(body, turn));
    const QORPolyBodyBooleanOptions options = Tolerant(0);
    QORPolyBody* difference = nullptr;
    if (FAILED(QORPolyBodyBoolean(&options).Run(*first, nullptr, *second, nullptr, Subtraction, difference)))
      continue;
    ++nbDone;
    EXPECT_TRUE(!difference || BodyPtr::Attach(difference)->GetFaces().empty()) << i;
  }
  EXPECT_GT(nbDone, Cases(100) / 3);
}

BodyPtr MakeSolidOfTriangles(const Soup& soup) {
  std::vector<int> faces(soup.triangles.size());
  std::iota(faces.begin(), faces.end(), 0);
  return MakeBody(soup, faces, /*volume=*/true);
}

/// A short side shrinks to a point where the shorter body ends in the walls of the longer one.
TEST(TolerantPasses, ABodyMayEndInNarrowWalls) {
  constexpr double Radius = 50 * Tolerance, Length = 2 * Radius;
  for (int i = 0; i < Cases(60); ++i) {
    Random random(i);
    std::vector<QORMathPoint2D> outline = RegularPolygon(5, Radius);
    outline.insert(outline.begin() + 1, {Radius, Uniform(random, 0.1, 0.9) * Tolerance});
    const QORMathVector shift{Uniform(random, -0.3, 0.3), Uniform(random, -0.3, 0.3),
                              Uniform(random, -0.3, 0.3)};
    const Soup whole = Prism(outline, 0, Length);
    Soup half = Prism(outline, 0, Length / 2);
    for (QORMathPoint& p : half.points) p = p + shift * Tolerance;
    const BodyPtr first = MakeSolidOfTriangles(whole), second = MakeSolidOfTriangles(half);
    for (const Operation operation : {Intersection, Subtraction}) {
      const QORPolyBodyBooleanOptions options = Tolerant(0);
      QORPolyBody* made = nullptr;
      ASSERT_EQ(QORPolyBodyBoolean(&options).Run(*first, nullptr, *second, nullptr, operation, made), S_OK)
          << i;
      EXPECT_NEAR(Volume(ToSoup(*BodyPtr::Attach(made))), Volume(half), Tolerance * Area(half)) << i;
    }
  }
}

/// The corners of the common end are a hair off, so its narrow triangle turns far and crosses the other one.
TEST(TolerantPasses, ANarrowTriangleMayCrossTheOneItLiesOn) {
  const std::vector<QORMathPoint2D> outline{
      {0.05, 0}, {0.05, 0.5 * Tolerance}, {-0.03, 0.04}, {-0.03, -0.04}};
  const Soup low = Prism(outline, 0, 0.1);
  for (unsigned isRaised = 0; isRaised < 16; ++isRaised) {
    Soup high = Prism(outline, 0.1, 0.2);
    for (int k = 0; k < 4; ++k) high.points[k].z += (isRaised >> k & 1 ? 0.3 : -0.3) * Tolerance;
    const BodyPtr first = MakeSolidOfTriangles(low), second = MakeSolidOfTriangles(high);
    const QORPolyBodyBooleanOptions options = Tolerant(0);
    QORPolyBody* sum = nullptr;
    ASSERT_EQ(QORPolyBodyBoolean(&options).Run(*first, nullptr, *second, nullptr, Union, sum), S_OK)
        << isRaised;
    EXPECT_NEAR(Volume(ToSoup(*BodyPtr::Attach(sum))), 2 * Volume(low), Tolerance * Area(low)) << isRaised;
  }
}

/// Just beyond the tolerance, narrow strips stay between the two bodies. One attempt alone makes nothing of
/// them.
TEST(TolerantPasses, ACopyMayLieJustBeyondTheTolerance) {
  const Soup body = Together({Box({0, 0, 0}, {4, 4, 1}), Box({0.4, 1, 1}, {1.2, 2, 2}),
                              Box({1.6, 2, 1}, {2.4, 3, 2}), Box({2.8, 0.5, 1}, {3.6, 1.5, 2})});
  for (int i = 0; i < Cases(4); ++i) {
    Random random(i);
    const QORMathTransformation tilt = RandomMotion(random);
    const double shift = Uniform(random, 1.05, 1.3) * Tolerance;
    Soup copy = body;
    for (QORMathPoint& p : copy.points) p.x += shift;
    const BodyPtr first = MakeSolid(Moved(body, tilt)), second = MakeSolid(Moved(copy, tilt));
    const QORPolyBodyBooleanOptions options = Tolerant();
    QORPolyBodyBoolean boolean(&options);
    boolean.AddOperand(*first, nullptr, 0);
    boolean.AddOperand(*second, nullptr, 1);
    for (const char* run : {"first run", "second run"}) {
      ASSERT_EQ(boolean.Run(), S_OK) << i << ' ' << run;
      EXPECT_NEAR(Volume(ToSoup(*boolean.GetResult(nullptr, Union))), Volume(body), 20 * Tolerance) << i;
    }
  }
}

/// The corners of the rims are closer than the tolerance, so the contacts chain all round.
TEST(TolerantPasses, ChainsOfSmallGapsDoNotCrushABody) {
  const Soup rod = Prism(RegularPolygon(24, 3.5 * Tolerance), -8 * Tolerance, 8 * Tolerance);
  for (const int step : {1, 2}) {
    const QORMathTransformation turn(0.1 + 0.04 * step, QORMathLine({0, 0, 0}, QORMathVector(0.3, 0.5, 0.8)));
    const BodyPtr first = MakeBody(rod), second = MakeBody(Moved(rod, turn));
    EXPECT_GT(Volume(ToSoup(*BooleanRun(Road::Passes, *first, *second, Tolerant())(Union))),
              0.9 * Volume(rod))
        << step;
  }
}

/// The tolerance leaves folds in the thin rods. Winding numbers that start from one of them are wrong on all
/// of the rod. Beside large balls that is too small a part to be noticed afterwards.
TEST(TolerantPasses, ARodDoesNotVanishInItsTurnedCopy) {
  const Soup rod = Prism(RegularPolygon(32, 5 * Tolerance), -8 * Tolerance, 8 * Tolerance);
  const Soup turned =
      Moved(rod, QORMathTransformation(0.22, QORMathLine({0, 0, 0}, QORMathVector(0.3, 0.5, 0.8))));
  const auto makeBall = [](double x) { return UVSphere({x, 0, 0}, 100 * Tolerance, 40, 40); };
  const Soup ball = makeBall(-200 * Tolerance), otherBall = makeBall(200 * Tolerance);
  for (const bool hasBalls : {false, true}) {
    SCOPED_TRACE(hasBalls);
    const BodyPtr first = MakeBody(hasBalls ? Together({rod, ball}) : rod);
    const BodyPtr second = MakeBody(hasBalls ? Together({turned, otherBall}) : turned);
    const Soup sum = Welded(ToSoup(*BooleanRun(Road::Operator, *first, *second, Tolerant())(Union)));
    EXPECT_TRUE(IsClosed(sum));
    const double volume = Volume(sum) - (hasBalls ? Volume(ball) + Volume(otherBall) : 0);
    EXPECT_GT(volume, 0.95 * Volume(rod));
    EXPECT_LT(volume, 1.15 * Volume(rod));
  }
}

/// Their sides are much narrower than the tolerance, so that the first attempts fail. What later ones make
/// may be thin if it is a sheet, but a solid that is all slivers is refused, and then no observer has heard
/// of it.
TEST(TolerantPasses, ALaterAttemptMakesASheetButNoSlivers) {
  struct Listener : QORPolyBodyNaryObserver {
    void Result(QORPolyBody* body, const QORMathTransformation*) override { bodies.push_back(body); }
    void Ends(HRESULT code) override { end = code; }
    std::vector<QORPolyBody*> bodies;
    HRESULT end = E_FAIL;
  };
  const auto turned = [](const Soup& soup, double angle) {
    return Moved(soup, QORMathTransformation(angle, QORMathLine({0, 0, 0}, QORMathVector(0.3, 0.5, 0.8))));
  };
  const Soup square{{{-1, -1, 0}, {1, -1, 0}, {1, 1, 0}, {-1, 1, 0}}, {{0, 1, 2}, {0, 2, 3}}},
      rod = Prism(RegularPolygon(48, 3 * Tolerance), -20 * Tolerance, 20 * Tolerance),
      disc = Prism(RegularPolygon(12, 5 * Tolerance), 0, 0.8 * Tolerance);
  const BodyPtr pairs[][2] = {{MakeBody(square, {0, 0}), MakeBody(turned(rod, 0.07))},
                              {MakeBody(disc), MakeBody(turned(disc, 0.21))}};
  for (const auto& [first, second] : pairs) {
    Listener listener;
    BodyPtr result;
    const HRESULT code =
        BooleanRun(Road::Operator, *first, *second, Tolerant()).GetResult(Subtraction, result, &listener);
    EXPECT_NEAR(Area(ToSoup(*result)), first == pairs[0][0] ? 4 : 0, Tolerance);
    EXPECT_EQ(FAILED(listener.end), FAILED(code));
    EXPECT_EQ(listener.bodies, SUCCEEDED(code) ? std::vector{result.get()} : std::vector<QORPolyBody*>());
  }
}

/// Corners of the ball lie within the tolerance on both sides of the sheet.
TEST(TolerantPasses, ASheetTrimmedByAFineBallDoesNotTurnUpAtItsRim) {
  const double radius = 25 * Tolerance;
  const Soup ball = UVSphere({0, 0, 0}, radius, 160, 80);
  for (const double height : {-0.31 * radius, 0.31 * radius}) {
    const double side = 1.5 * radius;
    const Soup square{
        {{-side, -side, height}, {side, -side, height}, {side, side, height}, {-side, side, height}},
        {{0, 1, 2}, {0, 2, 3}}};
    const BodyPtr sheet = MakeBody(square, {0, 0}), solid = MakeSolid(ball);
    const double disc = std::numbers::pi * (radius * radius - height * height),
                 slack = 2 * std::numbers::pi * radius * Tolerance;
    BooleanRun trim(Road::Operator, *sheet, *solid, Tolerant());
    EXPECT_NEAR(Area(ToSoup(*trim(Intersection))), disc, slack) << height;
    EXPECT_NEAR(Area(ToSoup(*trim(Subtraction))), Area(square) - disc, slack) << height;
  }
}

/// Their corners are rounded in steps shorter than the tolerance, so their flat sides have triangles that are
/// much thinner. Moved by up to the tolerance, these fold over and cross their neighbours.
TEST(TolerantPasses, PlatesWithFinelyRoundedCornersCanSlideOnEachOther) {
  for (const int i : {0, 5}) {
    Random random(i);
    const int nbCorners = UniformInt(random, 3, 6), nbSteps = UniformInt(random, 4, 12);
    const double size = 10 * Tolerance, radius = Uniform(random, 1, 5) * Tolerance;
    std::vector<QORMathPoint2D> outline;
    for (int corner = 0; corner < nbCorners; ++corner)
      for (int step = 0; step <= nbSteps; ++step) {
        const double middle = 2 * corner * std::numbers::pi / nbCorners,
                     angle = middle + std::numbers::pi / nbCorners * (2.0 * step / nbSteps - 1);
        outline.emplace_back(size * std::cos(middle) + radius * std::cos(angle),
                             size * std::sin(middle) + radius * std::sin(angle));
      }
    const QORMathTransformation tilt = RandomMotion(random);
    const Soup plate = Prism(outline, 0, 3 * Tolerance);
    Soup other = plate;
    const QORMathVector slide{Uniform(random, 0.5, 4) * Tolerance, Uniform(random, 0.5, 4) * Tolerance, 0};
    for (QORMathPoint& p : other.points) p = p + slide;
    const BodyPtr first = MakeSolid(Moved(plate, tilt)), second = MakeSolid(Moved(other, tilt));
    BodyPtr result;
    ASSERT_EQ(BooleanRun(Road::Operator, *first, *second, Tolerant()).GetResult(Subtraction, result), S_OK)
        << i;
    EXPECT_NEAR(Volume(ToSoup(*result)), Volume(Combine(plate, Subtraction, other, {})),
                0.1 * Tolerance * Area(plate))
        << i;
  }
}

/// A file with few digits bends them by less than the tolerance. The cuts that a tool leaves across the
/// diagonals of such faces go all the same, so that chains of booleans do not grow.
TEST(TolerantPasses, AWindowInARoundedPlateHasNoMoreTrianglesThanItNeeds) {
  constexpr double Step = Tolerance / 20;
  constexpr std::size_t ForWindow = 32;  // twice its 16 corners, as of any closed surface with one hole
  Random random(2);
  for (int i = 0; i < 8; ++i) {
    const QORMathTransformation tilt = RandomMotion(random);
    const auto makeRounded = [&](const Soup& box) {
      Soup rounded = Moved(box, tilt);
      for (QORMathPoint& p : rounded.points)
        for (const int axis : {0, 1, 2}) p[axis] = std::round(p[axis] / Step) * Step;
      return MakeBody(rounded, SidesOfBox(box), true);
    };
    const BodyPtr plate = makeRounded(Box({0, 0, 0}, {5, 4, 1})),
                  tool = makeRounded(Box({1, 1, -1}, {3, 2, 2}));
    BodyPtr result;
    ASSERT_EQ(BooleanRun(Road::Operator, *plate, *tool, Tolerant()).GetResult(Subtraction, result), S_OK);
    EXPECT_EQ(ToSoup(*result).triangles.size(), ForWindow) << i;
  }
}

/// A tolerance as large as the bodies may make the run fail, but not lose a body without a word.
TEST(TolerantPasses, ACrushedBodyIsAFailure) {
  for (const double tolerance : {0.1, 0.3, 0.5, 0.6, 0.8, 1.2})
    for (const Soup& other : {Box({1, 0.2, 0}, {2, 1.2, 1}), Box({0.1, 0.1, 0}, {1.1, 1.1, 1})}) {
      QORPolyBodyBooleanOptions options = Tolerant();
      options.SetOverlayingTolerance(tolerance);
      const BodyPtr first = MakeSolid(Cube(0, 1)), second = MakeSolid(other);
      BodyPtr result;
      const HRESULT code = BooleanRun(Road::Operator, *first, *second, options).GetResult(Union, result);
      EXPECT_TRUE(FAILED(code) || Volume(ToSoup(*result)) > 0.5) << tolerance;
    }
}

/// Both sides of the wall are within the tolerance of the tool's sides or edges, but the tool takes next to
/// nothing away.
TEST(TolerantPasses, AToolBesideAThinWallMakesNoHoleInIt) {
  for (const double thickness : {0.8, 1.0, 1.2, 1.5}) {
    const double left = 0.5, right = left + thickness * Tolerance;
    const Soup body =
        Prism({{0, 0}, {1, 0}, {1, 1}, {right, 1}, {right, 2}, {left, 2}, {left, 1}, {0, 1}}, 0, 1);
    const struct {
      const char* name;
      Soup tool;
    } cases[] = {{"on the wall", Box({right, 1.3, 0.2}, {1.5, 1.8, 0.7})},
                 {"a little into it", Box({right - 0.6 * Tolerance, 1.3, 0.2}, {1.5, 1.8, 0.7})},
                 {"at its corner", Box({left + 0.35 * Tolerance, 1 - 0.06 * Tolerance, 1 - 0.49 * Tolerance},
                                       {0.8, 1.6 + 0.47 * Tolerance, 1.3})},
                 {"across its foot", Box({0.2, 1.6 + 0.56 * Tolerance, -0.26 * Tolerance},
                                         {left + 0.15 * Tolerance, 2.3, 1.3})}};
    for (const auto& [name, tool] : cases)
      for (const bool isTilted : {false, true}) {
        Random random(3);
        const QORMathTransformation tilt = isTilted ? RandomMotion(random) : QORMathTransformation();
        const BodyPtr first = MakeSolid(Moved(body, tilt)), second = MakeSolid(Moved(tool, tilt));
        BodyPtr result;
        ASSERT_EQ(BooleanRun(Road::Operator, *first, *second, Tolerant()).GetResult(Subtraction, result),
                  S_OK)
            << thickness << ' ' << name;
        EXPECT_NEAR(Area(ToSoup(*result)), Area(body), 10 * Tolerance) << thickness << ' ' << name;
      }
  }
}

/// The tool contains the wall, and ends so close to it that its side is within the tolerance of both sides of
/// the wall.
TEST(TolerantPasses, AToolAroundAThinWallKeepsAllOfIt) {
  const struct {
    double thickness, gap;  ///< in tolerances
    double lean;
    int nbOthers = 0;  ///< larger places where the body and the tool touch
  } cases[] = {{0.6, 0.2, 3e-3}, {0.6, 0.05, 1e-4}, {0.8, 0.05, 1e-4}, {0.6, 0.05, 1e-4, 150}};
  for (const auto& [thickness, gap, lean, nbOthers] : cases)
    for (const Operation operation : {Intersection, Subtraction}) {
      const double left = 0.5, right = left + thickness * Tolerance;
      std::vector<Soup> bodies = {
          Prism({{0, 0}, {1, 0}, {1, 1}, {right, 1}, {right, 2}, {left, 2}, {left, 1}, {0, 1}}, 0, 1)};
      std::vector<Soup> tools = {
          Moved(Box({0.2, 0.7, -0.4}, {right + gap * Tolerance, 1.9, 1.4}),
                QORMathTransformation(lean, QORMathLine({right, 1.5, 0}, QORMathVector(0, 0, 1))))};
      for (int i = 0; i < nbOthers; ++i) {
        bodies.push_back(Box({3.0 * i + 3, 0, 0}, {3.0 * i + 5, 2, 1}));
        tools.push_back(Box({3.0 * i + 3, 0, 1}, {3.0 * i + 5, 2, 2}));
      }
      const Soup body = Together(bodies), tool = Together(tools);
      const BodyPtr first = MakeSolid(body), second = MakeSolid(tool);
      BodyPtr result;
      ASSERT_EQ(BooleanRun(Road::Operator, *first, *second, Tolerant()).GetResult(operation, result), S_OK)
          << thickness << ' ' << lean;
      EXPECT_NEAR(Area(ToSoup(*result)), Area(Combine(body, operation, tool, {})), 10 * Tolerance)
          << thickness << ' ' << lean;
    }
}

/// The tool takes in a square at the corner of a plate, which is cut into two triangles that are narrower
/// than the square.
TEST(TolerantPasses, ACornerOfAThinPlateIsNotLost) {
  for (const double thickness : {0.6, 0.8})
    for (const double width : {2.2, 2.6})
      for (const bool isTilted : {false, true}) {
        Random random(1);
        const QORMathTransformation tilt = isTilted ? RandomMotion(random) : QORMathTransformation();
        const double start = 1 - width * Tolerance;
        const BodyPtr plate = MakeSolid(Moved(Box({0, 0, 0}, {1, 1, thickness * Tolerance}), tilt));
        const BodyPtr tool = MakeSolid(Moved(Box({start, start, -0.05 * Tolerance}, {1.5, 1.5, 0.5}), tilt));
        BodyPtr result;
        ASSERT_EQ(BooleanRun(Road::Operator, *plate, *tool, Tolerant()).GetResult(Intersection, result),
                  S_OK);
        const double area = 2 * width * (width + 2 * thickness) * Tolerance * Tolerance;
        EXPECT_NEAR(Area(ToSoup(*result)), area, 0.1 * area) << thickness << ' ' << width << ' ' << isTilted;
      }
}

/// The tool takes in a strip at the edge of a plate that narrows from 2.6 to 0.6 tolerances. Both sides of
/// the plate can come to the same corners there, but with other diagonals.
TEST(TolerantPasses, ANarrowingStripOfAThinPlateIsNotLost) {
  struct Case {
    double thickness, gap;
  };
  for (const auto [thickness, gap] : {Case{0.6, 0.2}, Case{0.8, 0.05}}) {
    const BodyPtr plate = MakeSolid(Box({0, 0, 0}, {1, 1, thickness * Tolerance}));
    const BodyPtr tool =
        MakeSolid(Prism({{0.2, 1 - 2.6 * Tolerance}, {0.8, 1 - 0.6 * Tolerance}, {0.8, 1.5}, {0.2, 1.5}},
                        -gap * Tolerance, 0.5));
    BodyPtr result;
    ASSERT_EQ(BooleanRun(Road::Operator, *plate, *tool, Tolerant()).GetResult(Intersection, result), S_OK);
    const double volume = 0.6 * 1.6 * thickness * Tolerance * Tolerance;
    EXPECT_NEAR(Volume(ToSoup(*result)), volume, 0.1 * volume) << thickness;
  }
}

/// The plate and the stud overlap by far more than the tolerance, and the tool brings out nothing of that.
TEST(TolerantPasses, ABodyThatOverlapsItselfLosesNoLumpInSilence) {
  for (int i = 0; i < Cases(12); ++i) {
    Random random(i);
    const QORMathTransformation tilt = RandomMotion(random);
    const BodyPtr body =
        MakeSolid(Moved(Together({Box({0, 0, 0}, {4, 4, 1}), Box({2, 2, 0.9}, {3, 3, 2})}), tilt));
    const BodyPtr tool = MakeSolid(Moved(Box({-1, -1, -1}, {0.5, 0.5, 0.5}), tilt));
    BodyPtr result;
    const HRESULT code = BooleanRun(Road::Operator, *body, *tool, Tolerant()).GetResult(Subtraction, result);
    EXPECT_TRUE(FAILED(code) || Volume(ToSoup(*result)) > 16.8) << i;
  }
}

/// Their common wall is rough by much less than the tolerance, and by much more than rounding.
TEST(TolerantPasses, NoFilmStaysBetweenSolidsOfOneBody) {
  constexpr int Size = 6;
  Random random(1);
  Soup pair = Together({GridCube(Size), Moved(GridCube(Size), QORMathTransformation({Size, 0.5, 0.5}))});
  for (QORMathPoint& p : pair.points)
    for (const int axis : {0, 1, 2}) p[axis] += Uniform(random, -0.03, 0.03) * Tolerance;
  const Soup rest = Combine(pair, Subtraction, Box({-1, -1, 3}, {13, 8, 8}), Tolerant());
  constexpr double First = 2 * (6 * 6 + 6 * 3 + 6 * 3), Second = 2 * (6 * 6 + 6 * 2.5 + 6 * 2.5);
  EXPECT_NEAR(Area(rest), First + Second - 2 * 5.5 * 2.5, 100 * Tolerance);
}

/// Two other solids of its body lie on each other, and nothing comes near its slit.
TEST(TolerantPasses, ASolidKeepsANarrowSlitBesideSolidsThatTouch) {
  constexpr double Width = 0.05 * Tolerance;
  const Soup slit =
      Prism({{0, 0}, {4, 0}, {4, 4}, {2 + Width, 4}, {2 + Width, 2}, {2, 2}, {2, 4}, {0, 4}}, 0, 1);
  const Soup body = Together({slit, Box({6, 0, 0}, {7, 1, 1}), Box({7, 0, 0}, {8, 1, 1})});
  constexpr double Pair = 10, Cube = 6;
  EXPECT_NEAR(Area(Combine(body, Union, Box({20, 0, 0}, {21, 1, 1}), Tolerant())), Area(slit) + Pair + Cube,
              1e-6);
}

/// Its floor is thinner than the triangles that go between passes.
TEST(TolerantPasses, ASlitThatNoCutHasReachedStaysThoughItsTrianglesAreDoubtful) {
  constexpr double Width = 0.01 * Tolerance;
  const Soup slit =
      Prism({{0, 0}, {4, 0}, {4, 4}, {2 + Width, 4}, {2 + Width, 2}, {2, 2}, {2, 4}, {0, 4}}, 0, 1);
  const CutSolids solids({slit, Box({20, 0, 0}, {21, 1, 1})}, /*withEdges=*/false, Tolerant());
  QORPolyBodyOverlayIterativeBuilder passes(*solids.overlay);
  passes.removesThinTriangles = true;
  for (const PolyOverlay::Triangle& triangle : PolyOverlay::OverlayFaceIterator(*solids.overlay))
    passes.doubtfulTriangles.Insert(triangle);
  EXPECT_EQ(passes.Run(nullptr), S_OK);
  EXPECT_NEAR(Area(solids.GetOperand(0)), Area(slit), 1e-9);
}

TEST(TolerantPasses, AToolThatComesAgainLeavesNoFins) {
  Random random(1);
  std::vector<Soup> tools;
  while (tools.size() < 5) tools.push_back(Moved(Cube(-1, 1), RandomMotion(random)));
  EXPECT_NEAR(
      Area(Combine(Combine(tools[0], Union, tools[1], Tolerant()), Subtraction, tools[1], Tolerant())),
      Area(Combine(tools[0], Subtraction, tools[1], {})), 10 * Tolerance);

  BodyPtr body = MakeSolid(tools[0]);
  for (int step = 0; step < Cases(100); ++step) {
    const BodyPtr tool = MakeSolid(tools[UniformInt(random, 0, 4)]);
    const BodyPtr next =
        BooleanRun(Road::Passes, *body, *tool, Tolerant())(UniformInt(random, 0, 1) ? Union : Subtraction);
    body = next;
    ASSERT_TRUE(IsSound(*body)) << step;
    ASSERT_LT(ToSoup(*body).triangles.size(), 600u) << step;
  }
}

/// The boxes share planes, so later operands cut triangles that coincide already.
TEST(LatestLevel, ManyOperandsComeToAgree) {
  for (int i = 0; i < Cases(40); ++i) {
    Random random(i);
    std::vector<Soup> soups;
    while (soups.size() < 4)
      soups.push_back(i % 4 == 3 ? Moved(Cube(-1, 1), RandomMotion(random)) : GridBox(random));
    CutSolids solids(soups, i % 3 == 0, Tolerant());
    QORPolyBodyOverlayIterativeBuilder builder(*solids.overlay);
    if (i % 8 >= 4)
      builder.SetPassProcessor(std::make_shared<QORPolyBodyOverlayIterativeBuilder::OnePassProcessor>());
    builder.doFinalDecimation = false;
    ASSERT_EQ(builder.Run(nullptr), S_OK) << i;
    ASSERT_TRUE(solids.Agree(Tolerance)) << i;
  }
}

/// Each bar reaches halfway into the next one and lies on it in long narrow strips: their polygons differ,
/// and their axes miss each other by up to the tolerance. Where the first pass over all of them ties too
/// much, the one that adds them one by one has to help out.
TEST(TolerantPasses, RoundBarsInARowComeToAgree) {
  using Passes = QORPolyBodyOverlayIterativeBuilder;
  for (int i = 0; i < Cases(20); ++i) {
    Random random(i);
    const QORMathTransformation tilt = RandomMotion(random);
    std::vector<Soup> bars;
    for (const double start : {0.0, 0.5, 1.0}) {
      const QORMathTransformation turn(Uniform(random, 0, 1), QORMathLine({0, 0, 0}, QORMathVector(0, 0, 1))),
          shift({Uniform(random, -1, 1) * Tolerance, Uniform(random, -1, 1) * Tolerance, start});
      bars.push_back(Moved(Prism(RegularPolygon(UniformInt(random, 16, 28), 1), 0, 1), tilt * shift * turn));
    }
    const auto agree = [&](std::shared_ptr<Passes::PassProcessor> firstPass) {
      CutSolids solids(bars, /*withEdges=*/true, Tolerant());
      Passes passes(*solids.overlay);
      passes.SetPassProcessor(std::move(firstPass));
      return SUCCEEDED(PolyOverlay::CutOperands(*solids.overlay, passes, nullptr)) && solids.Agree(Tolerance);
    };
    EXPECT_TRUE(agree(std::make_shared<Passes::OnePassProcessor>()) || agree(nullptr)) << i;
  }
}

/// The edges of two cubes that are shifted along a diagonal meet the other cube in six places. Their faces
/// have hundreds of diagonals, over which the cut only passes. A point or two stay there where a needle would
/// be left.
TEST(LatestLevel, ACutHasNoPointsBetweenItsCorners) {
  for (int i = 0; i < Cases(20); ++i) {
    Random random(i);
    const QORMathTransformation tilt = RandomMotion(random);
    const QORMathVector shift{Uniform(random, 1, 5), Uniform(random, 1, 5), Uniform(random, 1, 5)};
    CutSolids solids({Moved(GridCube(6), tilt), Moved(GridCube(6), tilt * QORMathTransformation(shift))},
                     /*withEdges=*/true, Tolerant());
    QORPolyBodyOverlayIterativeBuilder builder(*solids.overlay);
    builder.doFinalDecimation = false;
    ASSERT_EQ(builder.Run(nullptr), S_OK) << i;
    EXPECT_TRUE(solids.Agree(Tolerance)) << i;
    EXPECT_LT(solids.overlay->GetNbPoints(), 10u) << i;
  }
}

/// A polyhedron with n corners and no handle has 2n - 4 triangles, when no other vertex is left.
TEST(LatestLevel, DecimationLeavesOnlyTheCorners) {
  for (int i = 0; i < Cases(20); ++i) {
    Random random(i);
    const Soup a = Cube(-1, 1), b = Box({-2, -2, Uniform(random, -0.5, 0.5)}, {2.5, 3, 2});
    QORPolyBodyBooleanOptions options = AtLevel();
    const QORMathTransformation tilt = RandomMotion(random);
    const auto run = [&] {
      const BodyPtr first = MakeBody(Moved(a, tilt)), second = MakeBody(Moved(b, tilt));
      return ToSoup(*BooleanRun(Road::Passes, *first, *second, options)(Subtraction));
    };
    const Soup decimated = run();
    options.SetDisableDecimation(true);
    const Soup full = run();
    EXPECT_EQ(decimated.triangles.size(), 12u) << i;
    EXPECT_GT(full.triangles.size(), 12u) << i;
    EXPECT_NEAR(Volume(decimated), Volume(full), 1e-12) << i;
  }
}

/// Two discs on each other whose faces are cut differently, in millimetres and about in metres.
TEST(LatestLevel, DecimationDoesNotDependOnTheUnit) {
  const auto countTriangles = [](double unit) {
    const auto disc = [&](int nbCorners, double low, double high) {
      std::vector<QORMathPoint2D> outline;
      for (int i = 0; i < nbCorners; ++i) {
        const double angle = 2 * M_PI * i / nbCorners;
        outline.emplace_back(unit * 20 * std::cos(angle), unit * 20 * std::sin(angle));
      }
      return Prism(outline, unit * low, unit * high);
    };
    QORPolyBodyBooleanOptions options = Tolerant();
    options.SetOverlayingTolerance(unit * 0.01);
    return Combine(disc(40, 0, 5), Union, disc(31, 5, 9), options).triangles.size();
  };
  EXPECT_EQ(countTriangles(1.0 / 1024), countTriangles(1));
}

/// A bend of 1e-9 is far above the tolerance of the decimation, and far below what a plain quadric can see.
TEST(LatestLevel, DecimationKeepsTheSlightestBend) {
  for (int i = 0; i < Cases(10); ++i) {
    Random random(i);
    Soup block = Cube(10, 12);
    for (QORMathPoint& p : block.points) p.x += Uniform(random, -1e-8, 1e-8);
    const BodyPtr first = MakeBody(block), second = MakeBody(Box({5, 5, 11.3}, {25, 26, 15}));
    EXPECT_TRUE(IsResultOf(*BooleanRun(Road::Passes, *first, *second, AtLevel())(Subtraction), Subtraction,
                           block, ToSoup(*second), {.precision = 1e-15}));
  }
}

/// The tests of a collapse do not see triangles that are out of play, so their corners must not move at all.
TEST(Decimator, LeavesTheCornersOfTrianglesThatWereForcedOutOfPlay) {
  using Corners = std::array<QORMathPoint, 3>;
  int nbBefore = 0, nbAfter = 0;
  for (int i = 0; i < Cases(40); ++i) {
    Random random(i);
    const QORMathTransformation tilt = RandomMotion(random);
    CutSolids solids({Moved(Cube(-1, 1), tilt), Moved(Box({-2, -2, 0.3}, {2.5, 3, 2}), tilt)}, false,
                     AtLevel());
    QORPolyBodyOverlayIterativeBuilder builder(*solids.overlay);
    builder.doFinalDecimation = false;
    ASSERT_EQ(builder.Run(nullptr), S_OK) << i;

    const QORPolyBodyOverlay& overlay = *solids.overlay;
    std::map<PolyOverlay::Triangle, Corners> forced;
    const int nbTenths =
        i % 4 != 0 ? 4 : 0;  // where none is forced out, there is always something to decimate
    for (const PolyOverlay::Triangle& key : PolyOverlay::OverlayFaceIterator(overlay)) {
      ++nbBefore;
      if (!PolyOverlay::IsInPlay(overlay, key) || UniformInt(random, 0, 9) >= nbTenths) continue;
      PolyOverlay::SetTriangleForced(overlay.GetFace(key.cellId), key.triangle);
      PolyOverlay::GetTrianglePositions(overlay, key, forced[key].data());
    }
    ASSERT_GE(QORPolyOverlayQMDecimator(*solids.overlay, 1e-6, 1e-6).Run(), 0) << i;
    for (const PolyOverlay::Triangle& key : PolyOverlay::OverlayFaceIterator(overlay)) {
      ++nbAfter;
      if (!PolyOverlay::IsTriangleForced(overlay, key)) continue;
      Corners corners;
      PolyOverlay::GetTrianglePositions(overlay, key, corners.data());
      EXPECT_EQ(forced.at(key), corners) << i;
      forced.erase(key);
    }
    EXPECT_TRUE(forced.empty()) << i;
  }
  EXPECT_LT(nbAfter, nbBefore);
}

/// A drill whose edges pass just beside the diagonals of a face leaves thin triangles there.
TEST(TolerantPasses, RegularisationRemovesThinTriangles) {
  const Soup block = Cube(-20, 20);
  const auto getThinnest = [&](const Soup& drill, bool removesThin, bool optimizes) {
    QORPolyBodyBooleanOptions options = Tolerant();
    options.SetGMTolerance(&QORGetDefaultTolerance());
    options.SetOverlayingTolerance(1e-9);
    options.SetDisableDecimation(true);
    options.SetActivateIterativeRemoveThinTriangles(removesThin);
    options.SetActivateRegularization(optimizes);
    const Soup result = Combine(block, Subtraction, drill, options);
    EXPECT_NEAR(Volume(result), Volume(Combine(block, Subtraction, drill, {})), Area(drill) * Tolerance);
    EXPECT_EQ(NbCrossings(result), 0);
    double square = HUGE_VAL;
    for (std::size_t t = 0; t < result.triangles.size(); ++t) {
      int side = 0;
      square = std::min(square, QORPolyTriangleUtil::GetTriangleSqThickness(
                                    result.Corner(t, 0), result.Corner(t, 1), result.Corner(t, 2), side));
    }
    return std::sqrt(square);
  };
  const auto drillBeside = [](double gap) { return Prism({{3 + gap, 3}, {4 + gap, -4}, {9, 2}}, -30, 30); };
  EXPECT_LT(getThinnest(drillBeside(1e-7), false, false), 1e-6);
  EXPECT_GE(getThinnest(drillBeside(1e-7), true, false), 1e-6);
  EXPECT_GT(getThinnest(drillBeside(2e-3), false, true), 10 * getThinnest(drillBeside(2e-3), false, false));
}

TEST(TransitivityKiller, CutsAChainWhereItGetsTooLong) {
  std::vector<Soup> cubes;
  for (int i = 0; i < 5; ++i) cubes.push_back(Cube(i, 10));
  CutSolids solids(cubes);
  std::vector<QORPolyOverlayTip*> tips;
  for (const QORPolyOverlayOperand* operand : solids.overlay->GetOperands()) {
    tips.push_back((*operand->faces.begin())->GetOrAddTip(1));
    QORPolyOverlayPoint* point = nullptr;
    if (tips.size() > 1) solids.overlay->AddPointOnElements(tips[tips.size() - 2], tips.back(), point);
  }
  ASSERT_EQ(
      Poly::Overlay::ClusterTransitivityKillerByAttractionMaxValenceOperator(*solids.overlay, nullptr).Run(2),
      S_OK);
  // The attractor is the one of the inner tips that has the smallest id; it reaches just its neighbours.
  for (QORPolyOverlayTip* tip : tips) {
    PolyOverlay::KeySet<QORPolyOverlayTip*> cluster;
    cluster.Insert(tip);
    PolyOverlay::ExpandTipClusterByContacts(cluster);
    EXPECT_EQ(cluster.Size(), tip->GetOperand()->index < 3 ? 3u : 2u);
  }
}

}  // namespace
