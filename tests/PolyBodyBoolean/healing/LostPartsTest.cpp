// What healing leaves out, it tells with S_FALSE.

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

#include "Bodies.h"
#include "Holes.h"
#include "Measures.h"
#include "QORMathTransformation.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyOperandInfo.h"
#include "QORPolyBodyRepair.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"
#include "RandomCases.h"
#include "Soup.h"

namespace test {
namespace {

using Options = QORPolyBodyHealingWithOverlayOptions;

/// Fills holes and keeps solids that touch.
Options MakeOptions(Options::ContactMode mode, double tolerance) {
  Options options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  options.SetContactMode(mode);
  options.SetOverlayingTolerance(tolerance);
  options.SetBuildExternalHullVolumes(true);
  options.SetTouchingVolumesMode(Options::KeepAllTouchingVolumes);
  options.SetFillTheHoles(true);
  options.GetFillHoleOptions().SetActifMethod(QORPolyOverlayFillHoleOptions::Robust);
  return options;
}

Soup Heal(const Soup& soup, const Options& options, HRESULT expected) {
  QORPolyBodyHealingWithOverlay healing(&options);
  EXPECT_EQ(healing.Run(*MakeBody(soup), nullptr, 0), expected);
  const auto body = healing.GetResult(nullptr);
  return body ? Welded(ToSoup(*body)) : Soup();
}

zul::SharedPtr<QORPolyBody> MakeSolid(const Soup& soup) {
  return MakeBody(soup, std::vector<int>(soup.triangles.size(), 0), /*volume=*/true);
}

/// With the triangles around one point torn off and moved.
Soup WithTornCorner(const Soup& solid, const QORMathPoint& corner, const QORMathVector& move) {
  Soup rest{solid.points, {}}, torn = rest;
  for (const auto& triangle : solid.triangles) {
    const bool isTorn =
        std::ranges::any_of(triangle, [&](int point) { return solid.points[point] == corner; });
    (isTorn ? torn : rest).triangles.push_back(triangle);
  }
  for (QORMathPoint& point : torn.points) point = point + move;
  return Together({Welded(rest), Welded(torn)});
}

/// A hole elsewhere says nothing about a cavity, and the lid over the outline of a missing face belongs
/// around the recesses in that face.
TEST(LostParts, RecessesAndCavitiesStay) {
  const Soup block = Box({0, 0, 0}, {10, 10, 10}), cavity = Reversed(Box({3, 3, 3}, {7, 7, 7}));
  const auto withoutFirst = [](Soup soup) {
    soup.triangles.erase(soup.triangles.begin());
    return soup;
  };
  const auto withoutLevel = [](Soup soup, double z) {
    std::erase_if(soup.triangles, [&](const auto& corners) {
      return std::ranges::all_of(corners, [&](int corner) { return soup.points[corner].z == z; });
    });
    return soup;
  };
  const struct {
    Soup soup;
    double volume, area;
  } cases[] = {
      {Together({withoutFirst(block), cavity}), 936, 696},
      {Together({block, withoutFirst(cavity)}), 936, 696},
      {Together({block, cavity, withoutFirst(Box({4, 4, 4}, {6, 6, 6}))}), 944,
       720},  // a solid in the cavity
      {withoutLevel(Together({block, Reversed(Box({3, 3, 4}, {7, 7, 10}))}), 10), 904, 696},
      {withoutLevel(withoutLevel(Together({block, Reversed(Box({3, 3, 0}, {7, 7, 10}))}), 10), 0), 840, 728},
      {Together({block, withoutFirst(Reversed(Box({2, 2, 5}, {8, 8, 15})))}), 1180, 720},  // no recess at all
  };
  Random random(5);
  for (const auto& [soup, volume, area] : cases)
    for (const auto mode : {Options::ContactBasic, Options::ContactExactConformity}) {
      const Soup healed = Heal(soup, MakeOptions(mode, 0), S_OK);
      EXPECT_NEAR(Volume(healed), volume, 1e-9);
      EXPECT_NEAR(Area(healed), area, 1e-9);
      const Soup slanted = Heal(Moved(Reversed(soup), RandomMotion(random)), MakeOptions(mode, 0), S_OK);
      EXPECT_NEAR(Volume(slanted), volume, 1e-9);
      EXPECT_NEAR(Area(slanted), area, 1e-9);  // No film closes a recess.
    }
}

/// Cavities are told by the body around them, however other bodies turn. A face over the mouth of a recess
/// does not fill it, nor do triangles that are there once for each side, or twice.
TEST(LostParts, WhatLiesBesideACavityDoesNotFillIt) {
  const Soup block = Box({0, 0, 0}, {10, 10, 10}), cavity = Reversed(Box({3, 3, 3}, {7, 7, 7})),
             recess = Reversed(Box({3, 3, 4}, {7, 7, 10}));
  Soup open = recess;
  std::erase_if(open.triangles, [&](const auto& corners) {
    return std::ranges::all_of(corners, [&](int corner) { return recess.points[corner].z == 10; });
  });
  Soup turned = block;
  std::swap(turned.triangles[4][0], turned.triangles[4][1]);
  const struct {
    Soup soup;
    double volume;
  } cases[] = {
      {Together({Reversed(Box({20, 0, 0}, {40, 20, 20})), block, cavity}), 8936},
      {Together({Reversed(block), Reversed(cavity), Box({20, 0, 0}, {40, 20, 20})}), 8936},
      {Together({turned, Reversed(Box({0.001, 0.001, 0.001}, {9.999, 9.999, 9.999}))}),
       1000 - std::pow(9.998, 3)},
      {Together({block, recess}), 904},
      {Together({block, open}), 904},  // the block's top covers it
      {Together({block, Reversed(block), cavity, Reversed(cavity)}), 936},
      {Together({block, cavity, Reversed(cavity)}), 1000},  // an insert in the cavity
      {Together({block, recess, recess}), 904},
  };
  Random random(2);
  for (const auto& [soup, volume] : cases)
    for (const Soup& pose : {soup, Moved(soup, RandomMotion(random))})
      for (const auto mode : {Options::ContactBasic, Options::ContactExactConformity})
        EXPECT_NEAR(Volume(Heal(pose, MakeOptions(mode, 0), S_OK)), volume, 1e-9);
}

/// Where plates lie on each other or overlap in the same planes, their triangles must not cancel each other
/// if one plate is inside out, also if it lacks a triangle. A cavity of one is filled where it lies in the
/// other, but not by faces that are there once more.
TEST(LostParts, PlatesInTheSamePlanesAllCount) {
  const Soup plate = Box({0, 0, 0}, {10, 10, 1}), overlapping = Reversed(Box({5, 2, 0}, {15, 8, 1}));
  Soup open = overlapping, post = Box({1, 3, 1}, {2, 7, 3}), lidded = Box({2, 2, 1}, {8, 8, 2});
  open.triangles.pop_back();
  post.triangles.pop_back();
  lidded.triangles.erase(lidded.triangles.begin());  // at the bottom, where the plate is
  const Soup hollow = Together({plate, Reversed(Box({6, 3, 0.25}, {9, 7, 0.75}))}),
             top{{{0, 0, 1}, {10, 0, 1}, {10, 10, 1}, {0, 10, 1}, {5, 5, 1}},
                 {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}}};
  Soup bottom = Reversed(top);
  for (QORMathPoint& point : bottom.points) point.z = 0;
  const Soup beside = Moved(GridCube(2), QORMathTransformation(QORMathVector(1, 0, 0))),
             cube = Reversed(GridCube(2));
  Soup turned = beside;
  std::swap(turned.triangles[0][0], turned.triangles[0][1]);
  const struct {
    std::vector<Soup> plates;
    double volume;
  } cases[] = {
      {{plate, overlapping}, 130},
      {{plate, open}, 130},
      {{Together({plate, open})}, 130},  // in one face
      {{Together({plate, lidded})}, 136},
      {{Together({post, Reversed(Box({0, 3, 1}, {2, 5, 4}))})}, 16},
      {{hollow, Box({5, 0, 0}, {15, 10, 1})}, 150},
      {{hollow, top, bottom}, 94},
      {{plate, Reversed(Box({0, 0, 1}, {10, 10, 2})), Box({0, 0, 2}, {10, 10, 3})}, 300},
      {{Together({plate, Reversed(Box({0, 0, 1}, {10, 10, 2})), Box({0, 0, 2}, {10, 10, 3})})}, 300},
      {{Together({cube, beside})}, 12},  // with common triangles
      {{Together({cube, turned})}, 12},
      {{Welded(Together({cube, beside}))}, 12},  // with common corners, too
  };
  for (const auto& [plates, volume] : cases) {
    std::vector<int> faces;
    for (const Soup& soup : plates) faces.resize(faces.size() + soup.triangles.size(), &soup - plates.data());
    const Options options = MakeOptions(Options::ContactExactConformity, 0);
    QORPolyBodyHealingWithOverlay healing(&options);
    EXPECT_EQ(healing.Run(*MakeBody(Together(plates), faces), nullptr, 0), S_OK);
    EXPECT_NEAR(Volume(ToSoup(*healing.GetResult(nullptr))), volume, 1e-9);
  }
}

/// No triangle is missing, but many look the wrong way: most of the plate's area, 7 of 12 in the first
/// cavity, and all of the second, which lies in a block with every other triangle turned.
TEST(LostParts, ClosedSurfacesBoundTheSolidHoweverTheirTrianglesTurn) {
  Soup plate = Box({0, 0, 0}, {10, 10, 1}), cavity = Reversed(Box({3, 3, 3}, {7, 7, 7}));
  for (auto& [a, b, c] : plate.triangles)
    if (plate.points[a].z == plate.points[b].z && plate.points[b].z == plate.points[c].z) std::swap(a, b);
  for (int i = 0; i < 7; ++i) std::swap(cavity.triangles[i][0], cavity.triangles[i][1]);
  const Options options = MakeOptions(Options::ContactExactConformity, 0);
  EXPECT_NEAR(Volume(Heal(plate, options, S_OK)), 100, 1e-9);
  Soup block = Box({0, 0, 0}, {10, 10, 10});
  EXPECT_NEAR(Volume(Heal(Together({block, cavity}), options, S_OK)), 936, 1e-9);
  const auto loose = QORPolyBody::New();  // Each triangle is a face.
  const Soup both = Together({block, cavity});
  for (const auto& [a, b, c] : both.triangles)
    loose->MakeFace(MakeMesh({{both.points[a], both.points[b], both.points[c]}, {{0, 1, 2}}}).get());
  QORPolyBodyHealingWithOverlay healing(&options);
  EXPECT_EQ(healing.Run(*loose, nullptr, 0), S_OK);
  EXPECT_NEAR(Volume(ToSoup(*healing.GetResult(nullptr))), 936, 1e-9);
  for (int i = 0; i < 12; i += 2) std::swap(block.triangles[i][0], block.triangles[i][1]);
  EXPECT_NEAR(Volume(Heal(Together({block, Box({3, 3, 3}, {7, 7, 7})}), options, S_OK)), 936, 1e-9);
}

/// The bars cross the walls of the blocks, so none of their surface is around a cavity. Five of the twelve
/// triangles are turned over of the one that shows nowhere, and of the other most that lies inside.
TEST(LostParts, TurnedTrianglesOfCrossingSolidsHideNoCavity) {
  const std::vector<Soup> blocks{Box({0, 0, 0}, {10, 10, 10}), Box({8, 0, 0}, {18, 10, 10})};
  Soup within = Box({5, 3, 3}, {13, 7, 7}), post = Box({3, 3, 5}, {5, 5, 20});
  for (int i = 0; i < 5; ++i) std::swap(within.triangles[i][0], within.triangles[i][1]);
  int nbTurned = 0;
  for (auto& [a, b, c] : post.triangles) {
    const double heights = post.points[a].z + post.points[b].z + post.points[c].z;
    if (heights == 5 + 5 + 20 && nbTurned++ < 3) std::swap(a, b);
  }
  const Options options = MakeOptions(Options::ContactExactConformity, 0);
  EXPECT_NEAR(Volume(Heal(Together({blocks[0], blocks[1], within}), options, S_OK)), 1800, 1e-9);
  EXPECT_NEAR(Volume(Heal(Together({blocks[0], post}), options, S_OK)), 1040, 1e-9);
}

/// The missing walls of a notch and a bore lie in one plane and have an edge in common. The other walls there
/// look like one face of which half is turned over.
TEST(LostParts, AFilledBoreIsTold) {
  Soup block = Welded(Together({Prism({{4, 0}, {10, 0}, {10, 10}, {0, 10}, {0, 4}, {4, 4}}, 0, 10),
                                Reversed(Box({4, 4, 0}, {8, 8, 10}))}));
  std::erase_if(block.triangles, [&](const auto& corners) {
    return std::ranges::all_of(corners, [&](int corner) { return block.points[corner].x == 4; });
  });
  Heal(block, MakeOptions(Options::ContactExactConformity, 0), S_FALSE);
}

/// The tolerance leaves nothing of walls and plates that are thinner. What such a wall enclosed is no solid,
/// and a plate that sticks out of a solid is not dropped like a fold of its surface.
TEST(LostParts, WhatIsThinnerThanTheToleranceIsNotLeftOutInSilence) {
  const Soup block = Box({0, 0, 0}, {10, 10, 10});
  for (const Soup& thin :
       {Reversed(Box({0.01, 0.01, 0.01}, {9.99, 9.99, 9.99})), Box({9, 3, 3}, {15, 6, 3.01})})
    Heal(Together({block, thin}), MakeOptions(Options::ContactIterativeOffsetFilter, 0.02), E_FAIL);
}

/// The sides of the inner cell look inwards, like those of a cavity, but a volume lies on both sides of them.
TEST(LostParts, ACellWithinAnotherIsNoCavity) {
  const auto body = QORPolyBody::New(/*withVolumes=*/true);
  QORPolyVolume* const cells[] = {body->MakeVolume(), body->MakeVolume()};
  const auto addFace = [&](const Soup& soup) { return body->MakeFace(MakeMesh(soup).get()); };
  body->VolumeAddFace(cells[0], addFace(Box({0, 0, 0}, {10, 10, 10})), 1);
  QORPolyFace* const wall = addFace(Reversed(Box({3, 3, 3}, {7, 7, 7})));
  body->VolumeAddFace(cells[0], wall, 1);
  body->VolumeAddFace(cells[1], wall, -1);
  const Options options = MakeOptions(Options::ContactExactConformity, 0);
  QORPolyBodyHealingWithOverlay healing(&options);
  EXPECT_EQ(healing.Run(*body, nullptr, 0), S_OK);
  EXPECT_NEAR(Volume(ToSoup(*healing.GetResult(nullptr))), 1000, 1e-9);
}

/// The wall ends nowhere inside the hole, but encloses nothing with the ring either.
TEST(LostParts, AWallAcrossTheHoleOfARingIsNoLostSolid) {
  const Soup ring = Torus({0, 0, 0}, 3, 1, 12, 8);
  const Soup wall{{{-5, -5, 0.125}, {5, -5, 0.125}, {5, 5, 0.125}, {-5, 5, 0.125}}, {{0, 1, 2}, {0, 2, 3}}};
  for (const auto mode : {Options::ContactBasic, Options::ContactIterativeConvergence,
                          Options::ContactIterativeOffsetFilter, Options::ContactExactConformity}) {
    SCOPED_TRACE(mode);
    const Soup healed = Heal(Together({ring, wall}), MakeOptions(mode, 1e-3), S_FALSE);
    EXPECT_TRUE(IsManifold(healed));
    EXPECT_NEAR(Volume(healed), Volume(ring), 1e-9);
  }
}

/// The top is missing. The outline of the block gets a lid, and so does the bore, but both lids cancel over
/// it.
TEST(LostParts, LidsThatCancelAreNoLoss) {
  Soup block;
  for (const double z : {0.0, 1.0})
    for (const double half : {2.0, 1.0})
      for (const auto& [x, y] : {std::pair(-1, -1), {1, -1}, {1, 1}, {-1, 1}})
        block.points.emplace_back(half * x, half * y, z);
  for (int i = 0; i < 4; ++i) {
    const int j = (i + 1) % 4;
    for (const auto& [a, b, c, d] :
         {std::array{i, j, j + 8, i + 8}, {j + 4, i + 4, i + 12, j + 12}, {i, i + 4, j + 4, j}}) {
      block.triangles.push_back({a, b, c});
      block.triangles.push_back({a, c, d});
    }
  }
  for (const auto mode : {Options::ContactBasic, Options::ContactExactConformity})
    EXPECT_NEAR(Volume(Heal(block, MakeOptions(mode, 0), S_OK)), 12, 1e-9);
}

/// The sides of the cube were meshed apart, with corners up to 0.012 off. With lids over their borders they
/// would be thin plates.
TEST(LostParts, LooseSidesAreNoPlates) {
  const Soup cube = Box({0, 0, 0}, {10, 10, 10});
  const std::vector<int> sides = SidesOfBox(cube);
  std::vector<Soup> loose(6, Soup{cube.points, {}});
  for (std::size_t i = 0; i < sides.size(); ++i) loose[sides[i]].triangles.push_back(cube.triangles[i]);
  unsigned random = 3;
  for (Soup& side : loose)
    for (QORMathPoint& point : side.points)
      for (const int axis : {0, 1, 2}) {
        random = random * 1664525u + 1013904223u;
        point[axis] += 0.024 * (random / 4294967296.0 - 0.5);
      }
  for (Soup& side : loose) side = Welded(side);
  const auto body = MakeBody(Together(loose));
  const QORPolyBodyHealingWithOverlayVolumicOptions options;
  QORPolyBodyHealingWithOverlay healing(&options);
  EXPECT_EQ(healing.Run(*body, nullptr, 0), E_FAIL);
  QORPolyBodyRepair::Options<0> hull(QORGetDefaultTolerance());
  hull.SetVolumeExtraction(hull.ExternalHull);
  hull.SetCanHaveShellInResult(false);
  EXPECT_EQ(QORPolyBodyRepair(hull).Run(*body, nullptr, nullptr), E_FAIL);
}

/// Flat bodies without their tops lack most of their area, too, and sheets may be larger than the solid. The
/// sides of the last cube, which has no top, are apart by rounding only.
TEST(LostParts, OpenPlatesAndLargeSheetsAreNoLooseSides) {
  const auto withoutTop = [](Soup box) {
    const double top = std::ranges::max(box.points, {}, &QORMathPoint::z).z;
    std::erase_if(box.triangles, [&](const auto& corners) {
      return std::ranges::all_of(corners, [&](int corner) { return box.points[corner].z == top; });
    });
    return box;
  };
  const Soup cube = Box({0, 0, 0}, {10, 10, 10}), plate = withoutTop(Box({0, 0, 0}, {10, 10, 0.5}));
  const Soup floor{{{-50, -50, -3}, {50, -50, -3}, {50, 50, -3}, {-50, 50, -3}}, {{0, 1, 2}, {0, 2, 3}}};
  const Soup roof{{{-50, -50, 20}, {50, -50, 20}, {50, 50, 30}, {-50, 50, 30}}, floor.triangles};
  const Soup openCube = withoutTop(cube);
  std::vector<Soup> sides;
  for (std::size_t i = 0; i < openCube.triangles.size(); i += 2) {
    Soup side{openCube.points, {openCube.triangles[i], openCube.triangles[i + 1]}};
    for (QORMathPoint& point : side.points) point = point + 1e-9 * i * QORMathVector(1, 1, 1);
    sides.push_back(Welded(side));
  }
  const struct {
    Soup soup;
    HRESULT code;
    double volume;
  } cases[] = {
      {Together({plate, Box({20, 0, 0}, {21, 1, 1})}), S_OK, 51},
      {Together({plate, withoutTop(Box({20, 0, 0}, {30, 10, 0.5}))}), S_OK, 100},
      {Together({cube, floor, roof}), S_FALSE, 1000},
      {Together(sides), S_OK, 1000},
  };
  QORPolyBodyRepair::Options<0> hull(QORGetDefaultTolerance());
  hull.SetVolumeExtraction(hull.ExternalHull);
  hull.SetCanHaveShellInResult(false);
  for (const auto& [soup, code, volume] : cases) {
    QORPolyBodyRepair repair(hull);
    EXPECT_EQ(repair.Run(*MakeBody(soup), nullptr, nullptr), code);
    QORPolyBody* solid = nullptr;
    ASSERT_EQ(repair.GetResult(solid), S_OK);
    EXPECT_NEAR(Volume(ToSoup(*zul::SharedPtr<QORPolyBody>::Attach(solid))), volume, 1e-5);
  }
}

/// Its corners are in one plane but for rounding. With a lid over its border, it would be a thin plate.
TEST(LostParts, AWallGetsNoLid) {
  const Soup box = Box({0, 0, 0}, {2, 2, 2});
  const Soup wall{{{-1, 0, 1}, {3, 0, 1}, {3, 1, 1.000001}, {-1, 1, 1}}, {{0, 1, 2}, {0, 2, 3}}};
  const Soup healed = Heal(Together({box, wall}), MakeOptions(Options::ContactExactConformity, 0), S_OK);
  EXPECT_TRUE(IsManifold(healed));
  EXPECT_NEAR(Volume(healed), Volume(box), 1e-9);
  EXPECT_NEAR(Area(healed), Area(box), 1e-9);
}

/// A hole and a crack have their border in common. A lid over both would cut off a part of the solid.
TEST(LostParts, ATornSideBesideAMissingOneIsKept) {
  constexpr double Tolerance = 1e-3;
  const std::vector<QORMathPoint> points{{-0.8453, -0.0654, 0.1203}, {0.0435, 0.2455, 0.945},
                                         {0.162, -0.6769, 0.3012},   {-0.0022, 0.6463, -0.0207},
                                         {0.0955, -0.1142, -0.5604}, {0.6857, 0.1264, 0.1273}};
  const Soup solid{points,
                   {{4, 3, 5}, {4, 5, 2}, {1, 3, 0}, {4, 0, 3}, {1, 0, 2}, {4, 2, 0}, {1, 5, 3}, {1, 2, 5}}};
  Soup open = solid, torn{points, {{1, 5, 3}}};
  open.triangles.resize(6);
  for (QORMathPoint& point : torn.points) point = point + QORMathVector(1.4e-4, -2.6e-4, 0.7e-4);
  const Soup result =
      Heal(Together({open, Welded(torn)}), MakeOptions(Options::ContactBorderHoleFilling, Tolerance), S_OK);
  EXPECT_TRUE(IsManifold(result));
  EXPECT_NEAR(Volume(result), Volume(solid), Tolerance * Area(solid));
}

/// The crack runs all around, along only four long bars.
TEST(LostParts, ABridgeDoesNotReachIntoTheSolid) {
  constexpr double Tolerance = 0.01;
  const std::vector<QORMathPoint> points{{-0.513, 0.212, 0.611},   {0.003, -0.786, 0.39},
                                         {-0.308, -0.192, -0.575}, {0.546, -0.04, 0.737},
                                         {0.381, 0.595, -0.015},   {0.812, -0.382, -0.183}};
  Soup low{points, {{2, 4, 5}, {2, 5, 1}, {2, 0, 4}, {2, 1, 0}}};
  Soup high{points, {{3, 5, 4}, {3, 1, 5}, {3, 4, 0}, {3, 0, 1}}};
  const Soup solid = Welded(Together({low, high}));
  for (QORMathPoint& point : high.points) point = point + QORMathVector(0.0014, 0.0002, 0.0021);
  const Soup result = Heal(Together({Welded(low), Welded(high)}),
                           MakeOptions(Options::ContactBorderHoleFilling, Tolerance), S_OK);
  EXPECT_TRUE(IsManifold(result));
  EXPECT_NEAR(Area(result), Area(solid), 10 * Tolerance);
}

/// Patches of two sides were torn off. One, of area 3, was lifted. The other has moved within its
/// side, so that sheets overlap in one plane but for rounding.
TEST(LostParts, PatchesThatOverlapInOnePlaneAreClosed) {
  constexpr double Tolerance = 0.02, Lift = 0.0072;
  const Soup cube = GridCube(2);
  const std::pair<QORMathPoint, QORMathVector> tears[] = {{{1, 2, 1}, {0, Lift, 0}},
                                                          {{0, 1, 1}, {0, -0.0051, 0.0051}}};
  Soup parts[] = {{cube.points, {}}, {cube.points, {}}, {cube.points, {}}};
  for (const auto& corners : cube.triangles) {
    const auto isTorn = [&](const auto& tear) {
      return std::ranges::any_of(corners, [&](int corner) { return cube.points[corner] == tear.first; });
    };
    parts[std::ranges::find_if(tears, isTorn) - tears].triangles.push_back(corners);
  }
  for (const int tear : {0, 1})
    for (QORMathPoint& point : parts[tear].points) point = point + tears[tear].second;
  const Soup torn = Together({Welded(parts[0]), Welded(parts[1]), Welded(parts[2])});
  Options options = MakeOptions(Options::ContactBorderHoleFilling, Tolerance);
  options.SetFillTheHoles(false);
  Random random(1);
  for (int pose = 0; pose < 6; ++pose)
    EXPECT_NEAR(Volume(Heal(Moved(torn, RandomMotion(random)), options, S_OK)), 8 + 3 * Lift, 1e-9);
}

/// A corner has moved along one of its edges, so that two sides of the gap lie in one line. That is no crack,
/// and the holes would only suffer if the passes joined them there.
TEST(LostParts, AWideGapInADeclaredVolumeGetsLidsFirst) {
  const Soup cube = Box({0, 0, 0}, {2, 2, 2});
  for (const QORMathPoint& corner : cube.points) {
    const auto torn = MakeSolid(WithTornCorner(cube, corner, {corner.x > 1 ? -0.2 : 0.2, 0, 0}));
    Options options = MakeOptions(Options::ContactIterativeConvergence, 0.02);
    options.SetFillTheHoles(false);
    QORPolyBodyHealingWithOverlay healing(&options);
    ASSERT_TRUE(SUCCEEDED(healing.Run(*torn, nullptr, 0)));
    EXPECT_NEAR(Volume(Welded(ToSoup(*healing.GetResult(nullptr)))), 8, 0.5);
  }
}

/// The lids that close the corner leave a part of its sides outside.
TEST(LostParts, SidesThatLidsHaveReplacedAreTold) {
  const Soup torn = WithTornCorner(Box({0, 0, 0}, {1, 1, 1}), {1, 0, 1}, {0.06, -0.06, 0.06});
  Heal(torn, MakeOptions(Options::ContactIterativeConvergence, 0.01), S_FALSE);
}

/// The lid over both sides of a roof runs below its ridge. The sides hang on a post in the middle, as fins
/// do.
TEST(LostParts, SidesThatALidCutsOffAreTold) {
  const std::vector<QORMathPoint> points{
      {-1, 0, 0}, {1, 0, 0}, {0, -0.8, -0.3}, {0, 0.8, -0.3}, {0, 0, -1.3}};
  const Soup walls{points, {{1, 4, 3}, {3, 4, 0}, {0, 4, 2}, {2, 4, 1}}};
  Soup sides[] = {{points, {{0, 1, 3}}}, {points, {{1, 0, 2}}}};
  for (const int side : {0, 1})
    for (QORMathPoint& point : sides[side].points) point.z += 0.1 + 0.02 * side;
  const Soup torn =
      Together({walls, Welded(sides[0]), Welded(sides[1]), Box({-0.1, -0.1, -0.2}, {0.1, 0.1, 0.5})});
  for (const auto mode : {Options::ContactBasic, Options::ContactIterativeConvergence})
    Heal(torn, MakeOptions(mode, 0.01), S_FALSE);
}

/// A plate round a post has lost its narrow sides. What is left of it hangs on the post like two fins.
TEST(LostParts, SidesOfOnePlateAreNoFins) {
  const auto makeSquare = [](double z) {
    return Soup{{{-1, -1, z}, {1, -1, z}, {1, 1, z}, {-1, 1, z}}, {{0, 1, 2}, {0, 2, 3}}};
  };
  const Soup post = Box({-0.8, -0.8, -1}, {0.8, 0.8, 2});
  Options options = MakeOptions(Options::ContactBasic, 0);
  options.SetFillTheHoles(false);
  Heal(Together({post, makeSquare(0.4)}), options, S_OK);
  Heal(Together({post, makeSquare(0.4), makeSquare(0.5)}), options, S_FALSE);
}

/// The volume that the input declares is open along the crack. Lids on both sides of it would not fit
/// together.
TEST(LostParts, ACrackInADeclaredVolumeGetsNoLids) {
  std::vector<QORMathPoint2D> star;
  for (int i = 0; i < 12; ++i) {
    const double angle = std::numbers::pi * i / 6, radius = i % 2 ? 0.3 : 0.7;
    star.push_back({radius * std::cos(angle), radius * std::sin(angle)});
  }
  const Soup solid = Prism(star, -0.3, 0.3);
  const Soup torn = WithTornCorner(solid, solid.points[5], {-3e-4, -3e-4, -1e-4});
  Random random(1);
  for (int pose = 0; pose < 4; ++pose) {
    const Soup input = Moved(torn, RandomMotion(random));
    for (const auto mode : {Options::ContactIterativeConvergence, Options::ContactIterativeOffsetFilter}) {
      const Options options = MakeOptions(mode, 1e-3);
      QORPolyBodyHealingWithOverlay healing(&options);
      ASSERT_EQ(healing.Run(*MakeSolid(input), nullptr, 0), S_OK);
      EXPECT_NEAR(Volume(Welded(ToSoup(*healing.GetResult(nullptr)))), Volume(solid), 1e-3);
    }
  }
}

/// The border of the torn tip is a square that is bent along either diagonal, and the lids of both sides need
/// not choose the same one. Only then a part of the solid is missing between them.
TEST(LostParts, LidsInACrackThatDoNotFitAreTold) {
  const Soup solid{{{1, 0, 0.3}, {0, 1, -0.3}, {-1, 0, 0.3}, {0, -1, -0.3}, {0, 0, 1.3}, {0, 0, -1.3}},
                   {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}, {1, 0, 5}, {2, 1, 5}, {3, 2, 5}, {0, 3, 5}}};
  const Soup torn = WithTornCorner(solid, solid.points[4], {2e-4, 1e-4, 3e-4});
  Random random(1);
  int nbRight = 0, nbWrong = 0;
  for (int pose = 0; pose < 20; ++pose) {
    const auto input = MakeSolid(Moved(torn, RandomMotion(random)));
    for (const auto mode : {Options::ContactBasic, Options::ContactExactConformity}) {
      const Options options = MakeOptions(mode, 0);
      QORPolyBodyHealingWithOverlay healing(&options);
      const HRESULT code = healing.Run(*input, nullptr, 0);
      ASSERT_TRUE(SUCCEEDED(code));
      const double volume = Volume(Welded(ToSoup(*healing.GetResult(nullptr))));
      const bool isRight = std::abs(volume - Volume(solid)) < 0.01;
      EXPECT_EQ(code, isRight ? S_OK : S_FALSE) << volume;
      ++(isRight ? nbRight : nbWrong);
    }
  }
  EXPECT_GT(std::min(nbRight, nbWrong), 0);
}

/// The solid lacks a side, and so does the box beside it, which is no solid.
TEST(LostParts, OnlyDeclaredVolumesGetLidsUnasked) {
  const auto isOnTop = [](const QORMathPoint& p) { return p.z == 1; };
  const auto solid = MakeSolid(WithHole(Box({0, 0, 0}, {1, 1, 1}), isOnTop));
  const auto sheet = MakeBody(WithHole(Box({3, 0, 0}, {4, 1, 1}), isOnTop));
  QORPolyBodyOperandInfo operands[2];
  operands[0].body = solid.get();
  operands[1].body = sheet.get();
  operands[1].tag = 1;
  for (const auto mode : {Options::ContactBasic, Options::ContactIterativeConvergence,
                          Options::ContactIterativeOffsetFilter, Options::ContactBorderHoleFilling}) {
    Options options = MakeOptions(mode, 1e-3);
    options.SetFillTheHoles(false);
    QORPolyBodyHealingWithOverlay healing(&options);
    ASSERT_EQ(healing.Run(operands), S_FALSE);
    EXPECT_NEAR(Volume(Welded(ToSoup(*healing.GetResult(nullptr)))), 1, 1e-9);
  }
}

/// All of it is smaller than the default resolution.
TEST(LostParts, ASmallBodyLosesNothingInSilence) {
  constexpr double Scale = 1e-4;
  const Soup large = Box({0, 0, 0}, {2, 2, 2}), touching = Box({2, 2, 0}, {3, 3, 2});
  const Soup open = WithHole(Box({4, 0, 0}, {5, 1, 1}), [](const QORMathPoint& p) { return p.z == 1; });
  for (const Soup& second : {touching, open}) {
    Soup both = Together({large, second});
    for (QORMathPoint& point : both.points) point = {point.x * Scale, point.y * Scale, point.z * Scale};
    Options options = MakeOptions(Options::ContactBasic, 0);
    options.SetTouchingVolumesMode(Options::KeepLargestTouchingVolume);
    options.SetFillTheHoles(false);
    EXPECT_NEAR(Volume(Heal(both, options, S_FALSE)), 8e-12, 1e-18);
  }
}

/// The rounded result of two crossing blocks crosses itself in some poses. Another cut may tear it, and then
/// the third block must not pass for the whole.
TEST(LostParts, HealingTheResultOnceMoreLosesNoSolid) {
  const Soup blocks =
      Together({Box({0, 0, 1}, {1, 3, 3}), Box({2, 2, 0}, {3, 4, 3}), Box({2, 2, 0}, {4, 4, 2})});
  const Options options = MakeOptions(Options::ContactExactConformity, 0);
  Random random(1);
  for (int pose = 0; pose < 50; ++pose) {
    const Soup once = Heal(Moved(blocks, RandomMotion(random)), options, S_OK);
    EXPECT_NEAR(Volume(Heal(once, options, S_OK)), 6 + 10, 1e-9) << pose;
  }
}

TEST(LostParts, ACrumbIsNoLoss) {
  for (const double scale : {1e-3, 1.0, 1e3})
    for (const double length : {0.01, 1.0}) {
      const Soup loose{{{12 * scale, 0, 0}, {(12 + length) * scale, 0, 0}, {12 * scale, length * scale, 0}},
                       {{0, 1, 2}}};
      Heal(Together({Box({0, 0, 0}, {10 * scale, 10 * scale, 10 * scale}), loose}),
           MakeOptions(Options::ContactExactConformity, 0), length < 0.1 ? S_OK : S_FALSE);
    }
}

/// Where the copies lie a little farther apart than the tolerance, the passes fold slivers of their surfaces.
/// No lid may span the ring from there.
TEST(LostParts, ARingAndItsRoundedCopyGetNoLids) {
  constexpr double Step = 1e-3;
  const auto round = [](double value) { return Step * std::round(value / Step); };
  for (const auto& [sides, tolerance] : {std::pair(3, 0.2 * Step), {6, 0.2 * Step}, {8, 0.2 * Step}}) {
    const Soup ring = Torus({0, 0, 0}, 2, 0.7, sides, 3);
    Soup copy = ring;
    for (QORMathPoint& point : copy.points) point = {round(point.x), round(point.y), round(point.z)};
    const Options options = MakeOptions(Options::ContactIterativeConvergence, tolerance);
    EXPECT_NEAR(Volume(Heal(Together({ring, copy}), options, S_OK)), Volume(ring), 0.05) << sides;
  }
}

/// One triangle is missing in the ring. Its lid may not follow the lines where the copies part.
TEST(LostParts, ARingWithAHoleAndItsRoundedCopyGetNoLidAcross) {
  constexpr double Step = 1e-3;
  const auto round = [](double value) { return Step * std::round(value / Step); };
  const Soup ring = Torus({0, 0, 0}, 2, 0.7, 3, 5);
  Soup copy = ring, open = ring;
  for (QORMathPoint& point : copy.points) point = {round(point.x), round(point.y), round(point.z)};
  open.triangles.erase(open.triangles.begin() + 15);
  const Options options = MakeOptions(Options::ContactIterativeConvergence, 0.3 * Step);
  EXPECT_NEAR(Volume(Heal(Together({open, copy}), options, S_FALSE)), Volume(ring), 0.05);
}

}  // namespace
}  // namespace test
