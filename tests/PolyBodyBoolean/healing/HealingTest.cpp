#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <functional>
#include <set>
#include <tuple>
#include <utility>
#include <vector>

#include "Bodies.h"
#include "Holes.h"
#include "LatticeBoxes.h"
#include "Measures.h"
#include "PolyHWOIPatchInfo.h"
#include "PolyOverlayTriangleState.h"
#include "Progress.h"
#include "QORMathTransformation.h"
#include "QORPolyBodyGeoChecker.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyRepair.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolySurfaceVertexLine.h"
#include "QORProgressCallback.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"
#include "RandomCases.h"
#include "Soup.h"

namespace {

using namespace test;
using BodyPtr = zul::SharedPtr<QORPolyBody>;
using Options = QORPolyBodyHealingWithOverlayOptions;

Soup Cube(double x, double y, double z, double side) {
  return Box({x, y, z}, {x + side, y + side, z + side});
}

/// Two cubes of volume 8 that have 1.5 * 1 * 0.5 in common.
Soup OverlappingCubes() { return Together({Cube(0, 0, 0, 2), Cube(0.5, 1, 1.5, 2)}); }
constexpr double VolumeOfUnion = 15.25;

Soup CubesOnOneBar() { return Welded(Together({Cube(0, 0, 0, 1), Cube(1, 1, 0, 1)})); }

/// The unit cube, with some sides moved outwards so that the gaps between them have this width. Sides 1 to 3
/// look along x, y and z, and -1 to -3 the other way.
Soup CubeWithGaps(double gap, const std::set<int>& sides = {-3, -2, -1, 1, 2, 3}) {
  const Soup cube = Cube(0, 0, 0, 1);
  Soup apart = Exploded(cube);
  for (std::size_t t = 0; t < apart.triangles.size(); ++t) {
    const QORMathVector normal =
        (cube.Corner(t, 1) - cube.Corner(t, 0)) ^ (cube.Corner(t, 2) - cube.Corner(t, 0));
    if (!sides.contains(static_cast<int>(normal.x + 2 * normal.y + 3 * normal.z))) continue;
    for (const int corner : apart.triangles[t])
      apart.points[corner] = apart.points[corner] + normal * (gap / std::sqrt(2.0));
  }
  return Welded(apart);
}

/// The unit cube, with its top lifted by the gap and reaching so far beyond the sides, which are cut into n *
/// n squares.
Soup CubeWithLid(double gap, double overhang = 0, int n = 1) {
  Soup apart = Exploded(GridCube(n));
  for (QORMathPoint& point : apart.points) point = {point.x / n, point.y / n, point.z / n};
  for (const auto& corners : apart.triangles)
    if (std::ranges::all_of(corners, [&](int corner) { return apart.points[corner].z >= 1; }))
      for (const int corner : corners) {
        QORMathPoint& point = apart.points[corner];
        point = {point.x + (2 * point.x - 1) * overhang, point.y + (2 * point.y - 1) * overhang, 1 + gap};
      }
  return Welded(apart);
}

/// The unit cube, with the triangles round one corner torn off and moved.
Soup CubeWithTornCorner(const QORMathVector& move, const QORMathPoint& torn) {
  const Soup cube = Cube(0, 0, 0, 1);
  Soup parts[] = {{cube.points, {}}, {cube.points, {}}};
  for (const auto& corners : cube.triangles) {
    const bool isTorn =
        std::ranges::any_of(corners, [&](int corner) { return cube.points[corner].DistanceTo(torn) == 0; });
    parts[isTorn].triangles.push_back(corners);
  }
  for (QORMathPoint& point : parts[1].points) point = point + move;
  return Together({Welded(parts[0]), Welded(parts[1])});
}

BodyPtr MakeSolid(const Soup& soup) {
  return MakeBody(soup, std::vector<int>(soup.triangles.size(), 0), /*volume=*/true);
}

BodyPtr Heal(const QORPolyBody& body, const Options& options, HRESULT expected = S_OK) {
  QORPolyBodyHealingWithOverlay healing(&options);
  EXPECT_EQ(healing.Run(body, nullptr, 0), expected);
  return healing.GetResult(nullptr);
}

void ExpectRefused(const QORPolyBody& body, const Options& options) {
  QORPolyBodyHealingWithOverlay healing(&options);
  EXPECT_EQ(healing.Run(body, nullptr, 0), E_FAIL);
  EXPECT_FALSE(healing.GetResult(nullptr));
}

Soup SoupOf(const BodyPtr& body) { return body ? Welded(ToSoup(*body)) : Soup(); }

void ExpectSolid(const BodyPtr& body, double volume, double precision = 1e-9) {
  const Soup soup = SoupOf(body);
  EXPECT_TRUE(IsManifold(soup));
  EXPECT_NEAR(Volume(soup), volume, precision);
}

/// Without a configuration, and at the latest level.
class Healing : public testing::TestWithParam<bool> {
 protected:
  template <class Preset = Options>
  Options Make(Options::ContactMode mode = Options::ContactBasic, double tolerance = 0) const {
    Preset options;
    if (GetParam()) options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
    options.SetContactMode(mode);
    options.SetOverlayingTolerance(tolerance);
    return options;
  }
};
INSTANTIATE_TEST_SUITE_P(Levels, Healing, testing::Bool());

TEST_P(Healing, ASoundBodyComesBackAsItWas) {
  const Soup ring = Torus({0, 0, 0}, 3, 1, 12, 8);
  const BodyPtr once = Heal(*MakeSolid(ring), Make());
  ASSERT_TRUE(once);
  for (const BodyPtr& body : {once, Heal(*once, Make())}) {
    ExpectSolid(body, Volume(ring));
    EXPECT_EQ(SoupOf(body).triangles.size(), ring.triangles.size());
    EXPECT_EQ(Welded(Together({ring, SoupOf(body)})).points.size(), ring.points.size());
  }
}

TEST_P(Healing, AResultComesBackAsItWas) {
  Random random(1);
  const Soup boxes = Together({Box({1, 3, 1}, {2, 5, 3}), Box({0, 1, 1}, {3, 5, 5})});
  for (int pose = 0; pose < 3; ++pose) {
    // Two sides of each box lie in the planes of the other, but for rounding.
    const BodyPtr input = MakeSolid(Moved(boxes, RandomMotion(random)));
    for (const auto& [mode, tolerance] : {std::pair(Options::ContactIterativeConvergence, 1e-3),
                                          std::pair(Options::ContactBorderHoleFilling, 1e-3),
                                          std::pair(Options::ContactExactConformity, 0.0)}) {
      SCOPED_TRACE(mode);
      const Options options = Make(mode, tolerance);
      const BodyPtr once = Heal(*input, options);
      ASSERT_TRUE(once);
      const Soup first = SoupOf(once), second = SoupOf(Heal(*once, options));
      EXPECT_NEAR(Volume(first), 48, 1e-9);
      EXPECT_EQ(second.triangles.size(), first.triangles.size());
      EXPECT_EQ(Welded(Together({first, second})).points.size(), first.points.size());
    }
  }
}

/// Rounded exact points may make a result cross itself so that the exact cut fails.
TEST_P(Healing, AnExactResultIsNeverRefused) {
  Random random(1);
  const Soup boxes = Together({Box({0, 0, 0}, {2, 2, 2}), Box({1, 1, 0}, {3, 3, 2})});
  const Options options = Make(Options::ContactExactConformity);
  for (int pose = 0; pose < 60; ++pose) {
    const BodyPtr once = Heal(*MakeSolid(Moved(boxes, RandomMotion(random))), options);
    ASSERT_TRUE(once);
    EXPECT_NEAR(Volume(SoupOf(Heal(*once, options))), 14, 1e-9);
  }
}

/// Two blocks in a row that stand aslant have four sides in common planes, but for rounding. Healing must not
/// cut their union anew each time, which would grow until it is refused.
TEST_P(Healing, AnExactResultComesToRest) {
  Random random(1);
  const Soup boxes = Together({Box({0, 0, 0}, {2, 2, 2}), Box({1, 0, 0}, {4, 2, 2})});
  const Options options = Make(Options::ContactExactConformity);
  for (int pose = 0; pose < 10; ++pose) {
    const BodyPtr once = Heal(*MakeSolid(Moved(boxes, RandomMotion(random))), options);
    ASSERT_TRUE(once);
    const BodyPtr twice = Heal(*once, options);
    ASSERT_TRUE(twice);
    EXPECT_EQ(SoupOf(Heal(*twice, options)).triangles.size(), SoupOf(twice).triangles.size());
  }
}

/// These unions cross themselves by rounding, too. Unless they are cut, nothing is left of the first, and too
/// little of the second, whose blocks touch along an edge.
TEST_P(Healing, AnExactResultIsCutWhereItCannotStay) {
  const struct {
    int seed;
    Soup blocks;
    double volume;
  } cases[] = {
      {2, Together({Box({0, 0, 3}, {3, 2, 4}), Box({1, 1, 2}, {4, 2, 3}), Box({1, 2, 3}, {4, 5, 4})}), 18},
      {494, Together({Box({1, 0, 2}, {3, 2, 3}), Box({1, 2, 0}, {3, 4, 2}), Box({1, 1, 0}, {3, 3, 1})}), 14}};
  Options options = Make(Options::ContactExactConformity);
  options.SetTouchingVolumesMode(Options::KeepAllTouchingVolumes);
  for (const auto& [seed, blocks, volume] : cases) {
    Random random(seed);
    const BodyPtr once = Heal(*MakeSolid(Moved(blocks, RandomMotion(random))), options);
    ASSERT_TRUE(once);
    EXPECT_NEAR(Volume(SoupOf(Heal(*once, options))), volume, 1e-9);
  }
}

/// A bar that is bent until it runs through itself is one surface, too, but this crossing is no rounding.
TEST_P(Healing, ABarThatRunsThroughItselfIsCut) {
  const std::vector<QORMathPoint2D> left{{0, 1}, {5, 1}, {5, 3}, {3, 3}, {3, -2}},
      right{{0, 0}, {6, 0}, {6, 4}, {2, 4}, {2, -2}};
  Soup bar;
  for (std::size_t i = 0; i < left.size(); ++i)
    for (const auto& [side, z] : {std::pair(left[i], 0.), {right[i], 0.}, {right[i], 1.}, {left[i], 1.}})
      bar.points.push_back({side.x, side.y, z});
  bar.triangles = {{0, 2, 1}, {0, 3, 2}};
  for (int i = 0; i < 16; i += 4)
    for (int k = 0; k < 4; ++k) {
      const int a = i + k, b = i + (k + 1) % 4;
      bar.triangles.insert(bar.triangles.end(), {{a, b, b + 4}, {a, b + 4, a + 4}});
    }
  bar.triangles.insert(bar.triangles.end(), {{16, 17, 18}, {16, 18, 19}});
  Random random(1);
  const Options options = Make(Options::ContactExactConformity);
  for (int pose = 0; pose < 20; ++pose)
    EXPECT_NEAR(Volume(SoupOf(Heal(*MakeSolid(Moved(bar, RandomMotion(random))), options))), 16, 1e-9);
}

/// The exact mode may leave a result as it is. That must not hold for the next body.
TEST_P(Healing, ARunInStepsForgetsTheRunBefore) {
  Random random(1);
  const Soup boxes = Together({Box({1, 3, 1}, {2, 5, 3}), Box({0, 1, 1}, {3, 5, 5})});
  const BodyPtr cubes = MakeSolid(OverlappingCubes());
  const Options options = Make(Options::ContactExactConformity);
  for (int pose = 0; pose < 10; ++pose) {
    const BodyPtr once = Heal(*MakeSolid(Moved(boxes, RandomMotion(random))), options);
    QORPolyBodyHealingWithOverlay healing(&options);
    ASSERT_EQ(healing.Run(*once, nullptr, 0), S_OK);
    ASSERT_EQ(healing.StartRun(*cubes, nullptr, 0), S_OK);
    ASSERT_EQ(healing.ContinueAndEndRun(0), S_OK);
    ExpectSolid(healing.GetResult(nullptr), VolumeOfUnion);
  }
}

/// In most poses the walls that the boxes share differ by rounding, and need another way of healing. The next
/// body, an open box around a small one, must not notice.
TEST_P(Healing, AnotherWayOfHealingIsForTheSameBodyOnly) {
  Options options = Make(Options::ContactBorderHoleFilling, 0.1);
  options.SetFillTheHoles(true);
  options.GetFillHoleOptions().SetActifMethod(QORPolyOverlayFillHoleOptions::Robust);
  options.SetBuildExternalHullVolumes(true);
  options.SetAllowOpenExternalHull(true);
  Soup open = Cube(0, 0, 0, 10);
  std::erase_if(open.triangles, [&](const auto& corners) {
    return std::ranges::all_of(corners, [&](int corner) { return open.points[corner].z == 10; });
  });
  const BodyPtr next = MakeBody(Together({open, Cube(2, 2, 2, 2)}));
  const std::size_t expected = SoupOf(Heal(*next, options)).triangles.size();
  const Soup boxes = Together({Box({2, 0, 1}, {3, 2, 3}), Box({1, 0, 2}, {3, 1, 3}),
                               Box({0, 0, 1}, {2, 2, 3}), Box({1, 1, 2}, {3, 3, 4})});
  Random random(1);
  for (int pose = 0; pose < 4; ++pose) {
    QORPolyBodyHealingWithOverlay healing(&options);
    healing.Run(*MakeBody(Moved(boxes, RandomMotion(random))), nullptr, 0);
    ASSERT_EQ(healing.Run(*next, nullptr, 0), S_OK);
    EXPECT_EQ(SoupOf(healing.GetResult(nullptr)).triangles.size(), expected);
  }
}

TEST_P(Healing, OverlappingSolidsAreUnitedInAnyPoseAndOrder) {
  Random random(1);
  for (const auto mode :
       {Options::ContactBasic, Options::ContactIterativeConvergence, Options::ContactIterativeOffsetFilter,
        Options::ContactBorderHoleFilling, Options::ContactExactConformity})
    for (const Soup& soup :
         {OverlappingCubes(), Shuffled(Moved(OverlappingCubes(), RandomMotion(random)), random)}) {
      SCOPED_TRACE(mode);
      ExpectSolid(Heal(*MakeSolid(soup), Make(mode, 1e-3)), VolumeOfUnion);
    }
}

/// A ring turned about its diameter is the mirror image of the ring as it was. So four sheets cross in one
/// line wherever they pass the mirror, and each pair of them has its own rounded place for it.
TEST_P(Healing, SheetsMayCrossInOneLine) {
  const Soup ring = Torus({0, 0, 0}, 3, 1, 10, 10);
  for (const double angle : {0.3, 0.5, 0.8}) {
    Soup turned = ring;
    for (QORMathPoint& p : turned.points)
      p = {p.x, std::cos(angle) * p.y - std::sin(angle) * p.z, std::sin(angle) * p.y + std::cos(angle) * p.z};
    const BodyPtr both = MakeSolid(Together({ring, turned}));
    const BodyPtr exact = Heal(*both, Make(Options::ContactExactConformity));
    ExpectSolid(Heal(*both, Make()), Volume(SoupOf(exact)));
  }
}

/// Four sides of each box lie in the planes of the other's. Once these are slanted, rounding parts them.
TEST_P(Healing, AFilmBetweenSidesInOnePlaneIsNoVolume) {
  const Soup boxes = Together({Box({0, 0, 0}, {2, 2, 2}), Box({1, 0, 0}, {4, 2, 2})});
  Options options = Make(Options::ContactExactConformity);
  options.SetAllSpacePartitionAsVolume(true);
  options.SetKeepDividing(2, true);
  Random random(1);
  for (int pose = 0; pose < 20; ++pose) {
    const BodyPtr result = Heal(*MakeSolid(Moved(boxes, RandomMotion(random))), options);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->GetNbVolumes(), 3);
  }
}

TEST_P(Healing, TheResultDoesNotDependOnTheThreads) {
  const BodyPtr balls = MakeSolid(Together({Sphere({0, 0, 0}, 1, 12), Sphere({0.5, 0.3, 0.2}, 1, 12)}));
  Options options = Make();
  const Soup many = SoupOf(Heal(*balls, options));
  options.SetDisableMultithreading(true);
  const Soup one = SoupOf(Heal(*balls, options));
  EXPECT_TRUE(IsManifold(one));
  EXPECT_EQ(one.triangles, many.triangles);
  EXPECT_EQ(Volume(one), Volume(many));
}

TEST_P(Healing, TurnedTrianglesAndHolesGiveTheOutwardSolid) {
  Random random(2);
  Soup soup = Prism(RegularPolygon(7, 2), 0, 3);
  const double volume = Volume(soup);
  std::erase_if(soup.triangles, [&](const auto& corners) {
    return std::ranges::all_of(corners, [&](int corner) { return soup.points[corner].z == 3; });
  });
  soup = Shuffled(soup, random);
  for (std::size_t t = 0; t < soup.triangles.size(); t += 2)
    std::swap(soup.triangles[t][0], soup.triangles[t][1]);
  const BodyPtr input = MakeBody(Exploded(soup));

  Options options = Make<QORPolyBodyHealingWithOverlayVolumicOptions>();
  ExpectSolid(Heal(*input, options), volume);
  options.SetAllowOpenExternalHull(false);
  ExpectSolid(Heal(*input, options), volume);
}

TEST_P(Healing, SidesThatTurnTheOtherWayNeedNoBridge) {
  const Soup cube = Cube(0, 0, 0, 1);
  const std::vector<int> sides = SidesOfBox(cube);
  Options options = Make(Options::ContactBorderHoleFilling, 1e-3);
  options.SetBuildExternalHullVolumes(true);
  for (const int turned : {0b000001, 0b001010, 0b010101, 0b111110}) {
    Soup soup = cube;
    for (std::size_t t = 0; t < soup.triangles.size(); ++t)
      if (turned >> sides[t] & 1) std::swap(soup.triangles[t][0], soup.triangles[t][1]);
    const BodyPtr body = Heal(*MakeBody(soup, sides), options);
    ExpectSolid(body, 1);
    EXPECT_EQ(SoupOf(body).triangles.size(), cube.triangles.size());
  }
}

TEST_P(Healing, HolesOverAnEdgeOrACornerCloseLikeFlatOnes) {
  const Soup cube = GridCube(4);
  for (const QORMathPoint& center : {QORMathPoint(2, 2, 4), {2, 4, 4}, {4, 4, 4}}) {
    const auto body = MakeBody(WithHole(cube, [&](const auto& p) { return p.DistanceTo(center) < 1; }));
    for (const auto mode : {Options::ContactBasic, Options::ContactIterativeConvergence,
                            Options::ContactIterativeOffsetFilter, Options::ContactExactConformity}) {
      SCOPED_TRACE(mode);
      ExpectSolid(Heal(*body, Make<QORPolyBodyHealingWithOverlayVolumicOptions>(mode, 0.01)), 64, 1);
    }
  }
}

/// A long box without a top. Two triangles stand on each side of the rim but one, which alone is free border.
TEST_P(Healing, AHoleClosesWhoseRimIsHardlyFree) {
  Soup soup = Box({0, 0, 0}, {4, 1, 1});
  std::erase_if(soup.triangles, [&](const auto& corners) {
    return std::ranges::all_of(corners, [&](int corner) { return soup.points[corner].z == 1; });
  });
  const QORMathPoint rim[] = {{0, 0, 1}, {4, 0, 1}, {4, 1, 1}, {0, 1, 1}};
  for (int side = 0; side < 3; ++side) {
    const QORMathPoint &a = rim[side], &b = rim[side + 1], middle = a + (b - a) / 2;
    const QORMathVector outwards = (middle - QORMathPoint(2, 0.5, 1)) * 0.3;
    for (const double height : {0.5, 1.0})
      soup = Together({soup, {{a, b, middle + outwards + QORMathVector(0, 0, height)}, {{0, 1, 2}}}});
  }
  Options options = Make();
  options.SetBuildExternalHullVolumes(true);
  options.SetFillTheHoles(true);
  for (const auto mode : {Options::ContactBasic, Options::ContactIterativeConvergence,
                          Options::ContactIterativeOffsetFilter, Options::ContactExactConformity}) {
    SCOPED_TRACE(mode);
    options.SetContactMode(mode);
    options.SetOverlayingTolerance(1e-3);
    ExpectSolid(Heal(*MakeBody(Welded(soup)), options), 4);
  }
  options.SetContactMode(Options::ContactBasic);
  options.GetFillHoleOptions().SetPurBorderRatio(0.3);
  ExpectRefused(*MakeBody(Welded(soup)), options);
}

TEST_P(Healing, ASolidThatStaysOpenIsNotLeftOutInSilence) {
  const Soup whole = Cube(0, 0, 0, 1);
  for (const bool cross : {false, true})
    for (const auto mode : {Options::ContactBasic, Options::ContactIterativeConvergence,
                            Options::ContactIterativeOffsetFilter, Options::ContactExactConformity})
      for (const double longestHole : {1.0, 10.0}) {
        SCOPED_TRACE(mode);
        Soup open = cross ? Cube(0.5, 0.5, 0.5, 1) : Cube(3, 0, 0, 1);
        open.triangles.pop_back();
        Options options = Make(mode, 1e-3);
        options.SetBuildExternalHullVolumes(true);
        options.SetFillTheHoles(true);
        options.GetFillHoleOptions().SetMaxLength(longestHole);
        const bool isFilled = longestHole > 4;
        const BodyPtr both = MakeBody(Together({whole, open}));
        QORPolyBodyHealingWithOverlay healing(&options);
        EXPECT_EQ(healing.Run(*both, nullptr, 0), isFilled ? S_OK : S_FALSE);
        ExpectSolid(healing.GetResult(nullptr), !isFilled ? 1 : cross ? 1.875 : 2);
        if (!isFilled) ExpectRefused(*MakeBody(open), options);
      }
}

/// A sheet that sticks out of a solid is left out as a fin, but not what may have been a solid itself.
TEST_P(Healing, AnOpenSolidIsNoFin) {
  Options options = Make(Options::ContactBasic, 0.01);
  options.SetBuildExternalHullVolumes(true);
  const Soup open = WithHole(Cube(0, 0, 0, 1), [](const QORMathPoint& point) { return point.x == 1; });
  const Soup fin{{{0, 0, 0}, {2, 0, 0}, {2, 1, 0}, {0, 1, 0}}, {{0, 1, 2}, {0, 2, 3}}};
  for (const auto& [sheet, isFin] :
       {std::pair(open, false), {CubeWithGaps(0.0025, {1}), false}, {fin, true}}) {
    Soup crossing = sheet;
    for (QORMathPoint& point : crossing.points) point = point + QORMathVector(3.5, 1, 1);
    const Soup both = Together({Cube(0, 0, 0, 4), crossing});
    ExpectSolid(Heal(*MakeBody(both), options, isFin ? S_OK : S_FALSE), 64);
  }
}

/// By default the largest one stays.
TEST_P(Healing, ASolidThatIsDroppedBesideALargerOneIsTold) {
  const BodyPtr body = MakeSolid(Together({Cube(0, 0, 0, 2), Box({2, 2, 0}, {3, 3, 2})}));
  ExpectSolid(Heal(*body, Make<QORPolyBodyHealingWithOverlayVolumicOptions>(), S_FALSE), 8);
  ExpectSolid(Heal(*body, Make(Options::ContactBorderHoleFilling, 1e-3), S_FALSE), 8);
  Options options = Make();
  ExpectSolid(Heal(*body, options, S_FALSE), 8);
  options.SetTouchingVolumesMode(Options::KeepAllTouchingVolumes);
  EXPECT_NEAR(Volume(SoupOf(Heal(*body, options))), 10, 1e-9);
}

/// The lid only brings back what was there, so there is nothing to tell.
TEST_P(Healing, SolidsStillTouchWhereALidClosesOne) {
  Options options = Make();
  options.SetBuildExternalHullVolumes(true);
  options.SetTouchingVolumesMode(Options::KeepAllTouchingVolumes);
  options.SetFillTheHoles(true);
  const Soup cubes = CubesOnOneBar();
  const auto isOnCommonBar = [&](const std::array<int, 3>& corners) {
    return std::ranges::count_if(corners, [&](int corner) {
             return cubes.points[corner].x == 1 && cubes.points[corner].y == 1;
           }) == 2;
  };
  for (const bool hasHole : {false, true}) {
    Soup soup = cubes;
    if (hasHole) soup.triangles.erase(std::ranges::find_if(soup.triangles, isOnCommonBar));
    const Soup result = SoupOf(Heal(*MakeBody(soup), options));
    EXPECT_TRUE(IsClosed(result));
    EXPECT_NEAR(Volume(result), 2, 1e-9);
  }
}

TEST_P(Healing, LidsInACrackAreTold) {
  Options options = Make(Options::ContactBasic, 0.01);
  options.SetBuildExternalHullVolumes(true);
  options.SetFillTheHoles(true);
  for (const double gap : {0.0025, 0.1}) {
    const auto isInGap = [&](const QORMathPoint& point) { return point.x == 0.5 || point.x == 0.5 + gap; };
    const Soup halves =
        WithHole(Together({Box({0, 0, 0}, {0.5, 1, 1}), Box({0.5 + gap, 0, 0}, {1 + gap, 1, 1})}), isInGap);
    ExpectSolid(Heal(*MakeBody(halves), options, gap < 0.01 ? S_FALSE : S_OK), 1);
  }

  // It stays open, or gets a lid of its own where the body declares a volume.
  const Soup torn = CubeWithTornCorner({0.002, -0.001, 0.001}, {1, 1, 1});
  for (const BodyPtr& body : {MakeBody(torn), MakeSolid(torn)}) Heal(*body, options, S_FALSE);
}

/// The lids touch the solid and leave slivers out, but none that is wider than the resolution.
TEST_P(Healing, ACrackBelowTheResolutionCostsNothing) {
  Random random(1);
  Options options = Make(Options::ContactExactConformity);
  options.SetBuildExternalHullVolumes(true);
  options.SetTouchingVolumesMode(Options::KeepAllTouchingVolumes);
  options.SetFillTheHoles(true);
  for (int move = 0; move < 40; ++move) {
    const QORMathVector way{Uniform(random, -1, 1), Uniform(random, -1, 1), Uniform(random, -1, 1)};
    const Soup torn = CubeWithTornCorner(way.Normalized() * 3e-4, {1, 0, 1});
    EXPECT_NEAR(Volume(SoupOf(Heal(*MakeBody(torn), options))), 1, 1e-3);
  }
}

TEST_P(Healing, EachTriangleButTheLidsNamesTheOneItLiesIn) {
  struct Parents : QORPolyBodyNaryObserver {
    bool RequestGeometryEvents() const override { return true; }
    void AddTriangle(int triangle, QORPolyFace* face, int parent) override {
      if (face) pending.emplace_back(triangle, parent);
    }
    void EndFace(QORPolyFace* face, Origins) override {
      const Soup soup = ToSoup(*face->GetMesh());
      for (const auto& [triangle, parent] : std::exchange(pending, {}))
        pieces.emplace_back(GetTriangle(soup, triangle - 1), parent - 1);
    }
    std::vector<std::pair<int, int>> pending;
    std::vector<std::pair<test::Triangle, int>> pieces;
  };
  Soup soup = OverlappingCubes();
  std::erase_if(soup.triangles, [&](const auto& corners) {
    return std::ranges::all_of(corners, [&](int corner) { return soup.points[corner].z == 0; });
  });
  const BodyPtr input = MakeBody(soup);
  const Options options = Make<QORPolyBodyHealingWithOverlayVolumicOptions>();
  QORPolyBodyHealingWithOverlay healing(&options);
  ASSERT_EQ(healing.Run(*input, nullptr, 0), S_OK);
  Parents parents;
  const BodyPtr result = healing.GetResult(&parents);
  ExpectSolid(result, VolumeOfUnion);
  EXPECT_EQ(parents.pieces.size() + 2, SoupOf(result).triangles.size());
  for (const auto& [piece, parent] : parents.pieces) {
    const auto whole = GetTriangle(soup, parent);
    for (const QORMathPoint& corner : piece) {
      double area = 0;
      for (int i = 0; i < 3; ++i) area += ((whole[i] - corner) ^ (whole[(i + 1) % 3] - corner)).Norm();
      EXPECT_NEAR(area, 4, 1e-9);  // Twice the area of the parent, unless the corner lies outside.
    }
  }
}

/// The square of the default resolution, 0.001, is the least area that a sheet must have to stay.
TEST_P(Healing, SheetsStayIfTheyAreLargeEnough) {
  Soup soup = Cube(0, 0, 0, 1);
  const auto addFin = [&](double base, double height) {
    soup = Together({soup, {{{0.3, 0.5, 1}, {0.3 + base, 0.5, 1}, {0.3, 0.5, 1 + height}}, {{0, 1, 2}}}});
  };
  addFin(1e-3, 1e-3);
  const auto getArea = [&](double least) {
    Options options = Make<QORPolyBodyHealingWithOverlaySurfacicOptions>();
    options.SetBuildExternalHullVolumes(true);
    options.SetMinScalesArea(least);
    return Area(SoupOf(Heal(*MakeBody(soup), options)));
  };
  EXPECT_NEAR(getArea(0), 6, 1e-9);
  soup = Cube(0, 0, 0, 1);
  addFin(0.5, 0.4);
  EXPECT_NEAR(getArea(0), 6.1, 1e-9);
  EXPECT_NEAR(getArea(0.2), 6, 1e-9);
}

TEST_P(Healing, AFlatTriangleLeavesNoHole) {
  constexpr double Tolerance = 0.01;
  // The corner in the middle of one edge belongs to the front, and a sliver joins it to the top.
  for (const double height : {0.0, Tolerance / 3}) {
    Soup soup = Cube(0, 0, 0, 1);
    soup.points.push_back({0.5, 0, 1 - height});
    const int middle = static_cast<int>(soup.points.size()) - 1;
    const auto find = [&](double x) {
      return static_cast<int>(std::ranges::find(soup.points, QORMathPoint(x, 0, 1)) - soup.points.begin());
    };
    const int from = find(0), to = find(1);
    const auto front = std::ranges::find_if(soup.triangles, [&](const auto& corners) {
      return std::ranges::count(corners, from) + std::ranges::count(corners, to) == 2 &&
             std::ranges::all_of(corners, [&](int corner) { return soup.points[corner].y == 0; });
    });
    ASSERT_NE(front, soup.triangles.end());
    auto half = *front, sliver = *front;
    std::ranges::replace(half, from, middle);
    std::ranges::replace_if(
        sliver, [&](int corner) { return corner != from && corner != to; }, middle);
    std::ranges::replace(*front, to, middle);
    soup.triangles.push_back(half);
    soup.triangles.push_back(sliver);
    for (const auto mode : {Options::ContactBasic, Options::ContactIterativeConvergence,
                            Options::ContactIterativeOffsetFilter, Options::ContactExactConformity}) {
      SCOPED_TRACE(mode);
      ExpectSolid(Heal(*MakeSolid(soup), Make(mode, Tolerance)), 1, Tolerance);
    }
  }
}

TEST_P(Healing, AFlatTriangleAtAHoleIsNoHole) {
  // A cube without its front, bottom and left and with half of its back, where one bar is split. Lids cut off
  // the corner at the origin's side of the back.
  const QORMathPoint middle(1, 1, 0.5), end(0, 1, 0.5);
  const std::vector<std::array<QORMathPoint, 3>> triangles{
      {{{1, 0, 1}, {1, 0, 0}, {1, 1, 0}}}, {{{1, 0, 1}, {1, 1, 0}, {1, 1, 1}}},
      {{{1, 1, 1}, {1, 1, 0}, middle}},    {{{1, 1, 1}, middle, end}},
      {{{1, 1, 1}, {0, 0, 1}, {1, 0, 1}}}, {{{1, 1, 1}, {0, 1, 1}, {0, 0, 1}}},
      {{{0, 0, 0}, {1, 1, 0}, {1, 0, 0}}}, {{{0, 0, 0}, {0, 0, 1}, end}}};
  Soup soup;
  for (const auto& corners : triangles) {
    const int first = static_cast<int>(soup.points.size());
    soup.points.insert(soup.points.end(), corners.begin(), corners.end());
    soup.triangles.push_back({first, first + 1, first + 2});
  }
  for (const auto mode : {Options::ContactBasic, Options::ContactExactConformity}) {
    SCOPED_TRACE(mode);
    Options options = Make(mode);
    options.SetBuildExternalHullVolumes(true);
    options.SetFillTheHoles(true);
    options.GetFillHoleOptions().SetActifMethod(QORPolyOverlayFillHoleOptions::Robust);
    ExpectSolid(Heal(*MakeBody(Welded(soup)), options), 1 - 1.0 / 12);
  }
}

/// A flat triangle goes out of play. If a pass moves its corners apart later on, the solid has a hole there,
/// and would be missing in the result. Here it is put into that state by hand.
TEST_P(Healing, ATriangleOutOfPlayThatHasAnAreaComesBack) {
  const BodyPtr cube = MakeSolid(Cube(0, 0, 0, 1));
  for (const auto mode : {Options::ContactIterativeConvergence, Options::ContactIterativeOffsetFilter}) {
    SCOPED_TRACE(mode);
    const Options options = Make(mode, 0.01);
    QORPolyBodyHealingWithOverlay healing(&options);
    ASSERT_EQ(healing.StartRun(*cube, nullptr, 0), S_OK);
    PolyOverlay::SetTriangleForced(healing.GetOverlay()->GetOperand(0)->faces.front(), 1);
    ASSERT_EQ(healing.ContinueAndEndRun(0), S_OK);
    ExpectSolid(healing.GetResult(nullptr), 1);
  }
}

TEST_P(Healing, GapsCloseWithinTheToleranceOnly) {
  constexpr double Tolerance = 0.01;
  for (const auto mode : {Options::ContactIterativeConvergence, Options::ContactIterativeOffsetFilter,
                          Options::ContactBorderHoleFilling}) {
    SCOPED_TRACE(mode);
    Options options = Make(mode, Tolerance);
    options.SetBuildExternalHullVolumes(true);
    ExpectSolid(Heal(*MakeBody(CubeWithGaps(Tolerance / 4)), options), 1, 2 * Tolerance);
    ExpectRefused(*MakeBody(CubeWithGaps(10 * Tolerance)), options);
  }
}

TEST_P(Healing, ABridgeJoinsBallsWithinTheToleranceOnly) {
  constexpr double Tolerance = 0.05;
  Options options = Make(Options::ContactBorderHoleFilling, Tolerance);
  options.SetBuildExternalHullVolumes(true);
  options.SetTouchingVolumesMode(Options::KeepAllTouchingVolumes);
  for (const double gap : {Tolerance / 4, 10 * Tolerance}) {
    const Soup balls =
        Together({Sphere({0, 0, 0}, 1, 12), Sphere({1.2 + 0.6 * gap, 1.6 + 0.8 * gap, 0}, 1, 11)});
    const BodyPtr result = Heal(*MakeSolid(balls), options);
    ExpectSolid(result, Volume(balls), Tolerance / 5);
    EXPECT_EQ(NbShells(SoupOf(result)), gap < Tolerance ? 1 : 2);
  }
}

/// The wall between two solids that face each other lies in the gap, and is about as fine as their sides.
/// Powers of two as units change no digit.
TEST_P(Healing, AWallInAGapIsTheSameInAnyUnit) {
  struct WallObserver : Options::Observer {
    void EndMeshOptimizer() override { wall = ToSoup(*_mesh); }
    Soup wall;
  };
  constexpr double Tolerance = 0.1, Gap = Tolerance / 2;
  const Soup cube = GridCube(8);
  const Soup cubes = Together({cube, Moved(cube, QORMathTransformation(QORMathVector(0, 0, 8 + Gap)))});
  std::set<std::size_t> sizes;
  for (const double unit : {1024.0, 1.0 / 1024}) {
    SCOPED_TRACE(unit);
    Soup scaled = cubes;
    for (QORMathPoint& point : scaled.points) point = QORMathPoint() + (point - QORMathPoint()) * unit;
    WallObserver observer;
    Options options = Make(Options::ContactBorderHoleFilling, Tolerance * unit);
    options.RegisterObserver(&observer);
    Heal(*MakeSolid(scaled), options);
    const Soup& wall = observer.wall;
    for (const QORMathPoint& point : wall.points) EXPECT_NEAR(point.z / unit, 8 + Gap / 2, Tolerance);
    for (std::size_t t = 0; t < wall.triangles.size(); ++t)
      for (const int k : {0, 1, 2})
        EXPECT_LT(wall.Corner(t, k).DistanceTo(wall.Corner(t, (k + 1) % 3)) / unit, std::sqrt(2.0));
    EXPECT_NEAR(Area(wall) / (unit * unit), 64, 32 * Tolerance);  // It may end anywhere near the edges.
    sizes.insert(wall.triangles.size());
  }
  EXPECT_EQ(sizes.size(), 1);
}

/// The first of two pairs of balls gets no bridge, since somebody takes away the mesh under its fill.
TEST_P(Healing, OneGapThatCannotBeBridgedLeavesTheOthersToTheirBridges) {
  struct Saboteur : Options::Observer {
    void BeginHoleFilling(QORIPolyMesh& mesh) override {
      for (int vertex = 1; vertex <= mesh.GetMaxVertexIndex() && nbFills == 0; ++vertex)
        mesh.RemoveVertex(vertex);
      ++nbFills;
    }
    int nbFills = 0;
  };
  constexpr double Tolerance = 0.05;
  const Soup pair =
      Together({Sphere({0, 0, 0}, 1, 12), Sphere({1.2 + 0.15 * Tolerance, 1.6 + 0.2 * Tolerance, 0}, 1, 11)});
  const Soup balls = Together({pair, Moved(pair, QORMathTransformation(QORMathVector(9, 0, 0)))});
  Saboteur saboteur;
  Options options = Make(Options::ContactBorderHoleFilling, Tolerance);
  options.SetBuildExternalHullVolumes(true);
  options.SetTouchingVolumesMode(Options::KeepAllTouchingVolumes);
  options.RegisterObserver(&saboteur);
  const BodyPtr result = Heal(*MakeSolid(balls), options, S_FALSE);
  EXPECT_EQ(saboteur.nbFills, 2);
  ExpectSolid(result, Volume(balls), Tolerance / 5);
  EXPECT_EQ(NbShells(SoupOf(result)), 3);
}

TEST_P(Healing, ABridgeClosesALidWithinTheToleranceOnly) {
  constexpr double Tolerance = 0.01;
  Options options = Make(Options::ContactBorderHoleFilling, Tolerance);
  options.SetBuildExternalHullVolumes(true);
  for (const double overhang : {0.0, 0.2})
    ExpectSolid(Heal(*MakeBody(CubeWithLid(Tolerance / 4, overhang, 2)), options), 1, 2 * Tolerance);
  ExpectRefused(*MakeBody(CubeWithLid(10 * Tolerance)), options);
}

/// Where three sheets meet, the bridges between each two of them leave a small hole.
TEST_P(Healing, BridgesMeetAtCorners) {
  constexpr double Tolerance = 0.01;
  Random random(3);
  Options options = Make(Options::ContactBorderHoleFilling, Tolerance);
  options.SetBuildExternalHullVolumes(true);
  for (const bool fillsHoles : {false, true})
    for (const std::set<int>& sides : {std::set{1, 2}, {1, 2, 3}, {-1, 1, 2, 3}}) {
      SCOPED_TRACE(sides.size());
      options.SetFillTheHoles(fillsHoles);
      Soup cube = CubeWithGaps(Tolerance / 4, sides);
      for (const BodyPtr& body : {MakeBody(cube), MakeSolid(cube)})
        ExpectSolid(Heal(*body, options), 1, 2 * Tolerance);
      for (std::size_t t = 0; t < cube.triangles.size(); t += 3)
        std::swap(cube.triangles[t][0], cube.triangles[t][1]);
      ExpectSolid(Heal(*MakeBody(Moved(cube, RandomMotion(random))), options), 1, 2 * Tolerance);
    }
}

/// Between patches that were torn apart within their surface there is nothing to bridge. Here up to four of
/// them meet, and each has moved another way.
TEST_P(Healing, CracksCloseWithinTheToleranceOnly) {
  constexpr double Tolerance = 0.01;
  Random random(2);
  Options options = Make(Options::ContactBorderHoleFilling, Tolerance);
  options.SetBuildExternalHullVolumes(true);
  const std::pair<Soup, int> solids[] = {{GridCube(3), 1},
                                         {GridCube(3), 2},
                                         {Sphere({1, 1, 1}, 1, 12), 3},
                                         {Torus({1, 1, 1}, 1, 0.4, 12, 8), 1}};
  for (const auto& [solid, nbCuts] : solids)
    for (const double width : {Tolerance / 4, 10 * Tolerance}) {
      std::vector<Soup> patches(std::size_t{1} << nbCuts, {solid.points, {}});
      for (std::size_t t = 0; t < solid.triangles.size(); ++t) {
        const QORMathPoint& corner = solid.Corner(static_cast<int>(t), 0);
        const bool isBeyond[] = {corner.x > 1, nbCuts > 1 && corner.y > 1, nbCuts > 2 && corner.z > 1};
        patches[isBeyond[0] + 2 * isBeyond[1] + 4 * isBeyond[2]].triangles.push_back(solid.triangles[t]);
      }
      for (Soup& patch : patches) {
        const QORMathVector way{Uniform(random, -1, 1), Uniform(random, -1, 1), Uniform(random, -1, 1)};
        for (QORMathPoint& point : patch.points) point = point + way.Normalized() * (width / 2);
        patch = Welded(patch);
      }
      const BodyPtr body = MakeBody(Together(patches));
      if (width < Tolerance)
        ExpectSolid(Heal(*body, options), Volume(solid), Tolerance * Area(solid));
      else
        ExpectRefused(*body, options);
    }
}

/// Here both sides of the crack belong to one border, and meet at its ends.
TEST_P(Healing, ASlitClosesWithinTheToleranceOnly) {
  constexpr double Tolerance = 0.01;
  Options options = Make(Options::ContactBorderHoleFilling, Tolerance);
  options.SetBuildExternalHullVolumes(true);
  for (const double width : {Tolerance / 4, 10 * Tolerance}) {
    Soup cube = GridCube(4);
    const auto middle = std::ranges::find(cube.points, QORMathPoint(2, 2, 4));
    const int left = static_cast<int>(middle - cube.points.begin()),
              right = static_cast<int>(cube.points.size());
    cube.points.emplace_back(2 + width, 2, 4);
    for (std::size_t t = 0; t < cube.triangles.size(); ++t)
      if (GetCenter(cube, t).x > 2) std::ranges::replace(cube.triangles[t], left, right);
    if (width < Tolerance)
      ExpectSolid(Heal(*MakeBody(cube), options), 64);
    else
      ExpectRefused(*MakeBody(cube), options);
  }
}

/// The fin at the crack is in the way of both attempts. That without bridges would lose the whole cube.
TEST_P(Healing, AFinAtACrackCostsNoSolid) {
  constexpr double Tolerance = 0.01;
  Options options = Make(Options::ContactBorderHoleFilling, Tolerance);
  options.SetBuildExternalHullVolumes(true);
  options.SetTouchingVolumesMode(Options::KeepAllTouchingVolumes);
  const Soup fin{{{0, 0, 1}, {1, 0, 1}, {0.6, -0.2, 1.8}}, {{0, 1, 2}}};
  for (const int side : {-2, 3}) {
    SCOPED_TRACE(side);
    const Soup cube = CubeWithGaps(Tolerance / 4, {side});
    const Soup all = Together({cube, Box({1, 1, 0.3}, {1.6, 1.7, 0.8}), fin});
    EXPECT_NEAR(Volume(SoupOf(Heal(*MakeBody(all), options, S_FALSE))), 1.21, 2 * Tolerance);
  }
}

/// The box and its lid are bodies of their own, and the border of each is an edge without vertices.
TEST_P(Healing, ABridgeJoinsOperands) {
  constexpr double Tolerance = 0.01;
  Options options = Make(Options::ContactBorderHoleFilling, Tolerance);
  options.SetBuildExternalHullVolumes(true);
  const std::vector<QORMathPoint> corners{{0, 0, 1}, {1, 0, 1}, {1, 1, 1}, {0, 1, 1}};
  const Soup box = WithHole(Cube(0, 0, 0, 1), [](const QORMathPoint& point) { return point.z == 1; });
  std::vector<BodyPtr> bodies;
  for (const Soup& part : {box, Soup{corners, {{0, 1, 2}, {0, 2, 3}}}}) {
    const auto mesh = MakeMesh(part);
    const auto ring =
        zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(mesh.get()));
    for (const QORMathPoint& corner : corners)
      ring->AppendSurfaceVertex(
          static_cast<int>(std::ranges::find(part.points, corner) - part.points.begin()) + 1);
    ring->SetClosed(true);
    BodyPtr& body = bodies.emplace_back(QORPolyBody::NewNative());
    body->MakeFaceEdge(body->MakeFace(mesh.get()), nullptr, nullptr, ring.get());
  }
  const QORMathTransformation lift(QORMathVector(0, 0, Tolerance / 4));
  const QORPolyBodyOperandInfo operands[] = {{bodies[0].get(), nullptr, 0}, {bodies[1].get(), &lift, 1}};
  QORPolyBodyHealingWithOverlay healing(&options);
  EXPECT_EQ(healing.Run(operands), S_OK);
  ExpectSolid(healing.GetResult(nullptr), 1, 2 * Tolerance);
}

TEST_P(Healing, BridgesTakeNothingFromASolidBesideALooseSheet) {
  constexpr double Tolerance = 0.01;
  Options options = Make(Options::ContactBorderHoleFilling, Tolerance);
  options.SetBuildExternalHullVolumes(true);
  for (const double low : {0.0, 0.2}) {
    const double high = 1 - low, height = 1 + Tolerance / 4;
    const Soup sheet{{{low, low, height}, {high, low, height}, {high, high, height}, {low, high, height}},
                     {{0, 1, 2}, {0, 2, 3}}};
    ExpectSolid(Heal(*MakeBody(Together({Cube(0, 0, 0, 1), sheet})), options, S_FALSE), 1);
  }
}

/// Between walls that coincide there is no gap to bridge, even if they differ within rounding. The solids of
/// the second body also touch along bars.
TEST_P(Healing, SolidsWithCommonWallsNeedNoBridge) {
  const auto makeBox = [](const LatticePoint& low, const LatticePoint& high) {
    return LatticeSolid(4, [&](const LatticePoint& cell) {
      return std::ranges::equal(low, cell, std::less_equal()) && std::ranges::equal(cell, high, std::less());
    });
  };
  const std::pair<Soup, double> bodies[] = {
      {Together({Box({0, 0, 0}, {2, 2, 2}), Box({1, 0, 0}, {3, 2, 2})}), 12},
      {Together(
           {makeBox({0, 1, 2}, {1, 3, 3}), makeBox({0, 2, 2}, {2, 3, 4}), makeBox({1, 1, 0}, {2, 4, 3})}),
       13}};
  const Options options = Make(Options::ContactBorderHoleFilling, 0.01);
  Random random(1);
  for (int pose = 0; pose < 6; ++pose) {
    const QORMathTransformation motion = RandomMotion(random);
    for (const auto& [boxes, volume] : bodies) {
      const BodyPtr body = MakeSolid(Moved(boxes, motion));
      ExpectSolid(Heal(*body, options), volume);
      QORPolyBodyHealingWithOverlay inSteps(&options);  // makes the same attempts
      inSteps.StartRun(*body, nullptr, 0);
      EXPECT_EQ(inSteps.ContinueAndEndRun(0), S_OK);
    }
  }
}

TEST_P(Healing, InflationJoinsSolidsThatShareABar) {
  constexpr double Tolerance = 0.01;
  Options options = Make<QORPolyBodyHealingWithOverlayVolumicOptions>(Options::ContactBasic, Tolerance);
  options.SetInflateRemainingNMBars(true);
  const BodyPtr result = Heal(*MakeSolid(CubesOnOneBar()), options);
  ExpectSolid(result, 2, Tolerance);
  EXPECT_EQ(NbShells(SoupOf(result)), 1);
}

/// Each two of the cubes share a bar. The preset keeps only the largest of solids that still touch.
TEST_P(Healing, InflationLosesNoCubeInSilence) {
  Options options = Make<QORPolyBodyHealingWithOverlayVolumicOptions>(Options::ContactBasic, 0.01);
  options.SetInflateRemainingNMBars(true);
  QORPolyBodyHealingWithOverlay healing(&options);
  const HRESULT code =
      healing.Run(*MakeBody(Together({Cube(0, 0, 0, 1), Cube(1, 1, 0, 1), Cube(0, 1, 1, 1)})), nullptr, 0);
  const double volume = Volume(SoupOf(healing.GetResult(nullptr)));
  EXPECT_EQ(code, std::abs(volume - 3) < 0.1 ? S_OK : S_FALSE) << volume;
}

/// Where several lines of contact meet, the wedges that are inflated along them cross.
TEST_P(Healing, InflationLeavesNoForkInAnySolidOfEightCubes) {
  constexpr double Tolerance = 0.01;
  Options options = Make<QORPolyBodyHealingWithOverlayVolumicOptions>(Options::ContactBasic, Tolerance);
  options.SetInflateRemainingNMBars(true);
  options.SetTouchingVolumesMode(Options::KeepAllTouchingVolumes);
  for (int solid = 1; solid < 256; ++solid) {
    const Soup soup = LatticeSolid(
        2, [&](const LatticePoint& cube) { return solid >> (cube[0] + 2 * cube[1] + 4 * cube[2]) & 1; });
    if (IsManifold(soup)) continue;
    SCOPED_TRACE(solid);
    ExpectSolid(Heal(*MakeSolid(soup), options), std::popcount(static_cast<unsigned>(solid)), 4 * Tolerance);
  }
}

TEST_P(Healing, ACheckerOfTheCallerMayFindTheCrossings) {
  const BodyPtr input = MakeSolid(OverlappingCubes());
  const Options options = Make();
  QORPolyBodyHealingWithOverlay healing(&options);
  ASSERT_EQ(healing.StartRun(*input, nullptr, 0), S_OK);
  QORPolyBodyGeoChecker checker;
  checker.RegisterObserver(healing.GetGeoObserver());
  ASSERT_GE(checker.CheckSelfIntersecting(*input), S_OK);
  ASSERT_EQ(healing.ContinueAndEndRun(3), S_OK);
  ExpectSolid(healing.GetResult(nullptr), VolumeOfUnion);
}

/// The top is cracked across. The crack ends at the corners of the sides, so the lid has corners that lie on
/// the line of a bar but for rounding.
TEST_P(Healing, ANarrowCrackIsFilledInAnyPose) {
  constexpr double Tolerance = 0.01;
  const Soup grid = GridCube(2);
  Soup cracked = Exploded(grid);
  for (std::size_t t = 0; t < grid.triangles.size(); ++t) {
    const QORMathPoint center = GetCenter(grid, t);
    for (const int corner : cracked.triangles[t])
      if (double& x = cracked.points[corner].x; center.z == 2 && x == 1)
        x += (center.x < 1 ? -1 : 1) * Tolerance / 8;
  }
  cracked = Welded(cracked);
  Random random(1);
  for (int pose = 0; pose < 30; ++pose) {
    const BodyPtr body = MakeBody(Moved(cracked, RandomMotion(random)));
    for (const auto mode : {Options::ContactBasic, Options::ContactBorderHoleFilling}) {
      Options options = Make(mode, Tolerance);
      options.SetBuildExternalHullVolumes(true);
      options.SetFillTheHoles(true);
      options.GetFillHoleOptions().SetActifMethod(QORPolyOverlayFillHoleOptions::Robust);
      ExpectSolid(Heal(*body, options), 8, Tolerance);
    }
  }
}

/// A cube with a side that has lost both of its triangles or one, or without an edge or a vertex.
TEST_P(Healing, CellsThatDoNotFitTogetherAreReplaced) {
  const Soup cube = Cube(0, 0, 0, 1);
  for (int fault = 0; fault < 4; ++fault) {
    SCOPED_TRACE(fault);
    const BodyPtr body = MakeBody(cube, SidesOfBox(cube), /*volume=*/true);
    QORPolyEdge* edge = body->GetEdge(1);
    QORPolyVertex* vertex = body->GetVertex(1);
    if (fault <= 1) body->GetFace(2)->GetMesh()->RemoveTriangle(1);
    if (fault == 0) body->GetFace(2)->GetMesh()->RemoveTriangle(2);
    if (fault == 2) body->DeleteEdge(edge);
    if (fault == 3) body->DeleteVertex(vertex);
    ExpectSolid(Heal(*body, Make()), 1);
  }
}

/// One face has a corner or a point of an edge elsewhere than the others that share it.
TEST_P(Healing, FacesMeetWhereMostOfThemSay) {
  const Soup cube = GridCube(2);
  for (int side = 0; side < 6; ++side)
    for (int vertex = 1; vertex <= 9; ++vertex) {
      const BodyPtr body = MakeBody(cube, SidesOfBox(cube), /*volume=*/true);
      QORIPolyMesh& mesh = *body->GetFace(side + 1)->GetMesh();
      QORMathPoint position;
      mesh.GetVertexPosition(vertex, position);
      if (position.DistanceTo({1, 1, 1}) == 1) continue;  // The middle belongs to this face alone.
      mesh.SetVertexPosition(vertex, position + QORMathVector(0.4, -0.3, 0.2));
      ExpectSolid(Heal(*body, Make()), 8);
    }
}

TEST_P(Healing, NoSheetIsDoubledWhereItCrossesASolid) {
  // The top has moved down and aside, so that it sticks out through two sides.
  Soup open{Cube(0, 0, 0, 1).points, {}}, top = open;
  for (const auto& corners : Cube(0, 0, 0, 1).triangles)
    (std::ranges::all_of(corners, [&](int corner) { return open.points[corner].z == 1; }) ? top : open)
        .triangles.push_back(corners);
  for (QORMathPoint& point : top.points) point = point + QORMathVector(0.004, 0.003, -0.005);
  Options options = Make();
  options.SetBuildExternalHullVolumes(true);
  options.SetFillTheHoles(true);
  options.GetFillHoleOptions().SetActifMethod(QORPolyOverlayFillHoleOptions::Robust);
  const BodyPtr body = Heal(*MakeBody(Together({Welded(open), Welded(top)})), options);
  ExpectSolid(body, 1);
  EXPECT_NEAR(Area(SoupOf(body)), 6, 1e-9);
}

/// The border of a sheet looks like that of a hole.
TEST_P(Healing, AHoleIsFilledButNoSheetIsDoubled) {
  Random random(5);
  Soup cube = Cube(5, 5, 5, 1);
  cube.triangles.pop_back();
  Options options = Make<QORPolyBodyHealingWithOverlaySurfacicOptions>();
  options.SetFillTheHoles(true);
  const Soup healed = SoupOf(Heal(*MakeBody(Together({cube, Sheet(2, 3, 4, 5, 0, random)})), options));
  EXPECT_NEAR(Area(healed), 6 + 6, 1e-9);
}

/// A plate that is thinner than the tolerance belongs to no patch.
TEST_P(Healing, AnObserverCanLookAtThePatches) {
  struct Viewer : Options::Observer {
    HRESULT EndBuildTolerantPatch(Stage, const QORPolyBody& body,
                                  const Poly::HWO::IPatchInfo& patches) override {
      QORPolyBody* result = nullptr;
      EXPECT_EQ(Poly::HWO::Debug::BuildTolerantPatch(body, patches, result, &withoutPatch), S_FALSE);
      view = BodyPtr::Attach(result);
      return S_OK;
    }
    BodyPtr view;
    QORPolyFace* withoutPatch = nullptr;
  };
  const Soup block = Cube(2, 0, 0, 1), plate = Box({0, 0, 0}, {1, 1, 0.005});
  for (const Soup& soup : {block, Together({block, plate})}) {
    Viewer viewer;
    Options options = Make(Options::ContactIterativeOffsetFilter, 0.01);
    options.RegisterObserver(&viewer);
    QORPolyBodyHealingWithOverlay(&options).Run(*MakeSolid(soup), nullptr, 0);  // which may give up
    ASSERT_TRUE(viewer.view);
    EXPECT_NEAR(Volume(SoupOf(viewer.view)), Volume(soup), 1e-12);
    const bool hasPlate = soup.triangles.size() > 12;
    EXPECT_EQ(viewer.view->GetNbFaces(), hasPlate ? 2 : 1);
    ASSERT_EQ(viewer.withoutPatch != nullptr, hasPlate);
    EXPECT_NEAR(hasPlate ? Volume(ToSoup(*viewer.withoutPatch->GetMesh())) : 0, hasPlate ? 0.005 : 0, 1e-12);
  }
}

TEST(TolerantPatch, WithoutPatchesThereAreNoFaces) {
  struct Nothing : Poly::HWO::IPatchInfo {
    int GetPatchId(const Poly::Triangle&) const override { return NoPatch; }
    const std::set<Poly::Triangle>& GetSelfIntersectionTriangles() const override { return none; }
    unsigned GetPatchSize(int) const override { return 0; }
    unsigned GetNbPatches() const override { return 0; }
    std::set<Poly::Triangle> none;
  };
  QORPolyBody* result = nullptr;
  EXPECT_EQ(Poly::HWO::Debug::BuildTolerantPatch(*MakeBody(Cube(0, 0, 0, 1)), Nothing(), result, nullptr),
            S_FALSE);
  const BodyPtr body = BodyPtr::Attach(result);
  ASSERT_TRUE(body);
  EXPECT_EQ(body->GetNbFaces(), 0);
}

TEST_P(Healing, AStoppedOperatorRunsAgain) {
  struct Stop : QORProgressCallback {
    bool SetProgress(double, double) override { return false; }
  };
  const BodyPtr input = MakeSolid(OverlappingCubes());
  const Options options = Make();
  QORPolyBodyHealingWithOverlay healing(&options);
  healing.SetProgressCallback(zul::MakeShared<Stop>().get());
  EXPECT_EQ(healing.Run(*input, nullptr, 0), E_ABORT);
  EXPECT_FALSE(healing.GetResult(nullptr));
  healing.SetProgressCallback(nullptr);
  ASSERT_EQ(healing.Run(*input, nullptr, 0), S_OK);
  ExpectSolid(healing.GetResult(nullptr), VolumeOfUnion);
}

template <int Kind>
BodyPtr Repair(const QORPolyBody& body, const QORPolyBodyRepair::Options<Kind>& options) {
  struct : QORPolyBodyNaryObserver {
    void Result(QORPolyBody*, const QORMathTransformation* placement) override { told = placement; }
    const QORMathTransformation* told = nullptr;
  } observer;
  const auto listener = zul::MakeShared<RisingProgress>();
  const QORMathTransformation placement(QORMathVector(1, 2, 3));
  QORPolyBodyRepair repair(options);
  repair.SetProgressCallback(listener.get());
  QORPolyBody* result = nullptr;
  EXPECT_EQ(repair.Run(body, &placement, &observer), S_OK);
  EXPECT_EQ(listener->share, 1);
  EXPECT_EQ(observer.told, &placement);
  repair.GetResult(result);
  return BodyPtr::Attach(result);
}

TEST(Repair, EachKindHasItsVolumes) {
  const QORTolerance& tolerance = QORGetDefaultTolerance();
  const BodyPtr input = MakeSolid(OverlappingCubes());
  QORPolyBodyRepair::Options<0> united(tolerance);
  united.SetWithPartitionning(false);
  ExpectSolid(Repair(*input, united), VolumeOfUnion);
  EXPECT_NEAR(Area(SoupOf(Repair(*input, QORPolyBodyRepair::Options<1>(tolerance)))), 48, 1e-9);

  const BodyPtr cells = Repair(*input, QORPolyBodyRepair::Options<2>(tolerance));
  ASSERT_TRUE(cells);
  EXPECT_EQ(cells->GetNbVolumes(), 3);
  EXPECT_NEAR(Area(SoupOf(cells)), 48, 1e-9);
}

TEST(Repair, AWallDividesASolid) {
  const BodyPtr input = MakeBody(Together({Cube(0, 0, 0, 1), Cube(1, 0, 0, 1)}));
  const BodyPtr cells = Repair(*input, QORPolyBodyRepair::Options<2>(QORGetDefaultTolerance()));
  ASSERT_TRUE(cells);
  EXPECT_EQ(cells->GetNbVolumes(), 2);
  EXPECT_NEAR(Area(SoupOf(cells)), 11, 1e-9);
}

TEST(Repair, NoCrumbStaysInASolid) {
  const Soup crumb{{{0.5, 0.5, 0.5}, {0.6, 0.5, 0.5}, {0.5, 0.6, 0.5}}, {{0, 1, 2}}};
  QORPolyBodyRepair::Options<2> options(QORGetDefaultTolerance());
  for (const bool keepsSheets : {false, true}) {
    options.SetKeepExternalSurface(keepsSheets);
    ExpectSolid(Repair(*MakeBody(Together({Cube(0, 0, 0, 1), crumb})), options), 1);
  }
}

TEST(Repair, TurnsEachSolidOutwardsAndKeepsItsCavity) {
  const QORTolerance& tolerance = QORGetDefaultTolerance();
  const Soup hollow = Together({Cube(0, 0, 0, 4), Reversed(Cube(1, 1, 1, 1))}), beside = Cube(5, 0, 0, 2);
  for (const Soup& solids : {Together({Reversed(hollow), beside}), Together({hollow, Reversed(beside)})}) {
    ExpectSolid(Repair(*MakeBody(solids), QORPolyBodyRepair::Options<0>(tolerance)), 63 + 8);
    ExpectSolid(Repair(*MakeBody(solids), QORPolyBodyRepair::Options<1>(tolerance)), 63 + 8);
  }

  QORPolyBodyRepair::Options<0> united(tolerance);
  united.SetWithPartitionning(false);
  const Soup crossing = Together({Cube(0, 0, 0, 2), Reversed(Cube(0.5, 1, 1.5, 2))});
  ExpectSolid(Repair(*MakeBody(crossing), united), VolumeOfUnion);

  // Solids that share the vertices of an edge, in one face.
  const Soup alongEdge = Welded(Together({Cube(0, 0, 0, 4), Reversed(Cube(4, 4, 0, 4))}));
  EXPECT_NEAR(Volume(SoupOf(Repair(*MakeSolid(alongEdge), QORPolyBodyRepair::Options<0>(tolerance)))), 128,
              1e-9);

  // These are sheets, which only healing closes.
  QORPolyBodyRepair::Options<0> closing(tolerance);
  closing.SetContactTolerance(0.01);
  const Soup cube = CubeWithGaps(0.0025), other = Moved(cube, QORMathTransformation(QORMathVector(2, 0, 0)));
  const BodyPtr closed = Repair(*MakeBody(Together({cube, Reversed(other)})), closing);
  EXPECT_NEAR(Volume(SoupOf(closed)), 2, 0.02);
  EXPECT_EQ(QORPolyIsSolidBody(*closed), S_OK);
}

TEST(Repair, ItsSwitchesDoWhatTheySay) {
  const QORTolerance& tolerance = QORGetDefaultTolerance();
  const Soup cube = Cube(0, 0, 0, 4), sheet{{{9, 0, 0}, {10, 0, 0}, {9, 2, 0}}, {{0, 1, 2}}};
  const auto expectVolumes = [](int nbVolumes, const Soup& soup, const auto& options, HRESULT code = S_OK) {
    QORPolyBodyRepair repair(options);
    EXPECT_EQ(repair.Run(*MakeBody(soup), nullptr, nullptr), code);
    QORPolyBody* result = nullptr;
    repair.GetResult(result);
    const BodyPtr body = BodyPtr::Attach(result);
    EXPECT_EQ(body ? body->GetNbVolumes() : 0, nbVolumes);
    EXPECT_EQ(repair.GetStatus().GlobalTolerantUsed(), !body);
  };

  using Solids = QORPolyBodyRepair::Options<0>;
  Solids solids(tolerance);
  solids.SetCanHaveShellInResult(false);
  for (const auto& [mode, nbOfHollow] :
       {std::pair(Solids::ExternalHull, 1), {Solids::AllSpacePartition, 2}}) {
    solids.SetVolumeExtraction(mode);
    expectVolumes(nbOfHollow, Together({cube, Reversed(Cube(1, 1, 1, 1))}), solids);
    expectVolumes(1, Together({cube, sheet}), solids, S_FALSE);
  }
  solids.SetCanHaveShellInResult(true);
  expectVolumes(1, Together({cube, sheet}), solids);

  QORPolyBodyRepair::Options<1> operand(tolerance);
  operand.SetSAG(0.5);
  for (const bool removes : {true, false}) {
    operand.SetSolidRemoval(removes);
    expectVolumes(removes ? 1 : 2, Together({cube, Cube(9, 0, 0, 0.25)}), operand);
  }

  // The hole is half a side: 8 large, its border 8 + sqrt(32) long.
  Soup open = cube;
  open.triangles.pop_back();
  QORPolyBodyRepair::Options<2> cells(tolerance);
  expectVolumes(0, open, cells, E_FAIL);
  cells.SetFillHole(true);
  for (const auto& [length, area] : {std::pair(-1.0, 7.0), {13, -1}, {-1, 9}, {14, -1}, {-1, -1}}) {
    QORPolyBodyRepair::Options<2>::FillHoleOptions limits;
    limits.SetHoleCycleMaxLength(length);
    limits.SetFillMaxArea(area);
    cells.Set(limits);
    const bool fills = length != 13 && area != 7;
    expectVolumes(fills, open, cells, fills ? S_OK : E_FAIL);
  }
}

TEST(Repair, ClosesGapsWithinTheContactTolerance) {
  constexpr double Tolerance = 0.01;
  QORPolyBodyRepair::Options<2> options(QORGetDefaultTolerance());
  options.SetContactTolerance(Tolerance);
  ExpectSolid(Repair(*MakeBody(CubeWithGaps(Tolerance / 4)), options), 1, 2 * Tolerance);
  const Soup fin{{{0, 0, 1}, {1, 0, 1}, {0.5, -1.5 * Tolerance, 1}}, {{0, 1, 2}}};
  QORPolyBodyRepair::Options<0> withFins(QORGetDefaultTolerance());
  withFins.SetContactTolerance(Tolerance);
  ExpectSolid(Repair(*MakeBody(Welded(Together({Cube(0, 0, 0, 1), fin}))), withFins), 1, 2 * Tolerance);
}

/// The hollow cube lacks a triangle of its outside, and its top lies a little too high.
TEST(Repair, PutsLidsOnHolesAndSewsGapsAndTellsTheOrigins) {
  struct : QORPolyBodyNaryObserver {
    void EndFace(QORPolyFace*, Origins origins) override {
      for (const QORPolyBodyOperandCell& origin : origins) faces.insert(origin.cell);
    }
    std::set<const QORPolyCell*> faces;
  } observer;
  QORPolyBodyRepair::Options<0> options(QORGetDefaultTolerance());
  options.SetVolumeExtraction(options.ExternalHull);
  options.SetCanHaveShellInResult(false);
  for (const double gap : {0.0, 0.01}) {
    options.SetContactTolerance(2 * gap);
    Soup cube = CubeWithLid(gap);
    cube.triangles.erase(cube.triangles.begin());
    const BodyPtr body = MakeBody(Together({cube, Reversed(Cube(0.25, 0.25, 0.25, 0.5))}));
    QORPolyBodyRepair repair(options);
    ASSERT_EQ(repair.Run(*body, nullptr, &observer), S_OK) << gap;
    QORPolyBody* result = nullptr;
    repair.GetResult(result);
    ExpectSolid(BodyPtr::Attach(result), 0.875, gap);
    const std::set<const QORPolyCell*> given(body->GetFaces().begin(), body->GetFaces().end());
    EXPECT_EQ(std::exchange(observer.faces, {}), given);
  }
}

/// The long box lacks its top and its front. The whole squares at its ends tell where these met, also beside
/// a sheet, which stays open.
TEST(Repair, PutsNeighbouringFacesBack) {
  Soup box = Box({0, 0, 0}, {3, 1, 1});
  std::erase_if(box.triangles, [&](const auto& corners) {
    const auto areAll = [&](const auto& lies) {
      return std::ranges::all_of(corners, [&](int corner) { return lies(box.points[corner]); });
    };
    return areAll([](const QORMathPoint& p) { return p.z == 1; }) ||
           areAll([](const QORMathPoint& p) { return p.y == 0; });
  });
  ASSERT_EQ(box.triangles.size(), 8u);
  QORPolyBodyRepair::Options<0> options(QORGetDefaultTolerance());
  options.SetVolumeExtraction(options.ExternalHull);
  ExpectSolid(Repair(*MakeBody(box), options), 3);

  const Soup sheet{{{9, 0, 0}, {10, 0, 0}, {9, 1, 0}}, {{0, 1, 2}}};
  QORPolyBodyRepair repair(options);
  EXPECT_EQ(repair.Run(*MakeBody(Together({box, sheet})), nullptr, nullptr), S_FALSE);
  QORPolyBody* result = nullptr;
  repair.GetResult(result);
  ExpectSolid(BodyPtr::Attach(result), 3);
}

/// Two halves of a prism of 200 sides, whose points do not answer each other. The crack between them is four
/// times as wide as its triangles are long there.
TEST(Repair, ClosesCracksThatAreWiderThanTheTrianglesBesideThem) {
  constexpr int Count = 200;
  constexpr double Gap = 0.06;
  Soup tube;
  for (int half = 0; half < 2; ++half) {
    const double crack = half == 0 ? 1 : 1 + Gap, end = half == 0 ? 0 : 2 + Gap;
    const int first = static_cast<int>(tube.points.size());
    for (int i = 0; i < Count; ++i) {
      const double angle = 2 * std::numbers::pi * (i + 0.3 * half) / Count;
      for (const double z : {crack, end})
        tube.points.push_back({std::cos(angle) / 2, std::sin(angle) / 2, z});
    }
    tube.points.push_back({0, 0, end});
    for (int i = 0; i < Count; ++i) {
      const int a = first + 2 * i, b = first + 2 * ((i + 1) % Count);
      for (std::array corners :
           {std::array{a, a + 1, b}, {b, a + 1, b + 1}, {a + 1, first + 2 * Count, b + 1}}) {
        if (half == 1) std::swap(corners[0], corners[1]);
        tube.triangles.push_back(corners);
      }
    }
  }
  QORPolyBodyRepair::Options<0> options(QORGetDefaultTolerance());
  options.SetVolumeExtraction(options.ExternalHull);
  options.SetCanHaveShellInResult(false);
  options.SetContactTolerance(1.1 * Gap);
  ExpectSolid(Repair(*MakeBody(tube), options), std::numbers::pi / 4 * 2, 0.1);
}

/// Four sides of each block lie in the planes of the other's, but for the rounding of a file of floats. Walls
/// that stay between them add to the area.
TEST(Repair, JoinsFlushSolids) {
  QORPolyBodyRepair::Options<0> options(QORGetDefaultTolerance());
  options.SetVolumeExtraction(options.ExternalHull);
  options.SetCanHaveShellInResult(false);
  options.SetWithPartitionning(false);
  Random random(5);
  for (int i = 0; i < Cases(5); ++i) {
    Soup blocks =
        Moved(Together({Box({0, 0, 0}, {10, 10, 2}), Box({5, 0, 0}, {15, 10, 2})}), RandomMotion(random));
    for (QORMathPoint& point : blocks.points)
      for (const int axis : {0, 1, 2}) point[axis] = static_cast<float>(point[axis]);
    const BodyPtr solid = Repair(*MakeBody(blocks), options);
    ExpectSolid(solid, 300, 1e-3);
    EXPECT_NEAR(Area(ToSoup(*solid)), 400, 1e-3);
  }
}

/// The fin stands beside a cube or on its top. The tray lacks a side, so that it may be a solid with a hole
/// unless the body declares which faces have volumes.
TEST(Repair, KeepsSheetsBesideAndOnSolids) {
  const QORTolerance& tolerance = QORGetDefaultTolerance();
  const QORPolyBodyRepair::Options<0> declared(tolerance);
  const QORPolyBodyRepair::Options<2> cells(tolerance);
  auto hull = declared;
  hull.SetVolumeExtraction(hull.ExternalHull);
  const auto expectArea = [](double area, HRESULT code, const BodyPtr& body, const Soup& sheet,
                             auto options) {
    body->MakeFace(MakeMesh(sheet).get());
    for (const double gap : {0.0, 0.01}) {
      options.SetContactTolerance(gap);
      QORPolyBodyRepair repair(options);
      EXPECT_EQ(repair.Run(*body, nullptr, nullptr), code);
      QORPolyBody* result = nullptr;
      repair.GetResult(result);
      EXPECT_NEAR(Area(SoupOf(BodyPtr::Attach(result))), area, 1e-9);
    }
  };

  const Soup cube = Cube(0, 0, 0, 4);
  for (const double z : {4.0, 5.0}) {
    const Soup fin{{{1, 2, z}, {3, 2, z}, {1, 2, z + 1}}, {{0, 1, 2}}};
    expectArea(96 + 1, S_OK, MakeSolid(cube), fin, declared);
    expectArea(96 + 1, S_OK, MakeSolid(cube), fin, hull);
    expectArea(96 + 1, S_OK, MakeSolid(cube), fin, cells);
    Soup open = cube;
    open.triangles.pop_back();
    expectArea(96, S_FALSE, MakeBody(open), fin, hull);
  }
  const Soup inCavity{{{1, 2, 2}, {3, 2, 2}, {1, 2, 3}}, {{0, 1, 2}}};
  expectArea(96 + 24 + 1, S_OK, MakeBody(Together({cube, Reversed(Cube(1, 1, 1, 2))})), inCavity, hull);
  Soup tray = Cube(9, 0, 0, 1);
  tray.triangles.resize(10);
  expectArea(96 + 5, S_OK, MakeSolid(cube), tray, declared);
  expectArea(96 + 6, S_OK, MakeSolid(cube), tray, hull);
  expectArea(96 + 5, S_FALSE, MakeSolid(cube), tray, cells);

  // A tent may lack its floor, whichever of its vertices comes first.
  Soup tent = Tetrahedron({9.3, 0.3, 1}, {9, 0, 0}, {9, 1, 0}, {10, 0, 0});
  const double areaOfTent = Area(tent);
  std::erase_if(tent.triangles, [](const auto& corners) { return std::ranges::count(corners, 0) == 0; });
  ASSERT_EQ(tent.triangles.size(), 3u);
  expectArea(96 + areaOfTent, S_OK, MakeSolid(cube), tent, hull);

  // Lids on an arc would make a bow of it. The cube may lack a triangle, and then loses the sheet.
  for (const int nbSides : {3, 9}) {
    Soup arc = Prism(RegularPolygon(12, 2), 9, 10);
    std::erase_if(arc.triangles, [nbSides](const auto& corners) {
      const auto [low, high] = std::ranges::minmax(corners, {}, [](int corner) { return corner % 12; });
      return low / 12 == high / 12 || high % 12 > nbSides;
    });
    expectArea(96 + Area(arc), S_FALSE, MakeSolid(cube), arc, hull);
    Soup open = cube;
    open.triangles.pop_back();
    expectArea(96, S_FALSE, MakeBody(open), arc, hull);
  }
}

/// The upper blocks overlap at a corner by half the resolution, and two vertices of the hull lie that close
/// together. The sheet that goes is no reason to merge them.
TEST(Repair, ASheetThatGoesLeavesVerticesWhereTheyAre) {
  const double reach = QORGetDefaultTolerance().GetResolution() / 2;
  const Soup blocks =
      Together({Cube(0, 0, 0, 4), Box({1, 1, 2}, {3, 3, 6}), Box({0, 0, 2}, {1 + reach, 1 + reach, 5}),
                Soup{{{9, 0, 0}, {10, 0, 0}, {9, 2, 0}}, {{0, 1, 2}}}});
  QORPolyBodyRepair::Options<0> hull(QORGetDefaultTolerance());
  hull.SetVolumeExtraction(hull.ExternalHull);
  hull.SetCanHaveShellInResult(false);
  hull.SetWithPartitionning(false);
  QORPolyBodyRepair repair(hull);
  EXPECT_EQ(repair.Run(*MakeBody(blocks), nullptr, nullptr), S_FALSE);
  QORPolyBody* result = nullptr;
  repair.GetResult(result);
  EXPECT_NEAR(Volume(SoupOf(BodyPtr::Attach(result))), 64 + 8 + 1 + 2 * reach, 1e-9);
}

/// Only the top has a point in the middle of one of its borders. That leaves a crack, or makes it stick out.
TEST(Repair, SidesThatNearlyMeetMakeNoSheet) {
  const QORTolerance& tolerance = QORGetDefaultTolerance();
  QORPolyBodyRepair::Options<0> hull(tolerance), cells(tolerance);
  hull.SetVolumeExtraction(hull.ExternalHull);
  cells.SetVolumeExtraction(cells.AllSpacePartition);
  QORPolyBodyRepair::Options<2> solids(tolerance);
  solids.SetKeepExternalSurface(false);
  for (const double gap : {tolerance.GetResolution() / 2, -tolerance.GetResolution() / 2}) {
    Soup soup = Cube(9, 0, 0, 4);
    std::erase_if(soup.triangles, [](const auto& corners) { return std::ranges::min(corners) >= 4; });
    soup.points.push_back({11, gap, 4});
    soup.triangles.insert(soup.triangles.end(), {{8, 5, 6}, {8, 6, 7}, {8, 7, 4}});
    const BodyPtr body = MakeBody(Together({Cube(0, 0, 0, 4), soup}));
    ExpectSolid(Repair(*body, hull), 128, 0.01);
    ExpectSolid(Repair(*body, cells), 128, 0.01);
    ExpectSolid(Repair(*body, solids), 128, 0.01);
  }
}

/// A deck has more area than the skin between two of them, may look either way, and may just miss the hull.
TEST(Repair, DecksPartAHullAndHollowNothing) {
  for (const bool areTurned : {false, true})
    for (const double gap : {0.0, 0.001}) {
      std::vector<Soup> ship{Box({0, 0, 0}, {10, 10, 5})};
      for (const double z : {1, 2, 3, 4}) {
        const double low = gap, high = 10 - gap;
        const Soup deck{{{low, low, z}, {high, low, z}, {high, high, z}, {low, high, z}},
                        {{0, 1, 2}, {0, 2, 3}}};
        ship.push_back(areTurned && z < 3 ? Reversed(deck) : deck);
      }
      QORPolyBodyRepair::Options<0> hull(QORGetDefaultTolerance());
      hull.SetVolumeExtraction(hull.ExternalHull);
      hull.SetContactTolerance(2 * gap);
      EXPECT_EQ(Repair(*MakeBody(Together(ship)), hull)->GetNbVolumes(), 5);
      hull.SetWithPartitionning(false);
      const double area = 400;
      ExpectSolid(Repair(*MakeBody(Together(ship)), hull), 500, 1e-9 + area * gap);
    }
}

/// Some rooms have no skin then, and only decks and the other block around them.
TEST(Repair, DecksHollowNothingWhereBlocksOverlap) {
  std::vector<Soup> blocks{Box({6, 4, 6}, {10, 11, 10}), Box({5, 2, 6}, {9, 10, 11}),
                           Reversed(Box({6, 7, 7}, {8, 9, 9}))};
  for (const double z : {6.25, 7.25, 8.25, 9.25}) {
    const Soup deck{{{6, 4, z}, {10, 4, z}, {10, 11, z}, {6, 11, z}}, {{0, 1, 2}, {0, 2, 3}}};
    blocks.push_back(z == 7.25 || z == 9.25 ? Reversed(deck) : deck);
  }
  QORPolyBodyRepair::Options<0> hull(QORGetDefaultTolerance());
  hull.SetVolumeExtraction(hull.ExternalHull);
  hull.SetWithPartitionning(false);
  ExpectSolid(Repair(*MakeBody(Together(blocks)), hull), 4 * 7 * 4 + 4 * 8 * 5 - 3 * 6 * 4);
}

/// A part in metres, of which each triangle has moved a little. Its sides are narrower than the tolerance.
TEST(Repair, ASmallRodOfLooseTrianglesKeepsItsVolume) {
  const Soup rod = Prism(RegularPolygon(24, 0.002), 0, 0.05);
  Soup loose;
  for (const auto& [a, b, c] : rod.triangles) {
    const int first = static_cast<int>(loose.points.size());
    for (const int corner : {a, b, c})
      loose.points.push_back(rod.points[corner] + QORMathVector(1e-5 * (first % 5), 0, 0));
    loose.triangles.push_back({first, first + 1, first + 2});
  }
  QORPolyBodyRepair::Options<0> hull(QORGetDefaultTolerance());
  hull.SetVolumeExtraction(hull.ExternalHull);
  hull.SetContactTolerance(0.001);
  ExpectSolid(Repair(*MakeBody(loose), hull), Volume(rod), 0.01 * Volume(rod));
}

/// A block in metres with a lip that is thinner than the tolerance, and a fin on top.
TEST(Repair, AFinOnASolidCostsItNoLip) {
  const Soup part =
      Prism({{0, 0}, {0.03, 0}, {0.03, 0.0008}, {0.01, 0.0008}, {0.01, 0.01}, {0, 0.01}}, 0, 0.05);
  const Soup fin{{{0, 0.01, 0}, {0, 0.01, 0.05}, {0, 0.02, 0.05}, {0, 0.02, 0}}, {{0, 1, 2}, {0, 2, 3}}};
  QORPolyBodyRepair::Options<0> hull(QORGetDefaultTolerance());
  hull.SetVolumeExtraction(hull.ExternalHull);
  hull.SetCanHaveShellInResult(false);
  hull.SetWithPartitionning(false);
  hull.SetContactTolerance(0.001);
  ExpectSolid(Repair(*MakeBody(Together({part, fin})), hull), Volume(part), 0.001 * Volume(part));
}

/// The tolerance flattens a blade of the solid, which is no sheet that came in.
TEST(Repair, HandsOutNoSheetThatWasSolid) {
  const Soup solid =
      Prism({{0, 0}, {10, 0}, {10, 5}, {10.6, 5}, {10.6, 5.0001}, {10, 5.015}, {10, 10}, {0, 10}}, 0, 1);
  QORPolyBodyRepair::Options<0> options(QORGetDefaultTolerance());
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  options.SetContactTolerance(0.01);
  EXPECT_EQ(QORPolyBodyRepair(options).Run(*MakeBody(solid), nullptr, nullptr), E_FAIL);
}

/// Each side with points of its own, and moved outwards by the gap.
Soup LooseSides(const Soup& part, double gap) {
  Soup loose = Exploded(part);
  for (std::size_t t = 0; t < part.triangles.size(); ++t) {
    const QORMathPoint& corner = part.Corner(t, 0);
    const QORMathVector normal = (part.Corner(t, 1) - corner) ^ (part.Corner(t, 2) - corner);
    for (const int point : loose.triangles[t])
      loose.points[point] = loose.points[point] + normal.Normalized() * gap;
  }
  return Welded(loose);
}

/// Walls between two sides of an angle bar can close all of them, and then also fill its hollow.
TEST(Repair, RefusesTheLooseSidesOfAnAngleBar) {
  constexpr double Gap = 0.005;
  const Soup bar = Prism({{0, 0}, {3, 0}, {3, 1}, {1, 1}, {1, 3}, {0, 3}}, 0, 2);
  const BodyPtr body = MakeBody(LooseSides(bar, Gap));
  QORPolyBodyRepair::Options<0> hull(QORGetDefaultTolerance());
  hull.SetVolumeExtraction(hull.ExternalHull);
  EXPECT_EQ(QORPolyBodyRepair(hull).Run(*body, nullptr, nullptr), E_FAIL);
  hull.SetContactTolerance(2 * Gap);
  ExpectSolid(Repair(*body, hull), Volume(bar), Gap * Area(bar));
}

/// The slot is hardly wider than the gaps that are sewn.
TEST(Repair, SewsFacesThatRoundingHasParted) {
  constexpr double Slot = 5e-4;
  const Soup part =
      Prism({{0, 0}, {3, 0}, {3, 1}, {1 + Slot, 1}, {1 + Slot, 0.5}, {1, 0.5}, {1, 3}, {0, 3}}, 0, 2);
  QORPolyBodyRepair::Options<0> hull(QORGetDefaultTolerance());
  hull.SetVolumeExtraction(hull.ExternalHull);
  for (const double gap : {1e-7, 1e-6, 1e-5}) {
    const BodyPtr solid = Repair(*MakeBody(LooseSides(part, gap)), hull);
    ExpectSolid(solid, Volume(part), 2 * gap * Area(part));
    EXPECT_NEAR(Area(SoupOf(solid)), Area(part), 1e-3);
  }
}

/// The solids lie closer together than six digits could tell, but their faces miss each other by far less.
TEST(Repair, KeepsTheClearanceBetweenSolidsOfLooseFaces) {
  constexpr double Edge = 1000, Clearance = 0.05, Gap = 1e-4;
  const Soup blocks = Together({Cube(0, 0, 0, Edge), Cube(0, 0, Edge + Clearance, Edge)});
  QORPolyBodyRepair::Options<0> hull(QORGetDefaultTolerance());
  hull.SetVolumeExtraction(hull.ExternalHull);
  const BodyPtr solids = Repair(*MakeBody(LooseSides(blocks, Gap)), hull);
  ASSERT_TRUE(solids);
  EXPECT_EQ(solids->GetNbVolumes(), 2);
  EXPECT_NEAR(Volume(SoupOf(solids)), Volume(blocks), 2 * Gap * Area(blocks));
}

/// Two wings hang together by a web that is thinner than the rounding of the block, and must not fall apart.
TEST(Repair, SparesTheDetailsOfASmallSolidBesideALargeOne) {
  const Soup wings = Prism({{0, 0}, {5, 0}, {5, 5}, {2.5, 0.05}, {0, 5}}, 0, 5);
  QORPolyBodyRepair::Options<0> hull(QORGetDefaultTolerance());
  hull.SetVolumeExtraction(hull.ExternalHull);
  const BodyPtr both = Repair(*MakeBody(Together({wings, Cube(10, 0, 0, 10000)})), hull);
  ASSERT_TRUE(both);
  EXPECT_EQ(both->GetNbVolumes(), 2);
}

/// Those that are left in cracks are no thicker than what rounding explains.
TEST(Repair, DropsFilmsButSparesPinsThatTouchASolid) {
  constexpr double Pin = 0.005, Film = 1e-4;
  QORPolyBodyRepair::Options<0> hull(QORGetDefaultTolerance());
  hull.SetVolumeExtraction(hull.ExternalHull);
  const Soup cube = Cube(0, 0, 0, 10);
  Soup open = cube;
  open.triangles.pop_back();
  for (const auto& [first, width, nbSolids] :
       {std::tuple(cube, Pin, 2), std::tuple(open, Pin, 2), std::tuple(open, Film, 1)}) {
    const BodyPtr solids = Repair(*MakeBody(Together({first, Cube(10, 10, 5, width)})), hull);
    ASSERT_TRUE(solids);
    EXPECT_EQ(solids->GetNbVolumes(), nbSolids) << width;
  }
  // Where nothing was sewn, there are no films, and the shim is a solid.
  const Soup shim = Box({1000, 1000, 500}, {1001, 1000.005, 501});
  const BodyPtr closed = Repair(*MakeBody(Together({Cube(0, 0, 0, 1000), shim})), hull);
  ASSERT_TRUE(closed);
  EXPECT_EQ(closed->GetNbVolumes(), 2);
}

/// The side of a disc slants inwards to a top with half as many corners. Its slits stay open, so a bottom
/// that is put back would leave the rest to lids that do not fit.
TEST(Repair, ClosesAllHolesOfAPieceInOneWay) {
  Soup disc = Prism(RegularPolygon(12, 10), 0, 1), top = Prism(RegularPolygon(6, 9), 0, 1);
  for (QORMathPoint& point : disc.points)
    if (point.z > 0) point = {0.9 * point.x, 0.9 * point.y, 1};
  const double volume = Volume(disc);
  const auto keep = [](Soup& soup, auto isKept) {
    std::erase_if(soup.triangles, [&](const auto& corners) {
      return !isKept(std::ranges::count_if(corners, [&](int corner) { return soup.points[corner].z > 0; }));
    });
  };
  keep(disc, [](int nbHigh) { return nbHigh % 3 != 0; });
  keep(top, [](int nbHigh) { return nbHigh == 3; });
  QORPolyBodyRepair::Options<0> hull(QORGetDefaultTolerance());
  hull.SetVolumeExtraction(hull.ExternalHull);
  ExpectSolid(Repair(*MakeBody(Together({disc, top})), hull), volume, 1e-6);
}

/// The sheet has less area than the fin of a long gap.
TEST(Repair, TellsOfASmallSheetThatIsNoFin) {
  const Soup sheet{{{2, 0, 0}, {2.1, 0, 0}, {2.1, 0.1, 0}, {2, 0.1, 0}}, {{0, 1, 2}, {0, 2, 3}}};
  QORPolyBodyRepair::Options<0> options(QORGetDefaultTolerance());
  options.SetContactTolerance(0.01);
  QORPolyBodyRepair repair(options);
  EXPECT_EQ(repair.Run(*MakeBody(Together({Cube(0, 0, 0, 1), sheet})), nullptr, nullptr), S_FALSE);
}

}  // namespace
