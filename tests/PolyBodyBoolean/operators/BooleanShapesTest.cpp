// Whether the booleans of bodies give the right shapes. Each way of cutting is tried by itself.
#include <algorithm>
#include <set>

#include "BooleanJudge.h"
#include "ExactPredicates.h"
#include "Origins.h"
#include "QORPolyExactBoolean3D.h"
#include "QORSoftwareConfiguration.h"

namespace {

using namespace test;

// Passing one number for all three axes lets the expected volumes be checked by hand: Cube(0, 4)
// holds 64 and Cube(2, 8) holds 216.
Soup Cube(double low, double high) { return Box({low, low, low}, {high, high, high}); }

/// Its corners are multiples of `step`, from 0 to 4 steps.
Soup BoxOnAGrid(Random& random, double step = 1) {
  // With only five possible planes per axis, two such boxes often share planes, edges or corners.
  // The upper bound is drawn from `from` + 1 on, so a box is never flat. Equal multiples come from
  // the same product and agree to the last bit, even where that product is not the decimal: 0.1 *
  // 3 gives 0.30000000000000004 in both boxes.
  double low[3], high[3];
  for (int axis = 0; axis < 3; ++axis) {
    const int from = UniformInt(random, 0, 3);
    low[axis] = step * from;
    high[axis] = step * UniformInt(random, from + 1, 4);
  }
  return Shuffled(Box({low[0], low[1], low[2]}, {high[0], high[1], high[2]}), random);
}

// The axis runs through the origin and is parallel to no coordinate axis or plane, so any small
// turn slants all the faces of a box. Two soups turned by the same angle keep their places
// relative to each other, up to rounding.
Soup Turned(const Soup& soup, double angle, const QORMathVector& axis = {0.3, 0.5, 0.8}) {
  return Moved(soup, QORMathTransformation(angle, QORMathLine({0, 0, 0}, axis)));
}

// A TEST_P on this fixture runs once for each road listed below. Road::Operator is not in that
// list, so the plain TESTs have to name it themselves. GoogleTest needs the names from GetName to
// be unique and made of letters, digits and underscores.
class EachRoad : public testing::TestWithParam<Road> {};
INSTANTIATE_TEST_SUITE_P(BodyBoolean, EachRoad,
                         testing::Values(Road::Between, Road::Exact, Road::Passes, Road::Latest,
                                         Road::WithoutOverlay),
                         [](const auto& info) { return GetName(info.param); });

TEST_P(EachRoad, TwoShiftedCubes) {
  const BodyPtr a = MakeSolid(Cube(0, 4)), b = MakeSolid(Box({1, 2, 3}, {5, 6, 7}));
  BooleanRun run(GetParam(), *a, *b);
  struct Expected {
    Operation operation;
    double volume;
    int faces, edges, vertices;
  };
  // The overlap runs from (1, 2, 3) to (4, 4, 4), so it holds 3 * 2 * 1 = 6. That gives 64 + 64 -
  // 6 = 122 for the union and 64 - 6 = 58 for the difference. The seam has six edges and six
  // points. The union thus has 12 + 12 + 6 = 30 edges and 7 + 7 + 6 = 20 vertices, since each cube
  // loses the one corner that lies in the other. The difference keeps 12 edges of the first cube,
  // three of the second and the six of the seam.
  for (const Expected& expected :
       {Expected{Union, 122, 12, 30, 20}, {Intersection, 6, 6, 12, 8}, {Subtraction, 58, 9, 21, 14}}) {
    const BodyPtr result = run(expected.operation);
    EXPECT_TRUE(IsSound(*result));
    EXPECT_NEAR(Volume(ToSoup(*result)), expected.volume, 1e-12);
    EXPECT_EQ(result->GetNbVolumes(), 1);
    EXPECT_EQ(result->GetNbFaces(), expected.faces);
    EXPECT_EQ(result->GetNbEdges(), expected.edges);
    EXPECT_EQ(result->GetNbVertices(), expected.vertices);
  }
}

TEST(BodyBoolean, ACutLeavesNoPointsThatTheShapeDoesNotNeed) {
  // No corner of one lies on a diagonal of the other.
  const Soup first = Cube(0, 4), second = Box({1.1, 2.3, 3.2}, {5, 6, 7});
  // Turn 0 leaves the boxes parallel to the axes, and the last turn is 0.95 radians. The sides are
  // taken from the box before it is turned, so the division into faces does not depend on rounded
  // coordinates.
  for (int turn = 0; turn < 20; ++turn) {
    const auto make = [&](const Soup& box) {
      return MakeBody(Turned(box, 0.05 * turn), SidesOfBox(box), true);
    };
    const BodyPtr a = make(first), b = make(second);
    for (const Operation operation : AllOperations) {
      OriginRecorder origins(true);
      const BodyPtr result = BooleanRun(Road::Operator, *a, *b)(operation, &origins);
      // A face bounded by n edges and without holes needs n - 2 triangles. Each edge bounds two
      // faces, so the sum over the body is 2 * edges - 2 * faces. A union with 30 edges and 12
      // faces must have exactly 36 triangles, and a superfluous point on an edge or in a face
      // would raise that number.
      EXPECT_TRUE(IsSound(*result));
      // A face without holes needs two triangles less than it has edges.
      EXPECT_EQ(ToSoup(*result).triangles.size(), 2 * (result->GetNbEdges() - result->GetNbFaces())) << turn;
      EXPECT_TRUE(origins.AreTrueOf(*result));
    }
  }
}

/// The points of a cut lie where a side of a triangle pierces a triangle of the other body.
TEST(BodyBoolean, ACutKeepsAllItsPointsWithoutDecimation) {
  const Soup first = Cube(0, 4), second = Turned(Box({1, 2, 3}, {5, 6, 7}), 0.1);
  int nbPierced = 0;
  // Both orders are needed, as the sides of either body can pierce the triangles of the other.
  for (const auto& [a, b] : {std::pair(first, second), {second, first}})
    for (const auto& corners : a.triangles)
      for (int k = 0; k < 3; ++k)
        for (std::size_t t = 0; t < b.triangles.size(); ++t)
          nbPierced += corners[k] < corners[(k + 1) % 3] &&
                       DoesSegmentMeet(a.points[corners[k]], a.points[corners[(k + 1) % 3]],
                                       {b.Corner(t, 0), b.Corner(t, 1), b.Corner(t, 2)});
  QORPolyBodyBooleanOptions options;
  // With decimation on, points that the shape does not need may go, such as those where the
  // diagonal of a flat side pierces the other body. The count would then fall short of nbPierced.
  options.SetDisableDecimation(true);
  const BodyPtr a = MakeSolid(first), b = MakeSolid(second);
  const BodyPtr result = BooleanRun(Road::Operator, *a, *b, options)(Intersection);
  // Corners of the operands that survive in the intersection are not points of the cut. They are
  // recognised by exact comparison, so a corner that came back changed in its last bit would count
  // as new. Welding comes first so that a point shared by several triangles counts once.
  const auto isNew = [&](const QORMathPoint& point) {
    return std::ranges::count(first.points, point) + std::ranges::count(second.points, point) == 0;
  };
  EXPECT_EQ(std::ranges::count_if(Welded(ToSoup(*result)).points, isNew), nbPierced);
}

/// Turned, the faces that lie in one plane do so only up to rounding.
TEST(BodyBoolean, FacesInOnePlaneStayWholeWhenTurned) {
  // Both boxes end at z = 4, and the second sticks out of the first through y = 4.
  const Soup first = Cube(0, 4), second = Box({1, 1, 2}, {3, 5, 4});
  for (int turn = 0; turn < 20; ++turn) {
    const auto make = [&](const Soup& box) {
      return MakeBody(Turned(box, 0.05 * turn), SidesOfBox(box), true);
    };
    const BodyPtr a = make(first), b = make(second);
    BooleanRun run(Road::Operator, *a, *b);
    EXPECT_EQ(run(Intersection)->GetNbFaces(), 6) << turn;
    // The side of the second box at y = 1 vanishes inside the first, which leaves 6 + 5 faces. The
    // two tops lie in one plane but still count as two, since they come from different operands.
    EXPECT_EQ(run(Union)->GetNbFaces(), 11) << turn;
    // This box only touches the first, at x = 4. Rounding may make the turned boxes overlap by a
    // hair, and no sliver may come of that.
    const BodyPtr neighbour = make(Box({4, 1, 2}, {6, 3, 3}));
    EXPECT_EQ(BooleanRun(Road::Operator, *a, *neighbour)(Intersection)->GetNbFaces(), 0) << turn;
  }
}

TEST_P(EachRoad, DrilledBlock) {
  // The drill reaches from -3 to 3 and the block from -2 to 2, so both ends of the drill stay
  // outside and the bore goes right through.
  const Soup drill = Prism(RegularPolygon(16, 1), -3, 3);
  const BodyPtr block = MakeSolid(Cube(-2, 2)), tool = MakeBody(drill);
  const BodyPtr result = BooleanRun(GetParam(), *block, *tool)(Subtraction);
  EXPECT_TRUE(IsResultOf(*result, Subtraction, Cube(-2, 2), drill));
  // Six sides of the block and one wall: the 16 flat strips of the bore count as a single face.
  EXPECT_EQ(result->GetNbFaces(), 7);
  EXPECT_EQ(result->GetNbEdges(), 12 + 2 * 2);  // each rim of the bore is cut in two
  // A closed surface with one tunnel has the Euler number 2 - 2 * 1 = 0. If the bore were closed
  // at one end, it would be 2.
  EXPECT_EQ(EulerNumber(Welded(ToSoup(*result))), 0);
}

TEST_P(EachRoad, TouchingNestedAndApart) {
  // The inner cube is reversed so that its surface faces into the cavity. The volume is then 1000
  // - 216 = 784.
  const Soup hollow = Together({Cube(0, 10), Reversed(Cube(2, 8))});
  const std::tuple<const char*, Soup, Soup> cases[] = {
      {"apart", Cube(0, 1), Cube(2, 3)},
      {"inside", Cube(0, 10), Cube(2, 8)},
      {"around", Cube(2, 8), Cube(0, 10)},
      {"equal", Cube(0, 2), Cube(0, 2)},
      {"face", Cube(0, 2), Box({2, 0, 0}, {4, 2, 2})},
      {"edge", Cube(0, 2), Box({2, 2, 0}, {4, 4, 2})},
      {"corner", Cube(0, 2), Cube(2, 4)},
      {"apex in a face", Cube(0, 4), Tetrahedron({1, 2, 4}, {0, 0, 6}, {0, 4, 6}, {4, 0, 6})},
      {"cavity that touches", Cube(0, 4), Tetrahedron({1, 1, 1}, {3, 1, 1}, {1, 3, 1}, {1, 2, 4})},
      {"island", hollow, Cube(4, 6)},
      {"cavity filled", hollow, Cube(2, 8)},
      {"cavity opened", hollow, Box({4, 4, 4}, {6, 6, 12})},
      {"cut in two", Cube(0, 10), Box({-1, -1, 4}, {11, 11, 6})},
      {"shells", Together({Cube(0, 1), Cube(2, 3), Cube(4, 5), Cube(7, 8)}), Cube(0.5, 4.5)},
      {"rings", Torus({0, 0, 0}, 2, 0.5, 12, 6), Turned(Torus({0.1, 0.2, 0}, 2, 0.6, 11, 7), 1.5)},
      {"equal balls", Sphere({0, 0, 0}, 1, 4), Sphere({0, 0, 0}, 1, 4)},
      {"nothing", Cube(0, 1), Soup()},
      {"nothing first", Soup(), Cube(0, 1)},
      {"nothing at all", Soup(), Soup()}};
  for (const auto& [name, a, b] : cases) {
    // The corners of the tetrahedra are listed without regard to their order, so a soup may be
    // inside out and have a negative volume. The hollow cube has a positive volume as a whole, so
    // its cavity stays reversed, and the empty soup passes through unchanged.
    const auto outward = [](const Soup& soup) { return Volume(soup) < 0 ? Reversed(soup) : soup; };
    EXPECT_TRUE(IsRight(GetParam(), outward(a), outward(b))) << name;
  }
}

TEST_P(EachRoad, BoxesOnAGrid) {
  for (int i = 0; i < Cases(150); ++i) {
    // The case number is the seed, so the number printed on failure is enough to repeat that case
    // alone. An extra draw from `random` changes all that follows it within the case.
    Random random(i);
    const Soup a = BoxOnAGrid(random), b = BoxOnAGrid(random);
    ASSERT_TRUE(IsRight(GetParam(), a, b)) << i;
  }
}

TEST_P(EachRoad, TurnedCubes) {
  for (int i = 0; i < Cases(100); ++i) {
    Random random(i);
    const Soup a = Moved(Cube(-1, 1), RandomMotion(random)), b = Moved(Cube(-1, 1), RandomMotion(random));
    ASSERT_TRUE(IsRight(GetParam(), a, b)) << i;
  }
}

TEST_P(EachRoad, DecimalPrismsWithEndsInOnePlane) {
  for (int i = 0; i < Cases(100); ++i) {
    Random random(i);
    const auto prism = [&] {
      if (UniformInt(random, 0, 1)) return BoxOnAGrid(random, 0.1);
      std::vector<QORMathPoint2D> outline = RegularPolygon(UniformInt(random, 3, 8), 0.17);
      const double x = 0.1 * UniformInt(random, 1, 3), y = 0.1 * UniformInt(random, 1, 3);
      // The outline is rounded to three decimals, so the sides are slightly irregular and their
      // corners are seldom exact in binary. The ends lie at 0 and at 0.1 * 3 or 0.1 * 4, the very
      // products that BoxOnAGrid forms, so ends of both kinds of prism can share a plane exactly.
      for (QORMathPoint2D& p : outline)
        p = {std::round((p.x + x) * 1000) / 1000, std::round((p.y + y) * 1000) / 1000};
      return Prism(outline, 0, 0.1 * UniformInt(random, 3, 4));
    };
    const Soup a = prism(), b = prism();
    ASSERT_TRUE(IsRight(GetParam(), a, b, {.sameShape = false})) << i;
  }
}

TEST_P(EachRoad, PlanesThatDifferInTheLastBit) {
  for (int i = 0; i < Cases(100); ++i) {
    Random random(i);
    const Soup a = BoxOnAGrid(random, 0.1);
    Soup b = BoxOnAGrid(random, 0.1);
    // Each axis gets one target for the whole box. The coordinates lie between 0 and 0.4, so the
    // target 1 raises them by one bit and the target 0 lowers them. Equal coordinates stay equal,
    // which keeps the sides flat: 0.2 becomes 0.20000000000000004 at all four corners of a side.
    const auto nudge = [&random] { return std::array{0.0, 1.0}[UniformInt(random, 0, 1)]; };
    const QORMathPoint towards{nudge(), nudge(), nudge()};
    const auto next = [](double value, double target) {
      // Zero has to stay: its neighbour towards 1 is the smallest denormal number, not a value
      // that differs by an ordinary rounding error.
      return value == 0 ? 0 : std::nextafter(value, target);
    };
    for (QORMathPoint& p : b.points) p = {next(p.x, towards.x), next(p.y, towards.y), next(p.z, towards.z)};
    ASSERT_TRUE(IsRight(GetParam(), a, b, {.sameShape = false})) << i;
  }
}

TEST_P(EachRoad, BumpyBodiesAtAnyScaleAndPlace) {
  for (int i = 0; i < Cases(24); ++i) {
    Random random(i);
    // The scale is 2^-20, 1 or 2^20 in turn. Powers of two change only the exponent, so scaling
    // adds no rounding of its own. As 3 and 4 have no common divisor, twelve cases in a row meet
    // each scale both near and far.
    const double scale = std::ldexp(1.0, 20 * (i % 3 - 1));
    const bool isFar = i % 4 == 3;
    const auto placed = [&](Soup soup) {
      // The shift comes before the scale, so a far body lies equally far away in relation to its
      // size at each scale.
      for (QORMathPoint& p : soup.points) p = (p + QORMathVector(1e4, -2e4, 3e4) * isFar) * scale;
      return soup;
    };
    const Soup a = placed(RandomPolyhedron(random, 3)), b = placed(RandomPolyhedron(random, 4));
    // Near 3e4 neighbouring doubles are about 3.6e-12 apart, so a far body cannot be held to 1e-11
    // as a near one is.
    ASSERT_TRUE(IsRight(GetParam(), a, b, {.precision = isFar ? 1e-9 : 1e-11})) << i;
  }
}

/// Nearly all of these touch, overlap in slanted planes and cross in corners.
TEST(BodyBoolean, TetrahedraOnAGrid) {
  for (int i = 0; i < Cases(150); ++i) {
    Random random(i);
    const auto tetrahedron = [&] {
      for (;;) {
        QORMathPoint p[4];
        for (QORMathPoint& corner : p)
          for (double* coordinate : {&corner.x, &corner.y, &corner.z}) *coordinate = UniformInt(random, 0, 3);
        const Soup soup = Tetrahedron(p[0], p[1], p[2], p[3]);
        // Six times the volume is a whole number for corners on the grid, so the smallest volume
        // that is not zero is 1/6. The bound 0.1 thus rejects just the flat ones, and rounding
        // cannot tip the choice.
        if (std::abs(Volume(soup)) > 0.1) return Volume(soup) > 0 ? soup : Reversed(soup);
      }
    };
    const Soup a = tetrahedron(), b = tetrahedron();
    ASSERT_TRUE(IsRight(Road::Exact, a, b)) << i;
    ASSERT_TRUE(IsRight(Road::Operator, a, b, {.precision = 1e-6, .sameShape = false})) << i;
  }
}

/// Here the passes need not end. A retry on the grid is right only up to the grid's step.
TEST(BodyBoolean, FacesThatNearlyCoincide) {
  for (int i = 0; i < Cases(26); ++i) {
    Random random(i);
    const QORMathTransformation tilt = RandomMotion(random);
    const Soup a = i % 2 ? Moved(BoxOnAGrid(random), tilt) : RandomHull(random, 12);
    // Odd cases move two grid boxes by the same tilt, so planes they shared now agree only up to
    // rounding. Even cases turn a hull against itself by 1e-3, 1e-4 and so on down to 1e-15; the
    // 13 angles take 26 cases to go through.
    const Soup b = i % 2 ? Moved(BoxOnAGrid(random), tilt) : Turned(a, std::pow(10, -3 - i / 2 % 13));
    ASSERT_TRUE(IsRight(Road::Exact, a, b, {.sameShape = false})) << i;
    ASSERT_TRUE(IsRight(Road::Operator, a, b, {.precision = 1e-6, .sameShape = false})) << i;
  }
}

/// A place is inside an operand that encloses it at least once.
TEST(BodyBoolean, OperandsThatCrossThemselves) {
  for (int i = 0; i < Cases(20); ++i) {
    Random random(i);
    const auto part = [&] { return i % 2 ? BoxOnAGrid(random) : Moved(Cube(-1, 1), RandomMotion(random)); };
    // The two parts are put together without being united, so where they overlap a place is
    // enclosed twice. It has to count as inside just like a place enclosed once.
    const Soup a = Together({part(), part()}), b = Together({part(), part()});
    const BodyPtr first = MakeBody(a), second = MakeBody(b);
    for (const Road road : {Road::Exact, Road::Operator}) {
      BooleanRun run(road, *first, *second);
      for (const Operation operation : AllOperations)
        ASSERT_TRUE(IsResultOf(*run(operation), operation, a, b, {.precision = 1e-6, .sameShape = false}))
            << i << ' ' << GetName(road) << ' ' << operation;
    }
  }
}

/// The lowest corner of one shell lies in the other, and the second operand touches neither.
TEST(BodyBoolean, AShellThatBeginsInAnotherIsNotLost) {
  // The corner (1, 1, 1) of the second cube lies inside the first, so a test of that point alone
  // would take the whole shell for an inner one.
  EXPECT_TRUE(IsRight(Road::Operator, Together({Cube(0, 2), Cube(1, 3)}), Cube(5, 6)));
}

/// Cubes of one face each are set into a block of one face and taken out again, so that faces come to touch
/// each other and themselves along edges and in corners. Every other chain has all later rules for cells
/// switched on.
TEST_P(EachRoad, CellsOfAGrid) {
  // At least two chains run, however few cases are asked for, so both the even and the odd kind
  // are tried.
  for (int chain = 0; chain < std::max(2, Cases(10)); ++chain) {
    Random random(chain);
    QORPolyBodyBooleanOptions options;
    if (chain % 2) options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
    const Road road = chain % 2 ? Road::Exact : GetParam();
    const Soup block = Cube(0, 3);
    // The list holds a zero for each triangle, which puts all sides of the block into face 0.
    BodyPtr body = MakeBody(block, std::vector<int>(block.triangles.size()), true);
    for (int step = 0; step < 15; ++step) {
      const QORMathPoint low{1.0 * UniformInt(random, 0, 2), 1.0 * UniformInt(random, 0, 2),
                             1.0 * UniformInt(random, 0, 2)};
      const Soup cell = Shuffled(Box(low, low + QORMathVector(1, 1, 1)), random);
      // Three cells are taken out for each one put in. Cells may repeat, so a step may also remove
      // what is already gone or add what is still there.
      const Operation operation = step % 4 == 3 ? Union : Subtraction;
      const BodyPtr next = BooleanRun(road, *body, *MakeBody(cell), options)(operation);
      // Each step is judged against the body it started from, not against the first block, so a
      // failure points to the step that caused it.
      ASSERT_TRUE(IsResultOf(*next, operation, Welded(ToSoup(*body)), cell)) << chain << ' ' << step;
      body = next;
    }
  }
}

/// Two prisms that share an edge and belong to one face, joined by a plate, are cut to length.
TEST(BodyBoolean, AFaceThatTouchesItselfIsSplitThere) {
  // The towers meet only along the line x = 1, y = 1 above the plate, where four walls share one
  // edge.
  const Soup towers =
      Together({Box({0, 0, 0}, {1, 1, 4}), Box({1, 1, 0}, {2, 2, 4}), Box({-1, -1, -1}, {3, 3, 1})});
  // The three boxes overlap or touch. Uniting them with an empty mesh resolves that and leaves one
  // surface to build the body from.
  const BodyPtr joined =
      QORPolyExactBoolean3D().Run(Union, *MakeMesh(towers), nullptr, *MakeMesh({}), nullptr);
  const Soup soup = Welded(ToSoup(*joined)), saw = Box({-5, -5, 3}, {5, 5, 5});
  const BodyPtr body = MakeBody(soup, std::vector<int>(soup.triangles.size()), true), tool = MakeSolid(saw);
  for (const Road road : {Road::Passes, Road::Exact, Road::WithoutOverlay}) {
    const BodyPtr result = BooleanRun(road, *body, *tool)(Subtraction);
    EXPECT_TRUE(IsResultOf(*result, Subtraction, soup, saw)) << GetName(road);
    for (const QORPolyFace* face : result->GetFaces()) {
      // The set starts anew for each face and holds directed sides. Where four walls meet in one
      // edge, two triangles run along it in each direction. If one face kept all four, a direction
      // would appear twice and the insertion would fail.
      std::set<std::pair<int, int>> bars;
      for (const auto& [a, b, c] : ToSoup(*face->GetMesh()).triangles)
        EXPECT_TRUE(bars.emplace(a, b).second && bars.emplace(b, c).second && bars.emplace(c, a).second)
            << GetName(road);
    }
  }
}

/// Each result, with all its cells, is the next operand.
TEST_P(EachRoad, ChainsOfFifty) {
  for (int chain = 0; chain < std::max(2, Cases(2)); ++chain) {
    Random random(chain);
    // Even chains carve a ball with bumpy tools at random places, and odd chains cut a block with
    // boxes on its own grid. The tools of the odd chains lie within 0 to 4, so that body never
    // outgrows the block.
    const bool onAGrid = chain % 2;
    BodyPtr body = MakeSolid(onAGrid ? Cube(0, 4) : Sphere({0, 0, 0}, 1, 4));
    for (int step = 0; step < std::min(50, Cases(200)); ++step) {
      Soup tool =
          onAGrid ? BoxOnAGrid(random)
                  : Moved(RandomPolyhedron(random, 2), QORMathTransformation::Scaling(0.4, {1, 0.2, 0.6}));
      if (!onAGrid) tool = Moved(tool, RandomMotion(random));
      const Operation operation = step % 2 ? Union : Subtraction;
      const BodyPtr next = BooleanRun(GetParam(), *body, *MakeSolid(tool))(operation);
      // The operand is read back from the body before this step, so rounding from earlier steps is
      // part of the input and does not add up in the comparison.
      ASSERT_TRUE(IsResultOf(*next, operation, Welded(ToSoup(*body)), tool)) << chain << ' ' << step;
      body = next;
    }
  }
}

}  // namespace
