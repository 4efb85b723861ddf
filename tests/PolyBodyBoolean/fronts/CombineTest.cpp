/*
 * Checks the results of combining two polyhedral bodies, solid or open sheet, against areas and
 * volumes worked out by hand. Most tests hand two triangle soups to Check, which builds bodies
 * from them, runs the operator once and then asks it for the modes 1 to 5. Others drive the
 * operator themselves to look at orientation, return codes, thread limits or the events told to an
 * observer. An operator has to get both operands and a successful run before it can give results.
 * The options belong to the fixture, so a tolerance set in a test holds for the later runs of that
 * test.
 */
#include <numeric>

#include "LatticeBoxes.h"
#include "Origins.h"
#include "PolyThreadLimit.h"
#include "QORPolyBodyCombine.h"
#include "QORTolerance.h"

using namespace test;

namespace {

using BodyPtr = zul::SharedPtr<QORPolyBody>;

// The parameter says whether the options carry a default software configuration. Some expectations
// depend on it, as those of the sheet with a flap.
class Combine : public testing::TestWithParam<bool> {
 protected:
  Combine() {
    if (GetParam()) _options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  }

  /// The area of each of the first four modes, and its volume, or 0 for an open result.
  struct Expected {
    // Entry mode - 1 belongs to a mode: 1 is the union, 2 the first without the second, 3 the
    // second without the first, 4 what they have in common. An area of 0 means that there must be
    // no result at all.
    double area, volume;
  };

  /// Both soups are turned alike first; the results of one run are asked for twice.
  void Check(const Soup& a, const Soup& b, const std::array<Expected, 4>& expected, double areaOfBoth,
             const QORMathTransformation& motion = {}) {
    // The sides are taken from the soup before it is moved, while the box is still parallel to the
    // axes. A soup that is not closed becomes a sheet and gets no sides.
    const auto make = [&](const Soup& soup) {
      return IsClosed(soup) ? MakeBody(Moved(soup, motion), SidesOfBox(soup), true)
                            : MakeSheet(Moved(soup, motion));
    };
    const BodyPtr first = make(a), second = make(b);
    QORPolyBodyCombine combine(&_options);
    ASSERT_EQ(combine.Run(*first, nullptr, *second, nullptr), S_OK);
    for (int i = 0; i < 10; ++i) {
      // Gives 1 to 5 and then 1 to 5 again, so each mode is asked for a second time after all
      // others have been made from the same run.
      const int mode = i % 5 + 1;
      SCOPED_TRACE(mode);
      // An areaOfBoth of 0 leaves mode 5 unchecked; it does not demand an empty result, as an area
      // of 0 does for the other modes.
      if (mode == 5 && areaOfBoth == 0) continue;
      OriginRecorder origins(/*withGeometry=*/true);
      const BodyPtr result = combine.GetResult(&origins, mode);
      const double area = mode == 5 ? areaOfBoth : expected[mode - 1].area;
      ASSERT_EQ(result != nullptr, area > 0);
      if (!result) continue;
      const Soup soup = Welded(ToSoup(*result));
      EXPECT_NEAR(Area(soup), area, 1e-9);
      EXPECT_TRUE(origins.AreTrueOf(*result));
      // For mode 5, which holds the pieces of both operands, only the area and the origins are
      // compared.
      if (mode == 5) continue;
      const double volume = expected[mode - 1].volume;
      EXPECT_EQ(IsClosed(soup), volume > 0);
      EXPECT_NEAR(volume > 0 ? Volume(soup) : 0, volume, 1e-9);
      const std::vector<double> volumes = Volumes(*result);
      if (result->HasVolumeList()) {
        // The start value has to be 0.0: with an integer 0 the sum would be cut to a whole number
        // at each step.
        EXPECT_NEAR(std::accumulate(volumes.begin(), volumes.end(), 0.0), volume, 1e-9);
      }
    }
  }

  QORPolyBodyOverlayOptions _options;
  const Soup _cube = Box({0, 0, 0}, {4, 4, 4});
  // The seed is fixed and the fixture is built anew for each test, so a test meets the same
  // motions in every run.
  Random _random{6};
};

TEST_P(Combine, TwoSolids) {
  // The cubes share a box of 3 x 2 x 1, with volume 6 and area 22. The union thus has 64 + 64 - 6
  // = 122 and 192 - 22 = 170; taking a corner from a cube leaves its area at 96.
  Check(_cube, Box({1, 2, 3}, {5, 6, 7}), {{{170, 122}, {96, 58}, {96, 58}, {22, 6}}}, 192,
        RandomMotion(_random));
  // Side by side, and one flush within the other.
  Check(_cube, Box({4, 0, 0}, {6, 4, 4}), {{{128, 96}, {96, 64}, {64, 32}, {0, 0}}}, 144);
  // The slab of 1 x 4 x 4 lies wholly in the cube, so mode 3 is empty. Walls that coincide count
  // once in mode 5: 96 of the cube and 16 for the one inner wall of the slab make 112.
  Check(_cube, Box({0, 0, 0}, {1, 4, 4}), {{{96, 64}, {80, 48}, {0, 0}, {48, 16}}}, 112);
}

TEST_P(Combine, TurnedSolidsOnACommonFloor) {
  for (int i = 0; i < Cases(8); ++i) {
    const QORMathTransformation motion = RandomMotion(_random);
    const BodyPtr cube = MakeBody(Moved(_cube, motion)),
                  box = MakeBody(Moved(Box({2, 1, 0}, {6, 6, 4}), motion));
    QORPolyBodyCombine combine(&_options);
    ASSERT_EQ(combine.Run(*cube, nullptr, *box, nullptr), S_OK);
    // The solids have 64 and 80 and share 2 x 3 x 4 = 24, which gives 64 + 80 - 24 = 120, 64 - 24
    // = 40 and 80 - 24 = 56.
    for (const auto& [mode, volume] : {std::pair(1, 120), {2, 40}, {3, 56}, {4, 24}})
      EXPECT_NEAR(Volume(ToSoup(*combine.GetResult(nullptr, mode))), volume, 1e-9) << mode;
  }
}

TEST_P(Combine, ASolidAndASheet) {
  // The sheet has the area 400, of which 16 lie in the cube; the cube has 64 above it and 32 below.
  for (const QORMathTransformation& motion : {QORMathTransformation(), RandomMotion(_random)}) {
    // The sheet counts as a solid that fills the space below it. Without it the cube keeps 64 + 16
    // = 80 around a volume of 4 x 4 x 3 = 48; the union is open and has 400 - 16 + 64 = 448.
    Check(_cube, Square(10, 1), {{{448, 0}, {80, 48}, {416, 0}, {48, 16}}}, 496, motion);
    // With the operands exchanged, only the modes 2 and 3 change places.
    Check(Square(10, 1), _cube, {{{448, 0}, {416, 0}, {80, 48}, {48, 16}}}, 496, motion);
  }
}

TEST_P(Combine, TwoSheets) {
  // The second stands at x = 1 and looks along +x; it reaches from z = -2 to 4.
  const Soup upright = {{{1, -3, -2}, {1, 3, -2}, {1, 3, 4}, {1, -3, 4}}, {{0, 1, 2}, {0, 2, 3}}};
  // Of the first sheet 24 lie behind the upright one and 12 before it; of the upright one 12 lie
  // below the first and 24 above. The union takes the outer parts, 12 + 24, and mode 4 the inner
  // ones, 24 + 12.
  Check(Square(3), upright, {{{12 + 24, 0}, {12 + 12, 0}, {24 + 24, 0}, {24 + 12, 0}}}, 72);
}

TEST_P(Combine, ASheetMayEndOnTheOtherOperand) {
  // A floor in the cube, which ends on its walls.
  const Soup floor = {{{0, 0, 1}, {4, 0, 1}, {4, 4, 1}, {0, 4, 1}}, {{0, 1, 2}, {0, 2, 3}}};
  // No part of the floor lies outside the cube, so the union is just the 64 of the cube above it,
  // and mode 3 just the 32 below.
  Check(_cube, floor, {{{64, 0}, {80, 48}, {32, 0}, {48, 16}}}, 112);
  Check(floor, _cube, {{{64, 0}, {32, 0}, {80, 48}, {48, 16}}}, 112);
  // A wall that stands on another sheet, which stays in one piece.
  const Soup wall = {{{1, -3, 0}, {1, 3, 0}, {1, 3, 4}, {1, -3, 4}}, {{0, 1, 2}, {0, 2, 3}}};
  // The wall of 24 lies wholly above the sheet, hence outside it: it appears in the union and in
  // mode 3, and is missing from the modes 2 and 4.
  Check(Square(3), wall, {{{36 + 24, 0}, {36, 0}, {36 + 24, 0}, {36, 0}}}, 60);
  Check(wall, Square(3), {{{36 + 24, 0}, {36 + 24, 0}, {36, 0}, {36, 0}}}, 60);

  // Turned, the floor misses the walls by its rounding.
  _options.SetGMTolerance(&QORGetDefaultTolerance());
  Check(_cube, floor, {{{64, 0}, {80, 48}, {32, 0}, {48, 16}}}, 112, RandomMotion(_random));
}

TEST_P(Combine, OfTwoSheetsThatContinueEachOtherTheSecondTurnsAsTheFirst) {
  const Soup left = {{{-3, -3, 0}, {0, -3, 0}, {0, 3, 0}, {-3, 3, 0}}, {{0, 1, 2}, {0, 2, 3}}};
  const Soup right = {{{0, -3, 0}, {3, -3, 0}, {3, 3, 0}, {0, 3, 0}}, {{0, 1, 2}, {0, 2, 3}}};
  for (const bool firstIsReversed : {false, true})
    for (const Soup& second : {right, Reversed(right)}) {
      const BodyPtr a = MakeSheet(firstIsReversed ? Reversed(left) : left), b = MakeSheet(second);
      QORPolyBodyCombine combine(&_options);
      ASSERT_EQ(combine.Run(*a, nullptr, *b, nullptr), S_OK);
      for (int mode = 1; mode <= 4; ++mode) {
        const Soup sum = ToSoup(*combine.GetResult(nullptr, mode));
        double area = 0;  // as seen from above
        // Half the z of the cross product is signed, so triangles that look down count as
        // negative. Two halves of 18 that looked opposite ways would sum to 0 instead of 36 or
        // -36.
        for (std::size_t t = 0; t < sum.triangles.size(); ++t)
          area += ((sum.Corner(t, 1) - sum.Corner(t, 0)) ^ (sum.Corner(t, 2) - sum.Corner(t, 0))).z / 2;
        EXPECT_NEAR(area, firstIsReversed ? -36 : 36, 1e-12);
      }
    }
}

/// Around the flap the sides of a sheet contradict each other, so only its whole can be had; the latest level
/// takes the flap off.
TEST_P(Combine, ASheetWithAFlap) {
  // The upright sheet of `TwoSheets` with a flap at z = 2.
  const Soup upright = {
      {{1, -3, -2}, {1, 3, -2}, {1, 3, 2}, {1, -3, 2}, {1, 3, 4}, {1, -3, 4}, {1.5, 3, 2}, {1.5, -3, 2}},
      {{0, 1, 2}, {0, 2, 3}, {3, 2, 4}, {3, 4, 5}, {3, 2, 6}, {3, 6, 7}}};
  // All zero: without a configuration the modes 1 to 4 must give no body.
  std::array<Expected, 4> expected{};
  if (GetParam()) expected = {{{12 + 24, 0}, {12 + 12, 0}, {24 + 24, 0}, {24 + 12, 0}}};
  // The flap is 0.5 wide and 6 long, which adds 3 to the whole. The areas of the other modes are
  // those of the sheet without it.
  Check(Square(3), upright, expected, 72 + 3);
  std::swap(expected[1], expected[2]);
  Check(upright, Square(3), expected, 72 + 3);
}

TEST_P(Combine, ASheetThatEndsInsideHasNoSides) {
  const BodyPtr cube = MakeBox(_cube), sheet = MakeSheet(Square(2, 1));
  QORPolyBodyCombine combine(&_options);
  QORPolyBody* result = nullptr;
  // Before a run there is no result, which is told by S_FALSE and not by a failure.
  EXPECT_EQ(combine.GetResult(result, nullptr, 1), S_FALSE);
  int tag = -1;
  combine.AddOperand(*cube);
  // One operand is not enough. The operator stays usable after this failure: the second operand is
  // added to it and the next run succeeds.
  EXPECT_EQ(combine.Run(), E_FAIL);
  combine.AddOperand(*sheet, nullptr, &tag);
  EXPECT_EQ(tag, 1);
  ASSERT_EQ(combine.Run(), S_OK);
  // A mode beyond 5 is an error, whereas a known mode that cannot be had for these operands gives
  // S_FALSE and leaves the result null.
  EXPECT_EQ(combine.GetResult(result, nullptr, 6), E_FAIL);
  EXPECT_EQ(combine.GetResult(result, nullptr, QORPolyBodyCombine::eLHSLHS), S_FALSE);
  EXPECT_EQ(result, nullptr);

  // All of the cube lies on both sides; what is left is the part of the sheet inside it.
  Poly::Set<QORPolyCell*> inconsistent;
  ASSERT_EQ(combine.GetPartialResult(result, QORPolyBodyCombine::eRHSRHS, inconsistent, nullptr), S_OK);
  EXPECT_NEAR(Area(ToSoup(*BodyPtr::Attach(result))), 12, 1e-12);
  EXPECT_EQ(inconsistent.Size(), 6u);
}

TEST_P(Combine, WithAToleranceAndHealing) {
  _options.SetGMTolerance(&QORGetDefaultTolerance());
  const Soup upright = {{{1, -3, -2}, {1, 3, -2}, {1, 3, 4}, {1, -3, 4}}, {{0, 1, 2}, {0, 2, 3}}};
  for (const bool heals : {false, true}) {
    _options.SetDoCheckAndHealPostProcess(heals);
    // Without a configuration the 0 leaves mode 5 out of the comparison.
    Check(Square(3), upright, {{{36, 0}, {24, 0}, {48, 0}, {36, 0}}}, GetParam() ? 72 : 0,
          RandomMotion(_random));
  }
}

TEST_P(Combine, SolidsWithATolerance) {
  _options.SetGMTolerance(&QORGetDefaultTolerance());
  Check(_cube, Box({1, 2, 3}, {5, 6, 7}), {{{170, 122}, {96, 58}, {96, 58}, {22, 6}}}, 192,
        RandomMotion(_random));
  Check(_cube, Square(10, 1), {{{448, 0}, {80, 48}, {416, 0}, {48, 16}}}, 496);
}

/// The lumps, of 6 and 2, have 1 in common, and the other box has 2 of its 4 in them. It is moved by a hair.
TEST_P(Combine, LumpsThatOverlapWithATolerance) {
  const Soup lumps = Together({LatticeBox({0, 0, 2}, {2, 3, 3}), LatticeBox({0, 2, 1}, {1, 3, 3})});
  Soup box = LatticeBox({1, 1, 2}, {3, 3, 3});
  // The shift is about 4e-4 long, below the overlaying tolerance of 1e-3 set further down, so
  // walls that nearly coincide count as flush.
  for (QORMathPoint& p : box.points) p = p + QORMathVector(3e-4, 2e-4, -1.5e-4);
  const BodyPtr a = MakeBody(lumps, std::vector<int>(lumps.triangles.size()), true);
  const BodyPtr b = MakeBody(box, std::vector<int>(box.triangles.size()), true);
  _options.SetDoTolerant(true);
  _options.SetOverlayingTolerance(1e-3);
  QORPolyBodyCombine combine(&_options);
  ASSERT_EQ(combine.Run(*a, nullptr, *b, nullptr), S_OK);
  // The lumps fill 6 + 2 - 1 = 7 together, so the union has 7 + 4 - 2 = 9, and the differences
  // have 7 - 2 = 5 and 4 - 2 = 2.
  for (const auto& [mode, volume] : {std::pair(1, 9), {2, 5}, {3, 2}, {4, 2}}) {
    const BodyPtr result = combine.GetResult(nullptr, mode);
    ASSERT_TRUE(result) << mode;
    EXPECT_NEAR(Volume(Welded(ToSoup(*result))), volume, 0.01) << mode;
  }
}

TEST_P(Combine, OneThreadGivesTheSameBodies) {
  const BodyPtr a = MakeBody(Sphere({0, 0, 0}, 1, 30)), b = MakeBody(Sphere({0.5, 0.3, 0.2}, 1, 30));
  for (const bool isTolerant : {false, true}) {
    // The tolerance is never taken back, so the pass without it has to come first.
    if (isTolerant) _options.SetGMTolerance(&QORGetDefaultTolerance());
    const auto run = [&] {
      std::vector<Soup> results;
      QORPolyBodyCombine combine(&_options);
      EXPECT_EQ(combine.Run(*a, nullptr, *b, nullptr), S_OK);
      for (int mode = 1; mode <= 5; ++mode) results.push_back(ToSoup(*combine.GetResult(nullptr, mode)));
      return results;
    };
    const std::vector<Soup> many = run();
    // Made only after the first run, and ended with this pass of the loop, so the next pass again
    // begins without the limit.
    const Poly::ThreadLimit limit(1);
    const std::vector<Soup> one = run();
    for (int i = 0; i < 5; ++i) {
      // Compared exactly and in order: the number of threads may change neither rounding nor
      // numbering.
      EXPECT_EQ(one[i].points, many[i].points) << "mode " << i + 1;
      EXPECT_EQ(one[i].triangles, many[i].triangles) << "mode " << i + 1;
    }
  }
}

TEST_P(Combine, TrianglesOfAPlacedSolidLieOnTheirOrigins) {
  struct Listener final : QORPolyBodyNaryObserver {
    bool RequestGeometryEvents() const override { return true; }
    void AddTriangle(int triangle, QORPolyFace* origin, int originTriangle) override {
      told.push_back({triangle, origin, originTriangle});
    }
    void EndFace(QORPolyFace* result, Origins) override {
      // The triangles are kept until their face ends and are looked up in its mesh then. The
      // exchange also empties the list, so that the next face does not see them again.
      for (const auto& [triangle, origin, originTriangle] : std::exchange(told, {})) {
        // Both operands are equal boxes, so only the address of the body tells which one a
        // triangle comes from.
        if (origin->GetBody() != placed) continue;
        QORMathPoint a, b, c;
        result->GetMesh()->GetTrianglePoints(triangle, a, b, c);
        const QORMathPoint middle = a + ((b - a) + (c - a)) * (1.0 / 3);
        origin->GetMesh()->GetTrianglePoints(originTriangle, a, b, c);
        // The mesh of the origin is in the body's own coordinates, while the result is compared in
        // those of the first operand, so the triangle has to be placed first.
        const Soup under = Moved({{a, b, c}, {{0, 1, 2}}}, placement);
        EXPECT_LT(Distance({{middle, middle, middle}, {{0, 1, 2}}}, under), 1e-9);
        ++count;
      }
    }
    const QORPolyBody* placed;
    QORMathTransformation placement;
    std::vector<std::tuple<int, QORPolyFace*, int>> told;
    int count = 0;
  } listener;
  const BodyPtr first = MakeBox(_cube), second = MakeBox(_cube);
  listener.placed = second.get();
  for (int i = 0; i < 8; ++i) {
    // The listener needs the very placement that the run gets, since it is called while the
    // results are made.
    listener.placement = RandomMotion(_random);
    QORPolyBodyCombine combine(&_options);
    ASSERT_EQ(combine.Run(*first, nullptr, *second, &listener.placement), S_OK);
    for (const int mode : {1, 4}) combine.GetResult(&listener, mode);
  }
  // Without this the test would also pass if no triangle of the placed box were ever told.
  EXPECT_GT(listener.count, 0);
}

INSTANTIATE_TEST_SUITE_P(WithAndWithoutConfiguration, Combine, testing::Bool());

}  // namespace
