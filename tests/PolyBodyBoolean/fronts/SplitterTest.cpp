/*
 * Cuts bodies whose pieces can be worked out by hand and compares the volumes or areas of the
 * sides with those figures. Most cases build a triangle soup, make a body and a tool of it, set
 * the options before Run, and then ask the splitter for one side after the other. The left side is
 * what lies inside a solid tool or behind a sheet, the right side the rest. Many cases repeat this
 * at several configuration levels, with a tolerance, or turned by a random motion that leaves the
 * sizes as they are. The last tests do the same for curves on a mesh and for the conversion to
 * volumes.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <vector>

#include "Bodies.h"
#include "LatticeBoxes.h"
#include "Measures.h"
#include "Origins.h"
#include "Overlays.h"
#include "PolyThreadLimit.h"
#include "QORMathConstants.h"
#include "QORMathLine.h"
#include "QORPolyBodyNarySplitter.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodySplitter.h"
#include "QORPolyBodyWithMeshCurvesConverter.h"
#include "QORPolyBodyWithMeshCurvesSplitter.h"
#include "QORPolyBodyWithVolumesConvertor.h"
#include "QORPolyLine.h"
#include "QORPolyMeshCurve.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"
#include "QORZULOverlayLevels.h"

namespace {

using BodyPtr = zul::SharedPtr<QORPolyBody>;
using Splitter = QORPolyBodySplitter;
using test::Box;

constexpr std::int16_t WithCells = QORZULVersionLevel_PolyOverlay_SplitWithCellsToDivide;
// Tests also pick from this list by index, so its length and order matter: the curved solids take
// Levels[run % 4], and the volumes convertor takes Levels[3] as the latest level.
constexpr std::int16_t Levels[] = {0, QORZULVersionLevel_PolyOverlay_SplitVolumeKeepRemove, WithCells,
                                   INT16_MAX};

// Level 0 means that no configuration is set at all, which is not the same as a configuration with
// a low level. Without isTolerant the options keep whatever tolerance they start with.
Splitter::Options OptionsAt(std::int16_t level, bool isTolerant = false) {
  Splitter::Options options;
  if (isTolerant) options.SetGMTolerance(&QORGetDefaultTolerance());
  if (level) options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>(level).get());
  return options;
}

/// -1 for a body that is missing or not closed.
double VolumeOf(const BodyPtr& body) {
  // No caller expects a negative size, so -1 fails the comparison and a missing or open body
  // cannot pass for an empty one with volume 0.
  if (!body) return -1;
  const test::Soup soup = test::Welded(test::ToSoup(*body));
  return test::IsClosed(soup) ? test::Volume(soup) : -1;
}

double AreaOf(const BodyPtr& body) { return body ? test::Area(test::ToSoup(*body)) : -1; }

// Each case runs at every level in four variants, and all sides come from a single run. Solids are
// measured by volume, sheets by area, and both sides together must give the sum of the two.
TEST(Splitter, BothSidesOfOneRunFollowTheirFormulas) {
  struct Case {
    const char* name;
    test::Soup body, tool;
    bool isSolid, toolIsSolid;
    double left, right;  ///< volumes of a solid, areas of a sheet
  };
  // The plane z = 1 leaves 4 * 4 * 1 = 16 of the block below it and 48 above. The corner overlaps
  // the block from (1, 2, 3) to (4, 4, 4), which is 3 * 2 * 1 = 6, so 58 remain outside.
  const test::Soup block = Box({0, 0, 0}, {4, 4, 4}), corner = Box({1, 2, 3}, {5, 6, 7});
  // The corners run so that the normal points along +x. What lies behind the wall is therefore x <
  // 1, and of a square from -5 to 5 it gets 6 * 10 = 60 on the left and 4 * 10 = 40 on the right.
  const test::Soup wall{{{1, -9, -9}, {1, 9, -9}, {1, 9, 9}, {1, -9, 9}}, {{0, 1, 2}, {0, 2, 3}}};
  // None of the three reaches z = 1. The first, of 0.5, lies below it and leaves 16 - 0.5 = 15.5;
  // the others, of 0.125 and 1, lie above it and leave 48 - 1.125 = 46.875.
  const test::Soup cavities = test::Reversed(test::Together(
      {Box({1, 1, 0.25}, {2, 2, 0.75}), Box({1.2, 1.2, 3}, {1.7, 1.7, 3.5}), Box({1, 1, 1.5}, {2, 2, 2.5})}));
  // It lies wholly inside the block, so the tool meets none of its edges. With the 16 that the
  // block cuts out of the large square it makes 17 inside; the 84 left of that square and the
  // small one of 4 at z = 6 make 88 outside.
  const test::Soup patch{{{1, 1, 2}, {2, 1, 2}, {2, 2, 2}, {1, 2, 2}}, {{0, 1, 2}, {0, 2, 3}}};
  const Case cases[] = {
      {"solid by sheet", block, test::Square(9, 1), true, false, 16, 48},
      {"hollow solid by sheet", test::Together({block, test::Reversed(Box({1, 1, 2}, {2, 2, 3}))}),
       test::Square(9, 1), true, false, 16, 47},
      {"stacked cavities on both sides", test::Together({block, cavities}), test::Square(9, 1), true, false,
       15.5, 46.875},
      {"sheets by solid", test::Together({test::Square(5, 1), patch, test::Square(1, 6)}), block, false, true,
       17, 88},
      {"solid by solid", block, corner, true, true, 6, 58},
      {"lumps by solid",
       test::Together({block, Box({4.2, 3, 4.5}, {4.7, 4, 5.5}), Box({-3, 0, 0}, {-2, 1, 2})}), corner, true,
       true, 6.5, 60},
      {"sheet by solid", test::Square(5, 1), block, false, true, 16, 84},
      {"sheet by sheet", test::Square(5, 1), wall, false, false, 60, 40}};
  test::Random random(1);
  for (const Case& each : cases)
    for (const std::int16_t level : Levels)
      for (const int variant : {0, 1, 2, 3}) {
        // The two bits of the variant are independent: 1 is turned only, 2 is tolerant only, and 3
        // is both.
        const bool isTurned = variant & 1, isTolerant = variant & 2;
        SCOPED_TRACE(testing::Message() << each.name << ", level " << level << ", variant " << variant);
        // The body is moved point by point, while the tool stays where it is and hands the same
        // motion to Run. The two therefore meet as in the unturned case, and the expected sizes
        // hold for both.
        const QORMathTransformation motion = isTurned ? test::RandomMotion(random) : QORMathTransformation();
        const test::Soup moved = test::Moved(each.body, motion);
        const BodyPtr body = each.isSolid ? test::MakeBody(moved) : test::MakeSheet(moved);
        const BodyPtr tool = each.toolIsSolid ? test::MakeBox(each.tool) : test::MakeSheet(each.tool);
        // The last argument of Run is the place of the operand to be split, counted from 0: 1
        // where the tool comes first, 0 where the body does.
        Splitter splitter;
        splitter.SetOptions(OptionsAt(level, isTolerant));
        // The turned runs have the tool first, and so stand in its frame.
        ASSERT_EQ(isTurned ? splitter.Run(*tool, &motion, *body, nullptr, 1)
                           : splitter.Run(*body, nullptr, *tool, nullptr, 0),
                  S_OK);
        const auto size = [&](int side) {
          return (each.isSolid ? VolumeOf : AreaOf)(splitter.GetResult(nullptr, side, 0));
        };
        EXPECT_NEAR(size(Splitter::eLHS), each.left, 1e-9);
        EXPECT_NEAR(size(Splitter::eRHS), each.right, 1e-9);
        EXPECT_NEAR(size(Splitter::eBothSides), each.left + each.right, 1e-9);
        // The left side is asked for a second time, after the others, since asking for one side
        // must not change what another one gives.
        EXPECT_NEAR(size(Splitter::eLHS), each.left, 1e-9);
      }
}

/// A box on, in and under a stair; sides of both often lie on each other.
TEST(Splitter, SidesOfASolidMayLieOnTheSheet) {
  // The stair runs from 0 to 5 in x and y, while the box stays between 1 and 4. The rim of the
  // sheet is thus outside the box and cannot end within it.
  constexpr int Width = 5;
  test::Random random(8);
  for (int i = 0; i < test::Cases(200); ++i) {
    int heights[Width], low[3], high[3];
    for (int& height : heights) height = test::UniformInt(random, 1, 4);
    for (const int axis : {0, 1, 2}) {
      low[axis] = test::UniformInt(random, 1, 3);
      high[axis] = test::UniformInt(random, low[axis] + 1, 4);
    }
    const test::Soup box =
        Box({1.0 * low[0], 1.0 * low[1], 1.0 * low[2]}, {1.0 * high[0], 1.0 * high[1], 1.0 * high[2]});
    // The profile is walked along x, with two points, at y = 0 and y = 5, for each corner. Where
    // the height stays the same, the start of a step is the end of the one before and is left out,
    // since a strip between equal points would have no area. Heights 2, 2, 3 give corners at x =
    // 0, 1, 2 with z = 2 and then x = 2, 3 with z = 3.
    test::Soup stair;
    for (int x = 0; x < Width; ++x)
      for (const int end : {x, x + 1}) {
        if (end == x && x > 0 && heights[x] == heights[x - 1]) continue;
        for (const int y : {0, Width}) stair.points.emplace_back(end, y, heights[x]);
      }
    std::vector<int> steps;
    // Two neighbouring pairs of points span one strip, a tread or a riser, and its two triangles
    // get the same face number. The treads have their normals upwards, so that the left side is
    // the part below the stair.
    for (int a = 0; a + 2 < std::ssize(stair.points); a += 2) {
      stair.triangles.insert(stair.triangles.end(), {{a, a + 2, a + 3}, {a, a + 3, a + 1}});
      steps.insert(steps.end(), 2, a / 2);
    }
    // Each column of width 1 in x is filled up to the stair. The clamp gives 0 for a step under
    // the box and the full height for one above it: with the box from z = 1 to 3 and 2 wide in y,
    // a step at height 2 adds 2 * (2 - 1) = 2.
    double below = 0;
    for (int x = low[0]; x < high[0]; ++x)
      below += (high[1] - low[1]) * (std::clamp(heights[x], low[2], high[2]) - low[2]);
    const double above = test::Volume(box) - below;
    // A stair that misses the inside of the box leaves one side without a piece, which VolumeOf
    // reports as -1 and not as 0.
    if (below == 0 || above == 0) continue;

    for (const QORMathTransformation& motion : {QORMathTransformation(), test::RandomMotion(random)}) {
      SCOPED_TRACE(i);
      const BodyPtr solid = test::MakeBody(test::Moved(box, motion), test::SidesOfBox(box), true);
      const BodyPtr sheet = test::MakeBody(test::Moved(stair, motion), steps);
      Splitter splitter;
      splitter.SetOptions(OptionsAt(0, /*isTolerant=*/true));
      ASSERT_EQ(splitter.Run(*solid, nullptr, *sheet, nullptr, 0), S_OK);
      EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eLHS, 0)), below, 1e-9);
      EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eRHS, 0)), above, 1e-9);
    }
  }
}

/// Only in part, or as a whole lump beside a sound one.
TEST(Splitter, ASolidMayBeTurnedInsideOut) {
  // The volumes are expected to be those of the body with all its triangles facing outwards, so
  // the flipped ones must neither open a side nor take volume away.
  const test::Soup block = Box({0, 0, 0}, {4, 4, 4}), tool = test::Square(9, 1);
  test::Soup once = block, often = block;
  // Swapping two corners flips one triangle. The loop below flips every third one, which is 4 of
  // the 12 triangles of the block.
  std::swap(once.triangles[5][0], once.triangles[5][1]);
  for (std::size_t t = 0; t < often.triangles.size(); t += 3)
    std::swap(often.triangles[t][0], often.triangles[t][1]);
  // The reversed box beside the block measures 2 * 2 * 2 = 8, and z = 1 halves it, so each side
  // gets 4 more. In the other cases the block is alone and the lump is 0.
  const struct {
    test::Soup soup;
    bool hasVolumes;
    double lump;  // half of it
  } cases[] = {{once, false, 0},
               {once, true, 0},
               {often, false, 0},
               {often, true, 0},
               {test::Together({block, test::Reversed(Box({6, 0, 0}, {8, 2, 2}))}), true, 4}};
  for (const std::int16_t level : {WithCells, std::int16_t{INT16_MAX}})
    for (const auto& [soup, hasVolumes, lump] : cases)
      for (const auto& [side, volume] : {std::pair(Splitter::eRHS, 48 + lump), {Splitter::eLHS, 16 + lump}}) {
        // All triangles carry the face number 0, so the flipped ones share a face with the sound
        // ones. A fresh body and splitter serve each side, so neither result rests on the other.
        const BodyPtr body = test::MakeBody(soup, std::vector<int>(soup.triangles.size()), hasVolumes);
        const BodyPtr sheet = test::MakeBody(tool);
        const Splitter::Options options = OptionsAt(level);
        Splitter splitter(&options);
        ASSERT_EQ(splitter.Run(*body, nullptr, *sheet, nullptr, 0), S_OK);
        EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, side, 0)), volume, 1e-9)
            << &soup - &cases[0].soup << ' ' << level;
      }
}

/// Turned, the walls between the boxes cross by rounding.
TEST(Splitter, NoLumpIsLostWhereShellsOfTheBodyTouch) {
  // The cube is centred on the origin, where each body has a corner, so it takes 0.5 * 0.5 * 0.5 =
  // 0.125 out of it. The second box of each body is out of its reach and must come back whole on
  // the right.
  const test::Soup tool = Box({-0.5, -0.5, -0.5}, {0.5, 0.5, 0.5});
  const std::pair<test::Soup, double> bodies[] = {
      {test::Together({Box({0, 0, 0}, {1, 1, 1}), Box({1, 0, 0}, {2, 1, 2})}), 3},
      {test::Together({Box({0, 0, 0}, {4, 4, 1}), Box({2, 2, 1}, {3, 3, 2})}), 17}};
  for (const auto& [body, volume] : bodies)
    for (int i = 0; i < 4 * test::Cases(10); ++i) {
      test::Random random(i);
      const QORMathTransformation motion = test::RandomMotion(random);
      const BodyPtr first = test::MakeBody(test::Moved(body, motion));
      const BodyPtr second = test::MakeBody(test::Moved(tool, motion));
      Splitter splitter;
      // Four rounds make one cycle: even ones have no configuration, odd ones the latest level,
      // and the last of the four has the tolerance as well. The random motion follows from i
      // alone, so a failing round can be repeated by its number.
      splitter.SetOptions(OptionsAt(i % 2 ? INT16_MAX : 0, i % 4 == 3));
      ASSERT_EQ(splitter.Run(*first, nullptr, *second, nullptr, 0), S_OK) << i;
      EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eLHS, 0)), 0.125, 1e-9) << i;
      EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eRHS, 0)), volume - 0.125, 1e-9) << i;
    }
}

/// The same with walls that only share a part, and with a sheet that cuts only the lowest wedge.
TEST(Splitter, ASheetLosesNoPartOfABodyWhoseShellsTouch) {
  // Both wedges use this list: points 0 to 2 are the lower triangle and 3 to 5 the upper one, in
  // the same order. Changing the order of the points in one wedge would turn its sides inwards.
  const std::vector<std::array<int, 3>> sides{{1, 0, 2}, {4, 5, 3}, {0, 1, 4}, {0, 4, 3},
                                              {1, 2, 4}, {2, 5, 4}, {2, 0, 5}, {0, 3, 5}};
  // The base measures 0.6 * 1.2 / 2 = 0.36. The sheet at z = 0.5 leaves a height of 0.5 below it
  // and 0.6 above, and each side lacks the part that went to the other.
  const test::Soup low{
      {{1.1, 1.9, 0}, {1.7, 1.9, 0}, {1.7, 3.1, 0}, {1.1, 1.9, 1.1}, {1.7, 1.9, 1.1}, {1.7, 3.1, 1.1}},
      sides};
  // This wedge stands on the other half of the same rectangle and begins at z = 1.1, where the low
  // one ends. The two meet only along the diagonal from (1.1, 1.9) to (1.7, 3.1).
  const test::Soup high{
      {{1.1, 1.9, 1.1}, {1.7, 3.1, 1.1}, {1.1, 3.1, 1.1}, {1.1, 1.9, 2.7}, {1.7, 3.1, 2.7}, {1.1, 3.1, 2.7}},
      sides};
  const test::Soup body =
      test::Together({Box({0, 1.9, 1.7}, {0.5, 3.1, 2.7}), Box({0.5, 1.3, 1.7}, {1.1, 1.9, 2.7}),
                      Box({0.5, 1.9, 1.1}, {1.1, 3.1, 2.7}), low, high});
  const double all = test::Volume(body);
  for (const int seed : {10, 71, 76, 158}) {
    test::Random random(seed);
    const QORMathTransformation motion = test::RandomMotion(random);
    const BodyPtr solid = test::MakeBody(test::Moved(body, motion));
    const BodyPtr sheet = test::MakeSheet(test::Moved(test::Square(9, 0.5), motion));
    const Splitter::Options options = OptionsAt(INT16_MAX, true);
    Splitter splitter(&options);
    ASSERT_EQ(splitter.Run(*solid, nullptr, *sheet, nullptr, 0), S_OK) << seed;
    // What the sheet does not touch is on both sides.
    EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eLHS, 0)), all - 0.36 * 0.6, 1e-9) << seed;
    EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eRHS, 0)), all - 0.36 * 0.5, 1e-9) << seed;
  }
}

/// Only the lowest is cut. They share points, and turned, their walls lie on each other but for rounding.
TEST(Splitter, ASheetPartsBoxesThatTouch) {
  // The sheet at z = 1 halves the box of height 2. The upper half keeps the three unit boxes with
  // it, which gives 1 + 3 = 4 on the right and only 1 on the left. Unlike in the test before,
  // whole boxes are not expected on both sides.
  const test::Soup body = test::Together({Box({0, 0, 2}, {1, 1, 3}), Box({0, 0, 0}, {1, 1, 2}),
                                          Box({0, 1, 2}, {1, 2, 3}), Box({1, 1, 2}, {2, 2, 3})});
  for (const int seed : {4, 14, 47}) {
    test::Random random(seed);
    const QORMathTransformation motion = test::RandomMotion(random);
    // The points are joined after the motion, so that corners which the boxes have in common
    // become one point of the body.
    const BodyPtr solid = test::MakeBody(test::Welded(test::Moved(body, motion)));
    const BodyPtr sheet = test::MakeSheet(test::Moved(test::Square(20, 1), motion));
    const Splitter::Options options = OptionsAt(INT16_MAX, true);
    Splitter splitter(&options);
    ASSERT_EQ(splitter.Run(*solid, nullptr, *sheet, nullptr, 0), S_OK) << seed;
    EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eLHS, 0)), 1, 1e-9) << seed;
    EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eRHS, 0)), 4, 1e-9) << seed;
  }
}

/// Only the lower one is cut. At the latest level the other is on both sides.
TEST(Splitter, BoxesThatShareAnEdgeStayTogetherAtTheLowestLevel) {
  // The boxes have only the edge at x = 1, z = 2 in common. The sheet cuts the first one into 1
  // and 1; the second one, of volume 1, is not touched.
  const BodyPtr solid =
      test::MakeBody(test::Welded(test::Together({Box({0, 0, 0}, {1, 1, 2}), Box({1, 0, 2}, {2, 1, 3})})));
  const BodyPtr sheet = test::MakeSheet(test::Square(9, 1));
  // Only the left side tells the levels apart. Without a configuration the upper box goes with the
  // upper half alone, which gives 1 and 2; at the latest level it is added to the left as well,
  // which gives 2 and 2.
  for (const auto& [level, left] : {std::pair(std::int16_t{0}, 1), {INT16_MAX, 2}}) {
    Splitter splitter;
    splitter.SetOptions(OptionsAt(level));
    ASSERT_EQ(splitter.Run(*solid, nullptr, *sheet, nullptr, 0), S_OK);
    EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eLHS, 0)), left, 1e-9) << level;
    EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eRHS, 0)), 2, 1e-9) << level;
  }
}

/// A caller may know the operands by their places, whichever of them is the tool.
TEST(Splitter, AnObserverHearsOfTheOperandsInTheirOrder) {
  // It writes down the tags in the order in which the operands arrive. Both rounds add to the same
  // list, so the final comparison also shows that Begins is called once for each result asked for.
  struct : QORPolyBodyNaryObserver {
    void Begins(Operands operands) override {
      for (const QORPolyBodyOperandInfo& operand : operands) tags.push_back(operand.tag);
    }
    std::vector<int> tags;
  } observer;
  const BodyPtr block = test::MakeBox(Box({0, 0, 0}, {2, 2, 2})),
                corner = test::MakeBox(Box({1, 1, 1}, {3, 3, 3}));
  // The tags 7 and 9 belong to the places of the operands. The last argument swaps the roles of
  // the two, but must not swap the tags.
  for (const unsigned firstIsTool : {0, 1}) {
    Splitter splitter;
    splitter.SetOptions(OptionsAt(INT16_MAX));
    ASSERT_EQ(splitter.Run(*block, nullptr, 7, *corner, nullptr, 9, firstIsTool), S_OK);
    EXPECT_TRUE(splitter.GetResult(&observer, Splitter::eRHS, 0));
  }
  EXPECT_EQ(observer.tags, (std::vector{7, 9, 7, 9}));
}

/// Turned, the walls that the wedges have in common lie on each other but for rounding.
TEST(Splitter, ASheetPartsTurnedWedgesThatTouchWithoutATolerance) {
  test::Random random(5);
  for (int run = 0; run < 5; ++run) {
    // The sheet is the plane z = 1 + slope x.
    const double slope = test::Uniform(random, -0.3, 0.3);
    // The plane stays inside the prisms, which reach from z = 0 to 2: with a slope of at most 0.3
    // and a radius of at most 1.5, its height is off from 1 by no more than 0.45.
    test::Soup body;
    double below = 0;
    // Four wedges of 1.1 radians cover 4.4, less than a full turn, so the last does not run into
    // the first. Each draws its own radii, and so neighbours share a wall only as far as the
    // shorter one reaches.
    for (int wedge = 0; wedge < 4; ++wedge) {
      const auto rim = [&](double angle) {
        const double radius = test::Uniform(random, 1, 1.5);
        return QORMathPoint2D(radius * std::cos(angle), radius * std::sin(angle));
      };
      const QORMathPoint2D p = rim(1.1 * wedge), q = rim(1.1 * (wedge + 1));
      // Under a slanted plane a prism has the volume of its base times the height over the
      // centroid. The third corner is the origin, so the centroid is at x = (p.x + q.x) / 3. With
      // slope 0.3 and p.x + q.x = 1 that height is 1.1.
      below += (p.x * q.y - p.y * q.x) / 2 * (1 + slope * (p.x + q.x) / 3);
      body = test::Together({body, test::Prism({{0, 0}, p, q}, 0, 2)});
    }
    const QORMathTransformation motion = test::RandomMotion(random);
    const BodyPtr solid = test::MakeBody(test::Welded(test::Moved(body, motion)));
    test::Soup sheet = test::Square(9, 1);
    for (QORMathPoint& point : sheet.points) point.z += slope * point.x;
    const BodyPtr tool = test::MakeSheet(test::Moved(sheet, motion));
    for (const std::int16_t level : Levels) {
      const Splitter::Options options = OptionsAt(level);
      Splitter splitter(&options);
      ASSERT_EQ(splitter.Run(*solid, nullptr, *tool, nullptr, 0), S_OK) << run << ", level " << level;
      EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eLHS, 0)), below, 1e-7) << run;
      EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eRHS, 0)), test::Volume(body) - below, 1e-7)
          << run;
    }
  }
}

/// One lies beside the block, with a cavity, and one in a cavity of the block.
TEST(Splitter, LumpsThatASheetLeavesWholeAreOnBothSidesOrNone) {
  // The sizes are 64, a cavity of 6, a lump of 0.5 in it, a box of 8 and its cavity of 1. The
  // sheet at z = 1 meets only the first shell and leaves 16 below and 48 - 6 = 42 above.
  const test::Soup shells[] = {Box({0, 0, 0}, {4, 4, 4}), test::Reversed(Box({1, 1, 2}, {3, 3, 3.5})),
                               Box({1.5, 1.5, 2.5}, {2.5, 2.5, 3}), Box({6, 0, 2}, {8, 2, 4}),
                               test::Reversed(Box({6.5, 0.5, 2.5}, {7.5, 1.5, 3.5}))};
  const test::Soup body = test::Together({shells[0], shells[1], shells[2], shells[3], shells[4]});
  std::vector<int> ofShells;
  // A box has 12 triangles and Together keeps the shells one after the other, so t / 12 is the
  // number of the shell.
  for (std::size_t t = 0; t < body.triangles.size(); ++t) ofShells.push_back(static_cast<int>(t / 12));
  test::Random random(6);
  for (const std::vector<int>& faces :
       {std::vector<int>(body.triangles.size()), ofShells, test::FacesByDirection(body)})
    for (const std::int16_t level : Levels)
      for (const bool isTolerant : {false, true})
        for (const bool keeps : {false, true}) {
          SCOPED_TRACE(testing::Message()
                       << "level " << level << ", tolerant " << isTolerant << ", keeps " << keeps);
          const QORMathTransformation motion = test::RandomMotion(random);
          const BodyPtr solid = test::MakeBody(test::Moved(body, motion), faces);
          const BodyPtr sheet = test::MakeSheet(test::Moved(test::Square(9, 1), motion));
          const BodyPtr apart = test::MakeSheet(test::Moved(test::Square(9, -1), motion));
          Splitter::Options options = OptionsAt(level, isTolerant);
          if (!keeps) options.SetMode(Splitter::Options::eRemoveUntouched);
          // Kept lumps, 0.5 and 8 - 1 = 7, are added to both sides; otherwise they appear on
          // neither.
          const double whole = keeps ? 0.5 + 7 : 0;
          Splitter splitter, idle;
          splitter.SetOptions(options);
          ASSERT_EQ(splitter.Run(*solid, nullptr, *sheet, nullptr, 0), S_OK);
          EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eLHS, 0)), 16 + whole, 1e-9);
          EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eRHS, 0)), 42 + whole, 1e-9);
          // Together the sides hold the untouched lumps once and not twice: 16 + 42 + 7.5 = 65.5.
          if (keeps) {
            EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eBothSides, 0)), 65.5, 1e-9);
          }
          // This sheet lies at z = -1, below everything. Then there is no left side at all, not
          // even where untouched lumps are kept.
          idle.SetOptions(options);
          ASSERT_EQ(idle.Run(*solid, nullptr, *apart, nullptr, 0), S_OK);
          EXPECT_FALSE(idle.GetResult(nullptr, Splitter::eLHS, 0));
        }
}

TEST(Splitter, CavitiesThatShareAnUntouchedFaceGoToTheirOwnSides) {
  const test::Soup hollow = test::Together(
      {Box({0, 0, 0}, {4, 4, 4}),
       test::Reversed(test::Together({Box({1, 1, 0.25}, {2, 2, 0.75}), Box({1.2, 1.2, 3}, {1.7, 1.7, 3.5}),
                                      Box({1, 1, 1.5}, {2, 2, 2.5})}))});
  const BodyPtr sheet = test::MakeSheet(test::Square(9, 1));
  for (const bool withLid : {false, true})
    for (const bool isTolerant : {false, true}) {
      SCOPED_TRACE(testing::Message() << "lid " << withLid << ", tolerant " << isTolerant);
      // The cavities share face 1, so one face has triangles on either side of the sheet although
      // the sheet does not meet it.
      std::vector<int> faces(hollow.triangles.size(), 1);
      // The first 12 triangles are those of the block. With the lid, its top joins the face of the
      // cavities; a triangle is on top if its three corners have z = 4, which adds up to 12. The
      // other sides of the block are face 0.
      for (std::size_t t = 0; t < 12; ++t)
        faces[t] = withLid && hollow.Corner(t, 0).z + hollow.Corner(t, 1).z + hollow.Corner(t, 2).z == 12;
      const BodyPtr body = test::MakeBody(hollow, faces);
      Splitter splitter;
      splitter.SetOptions(OptionsAt(0, isTolerant));
      ASSERT_EQ(splitter.Run(*body, nullptr, *sheet, nullptr, 0), S_OK);
      EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eRHS, 0)), 46.875, 1e-9);
      EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eLHS, 0)), 15.5, 1e-9);
      EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eBothSides, 0)), 62.375, 1e-9);
    }
}

TEST(Splitter, PiecesOfACurvedSolidAddUpWithAnyNumberOfThreads) {
  test::Random random(2);
  for (int run = 0; run < test::Cases(8); ++run) {
    const test::Soup solid = test::RandomPolyhedron(random, 3);
    const BodyPtr body = test::MakeBody(solid);
    // Through the middle of the solid, so that the sheet always parts it.
    const QORMathLine axis(QORMathPoint(), QORMathPoint(1, test::Uniform(random, -1, 1), 0.5));
    const QORMathTransformation turn(test::Uniform(random, 0, QOR2PI), axis);
    const BodyPtr sheet = test::MakeSheet(test::Moved(test::Square(9), turn));
    // The operands are added one by one here, so that Run can be called again without arguments
    // for the second pass.
    Splitter splitter;
    splitter.SetOptions(OptionsAt(Levels[run % 4]));
    splitter.AddOperand(*body);
    splitter.AddOperand(*sheet);
    ASSERT_EQ(splitter.Run(), S_OK);
    test::OriginRecorder origins(/*withGeometry=*/true);
    const BodyPtr left = splitter.GetResult(&origins, Splitter::eLHS, 0);
    const BodyPtr right = splitter.GetResult(nullptr, Splitter::eRHS, 0);
    ASSERT_TRUE(left && right) << run;
    EXPECT_NEAR(VolumeOf(left) + VolumeOf(right), test::Volume(solid), 1e-12) << run;
    EXPECT_TRUE(origins.AreTrueOf(*left)) << run;

    // With one thread the points must be the same to the last bit and in the same order, so the
    // comparison has no tolerance. The limit lasts until the end of the round.
    const Poly::ThreadLimit limit(1);
    ASSERT_EQ(splitter.Run(), S_OK);
    EXPECT_EQ(test::ToSoup(*splitter.GetResult(nullptr, Splitter::eLHS, 0)).points,
              test::ToSoup(*left).points);
  }
}

TEST(Splitter, AWireSplitsASheetInEitherOrder) {
  const BodyPtr sheet = test::MakeSheet(test::Square(2)), wire = QORPolyBody::New();
  const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  // The wire runs along x = 1 from y = -3 to 3 and so past both rims of the square, which ends at
  // -2 and 2. It parts the 16 into 3 * 4 = 12 and 1 * 4 = 4.
  for (const QORMathPoint& point : {QORMathPoint(1, -3, 0), {1, 3, 0}}) line->AppendVertex(point);
  QORPolyVertex* const start = wire->MakeVertex();
  wire->MakeEdge(line.get(), start, wire->MakeVertex());
  for (const std::int16_t level : Levels)
    for (const bool isWireFirst : {false, true})
      for (const bool heals : {false, true}) {
        SCOPED_TRACE(testing::Message() << "level " << level << ", wire first " << isWireFirst);
        QORPolyBodyOverlayOptions common = OptionsAt(level, true);
        common.SetDoCheckAndHealPostProcess(heals);
        // The mode is set before the common options are assigned, which must replace only what the
        // two kinds of options share and leave the mode alone.
        Splitter::Options options;
        options.SetMode(Splitter::Options::eRemoveUntouched);
        options = common;
        EXPECT_EQ(options.GetMode(), Splitter::Options::eRemoveUntouched);
        Splitter splitter;
        splitter.SetOptions(options);
        ASSERT_EQ(isWireFirst ? splitter.Run(*wire, nullptr, *sheet, nullptr, 1)
                              : splitter.Run(*sheet, nullptr, *wire, nullptr, 0),
                  S_OK);
        test::OriginRecorder origins(/*withGeometry=*/true);
        const BodyPtr pieces = splitter.GetResult(&origins, Splitter::eBothSides, 0);
        ASSERT_TRUE(pieces);
        // The order of the faces is left open, so the areas are sorted before they are compared.
        std::vector<double> areas;
        for (const QORPolyFace* face : pieces->GetFaces()) areas.push_back(test::Area(test::ToSoup(*face)));
        std::ranges::sort(areas);
        ASSERT_EQ(areas.size(), 2u);
        EXPECT_NEAR(areas[0], 4, 1e-9);
        EXPECT_NEAR(areas[1], 12, 1e-9);
        EXPECT_TRUE(origins.AreTrueOf(*pieces));
        // Seen from above, what lies left of the wire is behind it.
        for (const auto& [side, area] : {std::pair(Splitter::eLHS, 12), {Splitter::eRHS, 4}}) {
          const BodyPtr piece = splitter.GetResult(nullptr, side, 0);
          ASSERT_TRUE(piece);
          EXPECT_NEAR(test::Area(test::ToSoup(*piece)), area, 1e-9);
          EXPECT_EQ(piece->GetNbFaces(), 1);
        }
      }
}

TEST(Splitter, ASheetThatEndsInsideGivesNoSide) {
  // The square reaches only to x = 3 and y = 3, while the block goes on to 4. The cut ends inside,
  // and the block stays in one piece.
  const BodyPtr block = test::MakeBox(Box({0, 0, 0}, {4, 4, 4})), sheet = test::MakeSheet(test::Square(3, 1));
  for (const std::int16_t level : Levels) {
    Splitter splitter;
    splitter.SetOptions(OptionsAt(level));
    QORPolyBody* result = nullptr;
    // Before any run there is nothing to give, which is reported as S_FALSE and not as a failure.
    EXPECT_EQ(splitter.GetResult(result, nullptr, Splitter::eLHS, 0), S_FALSE);
    ASSERT_EQ(splitter.Run(*block, nullptr, *sheet, nullptr, 0), S_OK);
    // After a run, a side given as 2 is refused with E_FAIL.
    EXPECT_EQ(splitter.GetResult(result, nullptr, 2, 0), E_FAIL);
    // This form hands out the reason along with an empty result. The status starts as eFine, so
    // the check below passes only if the call changes it.
    Splitter::Status status = Splitter::eFine;
    EXPECT_FALSE(splitter.GetResult(status, nullptr, Splitter::eLHS, 0)) << level;
    EXPECT_NE(status, Splitter::eFine) << level;
    // A splitter that has had its operands refuses a Run that brings them again. This is why the
    // tests make a new splitter for each pair.
    EXPECT_EQ(splitter.Run(*block, nullptr, *sheet, nullptr, 0), E_FAIL);
  }
}

/// The body is not cut along itself, and a box that it has twice reaches the result once.
TEST(Splitter, ABodyMayHaveAShellTwice) {
  const test::Soup far = Box({6, 0, 0}, {7, 1, 1});
  // The sheet at z = 0.25 cuts 0.25 and 0.75 from the small box. If both copies reached the
  // result, the left side would have 4.5 instead of 4.25.
  const test::Soup body = test::Together({Box({0, 0, 0}, {4, 4, 4}), far, far});
  std::vector<int> faces(body.triangles.size());
  std::iota(faces.begin(), faces.end(), 0);
  const BodyPtr sheet = test::MakeSheet(test::Square(8, 0.25));
  for (const bool isTolerant : {false, true}) {
    Splitter splitter;
    splitter.SetOptions(OptionsAt(INT16_MAX, isTolerant));
    ASSERT_EQ(splitter.Run(*test::MakeBody(body, faces), nullptr, *sheet, nullptr, 0), S_OK);
    EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eLHS, 0)), 4 + 0.25, 1e-9);
    EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eRHS, 0)), 60 + 0.75, 1e-9);
  }
}

/// A ring of eight cubes. Two planes of the tool cut a slice out of it that is thinner than the tolerance,
/// and a third one cuts off half of three cubes.
TEST(Splitter, ASliceThinnerThanTheToleranceJoinsItsNeighbourOnBothSides) {
  // The ring lies around the cell in the middle, which is left empty, and has a volume of 8.
  const BodyPtr ring = test::MakeBody(test::LatticeSolid(
      3, [](const test::LatticePoint& cell) { return cell[2] == 0 && (cell[0] != 1 || cell[1] != 1); }));
  // The first two planes end at y = 1.5, within the hole, and so cut only the cube at the middle
  // of one side. The second is reversed, so the slice of 0.005 between them is in front of both
  // and would be on the right by itself. The third plane cuts 3 * 0.5 = 1.5 off the ring.
  test::Soup tool;
  for (const auto& [x, end, isTurned] :
       {std::tuple(1.5, 1.5, false), {1.505, 1.5, true}, {2.5, 9.0, false}}) {
    const test::Soup plane{{{x, -9, -9}, {x, end, -9}, {x, end, 9}, {x, -9, 9}}, {{0, 1, 2}, {0, 2, 3}}};
    tool = test::Together({tool, isTurned ? test::Reversed(plane) : plane});
  }
  Splitter::Options options = OptionsAt(INT16_MAX, /*isTolerant=*/true);
  options.SetDoTolerant(true);
  // The tolerance is twice the thickness of the slice. The slice has a volume of 0.005, far above
  // the 1e-9 of the checks, so these would show it if it stayed on the right.
  options.SetOverlayingTolerance(0.01);
  Splitter splitter;
  splitter.SetOptions(options);
  ASSERT_EQ(splitter.Run(*ring, nullptr, *test::MakeSheet(tool), nullptr, 0), S_OK);
  EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eLHS, 0)), 6.5, 1e-9);
  EXPECT_NEAR(VolumeOf(splitter.GetResult(nullptr, Splitter::eRHS, 0)), 1.5, 1e-9);
}

TEST(Splitter, CellsThatAreNotToBeDividedStayWhole) {
  // Two volumes of 16 and 48 with a wall between them, and two that lie apart.
  const test::Soup wall{{{1, -9, -9}, {1, 9, -9}, {1, 9, 9}, {1, -9, 9}}, {{0, 1, 2}, {0, 2, 3}}};
  const BodyPtr block = test::MakeBox(Box({0, 0, 0}, {4, 4, 4})), first = test::MakeSheet(wall);
  QORPolyBodyNarySplitter divider;
  divider.SetOptions(QORPolyBodyNarySplitter::Options(QORGetDefaultTolerance()));
  divider.SetOperandToSplit(*block, nullptr, 0);
  divider.AddSplitterOperand(*first, nullptr, 1);
  ASSERT_EQ(divider.Run(), S_OK);
  // These lumps have the volumes 16 and 48 too, but with a gap between them instead of a wall, so
  // the same pieces are expected of both bodies.
  const test::Soup lumps = test::Together({Box({0, 0, 0}, {1, 4, 4}), Box({2, 0, 0}, {5, 4, 4})});
  const BodyPtr bodies[] = {divider.GetResult(),
                            QORPolyBodyWithVolumesConvertor().Run(*test::MakeBody(lumps))};
  // The box has its top at z = 1 and reaches past the bodies elsewhere, so it cuts them just where
  // the sheet does.
  const BodyPtr tools[] = {test::MakeSheet(test::Square(9, 1)), test::MakeBox(Box({-9, -8, -7}, {9, 8, 1}))};

  for (const BodyPtr& body : bodies)
    for (const BodyPtr& tool : tools) {
      SCOPED_TRACE(testing::Message() << "body " << &body - bodies << ", tool " << &tool - tools);
      Splitter::Options options = OptionsAt(WithCells);
      options.SetKeepDividingInnerSurfaces(true);
      Splitter splitter;
      splitter.SetOptions(options);
      // Only the volume of 48 passes, and z = 1 cuts it into 12 and 36, while the 16 stays whole.
      // The dimension must be checked before the cast, which holds only for a volume.
      splitter.SetIsToDivide([&](const QORPolyCell& cell) {
        return cell.GetBody() == body.get() && cell.GetDimension() == 3 &&
               test::Volume(test::ToSoup(static_cast<const QORPolyVolume&>(cell))) > 20;
      });
      ASSERT_EQ(splitter.Run(*body, nullptr, *tool, nullptr, 0), S_OK);
      const BodyPtr pieces = splitter.GetResult(nullptr, Splitter::eBothSides, 0);
      ASSERT_TRUE(pieces);
      const std::vector<double> volumes = test::Volumes(*pieces), expected = {12, 16, 36};
      ASSERT_EQ(volumes.size(), expected.size());
      for (std::size_t i = 0; i < volumes.size(); ++i) EXPECT_NEAR(volumes[i], expected[i], 1e-9);
    }
}

TEST(MeshCurvesSplitter, ALoopCutsItsAreaOutOfTheFace) {
  test::Random random(4);
  const test::Soup flat{{{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}}, {{0, 1, 2}, {0, 2, 3}}};
  for (const test::Soup& square : {flat, test::Moved(flat, test::RandomMotion(random))})
    for (const std::int16_t level : Levels) {
      SCOPED_TRACE(level);
      const BodyPtr body = test::MakeSheet(square), other = test::MakeSheet(square);
      QORPolyBodyWithMeshCurvesSplitter splitter;
      splitter.SetOptions(OptionsAt(level));
      // Without a curve on the face there is nothing to cut, and the sheet comes back with its
      // full area of 4 * 4.
      EXPECT_NEAR(AreaOf(splitter.Run(*body)), 16, 1e-9);

      // Through (1, 1), (3, 1), (3, 3) and (1, 3): on the diagonal and inside the triangles in turn.
      QORPolyMeshCurve* const loop = QORPolyMeshCurve::New((*body->GetFaces().begin())->GetMesh());
      // A point is given by the numbers of mesh vertices, counted from 1, and their weights, which
      // add up to 1. On the edge from vertex 1 to 3, 0.75 and 0.25 give (1, 1); in the first
      // triangle, 0.5 * (4, 0) + 0.25 * (4, 4) gives (3, 1). The last point repeats the first and
      // closes the loop.
      for (const QORPolyMeshPointDef& point : {QORPolyMeshPointDef(1, 3, 0.75, 0.25),
                                               {1, 1, 2, 3, 0.25, 0.5, 0.25},
                                               {1, 3, 0.25, 0.75},
                                               {2, 1, 3, 4, 0.25, 0.25, 0.5},
                                               {1, 3, 0.75, 0.25}})
        loop->AppendVertex(point);
      // The same vertex at both ends makes the edge closed. The other body has equal geometry but
      // a mesh of its own, and since the loop lies on the mesh of the first, splitting the other
      // one must give nothing.
      for (const BodyPtr& each : {body, other}) {
        QORPolyVertex* const end = each->MakeVertex();
        ASSERT_TRUE(each->MakeEdge(loop, end, end));
      }
      // Only now, with both edges made, is the reference from New given up; the runs below still
      // reach the curve through the edges.
      loop->Release();
      EXPECT_FALSE(splitter.Run(*other));

      const BodyPtr pieces = splitter.Run(*body);
      ASSERT_TRUE(pieces);
      std::vector<double> areas;
      for (const QORPolyFace* face : pieces->GetFaces()) areas.push_back(test::Area(test::ToSoup(*face)));
      ASSERT_EQ(areas.size(), 2u);
      EXPECT_NEAR(std::min(areas[0], areas[1]), 4, 1e-9);
      EXPECT_NEAR(areas[0] + areas[1], 16, 1e-9);
    }
}

TEST(MeshCurvesSplitter, TheSidesOfABoxStayASolid) {
  // The converter merges the six sides into one face and keeps their borders as curves on its
  // mesh. The splitter must find the six again, joined closely enough to count as a solid.
  const BodyPtr oneFace = QORPolyBodyWithMeshCurvesConverter().Run(*test::MakeBox(Box({0, 0, 0}, {1, 2, 3})));
  ASSERT_EQ(oneFace->GetNbFaces(), 1);
  const BodyPtr box = QORPolyBodyWithMeshCurvesSplitter().Run(*oneFace);
  ASSERT_TRUE(box);
  EXPECT_EQ(box->GetNbFaces(), 6);
  EXPECT_EQ(QORPolyIsSolidBody(*box), S_OK);
}

TEST(VolumesConvertor, GivesOneVolumeForEachInsideRegion) {
  test::Random random(3);
  // The regions are 125 - 27 = 98 between the outer box and its cavity, 1 for the box in the
  // cavity, and 2 for the one beside them.
  const test::Soup nested =
      test::Moved(test::Together({Box({0, 0, 0}, {5, 5, 5}), test::Reversed(Box({1, 1, 1}, {4, 4, 4})),
                                  Box({2, 2, 2}, {3, 3, 3}), Box({7, 0, 0}, {8, 2, 1})}),
                  test::RandomMotion(random));
  std::vector<int> shells;
  for (std::size_t t = 0; t < nested.triangles.size(); ++t) shells.push_back(static_cast<int>(t / 12));
  // The first body has all triangles in one face, the second a face for each shell. Only the
  // second runs with a configuration, so both ways are covered.
  for (const BodyPtr& solid : {test::MakeBody(nested), test::MakeBody(nested, shells)}) {
    QORPolyBodyWithVolumesConvertor convertor;
    if (solid->GetNbFaces() > 1)
      convertor.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>(Levels[3]).get());
    test::OriginRecorder origins(/*withGeometry=*/true);
    const BodyPtr converted = convertor.Run(*solid, nullptr, &origins);
    ASSERT_TRUE(converted);
    const std::vector<double> volumes = test::Volumes(*converted), expected = {1, 2, 98};
    ASSERT_EQ(volumes.size(), expected.size());
    for (std::size_t i = 0; i < volumes.size(); ++i) EXPECT_NEAR(volumes[i], expected[i], 1e-9);
    EXPECT_TRUE(origins.AreTrueOf(*converted));
    // There is nothing to convert in a body that has its volumes already, nor in a sheet, which
    // encloses none. Both are told by S_FALSE rather than an error.
    QORPolyBody* again = nullptr;
    EXPECT_EQ(convertor.Run(*converted, nullptr, again), S_FALSE);
    EXPECT_EQ(convertor.Run(*test::MakeSheet(test::Square(1)), nullptr, again), S_FALSE);
  }
  const test::Soup box = Box({0, 0, 0}, {1, 1, 1});
  // A box turned inside out has no inside region by itself, so no body is returned.
  EXPECT_FALSE(QORPolyBodyWithVolumesConvertor().Run(*test::MakeBody(test::Reversed(box))));

  // Each triangle is there twice, as a face of its own. Such a doubled shell gives no body either.
  test::Soup doubled = box;
  doubled.triangles.insert(doubled.triangles.end(), box.triangles.begin(), box.triangles.end());
  std::vector<int> faces(doubled.triangles.size());
  std::iota(faces.begin(), faces.end(), 0);
  EXPECT_FALSE(QORPolyBodyWithVolumesConvertor().Run(*test::MakeBody(doubled, faces)));
}

}  // namespace
