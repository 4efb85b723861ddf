// Operands that share vertices, edges and faces, on both ways of cutting.

#include "BooleanJudge.h"
#include "LatticeBoxes.h"
#include "QORPolyExactBoolean3D.h"
#include "SeamedCylinder.h"

namespace test {
namespace {

class CoincidentOperands : public testing::TestWithParam<Road> {};

/// Its cubes touch along edges and at corners too, and enclose cavities.
Soup RandomHeapOfCubes(Random& random, int size) {
  std::vector<bool> isFull(size * size * size);
  for (std::size_t i = 0; i < isFull.size(); ++i) isFull[i] = i == 0 || random() % 2;
  return LatticeSolid(
      size, [&](const LatticePoint& cube) { return isFull[cube[0] + size * (cube[1] + size * cube[2])]; });
}

QORMathPoint RandomGridPoint(Random& random, int low, int high) {
  return {1.0 * UniformInt(random, low, high), 1.0 * UniformInt(random, low, high),
          1.0 * UniformInt(random, low, high)};
}

TEST_P(CoincidentOperands, EqualOnesInAnotherOrder) {
  Random random(1);
  for (const Soup& soup : {Sphere({0, 0, 0}, 1, 4), Torus({1, 2, 3}, 2, 1, 9, 5), RandomPolyhedron(random, 3),
                           UVSphere({0, 0, 0}, 1, 40, 3), RandomHeapOfCubes(random, 3)})
    EXPECT_TRUE(IsRight(GetParam(), soup, Shuffled(soup, random)));
}

TEST_P(CoincidentOperands, OneFillsTheCavityOfTheOther) {
  Random random(2);
  const Soup core = RandomPolyhedron(random, 3);
  EXPECT_TRUE(
      IsRight(GetParam(), Together({Box({-2, -2, -2}, {2, 2, 2}), Reversed(core)}), Shuffled(core, random)));
}

TEST_P(CoincidentOperands, HeapsOfCubes) {
  for (int i = 0; i < Cases(20); ++i) {
    Random random(i);
    const Soup a = RandomHeapOfCubes(random, 3);
    ASSERT_TRUE(IsRight(GetParam(), a, Shuffled(RandomHeapOfCubes(random, 3), random))) << i;
  }
}

TEST_P(CoincidentOperands, FacesInOnePlaneThatAreCutDifferently) {
  for (int i = 0; i < Cases(20); ++i) {
    Random random(i);
    const QORMathPoint low = RandomGridPoint(random, 0, 1), high = RandomGridPoint(random, 2, 3);
    const Soup fine = i % 2 ? RandomLatticeBox(random, 3) : RandomHeapOfCubes(random, 3);
    ASSERT_TRUE(IsRight(GetParam(), Shuffled(fine, random), Box(low, high))) << i;
  }
}

TEST_P(CoincidentOperands, AFaceAlongEveryBarOfALoop) {
  // The rims are loops. Each box cuts one bar of the upper rim and lies in the plane of the cap.
  const BodyPtr cylinder = MakeSeamedCylinder(4, 1, 4, 2);
  for (const double x : {-5, 1})
    for (const double y : {-5, 1}) {
      const Soup box = Box({x, y, 1}, {x + 4, y + 4, 2});
      const BodyPtr tool = MakeSolid(box);
      BooleanRun run(GetParam(), *cylinder, *tool);
      for (const Operation operation : AllOperations)
        EXPECT_TRUE(IsResultOf(*run(operation), operation, Welded(ToSoup(*cylinder)), box));
    }
}

INSTANTIATE_TEST_SUITE_P(Roads, CoincidentOperands, testing::Values(Road::Passes, Road::Between, Road::Exact),
                         [](const auto& road) { return GetName(road.param); });

/// Turned, the ends of the drill lie in the sides of the plate but for rounding. The holes overlap in pairs.
TEST(BodyBoolean, HolesThatAreFlushWithATurnedPlateLeaveNoFins) {
  constexpr int NbPairs = 3, NbCorners = 24;
  constexpr double Radius = 0.7, Step = 0.3, Size = 7, Thickness = 1;
  const std::vector<QORMathPoint2D> circle = RegularPolygon(NbCorners, Radius);
  const auto makeHole = [&](double x, double y) {
    std::vector<QORMathPoint2D> outline = circle;
    for (QORMathPoint2D& p : outline) p = {p.x + x, p.y + y};
    return Prism(outline, 0, Thickness);
  };
  const BodyPtr two = QORPolyExactBoolean3D().Run(Union, *MakeMesh(makeHole(0, 0)), nullptr,
                                                  *MakeMesh(makeHole(Step, 0)), nullptr);
  const double volume = Volume(ToSoup(*two)), ends = 2 * volume / Thickness, wall = Area(ToSoup(*two)) - ends;

  for (int i = 0; i < Cases(2); ++i) {
    Random random(i);
    const QORMathTransformation motion = RandomMotion(random);
    BodyPtr plate = MakeSolid(Moved(Box({0, 0, 0}, {Size, 2, Thickness}), motion));
    for (int k = 0; k < 2 * NbPairs; ++k) {
      const double x = 1 + 1.8 * (k / 2) + Step * (k % 2);
      const BodyPtr drill = MakeSolid(Moved(makeHole(x, 1), motion));
      plate = BooleanRun(Road::Operator, *plate, *drill)(Subtraction);
    }
    const Soup result = ToSoup(*plate);
    EXPECT_NEAR(Volume(result), Size * 2 * Thickness - NbPairs * volume, 1e-8);
    EXPECT_NEAR(Area(result), 2 * (Size * 2 + (Size + 2) * Thickness) + NbPairs * (wall - ends), 1e-8);
    EXPECT_LT(result.triangles.size(), 2000);
  }
}

/// Turned, their floors lie in one plane but for rounding, and so do their ceilings. In these positions the
/// rounded floors are not in the same order everywhere.
TEST(BodyBoolean, ABoltInTheSideOfATurnedPlateLosesNeither) {
  const Soup plate = Box({0, -3, 0}, {4, 3, 1}), bolt = Prism(RegularPolygon(6, 2), 0, 1);
  QORPolyBodyBooleanOptions options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  for (const int i : {789, 1650}) {
    Random random(i);
    const QORMathTransformation motion = RandomMotion(random);
    const BodyPtr a = MakeBody(Moved(plate, motion)), b = MakeBody(Moved(bolt, motion));
    EXPECT_NEAR(Volume(ToSoup(*BooleanRun(Road::Operator, *a, *b, options)(Union))),
                Volume(plate) + Volume(bolt) / 2, 1e-9)
        << i;
  }
}

}  // namespace
}  // namespace test
