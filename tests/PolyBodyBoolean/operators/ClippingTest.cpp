/*
 * Clips bodies by solids and compares what is left with volumes, areas, face counts and origins
 * known beforehand. Point and triangle soups are made into bodies, go through a helper that runs
 * the operator, and come back as soups to be measured. In the hand-made cases the expected value
 * can be worked out from the overlaps along the axes; the random solids are judged by an exact
 * check and by a second run with other settings. Several tests repeat a case with and without the
 * one-mesh setting, and both must give the same volume.
 */
#include <algorithm>

#include "BooleanJudge.h"
#include "Origins.h"
#include "QORPolyBodyClipping.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodySelfIntersector.h"
#include "QORSoftwareConfiguration.h"

using namespace test;

namespace {

/// An empty result is a body without cells.
BodyPtr Clip(const BodyPtr& body, const BodyPtr& solid, bool oneMesh, QORPolyBodyClipping clipping = {}) {
  clipping.SetOneMeshResult(oneMesh);
  EXPECT_EQ(clipping.Clip({body.get(), nullptr, 0}, {solid.get(), nullptr, 1}), S_OK);
  // The result is null where nothing is left, even after S_OK. A new body takes its place, so that
  // callers can dereference what they get.
  return clipping.GetResult() ? clipping.GetResult() : QORPolyBody::New();
}

Soup Cube(double x, double y, double z, double size) {
  return Box({x, y, z}, {x + size, y + size, z + size});
}

/// A cube of 10 with a triangle without area between one that is split at its middle corner and one that is
/// not.
Soup CubeWithFlatTriangle() {
  Soup cube = Cube(0, 0, 0, 10);
  const auto side = std::ranges::find(cube.triangles, std::array{0, 1, 5});
  EXPECT_NE(side, cube.triangles.end());
  *side = {0, 8, 5};
  // Halves the edge from 0 to 1. Its index is 8 as long as Box gives exactly the points 0 to 7.
  cube.points.push_back({5, 0, 0});
  cube.triangles.push_back({8, 1, 5});
  // Closes the slit along the edge: the neighbour still has 1-0 in one piece, while the halves
  // have 0-8 and 8-1. This triangle has 0-1, 1-8 and 8-0, so each direction meets its opposite
  // although the three points lie on one line.
  cube.triangles.push_back({0, 1, 8});
  return cube;
}

TEST(Clipping, EveryLumpIsJudgedByItself) {
  // The reversed cube is a cavity, so the volume is 1000 - 1 = 999.
  const Soup hollow = Together({Cube(0, 0, 0, 10), Reversed(Cube(4, 4, 4, 1))});
  const struct {
    const char* name;
    Soup body, solid;
    // For boxes, the product of the overlaps, summed over the lumps. "crossing" overlaps by 3, 2
    // and 1, which gives 6. An inside-out lump counts as positive: 1 * 2 * 2 is added to 64, not
    // taken from it.
    double volume;
  } cases[] = {
      {"crossing", Cube(0, 0, 0, 4), Cube(1, 2, 3, 4), 6},
      {"equal", Cube(0, 0, 0, 2), Cube(0, 0, 0, 2), 8},
      {"apart", Cube(0, 0, 0, 1), Cube(0, 0, 3, 1), 0},
      {"solid within the body", Cube(0, 0, 0, 5), Cube(1, 1, 1, 2), 8},
      {"first lump outside", Together({Cube(20, 0, 0, 1), Cube(1, 1, 1, 2)}), Cube(0, 0, 0, 5), 8},
      {"first lump inside", Together({Cube(1, 1, 1, 2), Cube(1, 1, -9, 1)}), Cube(0, 0, 0, 5), 8},
      {"a lump above one that leaves", Together({Cube(1, 1, -1, 2), Cube(1.5, 1.5, 3, 1)}), Cube(0, 0, 0, 5),
       5},
      {"a lump above one that is flush with the solid", Together({Cube(0, 0, 3, 2), Cube(0, 0, 7, 1)}),
       Cube(0, 0, 0, 5), 8},
      {"cavity within the body", Cube(3, 3, 3, 3), hollow, 26},
      {"hollow body", hollow, Cube(-1, -1, -1, 12), 999},
      {"touching at a corner from inside", Tetrahedron({0, 0, 0}, {2, 1, 1}, {1, 2, 1}, {1, 1, 2}),
       Cube(0, 0, 0, 5), 2.0 / 3},
      {"triangle without area", CubeWithFlatTriangle(), Box({-1, -1, 2}, {5, 7, 11}), 280},
      {"triangle without area that stays", CubeWithFlatTriangle(), Box({-1, -1, -1}, {11, 7, 11}), 700},
      {"a lump that is inside out", Together({Cube(0, 0, 0, 4), Reversed(Cube(6, 1, 1, 2))}),
       Box({-1, -1, -1}, {7, 5, 5}), 64 + 4},
  };
  for (const auto& each : cases)
    for (const bool oneMesh : {false, true})
      for (const bool withCells : {false, true}) {
        SCOPED_TRACE(testing::Message() << each.name << " " << oneMesh << withCells);
        const auto make = [&](const Soup& soup) { return withCells ? MakeSolid(soup) : MakeBody(soup); };
        const Soup result = Welded(ToSoup(*Clip(make(each.body), make(each.solid), oneMesh)));
        EXPECT_TRUE(IsClosed(result));
        EXPECT_NEAR(Volume(result), each.volume, 1e-11);
      }
}

TEST(Clipping, AWallBetweenShellsThatMeetStaysOnlyBetweenVolumes) {
  const Soup touching = Together({Cube(0, 0, 0, 10), Cube(10, 0, 2, 10)}),
             nested = Together({Cube(0, -5, 0, 20), Cube(14, 3, 3, 3)}), solid = Box({6, -1, 2}, {15, 7, 11});
  // First is x 6..10, y 0..7, z 2..10 and Second is x 10..15, y 0..7, z 2..11. From the nested
  // body the whole solid remains, 648; if the inner shell were counted too, its 1 * 3 * 3 within
  // the solid would make it 657.
  constexpr double First = 4 * 7 * 8, Second = 5 * 7 * 9;
  for (const bool oneMesh : {false, true})
    for (const auto& [body, volume] : {std::pair(touching, First + Second), std::pair(nested, 9.0 * 8 * 9)}) {
      const Soup result = Welded(ToSoup(*Clip(MakeBody(body), MakeBody(solid), oneMesh)));
      EXPECT_TRUE(IsClosed(result));
      EXPECT_NEAR(Volume(result), volume, 1e-11);
    }
  // Made as solids, the two parts must stay two volumes, in the order of the input cubes.
  const std::vector<double> volumes = Volumes(*Clip(MakeSolid(touching), MakeSolid(solid), false));
  ASSERT_EQ(volumes.size(), 2u);
  EXPECT_NEAR(volumes[0], First, 1e-11);
  EXPECT_NEAR(volumes[1], Second, 1e-11);
}

TEST(Clipping, BoxesOnAGridGiveTheirCommonBox) {
  Random random(1);
  for (int i = 0; i < Cases(100); ++i) {
    QORMathPoint low[2], high[2];
    double volume = 1;
    for (int axis = 0; axis < 3; ++axis) {
      for (const int k : {0, 1}) {
        low[k][axis] = UniformInt(random, 0, 2);
        high[k][axis] = low[k][axis] + UniformInt(random, 1, 3);
      }
      // An axis on which the boxes are apart or just touch gives 0, and so does the product: for
      // 0..2 and 2..3 it is max(0, 2 - 2).
      volume *= std::max(0.0, std::min(high[0][axis], high[1][axis]) - std::max(low[0][axis], low[1][axis]));
    }
    const BodyPtr a = MakeBox(Box(low[0], high[0])), b = MakeBox(Box(low[1], high[1]));
    const std::vector<double> volumes = Volumes(*Clip(a, b, false));
    // Boxes that merely touch must leave no volume at all, not one of size zero.
    ASSERT_EQ(volumes.size(), volume > 0 ? 1u : 0u) << i;
    EXPECT_NEAR(volume > 0 ? volumes[0] : 0, volume, 1e-12) << i;
    EXPECT_NEAR(Volume(ToSoup(*Clip(a, b, true))), volume, 1e-12) << i;
  }
}

TEST(Clipping, TurnedSolidsGiveTheExactIntersection) {
  Random random(2);
  for (int i = 0; i < Cases(8); ++i) {
    const Soup a = RandomPolyhedron(random, 3), other = RandomPolyhedron(random, 3),
               b = Moved(other, RandomMotion(random));
    const BodyPtr first = MakeSolid(a), second = MakeSolid(b);
    QORPolyBodyClipping clipping, serial;
    OriginRecorder origins(/*withGeometry=*/true);
    clipping.SetObserver(&origins);
    serial.SetDisableMT(true);
    // Both get the configuration in odd rounds; otherwise the comparison of their descriptions
    // would mix up settings and threading.
    if (i % 2)
      for (QORPolyBodyClipping* each : {&clipping, &serial})
        each->Set(zul::MakeShared<QORSoftwareConfiguration>());
    const BodyPtr result = Clip(first, second, false, clipping);
    EXPECT_TRUE(IsResultOf(*result, Intersection, a, b)) << i;
    EXPECT_TRUE(result->GetNbFaces() == 0 || origins.AreTrueOf(*result)) << i;
    EXPECT_EQ(Describe(*result), Describe(*Clip(first, second, false, serial)));
    EXPECT_NEAR(Volume(ToSoup(*Clip(first, second, true))), Volume(ToSoup(*result)), 1e-12);
  }
}

TEST(Clipping, FacesThatAreFlushButForRoundingLeaveNoCrossing) {
  // The solid ends at x = 5, halfway through the large cube and flush with the side of the small
  // one, which adds nothing. That leaves 5 * 10 * 10 = 500 with six faces.
  const Soup block = Together({Cube(0, 0, 0, 10), Cube(5, 12, 0, 3)}), solid = Box({0, -5, -5}, {5, 20, 20});
  Random random(3);
  for (int i = 0; i < Cases(8); ++i) {
    const QORMathTransformation motion = RandomMotion(random);
    // The sides are found on the box before it is turned, and then used for the moved triangles,
    // so Moved must keep their order.
    const auto make = [&](const Soup& box) { return MakeBody(Moved(box, motion), SidesOfBox(box), true); };
    const BodyPtr half = Clip(make(block), make(solid), false);
    EXPECT_EQ(half->GetNbFaces(), 6) << i;
    EXPECT_NEAR(Volume(ToSoup(*half)), 500, 1e-9) << i;
    unsigned char crosses = 0;
    EXPECT_EQ(QORPolyBodySelfIntersector(*half).Check(crosses), S_OK);
    EXPECT_FALSE(crosses) << i;
  }
}

/// Turned, solids of one body that share a wall cross there by rounding, and so do the pieces of both sides.
TEST(Clipping, SolidsThatTouchButForRoundingLeaveNoCrossing) {
  const Soup first = Box({0, 0, 0}, {10, 10, 10}), tool = Box({-5, 3, -5}, {20, 20, 7});
  std::vector<Soup> solids = {first};
  for (int i = 0; i < 4; ++i) solids.push_back(Box({10, 2.0 * i + 0.3, 1}, {12, 2.0 * i + 1.7, 9}));
  const Soup body = Together(solids);
  Random random(5);
  for (int i = 0; i < Cases(8); ++i) {
    const QORMathTransformation motion = RandomMotion(random);
    const BodyPtr result = Clip(MakeSolid(Moved(body, motion)), MakeSolid(Moved(tool, motion)), false);
    // The tool keeps y from 3 and z up to 7. Of the block 10 * 7 * 7 is left. The bars are 2 deep
    // and keep z 1..7; the first is gone, the second keeps y 3..3.7 and the others their full 1.4.
    EXPECT_NEAR(Volume(ToSoup(*result)), 7 * 7 * 10 + 2 * 6 * (0.7 + 1.4 + 1.4), 1e-9) << i;
    unsigned char crosses = 0;
    EXPECT_EQ(QORPolyBodySelfIntersector(*result).Check(crosses), S_OK);
    EXPECT_FALSE(crosses) << i;
  }
}

TEST(Clipping, SheetsPlacementsAndRefusals) {
  const BodyPtr sheet = MakeSheet(Square(9, 1));
  const BodyPtr cube = MakeBox(Cube(0, 0, 0, 2));
  const BodyPtr small = MakeBox(Cube(0.5, 0.5, 0.5, 1));
  for (const bool oneMesh : {false, true}) EXPECT_NEAR(Area(ToSoup(*Clip(sheet, cube, oneMesh))), 4, 1e-12);
  EXPECT_NEAR(Area(ToSoup(*Clip(MakeSheet(Square(9, 2)), cube, false))), 4, 1e-12);

  const BodyPtr skin = MakeBody(Cube(0, 0, 0, 1));
  // The shell is closed like that of a solid. This flag makes it a skin, and the clipped body must
  // still be one.
  skin->GetAttributes()->dimensions[3] = false;
  EXPECT_EQ(QORPolyIsSkinBody(*Clip(skin, cube, false)), S_OK);

  QORPolyBodyClipping clipping;
  const QORMathTransformation far(QORMathVector(100, 0, 0)), farther(QORMathVector(101, 0, 0));
  ASSERT_EQ(clipping.Clip({cube.get(), &far, 0}, {cube.get(), &farther, 1}), S_OK);
  // In space the overlap is x 101..102. In the frame of the first operand, which the result must
  // have, that is 1..2 and holds 1.5; in that of the second it would be 0..1.
  EXPECT_NEAR(WindingNumber(ToSoup(*clipping.GetResult()), {1.5, 1, 1}), 1, 1e-9);
  // Compares pointers: a body wholly inside the solid comes back itself, not as a copy.
  EXPECT_EQ(Clip(small, cube, false, clipping), small);
  EXPECT_EQ(clipping.Clip({cube.get(), nullptr, 0}, {cube.get(), &far, 1}), S_OK);
  // Success without a result, and the body of the earlier run is gone.
  EXPECT_FALSE(clipping.GetResult());
  EXPECT_EQ(clipping.Clip({cube.get(), nullptr, 0}, {sheet.get(), nullptr, 1}), E_FAIL);
  EXPECT_EQ(clipping.Clip({nullptr, nullptr, 0}, {cube.get(), nullptr, 1}), E_FAIL);
}

}  // namespace
