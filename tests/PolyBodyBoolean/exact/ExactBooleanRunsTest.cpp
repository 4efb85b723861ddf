// The ways to call the operator, and what each does to the caller's mesh.
#include <gtest/gtest.h>

#include <cfenv>
#include <thread>
#include <tuple>

#include "Bodies.h"
#include "Measures.h"
#include "QORMathBox.h"
#include "QORPolyExactBoolean3D.h"
#include "QORPolyMeshTriangleMultiplicityLayer.h"
#include "QORTolerance.h"

namespace {

using test::Soup;
using Operation = QORPolyBoolean::BooleanOperation;
using Multiplicities = QORPolyMeshTriangleMultiplicityLayer;
using BodyPtr = zul::SharedPtr<QORPolyBody>;

// Runs the exact boolean operator on small solids whose resulting volumes, areas or triangle
// numbers can be worked out by hand. Soups, plain lists of points and triangles, become meshes, go
// through one of the Run forms or the envelope computation, and come back as soups to be measured.
// Operands come either as two meshes or as one mesh whose multiplicity layer says how often each
// triangle counts for the first and the second operand. The later tests look at what a run leaves
// behind: numbers, multiplicities, knowledge kept on operands, and untouched data after a failure.
constexpr Operation Union = QORPolyBoolean::eBooleanUnion, Subtraction = QORPolyBoolean::eBooleanSubtraction;

Soup Cube(double low, double high) { return test::Box({low, low, low}, {high, high, high}); }
// A missing body gives NAN, which fails every EXPECT_NEAR, so a failed run cannot pass for an
// empty result, whose volume is 0.
double VolumeOf(const BodyPtr& body) { return body ? test::Volume(test::ToSoup(*body)) : NAN; }

// The null positions leave both operands where they stand. Each call makes its own meshes, so
// nothing found in one run reaches the next.
BodyPtr Combine(Operation operation, const Soup& a, const Soup& b) {
  return QORPolyExactBoolean3D().Run(operation, *test::MakeMesh(a), nullptr, *test::MakeMesh(b), nullptr);
}

/// Both in one mesh, told apart by its layer.
auto MakeBoth(const Soup& a, const Soup& b) {
  // The triangles of a must come first and keep their order, because the loop below tells the
  // operands apart by number alone.
  const auto mesh = test::MakeMesh(test::Together({a, b}));
  const auto layer = Multiplicities::New(*mesh);
  // Mesh numbers start at 1. With 12 triangles in a, numbers 1 to 12 get (1, 0) and those from 13
  // on get (0, 1).
  for (int t = 1; t <= mesh->GetNbTriangles(); ++t) {
    const bool isFirst = t <= static_cast<int>(a.triangles.size());
    layer->Set(t, isFirst, !isFirst);
  }
  return mesh;
}

TEST(ExactBooleanRuns, MirrorsOfAnyScaleAreSeen) {
  // The determinant is the cube of the scale: -1e-330 underflows to zero and -1e330 lies beyond
  // the range of doubles, so its plain value cannot tell a mirror at these scales.
  for (const double scale : {-1e-110, -1.0, -1e110}) {
    const QORMathTransformation position(QORMath3x3Matrix({scale, 0, 0}, {0, scale, 0}, {0, 0, scale}), {});
    const BodyPtr body = QORPolyExactBoolean3D().Run(Union, *test::MakeMesh(Cube(0, 1)), &position,
                                                     *test::MakeMesh(Cube(0.5, 1.5)), &position);
    ASSERT_TRUE(body);
    Soup soup = test::ToSoup(*body);
    // The factor is positive, so it undoes the size but keeps the orientation. A result left
    // inside out would show as -1.875. Without this step the volume itself would underflow or
    // overflow.
    for (QORMathPoint& point : soup.points) point = point * (-1 / scale);
    EXPECT_NEAR(test::Volume(soup), 1.875, 1e-12) << scale;
  }
}

TEST(ExactBooleanRuns, WindingNumbersThatCouldOverflowAreRefused) {
  const auto mesh = MakeBoth(Cube(0, 1), Cube(0.5, 1.5));
  // Both cubes have 12 triangles. Where they overlap, a place would be enclosed 2 * 2^30 = 2^31
  // times, one more than an int can hold.
  for (int t = 1; t <= 24; ++t) Multiplicities::Find(*mesh)->Set(t, 1 << 30, 0);
  BodyPtr body;
  EXPECT_EQ(QORPolyExactBoolean3D().Run(Union, *mesh, &body), E_INVALIDARG);
}

TEST(ExactBooleanRuns, AllFormsGiveTheSameVolumes) {
  // The volumes stand in the order of the operation values 1 to 4: union, intersection,
  // subtraction, symmetric difference. For the first case the common cube has 0.5^3 = 0.125, which
  // gives 2 - 0.125, 0.125, 1 - 0.125 and 2 - 0.25. In the last case a cube and its reversed copy
  // cancel out, so the first operand acts as if it were empty.
  const struct {
    Soup a, b;
    double volumes[4];
  } cases[] = {{Cube(0, 1), Cube(0.5, 1.5), {1.875, 0.125, 0.875, 1.75}},
               {Cube(0, 1), Cube(0, 1), {1, 1, 0, 0}},
               {Cube(0, 1), Cube(1, 2), {2, 0, 1, 2}},
               {Cube(0, 1), {}, {1, 0, 1, 1}},
               {{}, {}, {0, 0, 0, 0}},
               {test::Together({Cube(0, 1), test::Reversed(Cube(0, 1))}), Cube(0, 2), {8, 0, 0, 8}}};
  QORPolyExactBoolean3D boolean;
  for (const auto& [a, b, volumes] : cases)
    for (int value = 1; value <= 4; ++value) {
      const auto operation = static_cast<Operation>(value);
      // New meshes for each operation, since the in-place forms overwrite the ones they are given.
      const auto first = test::MakeMesh(a), second = test::MakeMesh(b), both = MakeBoth(a, b);
      BodyPtr inPlace, ofOneMesh, afterCutting;
      // The first operand is also the mesh that receives the result, and a body is asked for as
      // well.
      EXPECT_EQ(boolean.Run(operation, *first, nullptr, *second, nullptr, *first, &inPlace), S_OK);
      EXPECT_EQ(boolean.Run(operation, *both, &ofOneMesh), S_OK);
      const auto cut = MakeBoth(a, b);
      // Cutting alone needs no body. The multiplicities have to survive it, or the run on the next
      // line would have no operands to tell apart.
      EXPECT_EQ(boolean.Run(QORPolyBoolean::eBooleanNone, *cut, nullptr), S_OK);
      EXPECT_EQ(boolean.Run(operation, *cut, &afterCutting), S_OK);
      for (const BodyPtr& body : {Combine(operation, a, b), inPlace, ofOneMesh, afterCutting})
        EXPECT_NEAR(VolumeOf(body), volumes[value - 1], 1e-14) << value;
    }
}

TEST(ExactBooleanRuns, ShellsThatAreInsideOutAreTurnedUnlessTheCallerGivesMultiplicities) {
  // Both b and the small cube beside are inside out. The small cube, of volume 0.5^3 = 0.125,
  // touches neither a nor b, so it tests that each shell is turned on its own and not the operand
  // as a whole.
  const Soup a = Cube(0, 1), b = test::Reversed(Cube(0.5, 1.5)), beside = test::Reversed(Cube(2, 2.5));
  // With multiplicities given, b encloses its inside -1 times. Union, intersection and symmetric
  // difference take that as outside and give 1, 0 and 1, while subtraction still takes the common
  // 0.125 away. The last array says how often the lump counts in each operation.
  const double sound[4] = {1.875, 0.125, 0.875, 1.75}, asGiven[4] = {1, 0, 0.875, 1},
               ofLump[4] = {1, 0, 1, 1};
  for (int value = 1; value <= 4; ++value) {
    const auto operation = static_cast<Operation>(value);
    EXPECT_NEAR(VolumeOf(Combine(operation, a, b)), sound[value - 1], 1e-14) << value;
    // For the union this is 1.875 + 0.125 = 2; for the intersection the lump adds nothing, as b
    // does not reach it.
    EXPECT_NEAR(VolumeOf(Combine(operation, test::Together({a, beside}), b)),
                sound[value - 1] + 0.125 * ofLump[value - 1], 1e-14)
        << value;
    BodyPtr ofOneMesh;
    EXPECT_EQ(QORPolyExactBoolean3D().Run(operation, *MakeBoth(a, b), &ofOneMesh), S_OK);
    EXPECT_NEAR(VolumeOf(ofOneMesh), asGiven[value - 1], 1e-14) << value;
  }
}

TEST(ExactBooleanRuns, PositionsMayMirror) {
  const auto cube = test::MakeMesh(Cube(0, 1));
  // Mirrors through the point 0.75, so x becomes 1.5 - x and the cube from 0 to 1 lands on 0.5 to
  // 1.5. One mesh can therefore serve as both operands, overlapping in 0.125.
  const auto mirrored = QORMathTransformation::Scaling(-1, {0.75, 0.75, 0.75});
  QORPolyExactBoolean3D boolean;
  EXPECT_NEAR(VolumeOf(boolean.Run(Union, *cube, nullptr, *cube, &mirrored)), 1.875, 1e-14);
  EXPECT_NEAR(VolumeOf(boolean.Run(Subtraction, *cube, &mirrored, *cube, nullptr)), 0.875, 1e-14);
}

TEST(ExactBooleanRuns, RulesOfTheCaller) {
  // Replaces the operation by a test on the winding number of the first operand. The second number
  // is ignored, as every triangle below belongs to the first.
  struct Exactly : QORPolyExactBoolean3D::WindingRule {
    explicit Exactly(int count) : _count(count) {}
    bool IsInside(int first, int) override { return first == _count; }
    int _count;
  };
  // Enclosed once, twice, once, never and less than never, from the outside in.
  const Soup onion = test::Together({Cube(-5, 5), Cube(-4, 4), test::Reversed(Cube(-3, 3)),
                                     test::Reversed(Cube(-2, 2)), test::Reversed(Cube(-1, 1))});
  // The cubes have volumes 1000, 512, 216, 64 and 8. Count 1 holds in two separate layers, 488 and
  // 152, together 640. Count 0 also holds outside of everything, yet only the layer of 64 - 8 = 56
  // is expected: the unbounded outside never becomes part of the solid.
  for (const auto& [count, volume] :
       {std::pair{2, 512 - 216}, {1, 1000 - 512 + 216 - 64}, {0, 64 - 8}, {-1, 8}}) {
    BodyPtr body;
    Exactly rule(count);
    // The reversed cubes keep their orientation only because the multiplicities are given; turned
    // outwards, they would count up to 5.
    EXPECT_EQ(QORPolyExactBoolean3D().Run(rule, *MakeBoth(onion, {}), &body), S_OK);
    EXPECT_NEAR(VolumeOf(body), volume, 1e-12) << count;
  }
}

/// They keep their numbers and their vertices, also on a flat face next to the cut, and tell their operand.
TEST(ExactBooleanRuns, UntouchedTrianglesStay) {
  Soup block = test::Sphere({0, 0, 0}, 1, 8);
  // Pressing the cap down to z = 0.5 makes a flat top of many triangles in one plane, through
  // which the tool then enters.
  for (QORMathPoint& p : block.points) p.z = std::min(p.z, 0.5);
  const Soup tool = test::Box({0.01, 0.02, 0.25}, {0.33, 0.27, 2});
  const auto mesh = test::MakeMesh(block);
  ASSERT_EQ(QORPolyExactBoolean3D().Run(Subtraction, *mesh, nullptr, *test::MakeMesh(tool), nullptr, *mesh,
                                        nullptr),
            S_OK);

  std::vector<bool> isTouched(block.triangles.size());
  // Marks the triangles of the block that the tool meets; these may be cut and renumbered.
  for (const auto& [t, ofTool] : test::MeetingPairs(block, tool)) isTouched[t] = true;
  const QORMathBox around(tool.points[0], tool.points[6]);
  for (int t = 0; t < static_cast<int>(block.triangles.size()); ++t) {
    // A triangle that does not meet the tool lies wholly inside or wholly outside it, so one
    // corner decides. Those inside are removed and have nothing to compare.
    if (isTouched[t] || around.IsContaining(block.Corner(t, 0))) continue;
    int a = 0, b = 0, c = 0;
    ASSERT_EQ(mesh->GetTriangle(t + 1, a, b, c), S_OK);
    // The mesh counts vertices from 1, the soup from 0.
    EXPECT_EQ((std::array{a - 1, b - 1, c - 1}), block.triangles[t]);
  }
  // Runs to the highest number, not to the number of triangles: removed ones leave gaps, which the
  // failing call below skips.
  for (int t = 1; t <= mesh->GetMaxTriangleIndex(); ++t) {
    QORMathPoint a, b, c;
    if (FAILED(mesh->GetTrianglePoints(t, a, b, c))) continue;
    // Triangles of the flat top may also have corners on the tool, but all at z = 0.5. The walls
    // and floor that the tool leaves have at least one corner below that.
    const bool isOfTool = around.IsContaining(a) && std::min({a.z, b.z, c.z}) < 0.5;
    int first, second;
    ASSERT_EQ(Multiplicities::Find(*mesh)->Get(t, first, second), S_OK);
    // Subtraction turns the faces of the tool around to bound the hole, hence -1 and not 1.
    EXPECT_EQ(std::pair(first, second), isOfTool ? std::pair(0, -1) : std::pair(1, 0));
  }
}

/// Where faces of both operands lie on each other, the result has them once, with the multiplicities of both:
/// alike for faces that turn alike, opposite for a block that stands on the other.
TEST(ExactBooleanRuns, CoincidentFacesStayOnceAndTellBothOperands) {
  // First a block from 0.5 to 1, whose top lies on the top of the cube and faces the same way;
  // then one from 1 to 2, whose bottom lies there and faces down. Neither operation changes the
  // shape of the cube.
  for (const auto& [low, high, ofSecond] : {std::tuple{0.5, 1.0, 1}, {1.0, 2.0, -1}}) {
    const Operation operation = ofSecond > 0 ? Union : Subtraction;
    const auto mesh = test::MakeMesh(Cube(0, 1)),
               second = test::MakeMesh(test::Box({0, 0, low}, {1, 1, high}));
    ASSERT_EQ(QORPolyExactBoolean3D().Run(operation, *mesh, nullptr, *second, nullptr, *mesh, nullptr), S_OK);
    double area = 0;
    for (int t = 1; t <= mesh->GetMaxTriangleIndex(); ++t) {
      QORMathPoint a, b, c;
      // Leaves only triangles with all corners at z = 1 or above, which is the shared face.
      if (FAILED(mesh->GetTrianglePoints(t, a, b, c)) || std::min({a.z, b.z, c.z}) < 1) continue;
      int multiplicities[2];
      ASSERT_EQ(Multiplicities::Find(*mesh)->Get(t, multiplicities[0], multiplicities[1]), S_OK);
      EXPECT_EQ(multiplicities[0], 1);
      EXPECT_EQ(multiplicities[1], ofSecond);
      // A signed area: a face kept twice would add up to 2, and one facing down would give -1.
      area += ((b - a) ^ (c - a)).z / 2;
    }
    EXPECT_NEAR(area, 1, 1e-14) << ofSecond;
  }
}

/// Each triangle becomes four, `times` over.
Soup Refined(Soup soup, int times) {
  // Each round multiplies the triangles by four, so a box of 12 has 12 * 4^4 = 3072 after four
  // rounds, 512 on each side.
  for (; times > 0; --times) {
    Soup finer;
    for (int t = 0; t < static_cast<int>(soup.triangles.size()); ++t) {
      const int first = static_cast<int>(finer.points.size());
      for (int k = 0; k < 3; ++k) finer.points.push_back(soup.Corner(t, k));
      // Points 3, 4 and 5 are the middles of the edges 0-1, 1-2 and 2-0. The triangle across an
      // edge computes the same sum in the other order, which gives the same doubles, so no cracks
      // open although points are not shared.
      for (int k = 0; k < 3; ++k)
        finer.points.push_back(soup.Corner(t, k) * 0.5 + soup.Corner(t, (k + 1) % 3).ToVector() * 0.5);
      // Three triangles at the corners and one in the middle, all turning the same way as the one
      // they replace.
      for (const std::array<int, 3>& corners : {std::array{0, 3, 5}, {3, 1, 4}, {5, 4, 2}, {3, 4, 5}})
        finer.triangles.push_back({first + corners[0], first + corners[1], first + corners[2]});
    }
    soup = std::move(finer);
  }
  return soup;
}

/// Where faces of both operands lie on each other, the one with fewer triangles stays, whichever comes first.
TEST(ExactBooleanRuns, TheCoarserOfTwoCoincidentFacesStays) {
  // The fine box lies within the coarse one and shares only part of the plane z = 4 with it. The
  // union is therefore the coarse cube, of volume 64.
  const Soup coarse = Cube(0, 4), fine = Refined(test::Box({1, 1, 2}, {3, 3, 4}), 4);
  for (const bool isFineFirst : {false, true}) {
    const BodyPtr body = Combine(Union, isFineFirst ? fine : coarse, isFineFirst ? coarse : fine);
    EXPECT_NEAR(VolumeOf(body), 64, 1e-12);
    // The coarse cube has 12 triangles. Had the fine face stayed, its 512 would be there.
    EXPECT_LT(test::ToSoup(*body).triangles.size(), 20u) << isFineFirst;
    // The upper half sticks out, and its walls are as fine as before.
    const Soup tower = Refined(test::Box({1, 1, 4}, {3, 3, 6}), 4);
    const BodyPtr built = Combine(Union, isFineFirst ? tower : coarse, isFineFirst ? coarse : tower);
    EXPECT_NEAR(VolumeOf(built), 72, 1e-12);
    // The coarse top has to take up the many points at the foot of the tower, or the edges there
    // would not match.
    EXPECT_TRUE(test::IsManifold(test::ToSoup(*built)));
  }
}

/// A plate with a hundred triangles on top has fewer of them under each pad than that pad, though more in
/// all.
TEST(ExactBooleanRuns, EachPairOfCoincidentFacesKeepsTheCoarserOne) {
  // The top gets 2 * 4^4 = 512 triangles with legs of 2. Each pad top gets 2 * 4^3 = 128 on a
  // square of side 2, so a comparison of whole faces, 512 against 128, would choose the wrong one.
  const Soup plate = Refined(test::Box({0, 0, 0}, {32, 32, 1}), 4);
  std::vector<Soup> pads;
  for (int x = 1; x < 32; x += 4)
    for (int y = 1; y < 32; y += 4)
      pads.push_back(Refined(test::Box({x + 0.3, y + 0.3, -1}, {x + 2.3, y + 2.3, 1}), 3));
  const Soup allPads = test::Together(pads);
  for (const bool isPlateFirst : {false, true}) {
    const BodyPtr body = Combine(Union, isPlateFirst ? plate : allPads, isPlateFirst ? allPads : plate);
    const Soup soup = test::Welded(test::ToSoup(*body));
    EXPECT_TRUE(test::IsManifold(soup));
    // The upper half of each of the 64 pads lies in the plate; the lower half adds 2 * 2 * 1 = 4.
    EXPECT_NEAR(test::Volume(soup), 32 * 32 + 64 * 4, 1e-9);
    int nbOnTop = 0;
    for (std::size_t t = 0; t < soup.triangles.size(); ++t)
      nbOnTop += soup.Corner(t, 0).z == 1 && soup.Corner(t, 1).z == 1 && soup.Corner(t, 2).z == 1;
    // At most the plate's own number. Keeping the pad tops instead would bring 64 * 128 = 8192.
    EXPECT_LE(nbOnTop, 512) << isPlateFirst;
  }
}

/// A boolean leaves on its operands and on its result which triangles need not be searched again. Whatever
/// the caller does to such a mesh next, the following boolean has to come out as for one that nobody knows.
TEST(ExactBooleanRuns, WhatIsKnownOfAnOperandNeverShows) {
  test::Random random(12);
  const auto anywhere = [&] {
    return QORMathPoint{test::Uniform(random, -1, 1), test::Uniform(random, -1, 1),
                        test::Uniform(random, -1, 1)};
  };
  const auto add = [](QORPolyMeshImpl& mesh, const Soup& soup) {
    // Taken before any vertex is added, so that index 0 of the soup maps to the first new number.
    const int first = mesh.GetMaxVertexIndex() + 1;
    int number;
    for (const QORMathPoint& point : soup.points) mesh.AddVertex(point, number);
    for (const auto& [a, b, c] : soup.triangles) mesh.AddTriangle(first + a, first + b, first + c, number);
  };
  // So thin that nearly every change makes it cross itself.
  const Soup shell = test::Together({test::Sphere({}, 1, 4), test::Reversed(test::Sphere({}, 0.98, 4))});
  // What happens to the mesh between the two booleans, one kind per round in turn. None is the
  // plain case in which the knowledge still holds.
  enum Edit { None, MoveVertex, AddShell, Merge, Flip, RunInPlace, Place, NbEdits };
  for (int i = 0; i < test::Cases(70); ++i) {
    const auto tool =
        test::MakeMesh(test::Moved(test::Box({0, 0, 0}, {1, 2, 3}), test::RandomMotion(random)));
    const auto operand = test::MakeMesh(shell), result = test::MakeMesh({});
    ASSERT_EQ(QORPolyExactBoolean3D().Run(Union, *operand, nullptr, *tool, nullptr, *result, nullptr), S_OK);
    // Makes sure that the first boolean has left something on its operand; otherwise the
    // comparison below would test nothing.
    ASSERT_TRUE(operand->GetApartTriangles().Holds(1));

    for (const auto& known : {operand, result}) {
      const int edit = i % NbEdits;
      const QORMathTransformation position = test::RandomMotion(random);
      int corners[3];
      known->GetTriangle(test::UniformInt(random, 1, known->GetMaxTriangleIndex()), corners);
      if (edit == MoveVertex) known->SetVertexPosition(corners[0], anywhere());
      if (edit == AddShell) add(*known, test::Moved(test::Box({0, 0, 0}, {1, 1, 1}), position));
      if (edit == Merge) known->MergeVertices(corners[0], corners[1]);
      if (edit == Flip) known->FlipBar(corners[0], corners[1]);
      if (edit == RunInPlace) {
        const auto other = test::MakeMesh(test::Sphere(anywhere(), 1, 3));
        ASSERT_EQ(QORPolyExactBoolean3D().Run(Subtraction, *known, nullptr, *other, nullptr, *known, nullptr),
                  S_OK);
      }
      // Squeezes z by 1e-17 and adds 1. For the points of the shell, with z between -1 and 1, the
      // remainder is lost in rounding and all land on z = 1, so triangles that were apart now lie
      // on each other. The mesh itself is not edited, only placed.
      const QORMathTransformation flat(QORMath3x3Matrix({1, 0, 0}, {0, 1, 0}, {0, 0, 1e-17}), {0, 0, 1});
      const QORMathTransformation* const place = edit == Place ? &flat : nullptr;
      // Built anew from points and triangles alone, so it carries nothing over from the earlier
      // boolean.
      const auto unknown = test::MakeMesh(test::ToSoup(*known));
      const auto run = [&](const QORPolyMeshImpl& mesh) {
        const BodyPtr body = QORPolyExactBoolean3D().Run(Subtraction, mesh, place, *tool, nullptr);
        EXPECT_TRUE(body) << i;
        return body ? test::ToSoup(*body) : Soup();
      };
      const Soup expected = run(*unknown), found = run(*known);
      // Compares exactly, including the order of points and triangles, since the knowledge may
      // save work but must not change a single bit.
      ASSERT_TRUE(found.points == expected.points && found.triangles == expected.triangles)
          << i << ": " << found.triangles.size() << " for " << expected.triangles.size();
    }
  }
}

/// They all leave on it what they have found, while others read it.
TEST(ExactBooleanRuns, ManyThreadsShareAnOperand) {
  const auto operand = test::MakeMesh(test::Sphere({0, 0, 0}, 1, 16)),
             tool = test::MakeMesh(test::Box({0, 0, 0}, {2, 2, 2}));
  std::vector<Soup> results(8);
  std::vector<std::thread> threads;
  // Each thread writes to a soup of its own, and the vector does not grow meanwhile, so the
  // references stay valid. Only the two meshes are shared.
  for (Soup& result : results)
    threads.emplace_back([&] {
      for (int i = 0; i < 5; ++i)
        result = test::ToSoup(*QORPolyExactBoolean3D().Run(Subtraction, *operand, nullptr, *tool, nullptr));
    });
  // The results may be read only after all threads have ended.
  for (std::thread& thread : threads) thread.join();
  for (const Soup& result : results)
    EXPECT_TRUE(result.points == results[0].points && result.triangles == results[0].triangles);
}

TEST(ExactBooleanRuns, FailuresChangeNothing) {
  // Four operands that bound no solid: one with a triangle missing, one with a triangle turned
  // against its neighbours, one with a triangle twice, and a single triangle standing alone.
  Soup holed = Cube(0, 1), turned = holed, doubled = holed;
  holed.triangles.pop_back();
  std::swap(turned.triangles[3][0], turned.triangles[3][1]);
  doubled.triangles.push_back(doubled.triangles[5]);
  const Soup upright{{{5, 0, 0}, {6, 0, 0}, {5, 0, 1}}, {{0, 1, 2}}}, cube = Cube(0.5, 1.5);

  QORPolyExactBoolean3D boolean;
  // A body given in advance, so that the check at the end can tell whether a failing run has
  // touched the caller's pointer.
  const BodyPtr before = QORPolyBody::NewNative(true);
  BodyPtr body = before;
  const auto mesh = test::MakeMesh(cube), other = test::MakeMesh(Cube(0, 1));
  for (const Soup& open : {holed, turned, doubled, upright})
    EXPECT_EQ(boolean.Run(Union, *mesh, nullptr, *test::MakeMesh(open), nullptr, *mesh, &body), E_FAIL);
  // Values beyond the four operations fail here with a code, and on the next line, in the form
  // that returns a body, with a null pointer.
  EXPECT_EQ(boolean.Run(static_cast<Operation>(5), *mesh, nullptr, *other, nullptr, *mesh, &body), E_FAIL);
  EXPECT_FALSE(boolean.Run(static_cast<Operation>(7), *mesh, nullptr, *other, nullptr));
  EXPECT_EQ(boolean.Run(Union, *mesh, &body), E_FAIL);  // without multiplicities
  const auto larger = QORMathTransformation::Scaling(2, {0, 0, 0});
  // The mesh that receives the result may be the first operand only if that has no position, and,
  // as the next line shows, it may not be the second.
  EXPECT_EQ(boolean.Run(Union, *mesh, &larger, *other, nullptr, *mesh, &body), E_INVALIDARG);
  EXPECT_EQ(boolean.Run(Union, *other, nullptr, *mesh, nullptr, *mesh, &body), E_INVALIDARG);
  // Doubling 1e308 goes beyond the largest double, about 1.8e308, so the placed corners would be
  // infinite.
  EXPECT_EQ(boolean.Run(Union, *mesh, nullptr, *test::MakeMesh(Cube(0, 1e308)), &larger, *mesh, &body),
            E_INVALIDARG);
  // Comes last, because a frozen mesh refuses a result and would hide the reasons for the failures
  // above.
  mesh->Freeze();
  EXPECT_EQ(boolean.Run(Union, *mesh, nullptr, *other, nullptr, *mesh, &body), E_FAIL);

  EXPECT_EQ(body.get(), before.get());
  // Highest numbers and counts are both checked: no triangle was added, removed or renumbered, and
  // no layer was left behind.
  EXPECT_EQ(mesh->GetMaxVertexIndex(), 8);
  EXPECT_EQ(mesh->GetMaxTriangleIndex(), 12);
  EXPECT_EQ(mesh->GetNbTriangles(), 12);
  EXPECT_FALSE(Multiplicities::Find(*mesh));
}

TEST(ExactBooleanRuns, TheArrangementNeedsNeitherSolidsNorALayer) {
  Soup open = Cube(0, 1);
  open.triangles.pop_back();
  const Soup soup = test::Together({open, Cube(0.5, 1.5)});
  const auto mesh = test::MakeMesh(soup);
  ASSERT_EQ(QORPolyExactBoolean3D().Run(QORPolyBoolean::eBooleanNone, *mesh, nullptr), S_OK);
  // The mesh starts with 11 + 12 = 23 triangles, and cutting only divides them. The area stays
  // that of a cube without half a side, 5.5, plus 6.
  EXPECT_GT(mesh->GetNbTriangles(), 23);
  EXPECT_NEAR(test::Area(test::ToSoup(*mesh)), 11.5, 1e-14);
}

TEST(ExactBooleanRuns, SmallCoordinatesSnapOnlyWithATolerance) {
  const QORTolerance tolerance;
  const double epsilon = tolerance.GetLengthEpsilon();
  // One coordinate has exactly the size of epsilon, the other two are a little smaller, one on
  // each side of zero.
  const auto box = test::MakeMesh(test::Box({-epsilon, 0.9 * epsilon, -0.9 * epsilon}, {1, 1, 1}));
  const auto lowCorner = [&](const QORTolerance* given) {
    const Soup soup =
        test::ToSoup(*QORPolyExactBoolean3D(nullptr, given).Run(Union, *box, nullptr, *box, nullptr));
    QORMathBox around;
    for (const QORMathPoint& p : soup.points) around.AddInside(p);
    return around.GetLow();
  };
  // Only what is smaller than epsilon becomes zero; -epsilon itself stays. Without a tolerance all
  // three keep their exact values.
  EXPECT_EQ(lowCorner(&tolerance), QORMathPoint(-epsilon, 0, 0));
  EXPECT_EQ(lowCorner(nullptr), QORMathPoint(-epsilon, 0.9 * epsilon, -0.9 * epsilon));
}

TEST(ExactBooleanRuns, TheCallersRoundingModeDoesNotMatter) {
  test::Random random(1);
  const Soup a = test::RandomPolyhedron(random, 12), b = test::RandomPolyhedron(random, 12);
  const Soup nearest = test::ToSoup(*Combine(Union, a, b));
  std::fesetround(FE_UPWARD);
  const Soup upward = test::ToSoup(*Combine(Union, a, b));
  // The operator has to put back the mode of its caller, whatever it uses itself.
  EXPECT_EQ(std::fegetround(), FE_UPWARD);
  // Reset before anything else is computed, or later tests in this process would round upwards.
  std::fesetround(FE_TONEAREST);
  EXPECT_TRUE(upward.points == nearest.points && upward.triangles == nearest.triangles);
}

TEST(ExactBooleanRuns, Envelopes) {
  // The fin starts in the middle of the unit cube and leaves it, up to x = 3; the upright triangle
  // touches nothing. Neither encloses anything, so neither may add to an envelope.
  const Soup fin{{{0.5, 0.5, 0.5}, {3, 0.2, 0.7}, {3, 0.8, 0.1}}, {{0, 1, 2}}},
      upright{{{5, 0, 0}, {6, 0, 0}, {5, 0, 1}}, {{0, 1, 2}}};
  // Its flattest triangle at the lowest corner has the solid below it.
  const Soup leaning = test::Tetrahedron({0, 0, 0}, {100, 5, 50}, {100, 30, 50}, {100, 15, 5});
  Soup mixed = Cube(0, 1), holed = mixed;
  // Triangles that turn the wrong way do not matter to an envelope, whereas the missing one below
  // lets the outside in and leaves nothing.
  for (int t : {0, 3, 7}) std::swap(mixed.triangles[t][0], mixed.triangles[t][1]);
  holed.triangles.pop_back();
  // Cavities are filled, so a cube of side 3 with a hole counts 27, and solids that overlap become
  // one. The leaning tetrahedron has 112500 / 6 = 18750.
  const struct {
    Soup soup;
    double volume;
    int nbSolids;
  } cases[] = {{{}, 0, 0},
               {holed, 0, 0},
               {mixed, 1, 1},
               {leaning, 18750, 1},
               {test::Reversed(Cube(0, 1)), 1, 1},
               {test::Together({Cube(0, 1), test::Reversed(Cube(0, 1))}), 1, 1},
               {test::Together({Cube(0, 1), Cube(0.5, 1.5)}), 1.875, 1},
               {test::Together({Cube(0, 3), test::Reversed(Cube(1, 2))}), 27, 1},
               {test::Together({Cube(0, 1), fin, upright}), 1, 1},
               {test::Together({Cube(0, 1), fin, Cube(4, 6)}), 9, 2}};
  for (const auto& [soup, volume, nbSolids] : cases) {
    const auto mesh = test::MakeMesh(soup);
    const auto marks = QORPolyMeshTriangleMultiplicityLayer::New(*mesh);  // as an earlier boolean leaves them
    for (int t = 1; t <= mesh->GetMaxTriangleIndex(); ++t) ASSERT_EQ(marks->Set(t, -1, 0), S_OK);
    BodyPtr body;
    ASSERT_EQ(QORPolyExactBoolean3D().RunEnvelopComputation(*mesh, &body), S_OK);
    EXPECT_NEAR(VolumeOf(body), volume, 1e-10);
    EXPECT_EQ(body->GetNbVolumes(), nbSolids) << volume;
    const Soup envelope = test::ToSoup(*mesh);
    EXPECT_TRUE(test::IsManifold(envelope)) << volume;
    // The highest numbers equal the counts, so the envelope leaves no gaps in the numbering,
    // unlike a boolean in place.
    EXPECT_EQ(mesh->GetMaxTriangleIndex(), static_cast<int>(envelope.triangles.size()));
    EXPECT_EQ(mesh->GetMaxVertexIndex(), static_cast<int>(envelope.points.size()));
    // The union needs multiplicities that fit the envelope. With the old marks of -1, the solid
    // would count as outside and the volume would be 0.
    ASSERT_EQ(QORPolyExactBoolean3D().Run(Union, *mesh, &body), S_OK);
    EXPECT_NEAR(VolumeOf(body), volume, 1e-10);
  }
}

/// Parts in a housing: only those that get through its wall count, whatever lies inside and however it
/// touches.
TEST(ExactBooleanRuns, EnvelopesDoNotSeeWhatIsEnclosed) {
  const auto part = [](double x, double y, double z) { return test::Box({x, y, z}, {x + 1, y + 1, z + 1}); };
  Soup open = part(6, 6, 2);
  open.triangles.pop_back();
  // The first two parts overlap, the third shares a side plane with the second, the fourth touches
  // the wall at x = 10 from within, the fifth has a hole, and the ball lies free.
  const std::vector<Soup> inside{
      part(2, 2, 2), part(2.5, 2.5, 2.5),          part(3.5, 2.5, 2.5), part(9, 5, 5),
      open,          test::Sphere({6, 6, 6}, 2, 4)},
      outside{part(9.5, 1, 1), part(20, 0, 0)};
  std::vector<Soup> all{Cube(0, 10)};
  all.insert(all.end(), inside.begin(), inside.end());
  all.insert(all.end(), outside.begin(), outside.end());
  test::Random random(3);
  for (int i = 0; i < 5; ++i) {
    // The first round keeps the coordinates as they are, so that faces touch exactly; in the
    // others rounding disturbs these contacts.
    const QORMathTransformation turn = i == 0 ? QORMathTransformation() : test::RandomMotion(random);
    const auto mesh = test::MakeMesh(test::Moved(test::Together(all), turn));
    BodyPtr body;
    ASSERT_EQ(QORPolyExactBoolean3D().RunEnvelopComputation(*mesh, &body), S_OK);
    // The housing is 1000, the part through its wall sticks out by half, and the part at x = 20
    // stands apart as the second volume.
    EXPECT_NEAR(VolumeOf(body), 1000 + 0.5 + 1, 1e-9);
    EXPECT_EQ(body->GetNbVolumes(), 2);
    EXPECT_TRUE(test::IsManifold(test::ToSoup(*mesh)));
  }
}

}  // namespace
