#include <gtest/gtest.h>

#include <map>
#include <numbers>
#include <set>

#include "Bodies.h"
#include "BodyRules.h"
#include "FPOffsetBlockOffset.h"
#include "FPOffsetBlockSupplier.h"
#include "FPOffsetOpenSpace.h"
#include "FPOffsetWindingProbe.h"
#include "Measures.h"
#include "PlainDistances.h"
#include "QORMathConstants.h"
#include "QORPolyBodyFPOffset.h"
#include "QORPolyBodyIsClosed.h"

namespace {

using namespace test;
using Options = QORPolyBodyFPOffset::Options;

constexpr double Sag = 0.01;

Options MakeOptions(double distance, bool rounded, double sag = Sag) {
  Options options(QORGetDefaultTolerance());
  options.SetOffsetValue(std::abs(distance));
  options.SetDir(distance < 0 ? -1 : 1);
  options.SetSAG(sag);
  if (rounded) options.SetMaxFPRatio(1);
  return options;
}

Soup Offset(QORPolyBody& body, const Options& options, const QORMathTransformation* placement = nullptr) {
  QORPolyBodyFPOffset offset(options);
  EXPECT_EQ(offset.Run({&body, placement}), S_OK);
  const Soup result = offset.GetResult() ? Welded(ToSoup(*offset.GetResult())) : Soup();
  EXPECT_TRUE(IsClosed(result));
  if (!result.triangles.empty()) {
    EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*offset.GetResult()), S_OK);  // other operators see a solid
    EXPECT_EQ(FindBrokenRule(*offset.GetResult()), "");
  }
  return result;
}

Soup Offset(const Soup& soup, double distance, bool rounded, double sag = Sag) {
  return Offset(*MakeBody(soup), MakeOptions(distance, rounded, sag));
}

/// The volume within the distance of a convex solid: its own, prisms, wedges and one ball.
double GetRoundedVolume(const Soup& solid, double distance) {
  std::map<std::pair<int, int>, QORMathVector> normals;
  for (std::size_t t = 0; t < solid.triangles.size(); ++t)
    for (int k = 0; k < 3; ++k)
      normals[{solid.triangles[t][k], solid.triangles[t][(k + 1) % 3]}] =
          (solid.Corner(t, 1) - solid.Corner(t, 0)) ^ (solid.Corner(t, 2) - solid.Corner(t, 0));
  double wedges = 0;
  for (const auto& [bar, normal] : normals)
    wedges += (solid.points[bar.first] - solid.points[bar.second]).Norm() *
              normal.GetAngleTo(normals.at({bar.second, bar.first})) / 4;
  return Volume(solid) + distance * (Area(solid) + distance * (wedges + distance * 4 * QORPI / 3));
}

TEST(FPOffset, CubesStaySharpBothWays) {
  Random random(1);
  const Soup box = Box({0, 0, 0}, {2, 2, 2});
  for (const double scale : {1.0, 1e-5, 1e5})
    for (const double distance : {0.5, 0.0, -0.25, -0.75, -1.0, -1.5, -5.0}) {
      const auto body = MakeBody(box, SidesOfBox(box), true);
      const QORMathTransformation placement =
          scale == 1 ? QORMathTransformation()
                     : QORMathTransformation::Scaling(-scale) * RandomMotion(random);
      const Soup result = Offset(*body, MakeOptions(distance * scale, false, Sag * scale), &placement);
      EXPECT_NEAR(Volume(result) / std::pow(scale, 3), std::pow(std::max(0.0, 2 + 2 * distance), 3), 1e-9)
          << scale << " " << distance;
    }
}

TEST(FPOffset, ConvexSolidsAreRoundedWithinTheSag) {
  Random random(2);
  std::vector<Soup> solids{Box({0, 0, 0}, {2, 2, 2}), Sphere({}, 2, 1),
                           Tetrahedron({0, 0, 0}, {3, 0, 0}, {0, 3, 0}, {0, 0, 3})};
  for (int i = 0; i < 3; ++i) solids.push_back(Moved(solids[i], RandomMotion(random)));
  for (int i = 0; i < Cases(10); ++i) solids.push_back(RandomHull(random, 10));
  for (const Soup& solid : solids) {
    const double volume = Volume(Offset(solid, 0.7, true));
    EXPECT_LT(volume, GetRoundedVolume(solid, 0.7));
    EXPECT_GT(volume, GetRoundedVolume(solid, 0.7 - Sag));
  }
}

TEST(FPOffset, AnOctahedronShrinksAboutItsCentre) {
  const Soup octahedron = Sphere({}, 3, 1);
  for (const bool rounded : {false, true})
    EXPECT_NEAR(Volume(Offset(octahedron, -1, rounded)), 36 * std::pow(1 - 1 / std::sqrt(3.0), 3), 1e-9);
}

TEST(FPOffset, AnOpenSquareGivesASlabOnEitherSide) {
  Random random(3);
  for (const double distance : {0.5, -0.5}) {
    const Soup slab = Offset(Sheet(4, 3, 2, 2, 0, random), distance, false);
    EXPECT_NEAR(Volume(slab), 6, 1e-12);
    EXPECT_NEAR(WindingNumber(slab, {1.1, 1.2, distance / 2}), 1, 1e-9);
  }
}

TEST(FPOffset, PartsGrowTogetherAndCavitiesClose) {
  const Soup pair = Together({Box({0, 0, 0}, {1, 1, 1}), Box({2, 0, 0}, {3, 1, 1})});
  EXPECT_EQ(NbShells(Offset(pair, 0.25, false)), 2);
  EXPECT_NEAR(Volume(Offset(pair, 0.5, false)), 4 * 2 * 2, 1e-12);
  EXPECT_EQ(NbShells(Offset(pair, 0.75, false)), 1);
  const Soup hollow = Together({Box({0, 0, 0}, {4, 4, 4}), Reversed(Box({1, 1, 1}, {3, 3, 3}))});
  EXPECT_NEAR(Volume(Offset(hollow, 0.5, false)), 125 - 1, 1e-12);
  EXPECT_NEAR(Volume(Offset(hollow, 1.5, false)), 343, 1e-12);
  EXPECT_NEAR(Volume(Offset(hollow, -0.25, false)), std::pow(3.5, 3) - std::pow(2.5, 3), 1e-12);
}

/// Meshes as files have them: turned, in pieces, and with something left over.
TEST(FPOffset, SolidsOfImperfectMeshesStaySolids) {
  const Soup cube = Box({0, 0, 0}, {2, 2, 2}), next = Box({2, 0, 0}, {4, 2, 2}),
             small = Box({2, 0.5, 0.5}, {3, 1, 1}), cavity = Reversed(Box({0.5, 0.5, 0.5}, {1.5, 1.5, 1.5})),
             far = Box({9, 0, 0}, {11, 2, 2});
  const Soup loose{{{20, 0, 0}, {20.01, 0, 0}, {20, 0.01, 0}}, {{0, 1, 2}}};
  Soup withFin = cube;
  withFin.points.push_back({2, 2, 2.01});
  withFin.triangles.push_back({6, 7, 8});
  struct Case {
    const char* name;
    Soup soup;
    double grown, shrunk;  ///< the volumes after half a unit out, and a fifth in
  };
  for (const auto& [name, soup, grown, shrunk] :
       {Case{"inside out", Reversed(cube), 27, 4.096},
        {"a cavity, all inside out", Reversed(Together({cube, cavity})), 27, 4.096 - 2.744},
        {"one of two inside out", Together({cube, Reversed(far)}), 54, 8.192},
        {"a loose triangle", Together({cube, loose}), 27, 4.096},
        {"a fin", withFin, 27, 4.096},
        {"two that share a side", Together({cube, next}), 5 * 3 * 3, 3.6 * 1.6 * 1.6},
        {"a small one that touches", Together({cube, small}), 27 + 1 * 1.5 * 1.5, 4.096}}) {
    SCOPED_TRACE(name);
    EXPECT_NEAR(Volume(Offset(soup, 0.5, false)), grown, 0.01 * grown);
    EXPECT_NEAR(Volume(Offset(soup, -0.2, false)), shrunk, 0.01 * shrunk);
  }
}

/// They are solids without thickness, of which a union would leave nothing.
TEST(FPOffset, SheetsFromBothSidesGrowIntoPlates) {
  Random random(11);
  const auto getSheet = [](double low, double high) {
    return Soup{{{1, 2, low}, {3, 2, low}, {3, 2, high}, {1, 2, high}},
                {{0, 1, 2}, {0, 2, 3}, {0, 3, 1}, {1, 3, 2}}};
  };
  Soup sheet = getSheet(4, 7);
  const Soup cube = Box({0, 0, 0}, {4, 4, 4});
  const double plate = GetRoundedVolume(sheet, 0.5);
  const double fin = GetRoundedVolume(getSheet(2, 7), 0.5) / 2;  // what rises from the offset of the cube
  for (const bool hasSameDiagonals : {false, true}) {
    if (hasSameDiagonals) sheet.triangles = {{0, 1, 2}, {0, 2, 3}, {0, 2, 1}, {0, 3, 2}};
    for (const QORMathTransformation& motion : {QORMathTransformation(), RandomMotion(random)}) {
      const Soup alone = Moved(sheet, motion), onCube = Moved(Together({cube, sheet}), motion);
      EXPECT_NEAR(Volume(Offset(alone, 0.5, false)), plate, 0.03 * plate);
      EXPECT_NEAR(Volume(Offset(onCube, 0.5, false)), 125 + fin, 0.03 * fin);
      EXPECT_NEAR(Volume(Offset(alone, -0.5, false)), 0, 1e-9);
      EXPECT_NEAR(Volume(Offset(onCube, -0.5, false)), 27, 1e-9);
    }
  }
}

/// If solids were united after they have been turned, or far from the origin, they would touch only nearly.
TEST(FPOffset, SolidsThatTouchGrowAlikeWhereverTheyArePut) {
  std::vector<QORMathPoint2D> circle;
  for (int i = 0; i < 24; ++i)
    circle.push_back({5 + 3 * std::cos(i * QORPI / 12), 5 + 3 * std::sin(i * QORPI / 12)});
  const Soup part =
      Together({Box({0, 0, 0}, {10, 10, 10}), Prism(circle, 10, 20), Box({10, 2, 2}, {14, 8, 8})});
  const QORMathTransformation turn(0.3, QORMathLine(QORMathPoint(0, 0, 0), QORMathVector(1, 2, 3)));
  const auto straight = MakeBody(part);
  const Options options = MakeOptions(0.5, false);
  const auto expectAlike = [](const Soup& there, const Soup& here) {
    const double count = here.triangles.size();
    EXPECT_NEAR(there.triangles.size(), count, 0.1 * count);  // what is nearly flat may be cut differently
  };
  expectAlike(Offset(*straight, options, &turn), Offset(*straight, options));

  Soup near = Moved(part, turn);
  for (QORMathPoint& p : near.points)
    for (const int axis : {0, 1, 2}) p[axis] = std::ldexp(std::round(std::ldexp(p[axis], 12)), -12);
  const QORMathTransformation way(QORMathVector(0x1p38, -0x1p39, 0));  // rounds no point
  expectAlike(Offset(Moved(near, way), 0.5, false), Offset(near, 0.5, false));

  // Where a file has rounded them, only their digits tell that they touch.
  const auto putInFile = [&](double x) {
    Soup moved = Moved(part, QORMathTransformation(QORMathVector(x, 0, 0)) * turn);
    for (QORMathPoint& p : moved.points)
      for (const int axis : {0, 1, 2}) p[axis] = std::round(1e4 * p[axis]) / 1e4;
    return moved;
  };
  expectAlike(Offset(putInFile(90), 0.5, false), Offset(putInFile(0), 0.5, false));
}

/// A slab fills the middle of a hollow cube and reaches through its walls. Once they are turned, its sides
/// lie on theirs only up to rounding, and no slit may open there.
TEST(FPOffset, SolidsThatTouchShrinkAsOne) {
  const Soup part =
      Together({Box({0, 0, 0}, {7, 7, 7}), Reversed(Box({1, 1, 1}, {6, 6, 6})), Box({1, 0, 2}, {6, 7, 6})});
  const QORMathTransformation turn(0.3, QORMathLine(QORMathPoint(0, 0, 0), QORMathVector(1, 2, 3)));
  const auto putInFile = [&](double x, double digits) {
    Soup moved = Moved(part, QORMathTransformation(QORMathVector(x, 0, 0)) * turn);
    for (QORMathPoint& p : moved.points)
      for (const int axis : {0, 1, 2}) p[axis] = std::round(digits * p[axis]) / digits;
    return moved;
  };
  // Far from the origin, the same number of digits leaves fewer behind the point.
  for (const Soup& soup : {part, Moved(part, turn), putInFile(0, 1e5), putInFile(500, 1e3)})
    EXPECT_NEAR(Volume(Offset(soup, -0.25, false)), 6.5 * 6.5 * 6.5 - 5.5 * 5.5 * 1.5, 0.1);
}

TEST(FPOffset, FlatFacesOfManyTrianglesLeaveNoneWithoutHeight) {
  Soup tube;  // with a square bore, and every side of its triangles cut in two
  for (const auto& [x, y] : {std::pair{1, 0}, {0, 1}, {-1, 0}, {0, -1}})
    for (const auto& [radius, z] : {std::pair{1, 0}, {3, 0}, {3, 2}, {1, 2}})
      tube.points.emplace_back(x * radius, y * radius, z);
  std::map<std::pair<int, int>, int> middles;
  const auto getMiddle = [&](int a, int b) {
    const auto [entry, isNew] = middles.try_emplace(std::minmax(a, b), std::ssize(tube.points));
    if (isNew) tube.points.push_back(tube.points[a] + (tube.points[b] - tube.points[a]) / 2);
    return entry->second;
  };
  for (int i = 0; i < 16; ++i) {
    const int next = i / 4 * 4 + (i + 1) % 4, across = (i + 4) % 16, last = (next + 4) % 16;
    for (const auto& [a, b, c] : {std::array{i, across, last}, {i, last, next}}) {
      const int ab = getMiddle(a, b), bc = getMiddle(b, c), ca = getMiddle(c, a);
      tube.triangles.insert(tube.triangles.end(), {{a, ab, ca}, {ab, b, bc}, {ca, bc, c}, {ab, bc, ca}});
    }
  }
  const Soup grown = Offset(tube, 0.5, false);
  for (int t = 0; t < std::ssize(grown.triangles); ++t)
    EXPECT_GT(((grown.Corner(t, 1) - grown.Corner(t, 0)) ^ (grown.Corner(t, 2) - grown.Corner(t, 0))).Norm(),
              1e-12);
}

TEST(FPOffset, TellsWhenASolidHasFaults) {
  const Options options = MakeOptions(0.5, false);
  for (const bool isMissing : {true, false})
    for (Soup solid : {Sphere({}, 2, 4), Box({0, 0, 0}, {2, 2, 2}), Box({0, 0, 0}, {4, 4, 1})}) {
      if (isMissing)
        solid.triangles.erase(solid.triangles.begin());
      else
        std::swap(solid.triangles[0][0], solid.triangles[0][1]);
      EXPECT_EQ(QORPolyBodyFPOffset(options).Run({MakeBody(solid).get()}), S_FALSE);
    }
  // Sides that miss each other by a hair.
  const Soup box = Box({0, 0, 0}, {4, 4, 4});
  Soup cracked;
  for (int t = 0; t < std::ssize(box.triangles); ++t) {
    cracked.triangles.push_back({3 * t, 3 * t + 1, 3 * t + 2});
    for (const int k : {0, 1, 2}) cracked.points.push_back(box.Corner(t, k) + QORMathVector(0, 0, 1e-6 * t));
  }
  EXPECT_EQ(QORPolyBodyFPOffset(options).Run({MakeBody(cracked).get()}), S_FALSE);
  // A link without the sides on which others are mounted.
  Soup link = Prism(RegularPolygon(24, 1), 0, 6);
  std::erase_if(link.triangles, [&](const auto& t) {
    return link.points[t[0]].z == link.points[t[1]].z && link.points[t[1]].z == link.points[t[2]].z;
  });
  EXPECT_EQ(QORPolyBodyFPOffset(options).Run({MakeBody(link).get()}), S_FALSE);
  Soup tray = Box({0, 0, 0}, {2, 2, 2});
  std::erase_if(tray.triangles, [&](const auto& t) {
    return tray.points[t[0]].z + tray.points[t[1]].z + tray.points[t[2]].z == 6;
  });
  EXPECT_EQ(QORPolyBodyFPOffset(options).Run({MakeBody(tray).get()}), S_OK);
}

/// On a plate stands a box without a bottom, and behind a room another one that has no wall of its own there.
TEST(FPOffset, TellsWhenSolidsLackWhatLiesOnOthers) {
  Soup letter = Box({1, 1, 1}, {3, 2, 4}), room = Box({4, 0, 0}, {7, 4, 4});
  const auto removeSide = [](Soup& soup, int axis, double level) {
    std::erase_if(soup.triangles, [&](const auto& corners) {
      return std::ranges::all_of(corners, [&](int corner) { return soup.points[corner][axis] == level; });
    });
  };
  removeSide(letter, 2, 1);
  removeSide(room, 0, 4);
  const Options options = MakeOptions(0.2, false);
  for (const Soup& soup :
       {Together({Box({0, 0, 0}, {8, 4, 1}), letter}), Welded(Together({Box({0, 0, 0}, {4, 4, 4}), room}))})
    EXPECT_EQ(QORPolyBodyFPOffset(options).Run({MakeBody(soup).get()}), S_FALSE);
  // No solid lacks anything where a sheet lies within or on another one.
  for (const double z : {0.5, 1.0}) {
    const Soup sheet{{{1, 1, z}, {3, 1, z}, {1, 3, z}}, {{0, 1, 2}}};
    const auto body = MakeBody(Together({Box({0, 0, 0}, {8, 4, 1}), sheet}));
    EXPECT_EQ(QORPolyBodyFPOffset(options).Run({body.get()}), S_OK);
  }
}

TEST(FPOffset, TellsWhenASheetGoesBecauseSolidsShrink) {
  for (const bool hasVolumes : {false, true})
    for (const bool hasSheet : {false, true}) {
      const auto body = MakeBody(Box({0, 0, 0}, {2, 2, 2}), std::vector<int>(12, 0), hasVolumes);
      if (hasSheet) body->MakeFace(MakeMesh({{{5, 0, 0}, {6, 0, 0}, {5, 1, 0}}, {{0, 1, 2}}}).get());
      for (const double distance : {0.2, -0.2}) {
        const Options options = MakeOptions(distance, false);
        EXPECT_EQ(QORPolyBodyFPOffset(options).Run({body.get()}), hasSheet && distance < 0 ? S_FALSE : S_OK);
      }
    }
}

TEST(FPOffset, BodiesThatVanishBesideTheDistanceKeepTheirShape) {
  for (const double size : {1e-7, 1e-12, 1e-33, 1e-150}) {
    const Soup speck = Box({size, size, size}, {3 * size, 3 * size, 3 * size});
    EXPECT_NEAR(Volume(Offset(speck, 0.5, false)), 1, 1e-10 + 12 * size) << size;
    // Beside a part they grow, too, and shrink to nothing.
    const Soup both = Together({speck, Box({5, 5, 5}, {9, 9, 9})});
    EXPECT_NEAR(Volume(Offset(both, 0.5, false)), 1 + 125, 1e-10 + 12 * size) << size;
    EXPECT_NEAR(Volume(Offset(both, -0.5, false)), 27, 1e-10) << size;
  }
}

TEST(FPOffset, CrossingTrianglesHaveTheSameOffsetHoweverSmall) {
  constexpr int Count = 14;
  const auto getVolume = [](double size) {
    Soup soup;
    for (int i = 0; i < Count; ++i) {
      soup.points.push_back(QORMathPoint(std::cos(3 * i), std::cos(5 * i), std::cos(7 * i)) * size);
      for (const int step : {1, 2}) soup.triangles.push_back({i, (i + step) % Count, (i + 5) % Count});
    }
    return Volume(Offset(soup, 1, false, 0.2));
  };
  const double expected = getVolume(1e-3);
  for (const double size : {1e-14, 1e-38}) EXPECT_NEAR(getVolume(size) / expected, 1, 0.02) << size;
}

TEST(FPOffset, TrianglesWithoutAreaDoNoHarm) {
  Soup box = Box({0, 0, 0}, {2, 2, 2});
  for (int k = 0; k < 2; ++k) {  // a point in the middle of a side of the first triangle, then one at its end
    const auto [a, b, c] = box.triangles[0];
    const int middle = static_cast<int>(box.points.size());
    box.points.push_back(box.points[a] + (box.points[b] - box.points[a]) * (k == 0 ? 0.5 : 1.0));
    box.triangles[0] = {c, a, middle};
    box.triangles.push_back({middle, b, c});
    box.triangles.push_back({a, b, middle});
  }
  EXPECT_NEAR(Volume(Offset(box, 0.5, false)), 27, 1e-12);
  // Turned, they get the area and the normal that rounding gives them.
  Random random(5);
  for (int round = 0; round < 10; ++round) {
    Soup turned = Moved(box, RandomMotion(random));
    EXPECT_NEAR(Volume(Offset(turned, 0.5, false)), 27, 1e-10);
    // A file with six decimals gives them more.
    for (QORMathPoint& p : turned.points)
      for (const int axis : {0, 1, 2}) p[axis] = std::round(p[axis] * 1e6) / 1e6;
    EXPECT_NEAR(Volume(Offset(turned, 0.5, false)), 27, 1e-4);
  }
}

/// From the solid to the middle of a triangle of the result.
double GetLeastGap(const Soup& result, const Soup& solid) {
  double least = HUGE_VAL;
  for (std::size_t t = 0; t < result.triangles.size(); ++t) {
    const auto [a, b, c] = GetTriangle(result, t);
    least = std::min(least, Distance(a + ((b - a) + (c - a)) / 3, solid));
  }
  return least;
}

TEST(FPOffset, BladesAndSpikesAreRoundedWithoutPits) {
  // In these, the arcs of a bar pass it on opposite sides, or meet a block that keeps its caps.
  for (const int seed : {16, 89, 101, 230, 358, 568}) {
    Random random(seed);
    Soup solid = seed % 2 ? RandomPolyhedron(random, 3) : RandomHull(random, 4 + seed % 8);
    const double flatness = seed % 2 ? 1 : std::pow(10, Uniform(random, -2.5, -0.5));
    for (QORMathPoint& p : solid.points) p.z *= flatness;
    solid = Moved(solid, RandomMotion(random));
    const double distance = Uniform(random, 0.05, 0.6), sag = 0.03 * distance;
    EXPECT_GT(GetLeastGap(Offset(solid, distance, false, sag), solid), 0.9 * distance - sag) << seed;
  }
  // Thin tetrahedra, one side cut in three, and flat or dented. At a dent the offset vertices of an edge lean
  // over it, or lie behind it.
  const auto flat = [](const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
    return std::array{a, b, c, a + ((b - a) + (c - a)) / 3};
  };
  for (const auto& [a, b, c, middle] :
       {flat({1.1, 0.09, 0.019}, {0.8, -0.29, 0.006}, {0.8, 0.09, -0.019}),
        flat({0.8, 0.04, 0.02}, {0.9, -0.29, 0.006}, {1.2, 0.08, -0.019}),
        flat({1.3, 0.3, 0.002}, {0.9, -0.25, -0.011}, {1.1, 0.24, -0.012}),
        {{{-1.41, -0.49, 0.09}, {-0.16, -0.49, 0.09}, {-1.91, -0.15, 0.18}, {-1.25, -0.31, 0.097}}},
        {{{-1.44, -0.51, 0.07}, {-0.52, -0.51, 0.07}, {0, 0.32, 0.14}, {-0.58, -0.34, 0.053}}}}) {
    const Soup solid{{{0, 0, 0}, a, b, c, middle},
                     {{0, 2, 1}, {0, 3, 2}, {0, 1, 3}, {4, 1, 2}, {4, 2, 3}, {4, 3, 1}}};
    ASSERT_GT(Volume(solid), 0);
    EXPECT_GT(GetLeastGap(Offset(solid, 0.2, false, 0.02), solid), 0.9 * 0.2 - 0.02);
  }
}

/// At the ends of such a rim the faces of the cube turn the offset vertices as well.
TEST(FPOffset, SheetsThatHangOnEdgesLeaveNoPits) {
  Random random(12);
  for (const int degrees : {0, 170}) {
    const double angle = degrees * std::numbers::pi / 180, y = -3 * std::cos(angle),
                 z = 4 + 3 * std::sin(angle);
    const Soup sheet{{{0, 0, 4}, {4, 0, 4}, {4, y, z}, {0, y, z}},
                     {{0, 1, 2}, {0, 2, 3}, {0, 3, 1}, {1, 3, 2}}};
    const Soup flag = Welded(Together({Box({0, 0, 0}, {4, 4, 4}), sheet}));
    for (int i = 0; i < 4; ++i) {
      const Soup turned = Moved(flag, i == 0 ? QORMathTransformation() : RandomMotion(random));
      EXPECT_GT(GetLeastGap(Offset(turned, 0.5, false), turned), 0.5 - 2 * Sag) << degrees;
    }
  }
}

/// At an inner corner the round bends along two edges meet in a mitre, which rises above the distance.
TEST(FPOffset, InnerCornersAreRoundedWithoutPits) {
  Random random(7);
  for (const double lean : {-1.5, 0.0, 1.5}) {
    const Soup bracket = Prism({{-3, -3}, {3, -3}, {3, 0}, {0, 0}, {lean, 3}, {-3, 3}}, 0, 1);
    for (int round = 0; round < 3; ++round) {
      const Soup solid = Moved(bracket, RandomMotion(random));
      EXPECT_GT(GetLeastGap(Offset(solid, 0.5, false), solid), 0.5 - 1.01 * Sag) << lean;
    }
  }
}

/// A step that is lower than the distance does not reach what the faces beside it leave to its own offset.
TEST(FPOffset, LowStepsLeaveNoPits) {
  Random random(10);
  const Soup stepped =
      Moved(Prism({{-3, -3}, {3, -3}, {3, 0}, {2.97, 0}, {2.97, 3}, {-3, 3}}, 0, 2), RandomMotion(random));
  for (const double distance : {0.5, -0.5})
    EXPECT_GT(GetLeastGap(Offset(stepped, distance, false), stepped), 0.5 - 1.01 * Sag) << distance;
}

/// A surface through points that lie in rows of that length.
Soup Net(const std::vector<QORMathPoint>& points, int length) {
  Soup net{points, {}};
  for (int i = 0; i + length < std::ssize(points); ++i)
    if ((i + 1) % length != 0)
      net.triangles.insert(net.triangles.end(),
                           {{i, i + 1, i + length + 1}, {i, i + length + 1, i + length}});
  return net;
}

/// A solid below a surface: a cone from its border down to a point.
Soup CloseDownTo(const QORMathPoint& apex, Soup surface) {
  std::set<std::pair<int, int>> sides;
  for (const auto& [a, b, c] : surface.triangles) sides.insert({{a, b}, {b, c}, {c, a}});
  const int last = static_cast<int>(surface.points.size());
  surface.points.push_back(apex);
  for (const auto& [a, b] : sides)
    if (!sides.contains({b, a})) surface.triangles.push_back({b, a, last});
  return surface;
}

/// What real parts have: grooves that end at a wall, triangles without thickness, and many points on an edge.
TEST(FPOffset, SmallDetailsLeaveNoPits) {
  using Places = std::vector<std::pair<double, double>>;  // along one line, and their heights
  // The wall of the groove begins as low as nothing, but its triangle is large.
  std::vector<QORMathPoint> bed;
  for (const auto& [y, z] : Places{{-2, 0}, {0, -0.5}, {1.8, -0.04}, {2, 0}})
    bed.insert(bed.end(), {{0, y, z}, {4, y, z}});
  Soup groove = Net(bed, 2);
  groove.points.insert(groove.points.end(), {{-4, -4, 0}, {-4, 4, 0}});
  groove.triangles.insert(groove.triangles.end(), {{8, 0, 9}, {0, 6, 9}, {6, 0, 4}, {4, 0, 2}});
  // The third triangle folds back over the others, and by rounding does not quite lie on them.
  const Soup fold{{{-2, 0, 0}, {0, -1, 0}, {0, 1, 0}, {0.01, 0, -1e-5}, {2, 0, -0.8}},
                  {{0, 1, 3}, {0, 3, 2}, {3, 1, 2}, {1, 4, 2}}};
  std::vector<Soup> solids{CloseDownTo({0, 0, -3}, groove), CloseDownTo({0, 0, -3}, fold)};
  // Between points that are so near each other, the offset vertices on one side change places.
  for (const Places& edge :
       {Places{{-2, 0.036}, {0, 0.002}, {0.027, 0}, {0.056, 0.003}, {2, 0.058}},
        {{-2, -0.019}, {0, -0.001}, {0.006, -0.001}, {0.054, 0.001}, {0.087, 0.003}, {2, -0.028}}}) {
    std::vector<QORMathPoint> blade;
    for (const auto& [y, z] : edge)
      blade.insert(blade.end(), {{-3, y, z}, {0.65 * z, y, z}, {-2, y, -2 / 0.65}});
    solids.push_back(CloseDownTo({-3, 0, -2}, Net(blade, 3)));
  }
  for (const Soup& solid : solids) {
    ASSERT_GT(Volume(solid), 0);
    EXPECT_GT(GetLeastGap(Offset(solid, 0.5, false, 0.05), solid), 0.5 - 1.01 * 0.05);
  }
}

/// All offset vertices around an upright edge lie in one plane but for rounding. That must not leave slits
/// without width, which would reach down to where a shelf ends on the edge.
TEST(FPOffset, ShelvesOnRoundBossesLeaveNoSlits) {
  const std::vector<QORMathPoint2D> hexagon = RegularPolygon(6, 3);
  Soup boss;  // six points at each height; below the shelf, at 4, only its second half is there
  for (const double z : {0, 4, 6})
    for (const auto& [x, y] : hexagon) boss.points.emplace_back(x, y, z);
  boss.triangles = {{3, 5, 4},  {3, 0, 5},   {0, 3, 9},    {0, 9, 6},    {6, 8, 7},    {6, 9, 8},
                    {6, 7, 13}, {6, 13, 12}, {7, 8, 14},   {7, 14, 13},  {8, 9, 15},   {8, 15, 14},
                    {9, 3, 4},  {9, 4, 16},  {9, 16, 15},  {4, 5, 17},   {4, 17, 16},  {6, 12, 17},
                    {6, 17, 5}, {6, 5, 0},   {12, 13, 14}, {12, 14, 15}, {12, 15, 16}, {12, 16, 17}};
  ASSERT_TRUE(IsClosed(boss));
  Random random(8);
  for (int round = 0; round < 8; ++round) {
    const Soup solid = Moved(boss, RandomMotion(random));
    EXPECT_GT(GetLeastGap(Offset(solid, 0.3, false), solid), 0.9 * 0.3 - Sag);
  }
}

/// Where a hole closes, hundreds of triangles cross each other inside the offset. On a regular ring they do
/// so in one line and in single points, but for rounding.
TEST(FPOffset, HolesOfRingsClose) {
  Random random(6);
  const Soup regular = Torus({}, 0.7, 0.3, 32, 12);
  Soup uneven = regular;
  for (QORMathPoint& p : uneven.points) p += RandomMotion(random) * QORMathVector(0.01, 0, 0);
  for (const auto& [ring, distance] :
       {std::pair(regular, 0.6), {Moved(regular, RandomMotion(random)), 0.45}, {uneven, 0.45}}) {
    const auto body = MakeBody(ring);
    Options options = MakeOptions(distance, false);
    const Soup result = Offset(*body, options);
    options.SetMultiThread(false);
    EXPECT_EQ(Offset(*body, options).points, result.points);
    EXPECT_EQ(NbShells(result), 1);
    EXPECT_EQ(result.points.size(), result.triangles.size() / 2 + 2);  // no handle is left
    for (std::size_t t = 0; t < result.triangles.size(); ++t) {
      const auto [a, b, c] = GetTriangle(result, t);
      const double gap = Distance(a + ((b - a) + (c - a)) / 3, ring);
      ASSERT_GT(gap, 0.999 * distance - Sag);
      ASSERT_LT(gap, 1.1 * distance);
    }
  }
}

/// As when a shrunk part with a slit grows back. Then many triangles cross along sides of others but for
/// rounding.
TEST(FPOffset, SolidsGrowUntilTheyJustTouch) {
  Random random(8);
  std::vector<QORMathPoint2D> outline = RegularPolygon(60, 0.1);
  for (QORMathPoint2D& p : outline) {
    const double share = Uniform(random, 0.8, 1);
    p = {share * p.x, share * p.y};
  }
  const Soup pin = Prism(outline, 0, 0.3), above = Prism(outline, 0.9, 1.2);
  const QORMathTransformation motion = RandomMotion(random);
  const double alone = Volume(Offset(Moved(pin, motion), 0.3, false, 0.02));
  const double both = Volume(Offset(Moved(Together({pin, above}), motion), 0.3, false, 0.02));
  EXPECT_NEAR(both, 2 * alone, 0.02 * alone);  // where flat faces rise a little higher, they overlap
}

/// All walls of such a bore reach across it and cross each other from end to end.
TEST(FPOffset, BoresAsThinAsHairsClose) {
  constexpr int Count = 32;
  constexpr double Length = 20;
  const std::vector<QORMathPoint2D> circle = RegularPolygon(Count, 1);
  Soup pipe;  // four points at each angle: outside and inside, below and above
  for (const auto& [x, y] : circle)
    for (const auto& [radius, z] : {std::pair{1.0, 0.0}, {0.005, 0.0}, {0.005, Length}, {1.0, Length}})
      pipe.points.emplace_back(radius * x, radius * y, z);
  for (int i = 0; i < Count; ++i)
    for (int k = 0; k < 4; ++k) {
      const int a = 4 * i, b = 4 * ((i + 1) % Count), next = (k + 1) % 4;
      pipe.triangles.insert(pipe.triangles.end(), {{a + k, a + next, b + k}, {b + k, a + next, b + next}});
    }
  Random random(9);
  const Soup result = Offset(Moved(pipe, RandomMotion(random)), 0.05, false);
  const double expected = Volume(Offset(Prism(circle, 0, Length), 0.05, false));
  EXPECT_NEAR(Volume(result), expected, 1e-3 * expected);
  EXPECT_EQ(NbShells(result), 1);
  EXPECT_EQ(result.points.size(), result.triangles.size() / 2 + 2);  // no handle is left
}

/// Offsets with very many crossings leave these triangles out. Rays tell whether that is right.
TEST(FPOffset, TrianglesOutsideTheOpenSpaceAreCovered) {
  using namespace Poly::FPOffset;
  Random random(8);
  std::vector<Soup> beads;  // so near each other that most of what is around the inner ones is covered
  for (int i = 0; i < 27; ++i) {
    const QORMathPoint low(0.2 * (i % 3), 0.2 * (i / 3 % 3), 0.2 * (i / 9));
    beads.push_back(Box(low, low + QORMathVector(0.1, 0.1, 0.1)));
  }
  const auto body = MakeBody(Moved(Together(beads), RandomMotion(random)));
  const Operand operand(*body, nullptr, 0.45);
  Poly::FPOffsetCellIndex cells(operand.body);
  BlockMesh mesh(operand, cells);
  for (int t = 1; t <= operand.mesh->GetNbTriangles(); ++t)
    mesh.labels.SetLabel(t, {operand.GetSolidJump(t), -1});
  BlockSupplier(operand, MakeOptions(0.45, false), 0, mesh).Run();
  Poly::FPOffsetMergeCoincidentTriangles(mesh, Poly::AllThreads);
  const OpenSpace space(mesh, {}, 0.02, Poly::AllThreads);
  const WindingProbe probe(mesh, {}, Poly::AllThreads);
  int nbCovered = 0, nbOpen = 0;
  for (int t = 1; t < std::ssize(mesh.triangles); ++t) {
    if (mesh.triangles[t][0] == 0) continue;
    const WindingProbe::Answer answer = probe.Ask(mesh.GetPoints(t), mesh.labels.Get(t));
    const bool isFree = HoldsNothing(answer.front) || HoldsNothing(answer.back);
    ++(space.Holds(t) ? nbOpen : nbCovered);
    if (answer.isClear && isFree) {
      EXPECT_TRUE(space.Holds(t)) << t;
    }
  }
  EXPECT_GT(nbCovered, 100);
  EXPECT_GT(nbOpen, 100);
}

/// Five triangles that hang down from level 0, and seven that stand across all of them.
TEST(FPOffset, EstimatesTellWhatCrossesFromWhatTouches) {
  for (const double low : {-0.2, 0.0}) {
    Soup soup;
    const auto add = [&soup](const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
      const int first = static_cast<int>(soup.points.size());
      soup.points.insert(soup.points.end(), {a, b, c});
      soup.triangles.push_back({first, first + 1, first + 2});
    };
    for (double x = 0; x < 5; ++x) add({x, -1, 0}, {x, 8, 0}, {x, 3, -1});
    for (double y = 0; y < 7; ++y) add({-1, y, low}, {6, y, low}, {2, y, 1});
    const auto body = MakeBody(soup);
    const Poly::FPOffset::Operand operand(*body, nullptr, 1);
    Poly::FPOffsetCellIndex cells(operand.body);
    const auto estimate =
        Poly::FPOffset::EstimateCrossings(Poly::FPOffset::BlockMesh(operand, cells), Poly::AllThreads);
    const double density = (5 * 7 * 7 + 7 * 5 * 5) / 70.0;
    EXPECT_EQ(estimate.count, low < 0 ? 35 : 0);
    EXPECT_EQ(estimate.density, low < 0 ? density : 0);
    EXPECT_EQ(estimate.touchingDensity, low < 0 ? 0 : density);
  }
}

/// The crossings in the open space are judged with few of the triangles, and have to end up the same.
TEST(FPOffset, IsTheSameWithoutTrianglesThatAreCovered) {
  using namespace Poly::FPOffset;
  Random random(6);
  Soup ring = Torus({}, 0.7, 0.3, 32, 12);
  for (QORMathPoint& p : ring.points) p += RandomMotion(random) * QORMathVector(0.01, 0, 0);
  const auto body = MakeBody(ring);
  const Options options = MakeOptions(0.45, false);
  const Operand operand(*body, nullptr, options.GetOffsetValue());
  BlockOffset offset(operand, options, 0, 0);
  offset.AddBlocks();
  offset.MakeConformal();
  const auto result = offset.Extract();
  ASSERT_TRUE(result);
  const Soup expected = Offset(*body, options), found = Welded(ToSoup(*result));
  EXPECT_TRUE(IsClosed(found));
  EXPECT_NEAR(Volume(found), Volume(expected), 1e-9);
  EXPECT_NEAR(Area(found), Area(expected), 1e-9);
}

TEST(FPOffset, CoversWhatIsNearAndNothingFar) {
  Random random(4);
  for (int round = 0; round < Cases(10) + 3; ++round) {
    const Soup notched = Prism({{-1, -1}, {1, -1}, {1, 1}, {0.1, -0.4}, {-1, 1}}, -0.6, 0.6);
    const Soup solid = round % 5 == 0   ? Moved(notched, RandomMotion(random))
                       : round % 5 == 1 ? Torus({}, 0.7, 0.3, 7, 4)
                                        : RandomPolyhedron(random, 2);
    const double distance = (round % 2 ? -0.6 : 1) * Uniform(random, 0.05, 0.3), reach = std::abs(distance);
    const bool rounded = round % 4 < 2;
    const auto body = MakeBody(solid, RandomFaces(solid, 3, random), true);
    Options options = MakeOptions(distance, rounded);
    const Soup result = Offset(*body, options);
    options.SetMultiThread(false);
    EXPECT_EQ(Offset(*body, options).points, result.points);

    for (int sample = 0; sample < 200; ++sample) {
      const QORMathPoint near =
          solid.Corner(UniformInt(random, 0, static_cast<int>(solid.triangles.size()) - 1), 0);
      const QORMathPoint p =
          near + RandomMotion(random) * QORMathVector(Uniform(random, 0, 2.5 * reach), 0, 0);
      const bool wasInside = WindingNumber(solid, p) > 0.5, isInside = WindingNumber(result, p) > 0.5;
      double gap = HUGE_VAL;
      for (std::size_t t = 0; t < solid.triangles.size(); ++t)
        gap = std::min(gap, Distance(p, GetTriangle(solid, t)));
      if (wasInside == (distance > 0) || gap > reach * options.GetMaxFPRatio()) {
        ASSERT_EQ(isInside, wasInside) << round;
      } else if (gap < reach * (rounded ? 1 : 0.9) - Sag) {
        ASSERT_NE(isInside, wasInside) << round << " " << gap / reach;
      }
    }
  }
}

TEST(FPOffset, RefusesBadNumbersAndKeepsItsResult) {
  const auto body = MakeBody(Box({0, 0, 0}, {1, 1, 1}));
  Options options = MakeOptions(1, false);
  QORPolyBodyFPOffset offset(options);
  ASSERT_EQ(offset.Run({body.get()}), S_OK);
  const auto result = offset.GetResult();
  for (const auto& [distance, sag] :
       {std::pair{-1.0, 1.0}, {NAN, 1.0}, {INFINITY, 1.0}, {1.0, 0.0}, {1.0, NAN}, {1.0, 1e-7}}) {
    options.SetOffsetValue(distance);
    options.SetSAG(sag);
    EXPECT_EQ(offset.Run({body.get()}), sag == 1e-7 ? E_OUTOFMEMORY : E_INVALIDARG);
  }
  EXPECT_EQ(offset.Run({}), E_INVALIDARG);
  const Options sound = MakeOptions(1, false);
  EXPECT_EQ(QORPolyBodyFPOffset(sound).Run({MakeBody(Box({0, 0, 0}, {1e200, 1, 1})).get()}), E_INVALIDARG);
  EXPECT_EQ(offset.GetResult(), result);
}

}  // namespace
