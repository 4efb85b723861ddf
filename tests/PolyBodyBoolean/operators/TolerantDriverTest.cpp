// The tolerant boolean of level 0, which works from the curves along which its operands meet.
#include <gtest/gtest.h>

#include <map>
#include <numbers>
#include <set>

#include "BooleanJudge.h"
#include "LatticeBoxes.h"
#include "Origins.h"
#include "Overlays.h"
#include "PolyOverlayCoordinates.h"
#include "PolyOverlayCurves.h"
#include "PolyOverlaySideCheck.h"
#include "PolyOverlaySideSelection.h"
#include "PolyOverlayWindingState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyBoolean.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayBuilder.h"
#include "QORPolyBodySelfIntersector.h"
#include "QORPolyExactBoolean3D.h"
#include "QORPolyOverlayBooleanOperatorTol.h"
#include "QORPolyOverlayCombineOperator.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlaySplitterOperatorTol.h"
#include "QORPolySurfaceVertex.h"
#include "QORTolerance.h"

namespace {

using namespace test;

// Most offsets and error bounds below are multiples of this length. Tests that need a coarser
// overlay define their own Wide from it and set that on the options afterwards, so changing this
// value rescales them too.
constexpr double Tolerance = 1e-3;

// Returned by value, so that a test can override single settings. Some tests also turn the result
// into the options of an overlay builder, which then runs with the same tolerance.
QORPolyBodyBooleanOptions Tolerant() {
  QORPolyBodyBooleanOptions options;
  options.SetDoTolerant(true);
  options.SetOverlayingTolerance(Tolerance);
  return options;
}

// Takes the soup by value and moves just the points. The caller's soup stays as it is, and the
// triangles keep their order and indices, so face lists made for the original still fit.
Soup Shifted(Soup soup, const QORMathVector& shift) {
  for (QORMathPoint& p : soup.points) p = p + shift;
  return soup;
}

// The shift comes before the motion, so it is measured along the box's own axes. Two boxes made
// with the same motion therefore keep their relative position. The sides are found on the box
// before it is moved, which relies on the order of the triangles being kept.
BodyPtr MovedBox(const Soup& box, const QORMathVector& shift, const QORMathTransformation& motion) {
  return MakeBody(Moved(Shifted(box, shift), motion), SidesOfBox(box), true);
}

// An empty result is described by zeros in all three fields.
struct Expected {
  double volume, area;
  int shells;
};

// Volume alone would miss a skin that is left behind: a doubled unit square adds almost no volume
// but an area of 2, ten times the 0.2 allowed here. The shells are counted after welding. Solids
// that share an edge then count as one shell, while solids that share just a corner count as two,
// as the table of the first test shows.
void Expect(const BodyPtr& body, const Expected& expected) {
  EXPECT_TRUE(IsSound(*body));
  const Soup soup = Welded(ToSoup(*body));
  EXPECT_NEAR(Volume(soup), expected.volume, 100 * Tolerance);
  EXPECT_NEAR(Area(soup), expected.area, 200 * Tolerance);
  EXPECT_EQ(NbShells(soup), expected.shells);
}

// Each case puts a second box beside, on or into a cube of side 2, off by less than the tolerance
// except where a wide gap is wanted. The expected numbers are those of the boxes without the
// offset.
TEST(TolerantDriver, FacesWithinTheToleranceBecomeOne) {
  const Soup cube = Box({0, 0, 0}, {2, 2, 2});
  // Its length is sqrt(0.09 + 0.04 + 0.0225), about 0.39 tolerances. No coordinate is zero, so no
  // pair of walls that should become one coincides exactly.
  const QORMathVector hair = QORMathVector(0.3, 0.2, -0.15) * Tolerance;
  // For "corners" the common box is 1 by 0.8 by 0.6. Its volume is 0.48, so the union has 8 + 8 -
  // 0.48 = 15.52 and the difference 7.52. Its area is 3.76, so the union keeps 48 - 3.76 = 44.24.
  // For "narrow gap" two squares of area 4 vanish, which leaves 48 - 8 = 40.
  const struct {
    const char* name;
    Soup box;
    QORMathVector shift;
    Expected results[3];  // union, intersection, difference
  } cases[] = {
      {"narrow gap", Box({2, 0, 0}, {4, 2, 2}), hair, {{16, 40, 1}, {0, 0, 0}, {8, 24, 1}}},
      {"wide gap", Box({2, 0, 0}, {4, 2, 2}), {10 * Tolerance, 0, 0}, {{16, 48, 2}, {0, 0, 0}, {8, 24, 1}}},
      {"near copy", cube, hair, {{8, 24, 1}, {8, 24, 1}, {0, 0, 0}}},
      {"touching corners", Box({2, 2, 2}, {3, 3, 3}), {}, {{9, 30, 2}, {0, 0, 0}, {8, 24, 1}}},
      {"touching edges", Box({2, 2, 0}, {3, 3, 2}), {}, {{10, 34, 1}, {0, 0, 0}, {8, 24, 1}}},
      {"stud", Box({2, 0.5, 0.7}, {3, 1.5, 1.7}), hair, {{9, 28, 1}, {0, 0, 0}, {8, 24, 1}}},
      {"pocket", Box({1, 0.5, 0.7}, {2, 1.5, 1.7}), -hair, {{8, 24, 1}, {1, 6, 1}, {7, 28, 1}}},
      {"step", Box({1, 0, 1}, {3, 2, 2}), hair, {{10, 30, 1}, {2, 10, 1}, {6, 22, 1}}},
      {"corners",
       Box({1, 1.2, 1.4}, {3, 3.2, 3.4}),
       hair,
       {{15.52, 44.24, 1}, {0.48, 3.76, 1}, {7.52, 24, 1}}},
      {"cavity", Box({0.5, 0.5, 0.5}, {1.5, 1.5, 1.5}), hair, {{8, 24, 1}, {1, 6, 1}, {7, 30, 2}}},
  };
  Random random(1);
  // The first motion leaves the boxes parallel to the axes. The random one turns them, so that
  // planes which should coincide also differ by rounding.
  for (const QORMathTransformation& motion : {QORMathTransformation(), RandomMotion(random)})
    for (const auto& given : cases) {
      SCOPED_TRACE(given.name);
      const BodyPtr a = MovedBox(cube, {}, motion), b = MovedBox(given.box, given.shift, motion);
      // One run serves all three operations, so an operation that spoiled the state for the next
      // one would show here as well.
      BooleanRun run(Road::Passes, *a, *b, Tolerant());
      for (int i = 0; i < 3; ++i) Expect(run(AllOperations[i]), given.results[i]);
    }
}

/// Such an overlap must close at one vertex or along one edge. The tolerance object of the options may be
/// much finer than the tolerance for the overlay.
TEST(TolerantDriver, BoxesThatOverlapByAHairAtACornerOrAnEdgeDoNotCrossInTheirUnion) {
  // A copy with a name of its own, because its address is handed to the options below and must
  // stay valid through all cases.
  const QORTolerance fine = QORGetDefaultTolerance();
  const double tolerance = 10 * fine.GetResolution();
  // In the first case the boxes overlap at a corner by 0.33 by 0.14 by 0.19 tolerances. In the
  // second they overlap in z by 0.34 but stand 0.26 apart in y. In the third they overlap along an
  // edge, by 0.15 in x and 0.26 in z.
  const struct {
    Soup boxes[2];
    QORMathVector shift;  // in tolerances
  } cases[] = {
      {{Box({2, 2, 2}, {3, 3, 3}), Box({1, 0, 0}, {2, 2, 2})}, {0.33, 0.14, 0.19}},
      {{Box({0, 1, 1}, {2, 2, 2}), Box({0, 2, 2}, {2, 3, 3})}, {-0.2, 0.26, -0.34}},
      {{Box({2, 1, 2}, {3, 3, 3}), Box({0, 1, 1}, {2, 2, 2})}, {0.15, -0.36, 0.26}},
  };
  for (const auto& given : cases)
    for (const QORTolerance* object : {static_cast<const QORTolerance*>(nullptr), &fine}) {
      // The index of the case is the distance from the start of the array. This needs the loop
      // variable to be a reference, as a copy would have an unrelated address.
      SCOPED_TRACE(testing::Message()
                   << "case " << &given - cases << (object ? " with" : " without") << " a tolerance object");
      QORPolyBodyBooleanOptions options;
      options.SetGMTolerance(object);
      options.SetDoTolerant(true);
      options.SetOverlayingTolerance(tolerance);
      const BodyPtr a = MakeSolid(given.boxes[0]);
      // The shift is scaled by the tolerance of this test, not by the constant of the file.
      const BodyPtr b = MakeSolid(Shifted(given.boxes[1], given.shift * tolerance));
      const BodyPtr result = BooleanRun(Road::Operator, *a, *b, options)(Union);
      unsigned char crosses = 0;
      // The status tells whether the check ran, and the flag what it found. Both are tested, since
      // the flag starts at 0 and would look fine after a check that failed.
      EXPECT_EQ(QORPolyBodySelfIntersector(*result).Check(crosses), S_OK);
      EXPECT_FALSE(crosses);
      // The overlap is far below the bound, so the volumes simply add up, in the first case to 1 +
      // 4 = 5.
      EXPECT_NEAR(Volume(Welded(ToSoup(*result))), Volume(given.boxes[0]) + Volume(given.boxes[1]),
                  10 * tolerance);
    }
}

/// The tip of the spike is thinner than the tolerance where the corner of the box touches it. Its sides meet
/// there, and must leave neither a fin nor an edge of one face.
TEST(TolerantDriver, ASpikeBesideACornerLeavesNoFins) {
  const Soup cube = Box({0, 0, 0}, {2, 2, 2});
  // The tip is an offset from the corner (2, 2, 2) in tolerances, while the base is given in plain
  // coordinates.
  const struct {
    QORMathVector tip;  // from the corner of the cube, in tolerances
    QORMathPoint base[3];
  } cases[] = {
      {{-0.4, -0.1, 1.5}, {{2, 1, 1}, {4, 1, -2}, {1, 1, -1}}},
      {{0.2, 0.9, 1}, {{0, 1, 0}, {3, 1, 1}, {2, 1, -1}}},
      {{0, 0.9, 1.1}, {{1, 0, 1}, {4, 0, 0}, {3, 0, -2}}},
      {{-0.3, -0.5, 1.1}, {{3, 1, 0}, {4, 3, 0}, {0, 3, -2}}},
      {{0.1, -0.3, 1.7}, {{2, 2, -1}, {0, 0, 0}, {0, 1, -2}}},
      {{0.6, 0.6, 0.9}, {{0, 4, 0}, {0, 1, 1}, {1, 0, 0}}},
  };
  for (const auto& given : cases) {
    SCOPED_TRACE(testing::Message() << "case " << &given - cases);
    Soup spike = Tetrahedron(QORMathPoint(2, 2, 2) + given.tip * Tolerance, given.base[0], given.base[1],
                             given.base[2]);
    // The three base points come in no fixed order, so the tetrahedron may turn out inside out.
    // The sign of its volume tells, and reversing it makes the solid valid.
    if (Volume(spike) < 0) spike = Reversed(spike);
    // Each of the four triangles becomes a face of its own, so all edges of the spike are edges of
    // the body.
    const BodyPtr a = MakeBody(spike, {0, 1, 2, 3}, true), b = MakeSolid(cube);
    double volumes[3] = {};
    for (int i = 0; i < 3; ++i) {
      const BodyPtr result = BooleanRun(Road::Operator, *a, *b, Tolerant())(AllOperations[i]);
      EXPECT_TRUE(IsSound(*result));
      unsigned char meetsItself = 0;
      EXPECT_EQ(QORPolyBodySelfIntersector(*result).Check(meetsItself), S_OK);
      EXPECT_FALSE(meetsItself) << "operation " << i;
      volumes[i] = Volume(Welded(ToSoup(*result)));
    }
    // No reference result is needed. Union and intersection together must hold as much as both
    // solids, and intersection and difference as much as the spike, which is the first operand.
    // Parts that were lost or counted twice break one of the sums.
    EXPECT_NEAR(volumes[0] + volumes[1], Volume(spike) + Volume(cube), 20 * Tolerance);
    EXPECT_NEAR(volumes[1] + volumes[2], Volume(spike), 20 * Tolerance);
  }
}

/// Where their edges meet, corners move by up to the tolerance, so that the triangles beside them may fold.
TEST(TolerantDriver, APrismAndItsMovedCopyLeaveNothingThatCrossesItself) {
  // At 0.05 this is about a tenth of a side of the prism, which is 2 sin(15°), or 0.52 long.
  constexpr double Wide = 50 * Tolerance;
  QORPolyBodyBooleanOptions options = Tolerant();
  options.SetOverlayingTolerance(Wide);
  const Soup prism = Prism(RegularPolygon(12, 1), 0, 1);
  Random random(1);
  // The sideways shift is at most sqrt(2), less than the width of the prism, so the copies always
  // overlap. The shift along the axis reaches two tolerances either way. The ends are therefore
  // flush in some runs and clearly apart in others.
  for (int run = 0; run < 30; ++run) {
    const Soup copy =
        Shifted(prism, {Uniform(random, 0, 1), Uniform(random, 0, 1), Uniform(random, -2 * Wide, 2 * Wide)});
    const BodyPtr a = MakeSolid(prism), b = MakeSolid(copy);
    for (const Operation operation : AllOperations) {
      SCOPED_TRACE(testing::Message() << "run " << run << ", operation " << operation);
      const BodyPtr result = BooleanRun(Road::Operator, *a, *b, options)(operation);
      // Just self-crossing is judged here, not volume, as corners may move by as much as Wide.
      unsigned char crosses = 0;
      EXPECT_EQ(QORPolyBodySelfIntersector(*result).Check(crosses), S_OK);
      EXPECT_FALSE(crosses);
    }
  }
}

/// Turned, the studs and the plate cross by rounding where they touch.
TEST(TolerantDriver, APlateWithStudsAsSolidsOfTheirOwnMeetsItsMovedCopy) {
  // The plate is 20 by 10 by 2. The studs have radius 1.5, stand on its top at z = 2 and are
  // centred at x = 3, 7.5, 12 and 16.5. With 4.5 between the centres they do not touch each other.
  std::vector<Soup> solids = {Box({0, 0, 0}, {20, 10, 2})};
  for (int i = 0; i < 4; ++i)
    solids.push_back(Shifted(Prism(RegularPolygon(24, 1.5), 2, 3), {3 + 4.5 * i, 5, 0}));
  // The solids are put together without a boolean, so the plate keeps its whole top below the
  // studs and each stud keeps its bottom.
  const Soup part = Together(solids);
  Random random(1);
  for (int run = 0; run < 2; ++run) {
    const QORMathTransformation motion = RandomMotion(random);
    // The copy is shifted along the plate before the common motion. Its top, bottom and long sides
    // thus stay in the planes of the first part, up to rounding.
    const BodyPtr a = MakeSolid(Moved(part, motion)),
                  b = MakeSolid(Moved(Shifted(part, {0.37, 0, 0}), motion));
    std::map<Operation, double> volumes;
    for (const Operation operation : AllOperations)
      volumes[operation] = Volume(ToSoup(*BooleanRun(Road::Operator, *a, *b, Tolerant())(operation)));
    using enum QORPolyBoolean::BooleanOperation;
    // The bound is a thousandth of the tolerance. A single wall of unit area that moved by one
    // tolerance would change the volume by 1e-3 and fail. The sums hold without knowing the single
    // volumes.
    EXPECT_NEAR(volumes[eBooleanUnion] + volumes[eBooleanIntersection], 2 * Volume(part), 1e-6) << run;
    EXPECT_NEAR(volumes[eBooleanSubtraction] + volumes[eBooleanIntersection], Volume(part), 1e-6) << run;
  }
}

// One shell of the second body coincides with the first body or a shell of it, while another
// stands elsewhere. A decision made for the coinciding shell must not be carried over to its
// neighbour.
TEST(TolerantDriver, ShellsThatShareAFaceAreDecidedAboutOneByOne) {
  using Cells = std::set<LatticePoint>;
  // In the last case the cells (2, 1, 2) and (2, 0, 2) belong to different bodies and share a
  // square. The union has three cells but two shells, with an area of 6 + 10 = 16. The difference
  // keeps (2, 1, 2) whole.
  const struct {
    const char* name;
    Cells first, second;
    Expected results[3];  // union, intersection, difference
  } cases[] = {
      {"copy and one above it", {{0, 0, 0}}, {{0, 0, 0}, {0, 0, 2}}, {{2, 12, 2}, {1, 6, 1}, {0, 0, 0}}},
      {"copy and one aside", {{0, 0, 0}}, {{0, 0, 0}, {2, 0, 2}}, {{2, 12, 2}, {1, 6, 1}, {0, 0, 0}}},
      {"copy and one that continues another",
       {{0, 0, 0}, {2, 1, 2}},
       {{0, 0, 0}, {2, 0, 2}},
       {{3, 16, 2}, {1, 6, 1}, {1, 6, 1}}},
  };
  // The cells must lie in a grid of three by three by three, so their coordinates run from 0 to 2.
  const auto make = [](const Cells& cells) {
    const Soup soup = LatticeSolid(3, [&](const LatticePoint& cell) { return cells.contains(cell); });
    return MakeBody(soup, FacesByDirection(soup), true);
  };
  for (const auto& given : cases) {
    SCOPED_TRACE(given.name);
    const BodyPtr a = make(given.first), b = make(given.second);
    BooleanRun run(Road::Operator, *a, *b, Tolerant());
    for (int i = 0; i < 3; ++i) Expect(run(AllOperations[i]), given.results[i]);
  }
}

/// Most of these solids touch themselves along edges, where four of their triangles meet. Each square is a
/// face.
TEST(TolerantDriver, SolidsMayBePinchedAlongEdges) {
  constexpr int Size = 3;
  Random random(4);
  const auto make = [](const std::set<LatticePoint>& cells) {
    return LatticeSolid(Size, [&](const LatticePoint& cell) { return cells.contains(cell); });
  };
  // The expected cells are worked out beside the operands, cell by cell, so the reference does not
  // depend on any boolean code.
  for (int i = 0; i < Cases(40); ++i) {
    SCOPED_TRACE(i);
    std::set<LatticePoint> operands[2], results[3];
    for (int cell = 0; cell < Size * Size * Size; ++cell) {
      // The running number is split into coordinates with x fastest. Cell 14 becomes (14 % 3, 14 /
      // 3 % 3, 14 / 9) = (2, 1, 1).
      const LatticePoint low{cell % Size, cell / Size % Size, cell / Size / Size};
      // A cell is in each operand with a chance of one third, independently. About one cell in
      // nine is then common, and five in nine are in the union.
      const bool isInFirst = UniformInt(random, 0, 2) == 0, isInSecond = UniformInt(random, 0, 2) == 0;
      if (isInFirst) operands[0].insert(low);
      if (isInSecond) operands[1].insert(low);
      if (isInFirst || isInSecond) results[0].insert(low);
      if (isInFirst && isInSecond) results[1].insert(low);
      if (isInFirst && !isInSecond) results[2].insert(low);
    }
    // Odd runs are turned. Together with the choice of faces below, four successive runs cover
    // each pairing of still or turned with squares or whole directions as faces.
    const QORMathTransformation motion = i % 2 == 0 ? QORMathTransformation() : RandomMotion(random);
    BodyPtr bodies[2];
    for (const int k : {0, 1}) {
      const Soup soup = make(operands[k]);
      std::vector<int> faces = FacesByDirection(soup);
      // Here two successive triangles form a face: triangles 6 and 7 both get face 3. This needs
      // the two halves of a square to follow each other in the soup.
      if (i % 4 < 2)
        for (std::size_t t = 0; t < faces.size(); ++t) faces[t] = static_cast<int>(t / 2);
      bodies[k] = MakeBody(Moved(soup, motion), faces, true);
    }
    BooleanRun run(Road::Operator, *bodies[0], *bodies[1], Tolerant());
    for (int k = 0; k < 3; ++k) {
      const Soup result = Welded(ToSoup(*run(AllOperations[k])));
      EXPECT_TRUE(IsClosed(result));
      EXPECT_NEAR(Volume(result), static_cast<double>(results[k].size()), 100 * Tolerance);
      // The area is compared with that of a lattice solid built from the expected cells, so walls
      // left between neighbouring cells would be noticed.
      EXPECT_NEAR(Area(result), Area(make(results[k])), 200 * Tolerance);
    }
  }
}

/// Bars with a single face each. Nothing bounds what they have in common.
/// Along the line where the shells touch, each of them cuts the slanted side of the tool, and the cuts cross
/// by rounding. Not every slope works.
TEST(TolerantDriver, ABodyWhoseShellsTouchCanBeCutAtASlant) {
  // A bar of 2 by 2 by 1 carries one of 1 by 2 by 1 beside it in z. Their volumes are 4 and 2,
  // which gives the 6 used below.
  const BodyPtr body = MakeBody(Welded(Together({Box({0, 0, 0}, {2, 2, 1}), Box({0, 0, 1}, {1, 2, 2})})));
  // On the body the height of the cut is greatest at x = 2, z = 1, where it is 1 + 4 * slope. For
  // 0.25 that is just 2, the top of the bars. A steeper cut would leave the body there, and the
  // formula for the volume below would no longer hold.
  for (const double slope : {0.05, 0.07, 0.125, 0.17, 0.2, 0.25}) {
    SCOPED_TRACE(slope);
    // Its lower side is the plane y = 1 + slope (2 x + z - 1).
    Soup tool = Box({-1, 1, -1}, {3, 4, 3});
    for (QORMathPoint& p : tool.points)
      if (p.y == 1) p.y += slope * (2 * p.x + p.z - 1);
    // The height is linear, so its mean is its value at the centre of a base. At (1, 0.5) and at
    // (0.5, 1.5) the term 2x + z - 1 is 1.5 alike, so one factor serves both bases. A slope of 0.2
    // gives 3 * 1.3 = 3.9.
    const double below = (2 + 1) * (1 + 1.5 * slope);  // the bases times the mean height
    const BodyPtr cutter = MakeBody(tool);
    BooleanRun cut(Road::Passes, *body, *cutter, Tolerant());
    // The tool covers what lies above the cut. The union is then the tool and the part below, the
    // intersection the rest of the 6, and the difference the part below.
    for (const auto& [operation, volume] :
         {std::pair(Union, Volume(tool) + below), {Intersection, 6 - below}, {Subtraction, below}}) {
      const Soup result = Welded(ToSoup(*cut(operation)));
      EXPECT_TRUE(IsClosed(result));
      EXPECT_NEAR(Volume(result), volume, 10 * Tolerance);
    }
  }
}

// All triangles of a body belong to one face here, so no edge of a face runs along the border of
// the common region. The request must then fail with E_FAIL instead of handing out a wrong body.
TEST(TolerantDriver, RefusesACommonRegionWithoutEdges) {
  const auto make = [](int begin, int end) {
    const Soup soup = LatticeBox({begin, 0, 0}, {end, 1, 1});
    // The list holds zeros, which puts all triangles into the same face.
    return MakeBody(soup, std::vector<int>(soup.triangles.size()), true);
  };
  // The sides of the boxes are flush in y and z. The first pair shares the part from x = 1 to 2,
  // the second just the wall at x = 1, and the third the whole smaller box. Each case lists the
  // operations that must be refused.
  const struct {
    const char* name;
    BodyPtr a, b;
    std::vector<Operation> operations;
  } cases[] = {
      {"common middle", make(0, 2), make(1, 3), {Union, Intersection, Subtraction}},
      {"common wall", make(0, 1), make(1, 2), {Union}},  // It would stay, without thickness.
      {"common end", make(0, 2), make(0, 1), {Subtraction}},
  };
  for (const auto& given : cases) {
    SCOPED_TRACE(given.name);
    BooleanRun run(Road::Passes, *given.a, *given.b, Tolerant());
    for (const Operation operation : given.operations) {
      BodyPtr result;
      EXPECT_EQ(run.GetResult(operation, result), E_FAIL);
    }
  }
}

/// A prism that stands on the box with one half and sinks in with the other. Its ends are cut along the
/// plane of the box's top, so that no single triangle of theirs passes through that. With slivers, the
/// triangles above the cut do not even leave the plane by a tolerance.
TEST(TolerantDriver, BesideFlushFacesASurfaceMayCrossAlongAnEdge) {
  Random random(3);
  for (const double sliver : {0.0, 0.5 * Tolerance}) {
    SCOPED_TRACE(sliver);
    // The outline runs counterclockwise. Its part below y = 0 measures 1 by 0.5 and its part above
    // 2 by 1. The box ends at y = 0, so the first part sinks in and the right half of the second
    // rests on the box.
    std::vector<QORMathPoint2D> rim{{-1, -0.5}, {0, -0.5}, {0, 0}, {1, 0}, {1, 1}, {-1, 1}, {-1, 0}};
    // The first two triangles fill the part below y = 0, the other two the part above except for a
    // gap at its left, which is closed below.
    std::vector<std::array<int, 3>> end{{0, 1, 2}, {0, 2, 6}, {2, 3, 4}, {2, 4, 5}};
    if (sliver == 0) {
      end.push_back({2, 5, 6});
    } else {
      // The new point takes index 6 and pushes (-1, 0) to index 7. The second triangle must follow
      // it there, while the other indices stay right because they are below 6. The triangle {2, 6,
      // 7} is the sliver, half a tolerance high.
      rim.insert(rim.begin() + 6, {-1, sliver});
      end[1] = {0, 2, 7};
      end.insert(end.end(), {{2, 5, 6}, {2, 6, 7}});
    }
    Soup prism;
    const int n = static_cast<int>(rim.size());
    for (const double z : {0.0, 1.0})
      for (const QORMathPoint2D& p : rim) prism.points.emplace_back(p.x, p.y, z);
    // The lower end takes its triangles in reverse order, so that it faces down while the upper
    // one faces up. The upper points are the lower ones plus n.
    for (const auto& [a, b, c] : end) {
      prism.triangles.push_back({a, c, b});
      prism.triangles.push_back({a + n, b + n, c + n});
    }
    // Each bar of the outline becomes two triangles, and the last bar leads back to point 0.
    for (int i = 0; i < n; ++i) {
      const int next = (i + 1) % n;
      prism.triangles.push_back({i, next, next + n});
      prism.triangles.push_back({i, next + n, i + n});
    }
    // The box has a volume of 12 and the prism 2.5, of which 0.5 lies in the box. This gives 14,
    // 0.5 and 2 for the three operations.
    for (const QORMathTransformation& motion : {QORMathTransformation(), RandomMotion(random)}) {
      const BodyPtr a = MakeSolid(Moved(prism, motion));
      const BodyPtr b = MovedBox(Box({-2, -1, -1}, {2, 0, 2}), {}, motion);
      BooleanRun run(Road::Passes, *a, *b, Tolerant());
      Expect(run(Union), {14, 44, 1});
      Expect(run(Intersection), {0.5, 4, 1});
      Expect(run(Subtraction), {2, 10, 1});
    }
  }
}

/// Nothing is selected yet, which is right for an intersection of solids that lie apart, and for no union.
TEST(TolerantDriver, ATriangleOnTheWrongSideIsNoticed) {
  // The gap between the two unit boxes is 1, a thousand tolerances, so nothing of one is near the
  // other.
  const BodyPtr a = MovedBox(Box({0, 0, 0}, {1, 1, 1}), {}, {});
  const BodyPtr b = MovedBox(Box({2, 0, 0}, {3, 1, 1}), {}, {});
  QORPolyBodyOverlayOptions options = Tolerant();
  options.SetDisableIterativeOverlay(true);
  QORPolyBodyOverlayBuilder builder(options, nullptr);
  // Any status that is not negative counts as success, so the overlay may report more than S_OK.
  ASSERT_GE(builder.Run(*a, nullptr, 0, *b, nullptr, 1, /*postProcess=*/false), 0);
  PolyOverlay::ResetWindingNumbers(*builder.GetOverlay(), -1);
  // A union of separate boxes needs the triangles of both, so each missing one is misplaced. For
  // the intersection an empty selection is the complete answer.
  EXPECT_TRUE(PolyOverlay::HasMisplacedTriangle(*builder.GetOverlay(), Union));
  EXPECT_FALSE(PolyOverlay::HasMisplacedTriangle(*builder.GetOverlay(), Intersection));
}

TEST(TolerantDriver, AVertexWithoutEdgesIsTiedToTheFaceBelowIt) {
  // The tip hovers 0.3 tolerances above the top of the box, and the other three corners are at
  // least 3 above it. The tip is the one place where the bodies meet.
  const BodyPtr spike = MakeBody(Tetrahedron({1, 1, 4 + 0.3 * Tolerance}, {3, 1, 7}, {1, 3, 7}, {1, 1, 8}));
  const BodyPtr box = MovedBox(Box({0, 0, 0}, {4, 4, 4}), {}, {});
  QORPolyFace* const face = spike->GetFace(1);
  // The body is made without a list of faces, so the tip is at first just a point of the mesh. It
  // is turned into a vertex here, as the first corner given to the tetrahedron.
  const auto tip =
      zul::SharedPtr<QORPolySurfaceVertex>::Attach(QORPolySurfaceVertex::New(face->GetSurface(), 1));
  ASSERT_TRUE(spike->MakeFaceVertex(face, tip.get()));
  QORPolyBodyOverlayOptions options = Tolerant();
  options.SetDisableIterativeOverlay(true);
  QORPolyBodyOverlayBuilder builder(options, nullptr);
  ASSERT_GE(builder.Run(*spike, nullptr, 0, *box, nullptr, 1, /*postProcess=*/false), 0);
  ASSERT_EQ(builder.GetOverlay()->GetNbPoints(), 1u);
  const QORPolyOverlayPoint* const point = *builder.GetOverlay()->Points().begin();
  // The spike is operand 0 and supports the point with its vertex. The box is operand 1 and
  // supports it with the inside of a face, as the tip stands over (1, 1), away from the border.
  EXPECT_TRUE(point->GetSupport(0)->cell->AsVertex() && point->GetSupport(1)->cell->AsFace());
}

TEST(TolerantDriver, AnOperationCanRunForAnObserverAlone) {
  // It keeps the volume of the last result. It starts at -1, which tells an observer that was not
  // called from one that received no body, which gives 0.
  struct Viewer final : QORPolyBodyNaryObserver {
    void Result(QORPolyBody* body, const QORMathTransformation*) override {
      volume = body ? Volume(ToSoup(*body)) : 0;
    }
    double volume = -1;
  } viewer;
  const BodyPtr a = MovedBox(Box({0, 0, 0}, {4, 4, 4}), {}, {});
  const BodyPtr b = MovedBox(Box({1, 2, 3}, {5, 6, 7}), {}, {});
  const QORPolyOverlayBooleanOperatorTol subtraction(Subtraction, &viewer);
  const QORPolyOverlayCombineOperator intersection(/*mode=*/4, &viewer);
  // The operations share the viewer, and each run overwrites its volume. The value must therefore
  // be read before the next run, which the return at the end ensures.
  const auto run = [&](auto operation, QORPolyBodyOverlayOptions options) {
    options.SetDisableIterativeOverlay(true);
    QORPolyBodyOverlayBuilder builder(options, nullptr);
    EXPECT_GE(builder.Run(*a, nullptr, 0, *b, nullptr, 1, /*postProcess=*/false), 0);
    // Both pointers are null and the result reaches the viewer alone. The operation must still
    // report S_OK.
    EXPECT_EQ(operation.Run(*builder.GetOverlay(), nullptr, nullptr), S_OK);
    return viewer.volume;
  };
  // The common box is 3 by 2 by 1, so 6 of the 64 are common and 58 remain. The tolerant operation
  // gets a tolerant overlay, the other one an overlay with default options.
  EXPECT_NEAR(run(subtraction, Tolerant()), 58, 1e-9);
  EXPECT_NEAR(run(intersection, {}), 6, 1e-9);
}

/// The triangles are too small to be judged one by one with this tolerance.
TEST(TolerantDriver, ASkinBetweenTwoNearCopiesIsNoticed) {
  // The balls are 0.01 apart and the overlay works with 0.02, so the whole surface of one lies
  // within the tolerance of the other.
  const Soup ball = Sphere({0, 0, 0}, 1, 12);
  const BodyPtr a = MakeSolid(ball), b = MakeSolid(Shifted(ball, {10 * Tolerance, 0, 0}));
  QORPolyBodyOverlayOptions options = Tolerant();
  options.SetOverlayingTolerance(20 * Tolerance);
  options.SetDisableIterativeOverlay(true);
  QORPolyBodyOverlayBuilder builder(options, nullptr);
  ASSERT_GE(builder.Run(*a, nullptr, 0, *b, nullptr, 1, /*postProcess=*/false), 0);
  PolyOverlay::ResetWindingNumbers(*builder.GetOverlay(), -1);
  // Selects all triangles of one operand with the given orientation, on top of what was selected
  // before. The second call below adds to the first.
  const auto keep = [&](int operand, int orientation) {
    for (QORPolyOverlayFace* face : builder.GetOverlay()->GetOperand(operand)->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
        PolyOverlay::UpdateOtherOperandWN(face, triangle, orientation);
  };
  keep(0, 1);
  // One ball alone is a good union, as the other differs from it by less than the tolerance.
  EXPECT_FALSE(PolyOverlay::HasMisplacedTriangle(*builder.GetOverlay(), Union));
  // With the second ball turned inside out, the selection bounds a thin skin between the two. The
  // true difference is nothing but such a skin, so it must be rejected.
  keep(1, -1);
  EXPECT_TRUE(PolyOverlay::HasMisplacedTriangle(*builder.GetOverlay(), Subtraction));
}

/// Nothing is kept of two plates that lie in one place. No place in them is two tolerances from all surfaces.
TEST(TolerantDriver, AThinWallThatIsMissingIsNoticed) {
  // The middle of a plate is just 1.8 tolerances from its two large sides. A search for places at
  // least two tolerances deep would find none, yet the missing wall has to be noticed.
  const Soup plate = Box({0, 0, 0}, {1, 1, 3.6 * Tolerance});
  const BodyPtr a = MakeSolid(plate), b = MakeSolid(Shifted(plate, {0, 0, 0.2 * Tolerance}));
  QORPolyBodyOverlayOptions options = Tolerant();
  options.SetDisableIterativeOverlay(true);
  QORPolyBodyOverlayBuilder builder(options, nullptr);
  ASSERT_GE(builder.Run(*a, nullptr, 0, *b, nullptr, 1, /*postProcess=*/false), 0);
  PolyOverlay::ResetWindingNumbers(*builder.GetOverlay(), -1);
  // The plates share 3.4 of their 3.6 tolerances, so an empty intersection is wrong. The
  // difference is 0.2 tolerances thick, and there the empty answer is right.
  EXPECT_TRUE(PolyOverlay::HasMisplacedTriangle(*builder.GetOverlay(), Intersection));
  EXPECT_FALSE(PolyOverlay::HasMisplacedTriangle(*builder.GetOverlay(), Subtraction));
}

TEST(TolerantDriver, APointedBodyAndItsNearCopyAreNotTakenForASkin) {
  constexpr double Wide = 10 * Tolerance;
  // The first four points are the corners of a tetrahedron, and three more refine it. The near
  // copy is built from those four alone, so the two meshes differ while the shapes nearly agree.
  const Soup finer{{{-0.48, 0.5, 0.27},
                    {0.3, -0.52, -0.25},
                    {-0.05, 0.11, 0.72},
                    {0.48, -0.14, -0.34},
                    {0.07, 0.06, 0.48},
                    {0.07, -0.1, 0.39},
                    {0.38, -0.09, -0.14}},
                   {{1, 5, 0},
                    {5, 2, 0},
                    {2, 4, 0},
                    {4, 6, 0},
                    {6, 3, 0},
                    {3, 6, 1},
                    {6, 4, 1},
                    {2, 5, 4},
                    {5, 1, 4},
                    {1, 0, 3}}};
  const Soup body{{finer.points.begin(), finer.points.begin() + 4},
                  {{0, 1, 2}, {0, 2, 3}, {2, 1, 3}, {1, 0, 3}}};
  // The shift is about 0.06 of the tolerance that is used here.
  const BodyPtr a = MakeSolid(finer), b = MakeSolid(Shifted(body, QORMathVector(-0.02, -0.05, -0.02) * Wide));
  QORPolyBodyBooleanOptions options = Tolerant();
  options.SetOverlayingTolerance(Wide);
  BodyPtr both;
  // A refusal counts as an error here, unlike in the tests that go on after a failed GetResult.
  ASSERT_GE(BooleanRun(Road::Operator, *a, *b, options).GetResult(Union, both), 0);
  const Soup result = Welded(ToSoup(*both));
  EXPECT_TRUE(IsClosed(result));
  EXPECT_NEAR(Volume(result), Volume(body), Wide * Area(body) / 10);
}

/// The tool leaves walls that are thinner than the tolerance at the sides of the bar.
TEST(TolerantDriver, NoSkinIsLeftWhereTheToolIsFlush) {
  constexpr double Wide = 10 * Tolerance;
  const BodyPtr bar = MakeSolid(Box({2, 2, 0}, {3, 3, 3}));
  // The tool covers the bar from z = 1 to 2 but begins 0.0069 too far in x and ends 0.0085 too
  // early in y. Exact arithmetic would leave walls of that thickness, below the tolerance of 0.01.
  const BodyPtr tool =
      MakeSolid(Shifted(Box({2, 1, 1}, {3, 3, 2}), QORMathVector(0.6871, -0.8483, 0.7972) * Wide));
  QORPolyBodyBooleanOptions options = Tolerant();
  options.SetOverlayingTolerance(Wide);
  BodyPtr rest;
  // A refusal is accepted. Just a result that is handed out has to be right.
  if (FAILED(BooleanRun(Road::Operator, *bar, *tool, options).GetResult(Subtraction, rest))) return;
  // Two unit cubes should remain, each with an area of 6. A leftover wall of 1 by 1 would add
  // about 2, ten times the bound.
  EXPECT_NEAR(Area(Welded(ToSoup(*rest))), 12, 20 * Wide);
}

TEST(TolerantDriver, AToolThatWasAddedLeavesNoFinWhenItIsTakenAway) {
  Random random(2);
  const Soup cube = Box({-1, -1, -1}, {1, 1, 1});
  const BodyPtr c = MovedBox(cube, {}, {}), tool = MovedBox(cube, {}, RandomMotion(random));
  // Adding the tool and taking it away again leaves the cube without the tool. The exact
  // difference of the original two is therefore the reference.
  const Soup exact = Welded(ToSoup(*BooleanRun(Road::Exact, *c, *tool)(Subtraction)));
  // The union goes into the next operation as it is, with its corners already moved by the
  // tolerant overlay, while the tool is still the original.
  const BodyPtr sum = BooleanRun(Road::Passes, *c, *tool, Tolerant())(Union);
  const BodyPtr rest = BooleanRun(Road::Passes, *sum, *tool, Tolerant())(Subtraction);
  Expect(rest, {Volume(exact), Area(exact), NbShells(exact)});
}

/// Tools that come again meet their own traces, where rounding and slivers decide about many short segments.
TEST(TolerantDriver, TheSameToolsMayComeAgainAndAgain) {
  for (const int seed : {27, 37, 63}) {
    Random random(seed);
    // The soups stay beside the bodies, since the exact boolean below needs the tools as meshes.
    Soup soups[5];
    BodyPtr tools[5];
    for (int i = 0; i < 5; ++i) {
      soups[i] = Moved(Box({-1, -1, -1}, {1, 1, 1}), RandomMotion(random));
      tools[i] = MakeSolid(soups[i]);
    }
    // The body begins as tool 0, so a step may add or subtract the very solid it started from.
    BodyPtr body = tools[0];
    for (int step = 0; step < 25; ++step) {
      SCOPED_TRACE(testing::Message() << "seed " << seed << ", step " << step);
      const int tool = UniformInt(random, 0, 4);
      const Operation operation = UniformInt(random, 0, 1) ? Union : Subtraction;
      // The exact reference starts from the current body, not from an exact history. Errors of
      // earlier steps therefore do not add up in the comparison.
      const Soup before = Welded(ToSoup(*body));
      body = BooleanRun(Road::Operator, *body, *tools[tool], Tolerant())(operation);
      const Soup after = Welded(ToSoup(*body));
      EXPECT_TRUE(IsClosed(after));
      const auto exact =
          QORPolyExactBoolean3D().Run(operation, *MakeMesh(before), nullptr, *MakeMesh(soups[tool]), nullptr);
      ASSERT_TRUE(exact);
      // The bound is the volume that would change if the whole surface moved by one tolerance.
      EXPECT_NEAR(Volume(after), Volume(ToSoup(*exact)), Tolerance * Area(before));
    }
  }
}

TEST(TolerantDriver, PreprocessingBisectsLargeTrianglesAndKeepsTheShape) {
  // The top of the box at z = 0.13 cuts the ball a little below its middle, so a curve runs
  // through the large triangles there.
  const Soup box = Box({-3, -3, -3}, {3, 3, 0.13}), ball = Sphere({0.1, 0.2, 0}, 1, 8);
  const BodyPtr a = MakeBody(box, SidesOfBox(box), true), b = MakeSolid(ball);
  QORPolyBodyBooleanOptions options = Tolerant();
  // The shape is judged to 1e-6 below, so the tolerance is set ten times finer than that.
  options.SetOverlayingTolerance(1e-7);
  options.SetDisableIterativeOverlay(true);  // The passes, which a switch can turn on, do not preprocess.
  const BodyPtr plain = BooleanRun(Road::Passes, *a, *b, options)(Subtraction);
  options.SetDoPreprocessing(true);
  const BodyPtr refined = BooleanRun(Road::Passes, *a, *b, options)(Subtraction);
  EXPECT_TRUE(IsResultOf(*plain, Subtraction, box, ball, {1e-6}));
  EXPECT_TRUE(IsResultOf(*refined, Subtraction, box, ball, {1e-6}));
  // Without a clear gain in triangles the switch might have had no effect, and the comparison of
  // shapes alone would not show it.
  EXPECT_GT(ToSoup(*refined).triangles.size(), ToSoup(*plain).triangles.size() + 50);
}

TEST(TolerantDriver, PreprocessingBisectsBelowAStud) {
  const Soup box = Box({-3, -3, -3}, {3, 3, 0});
  const Soup stud = Shifted(Prism(RegularPolygon(24, 0.5), 0, 1), {0.3, 0.2, 0});
  std::vector<int> faces;
  for (std::size_t t = 0; t < stud.triangles.size(); ++t)
    faces.push_back(stud.Corner(t, 0).z + stud.Corner(t, 1).z + stud.Corner(t, 2).z < 0.5);
  const BodyPtr a = MakeBody(box, SidesOfBox(box), true), b = MakeBody(stud, faces, true);
  QORPolyBodyBooleanOptions options = Tolerant();
  options.SetDisableIterativeOverlay(true);
  const BodyPtr plain = BooleanRun(Road::Passes, *a, *b, options)(Union);
  options.SetDoPreprocessing(true);
  const BodyPtr refined = BooleanRun(Road::Passes, *a, *b, options)(Union);
  const double base = Volume(stud);  // It is 1 high.
  // The contact vanishes from both bodies, so the area of the base is subtracted twice. Since the
  // stud is 1 high, its volume equals that area.
  for (const BodyPtr& sum : {plain, refined})
    Expect(sum, {Volume(box) + Volume(stud), Area(box) + Area(stud) - 2 * base, 1});
  EXPECT_GT(ToSoup(*refined).triangles.size(), ToSoup(*plain).triangles.size() + 10);
}

// All triangles belong to face 0, so the lines of the mesh are not edges of the body.
BodyPtr FlatSheet(double size, int cells) {
  Random random(1);
  const Soup sheet = Sheet(size, size, cells, cells, 0, random);
  return MakeBody(sheet, std::vector<int>(sheet.triangles.size(), 0));
}

/// The curve of the cut has a gap at this triangle, as there is no plane in which to look for it. A surface
/// that is far larger than the solid then has no triangle that lies on the wrong side as a whole.
TEST(TolerantDriver, ASurfaceIsTrimmedByASolidWithATriangleWithoutArea) {
  Soup box = Box({-1, -1, -1}, {1, 1, 2});
  std::vector<int> sides = SidesOfBox(box);
  // A diagonal of an upright wall changes in z and in x or y as well. Upright edges fail the
  // second test, and the edges and diagonals of top and bottom fail the first.
  const auto isDiagonalOfWall = [&](int a, int b) {
    const QORMathVector way = box.points[b] - box.points[a];
    return way.z != 0 && (way.x != 0 || way.y != 0);
  };
  std::size_t t = 0;
  while (!isDiagonalOfWall(box.triangles[t][0], box.triangles[t][1])) ++t;
  // This copies the three indices. References would change when the triangle is overwritten and
  // could dangle when the list grows.
  const auto [a, b, c] = box.triangles[t];
  const int middle = static_cast<int>(box.points.size());
  box.points.push_back(box.points[a] + (box.points[b] - box.points[a]) * 0.5);
  // The triangle is split at the middle of its side from a to b. The neighbour still has that side
  // in one piece, so {a, b, middle} is put between them. It has no area, but keeps the surface
  // closed.
  box.triangles[t] = {a, middle, c};
  box.triangles.insert(box.triangles.end(), {{middle, b, c}, {a, b, middle}});
  // Both new triangles lie on the wall of the split one, and the list must keep one entry for each
  // triangle.
  sides.insert(sides.end(), 2, sides[t]);
  const BodyPtr solid = MakeBody(box, sides, true);
  // The sheet has an area of 18 * 18 = 324. The box cuts a square of 4 out of it, which leaves
  // 320.
  const BodyPtr sheet = MakeSheet({{{-9, -9, 0}, {9, -9, 0}, {9, 9, 0}, {-9, 9, 0}}, {{0, 1, 2}, {0, 2, 3}}});
  BooleanRun trim(Road::Operator, *sheet, *solid, Tolerant());
  EXPECT_NEAR(Area(ToSoup(*trim(Intersection))), 4, 10 * Tolerance);
  EXPECT_NEAR(Area(ToSoup(*trim(Subtraction))), 320, 10 * Tolerance);
}

TEST(TolerantDriver, ASurfaceIsTrimmedByASolidAndSplitsIt) {
  // One wall of the box misses the border of the sheet by a hair.
  const BodyPtr sheet = FlatSheet(4, 3);
  // The box covers x from 0 to 2 and y from 1 to 3 of the sheet, 4 of its 16. The shift moves one
  // wall 0.3 tolerances inward from the sheet's border, and no strip may remain there.
  const BodyPtr box = MovedBox(Box({0, 1, -1}, {2, 3, 3}), {0.3 * Tolerance, 0, 0}, {});
  BooleanRun trim(Road::Passes, *sheet, *box, Tolerant());
  EXPECT_NEAR(Area(ToSoup(*trim(Intersection))), 4, 10 * Tolerance);
  EXPECT_NEAR(Area(ToSoup(*trim(Subtraction))), 12, 10 * Tolerance);

  QORPolyBodyOverlayOptions options = Tolerant();
  options.SetDisableIterativeOverlay(true);
  QORPolyBodyOverlayBuilder builder(options, nullptr);
  // The operands change places: the box is now the body to be split, and the sheet is the tool.
  ASSERT_GE(builder.Run(*box, nullptr, 0, *sheet, nullptr, 1, /*postProcess=*/false), 0);
  const QORPolyOverlaySplitterOperatorTol splitter(0, false);
  ASSERT_GE(splitter.Run(*builder.GetOverlay(), false, nullptr), 0);
  // Both parts come from one overlay. The sheet at z = 0 cuts the box, which reaches from -1 to 3,
  // into parts 1 and 3 high on a base of 4. This gives the volumes 4 and 12.
  for (const int side : {PolyOverlay::BehindTool, PolyOverlay::BeforeTool}) {
    QORPolyBody* part = nullptr;
    ASSERT_EQ(splitter.BuildResult(*builder.GetOverlay(), nullptr, side, part, nullptr, nullptr), S_OK);
    Expect(BodyPtr::Attach(part), side == PolyOverlay::BehindTool ? Expected{4, 16, 1} : Expected{12, 32, 1});
  }
}

TEST(TolerantDriver, ASurfaceThatRestsOnASolidStaysWhole) {
  // The solids rise a hair above the middle of the surface, where that has a vertex.
  constexpr double Top = 0.03 * Tolerance;
  // The middle of the sheet is a vertex of its mesh, just where the solids touch it.
  const Soup flat = {{{-2, -2, 0}, {2, -2, 0}, {2, 2, 0}, {-2, 2, 0}, {0, 0, 0}},
                     {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}}};
  const Soup pyramid = {{{-1, -1, -1}, {1, -1, -1}, {1, 1, -1}, {-1, 1, -1}, {0, 0, Top}},
                        {{0, 2, 1}, {0, 3, 2}, {0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}}};
  // Exchanging x and z mirrors the prism and turns it inside out, so it is reversed when its
  // volume is negative. The axis then lies at height Top - 1, and the radius of 1 reaches up to
  // Top.
  const auto rod = [&](int corners) {  // along x
    Soup soup = Prism(RegularPolygon(corners, 1), -3, 3);
    for (QORMathPoint& p : soup.points) p = {p.z, p.y, Top - 1 + p.x};
    return Volume(soup) < 0 ? Reversed(soup) : soup;
  };
  Random random(11);
  for (const Soup& solid : {pyramid, rod(4), rod(48)})
    for (int run = 0; run < 40; ++run) {
      const QORMathTransformation motion = RandomMotion(random);
      // The solid turns about the upright line through the middle of the sheet. Its highest point
      // keeps its height while it meets the triangles of the sheet at ever new angles. The motion
      // that follows is common to both.
      const QORMathTransformation turn(Uniform(random, 0, 3), QORMathLine({0, 0, 0}, QORMathVector(0, 0, 1)));
      const BodyPtr sheet = MakeBody(Moved(flat, motion), std::vector<int>(flat.triangles.size(), 0));
      const BodyPtr below = MakeBody(Moved(Moved(solid, turn), motion));
      BooleanRun trim(Road::Passes, *sheet, *below, Tolerant());
      EXPECT_NEAR(Area(ToSoup(*trim(Intersection))), 0, 10 * Tolerance) << run;
      EXPECT_NEAR(Area(ToSoup(*trim(Subtraction))), 16, 10 * Tolerance) << run;
    }
}

/// A post that stands on the plane z = -2 and reaches up to the given triangles.
Soup PostBelow(const Soup& top) {
  // Needs triangles of one orientation. Two neighbours then pass their common bar in opposite
  // directions.
  std::map<std::pair<int, int>, bool> isBorder;  // by the ends of the bar
  for (const auto& corners : top.triangles)
    for (int k = 0; k < 3; ++k) isBorder[{corners[k], corners[(k + 1) % 3]}] = true;
  Soup post = top;
  const int nb = static_cast<int>(top.points.size());
  for (const QORMathPoint& p : top.points) post.points.emplace_back(p.x, p.y, -2);
  // The lower copies have their indices raised by nb and their order reversed, so that they face
  // down.
  for (const auto& [a, b, c] : top.triangles) post.triangles.push_back({a + nb, c + nb, b + nb});
  for (const auto& [bar, unused] : isBorder) {
    const auto [a, b] = bar;
    // A bar that also occurs the other way round lies between two triangles and gets no wall. With
    // the triangles {0, 1, 2} and {0, 2, 3}, the bars 2-0 and 0-2 cancel, and walls remain below
    // 0-1, 1-2, 2-3 and 3-0.
    if (isBorder.contains({b, a})) continue;
    post.triangles.push_back({a, a + nb, b + nb});
    post.triangles.push_back({a, b + nb, b});
  }
  return post;
}

/// It leaves the side of the box by two to three tolerances only, above on one half and below on the other.
TEST(TolerantDriver, ASurfaceMaySlopeSlightlyAcrossASideOfASolid) {
  constexpr double Wide = 10 * Tolerance;
  QORPolyBodyBooleanOptions options = Tolerant();
  options.SetOverlayingTolerance(Wide);
  const BodyPtr sheet = MakeSheet({{{-2, -2, 0}, {2, -2, 0}, {2, 2, 0}, {-2, 2, 0}}, {{0, 1, 2}, {0, 2, 3}}});
  for (const double slope : {0.8, 1.0})
    for (const double turn : {0.3, 0.6, 1.0}) {
      SCOPED_TRACE(testing::Message() << "slope " << slope << ", turn " << turn);
      // The top is tilted about the line x = 0.5. The angle is so small that it equals the rise
      // for each unit of length: with slope 1, the solid's top leaves the sheet by one tolerance
      // after one unit.
      const Soup sloping =
          Moved(Box({-3, -3, -2}, {3, 3, 0}),
                QORMathTransformation(slope * Wide, QORMathLine({0.5, 0, 0}, QORMathVector(0, 1, 0))));
      // The second turn, about the upright axis, makes the line of the cut run aslant to the edges
      // and the diagonal of the sheet.
      const BodyPtr solid = MakeBody(
          Moved(sloping, QORMathTransformation(turn, QORMathLine({0, 0, 0}, QORMathVector(0, 0, 1)))));
      // Each call makes a run of its own. The area must be near half the sheet's 16, while the
      // exact place of the curve is left open, as so flat a crossing allows it to wander.
      const auto getArea = [&](Operation operation) {
        return Area(ToSoup(*BooleanRun(Road::Operator, *sheet, *solid, options)(operation)));
      };
      // The curve lies half a unit beside the middle, and may move by a tolerance up or down the slope.
      EXPECT_NEAR(getArea(Intersection), 8, 4 * (0.5 + 1 / slope));
      // Where the curve ends, the border of the sheet may move by a hair.
      EXPECT_NEAR(getArea(Intersection) + getArea(Subtraction), 16, 0.01 * Wide);
    }
}

/// The box ends up to four tolerances above the one half of the sheet, and below the other.
TEST(TolerantDriver, ASurfaceThatSinksSlowlyIntoASolidIsCut) {
  Random random(0);
  const BodyPtr sheet =
      MakeSheet(Moved(Sheet(4, 4, 4, 4, 0, random), QORMathTransformation(QORMathVector(-2, -2, 0))));
  const QORPolyBodyBooleanOptions options = Tolerant();
  for (const double slope : {1.3, 1.6}) {
    // The top rises towards negative x. At x = -2 it is 2.5 units from the axis of the tilt, so a
    // slope of 1.6 lifts it by four tolerances. The solid covers the sheet for x below 0.5, which
    // is 2.5 * 4 = 10.
    const BodyPtr solid = MakeBody(
        Moved(Box({-3, -3, -2}, {3, 3, 0}),
              QORMathTransformation(slope * Tolerance, QORMathLine({0.5, 0, 0}, QORMathVector(0, 1, 0)))));
    // The options are passed by address, so they are kept in a variable that outlives this object.
    QORPolyBodyBoolean boolean(&options);
    ASSERT_EQ(boolean.Run(*sheet, nullptr, *solid, nullptr), S_OK);
    QORPolyBody* common = nullptr;
    ASSERT_EQ(boolean.GetResult(common, nullptr, Intersection), S_OK);
    // The curve may move by a tolerance up or down the slope.
    EXPECT_NEAR(Area(ToSoup(*BodyPtr::Attach(common))), 10, 4 / slope);
  }
}

TEST(TolerantDriver, ASurfaceMayRestOnAPostThatFitsIt) {
  Random random(7);
  constexpr int Cells = 4;
  for (int run = 0; run < 40; ++run) {
    const Soup sheet = Sheet(4, 4, Cells, Cells, 0.3, random);
    // The top of the post is a part of the surface up to a hair.
    Soup top{sheet.points, {}};
    // Each point moves by at most 0.4 tolerances, independently, so the post touches the surface
    // at some points, sinks in at others and stays below it elsewhere.
    for (QORMathPoint& p : top.points) p.z += Uniform(random, -0.4, 0.4) * Tolerance;
    // The last column is drawn from the first one on, so at least one column is chosen, and the
    // post may also cover the whole sheet.
    const int first = UniformInt(random, 0, Cells - 1), last = UniformInt(random, first, Cells - 1);
    for (std::size_t t = 0; t < sheet.triangles.size(); ++t)
      if (const int column = static_cast<int>(t) / 2 % Cells; column >= first && column <= last)
        top.triangles.push_back(sheet.triangles[t]);
    const QORMathTransformation motion = RandomMotion(random);
    const BodyPtr surface = MakeBody(Moved(sheet, motion), std::vector<int>(sheet.triangles.size(), 0));
    // The post gets no list of faces, unlike the surface, whose triangles all belong to face 0.
    const BodyPtr post = MakeBody(Moved(Welded(PostBelow(top)), motion));
    BooleanRun trim(Road::Operator, *surface, *post, Tolerant());
    const double inside = Area(ToSoup(*trim(Intersection))), outside = Area(ToSoup(*trim(Subtraction)));
    // However the curve runs, the two parts must make up the sheet. The common part has just an
    // upper bound, the area of the top of the post.
    EXPECT_NEAR(inside + outside, Area(sheet), 0.01) << run;
    EXPECT_LE(inside, Area(top) + 0.01) << run;
  }
}

/// The copy is one to four tolerances away. The curves may then tell nonsense about the sides, and hardly any
/// triangle is far enough from the other body to show it.
TEST(TolerantDriver, ABodyAndItsNearCopyAreRefusedRatherThanCombinedWrongly) {
  constexpr double Wide = 10 * Tolerance;
  const auto turned = [](const Soup& body, double angle) {
    return Moved(body, QORMathTransformation(angle, QORMathLine({0, 0, 0}, QORMathVector(1, 2, 3))));
  };
  // The shift is in plain units here, not in tolerances. The first one is about 0.031 long, three
  // times the tolerance of 0.01.
  const struct {
    Soup body;
    QORMathVector shift, turn;
  } cases[] = {
      {turned(Torus({0, 0, 0}, 0.5, 0.18, 8, 5), 55.6), {-0.009, 0.014, 0.026}, {0.006, -0.008, -0.002}},
      {turned(Torus({0, 0, 0}, 0.5, 0.1, 7, 5), 275.3), {-0.017, 0.019, 0.021}, {-0.002, -0.002, -0.001}},
      {turned(Torus({0, 0, 0}, 0.5, 0.19, 8, 5), 304.8), {0.009, 0.033, 0.01}, {0.001, 0.006, 0}},
      {Prism({{0, 0}, {0.612, 0}, {0.612, 0.039}, {0.039, 0.039}, {0.039, 0.947}, {0, 0.947}}, 0, 0.882),
       {0.0077, 0.0163, -0.0079},
       {0.0108, 0.0163, -0.0023}},
  };
  QORPolyBodyBooleanOptions options = Tolerant();
  options.SetOverlayingTolerance(Wide);
  for (const auto& [body, shift, turn] : cases) {
    // The vector gives both parts of a rotation: its direction is the axis and its length the
    // angle. The copy is turned about the origin first and shifted after that.
    const Soup copy =
        Shifted(Moved(body, QORMathTransformation(turn.Norm(), QORMathLine({0, 0, 0}, turn))), shift);
    const BodyPtr a = MakeSolid(body), b = MakeSolid(copy);
    // The exact intersection gives all three references, as union and difference follow from it
    // and the volumes of the bodies.
    const double common = Volume(ToSoup(*QORPolyExactBoolean3D().Run(Intersection, *MakeMesh(body), nullptr,
                                                                     *MakeMesh(copy), nullptr))),
                 volumes[] = {Volume(body) + Volume(copy) - common, common, Volume(body) - common};
    for (int i = 0; i < 3; ++i) {
      BodyPtr result;
      // Refusing is a valid answer for such a pair. The test then goes on with the next operation.
      if (FAILED(BooleanRun(Road::Operator, *a, *b, options).GetResult(AllOperations[i], result))) continue;
      EXPECT_NEAR(Volume(Welded(ToSoup(*result))), volumes[i], Wide * Area(body))
          << body.points.size() << " points, operation " << i;
    }
  }
}

/// The far corner of the small box is just beyond the tolerance from that of the large one, while the edges
/// that lead there are within it.
TEST(TolerantDriver, ACornerMayLieJustBeyondTheToleranceWhereItsEdgesDoNot) {
  // The corner is off by sqrt(0.195² + 0.75² + 0.79²), about 1.11 tolerances, although no single
  // coordinate is off by a whole one.
  const Soup large = Box({0, 0, 0}, {3, 3, 3}),
             small = Shifted(Box({2, 2, 2}, {3, 3, 3}), QORMathVector(0.195, 0.75, 0.79) * Tolerance);
  // The small box counts as part of the large one, so the union keeps 27 and the difference 27 - 1
  // = 26.
  const double volumes[] = {27, 1, 26};
  for (int i = 0; i < 3; ++i) {
    const BodyPtr result =
        BooleanRun(Road::Operator, *MakeSolid(large), *MakeSolid(small), Tolerant())(AllOperations[i]);
    EXPECT_TRUE(IsSound(*result));
    unsigned char meetsItself = 0;
    EXPECT_EQ(QORPolyBodySelfIntersector(*result).Check(meetsItself), S_OK);
    EXPECT_FALSE(meetsItself) << "operation " << i;
    EXPECT_NEAR(Volume(Welded(ToSoup(*result))), volumes[i], 10 * Tolerance);
  }
}

/// The walls are three to five tolerances thick, so that no place in them is far from all surfaces.
TEST(TolerantDriver, NearCopiesOfThinWallsAreRefusedRatherThanCombinedWrongly) {
  constexpr double Wide = 10 * Tolerance;
  // Thickness and shift are in tolerances. Width, height and the turn are in plain units.
  const struct {
    double thickness, width, height;
    QORMathVector shift, turn;
    Operation operation;
  } cases[] = {
      {4.5, 0.7, 0.7, {0.6, 2.5, -1.5}, {-0.012, 0.001, 0.014}, Union},
      {4.2, 0.3, 0.3, {0.3, -2.3, -2.3}, {0.03, 0.005, -0.01}, Union},
      {3, 0.7, 0.8, {-0.7, 2.9, 2.7}, {-0.021, -0.002, 0.002}, Union},
      {3, 0.7, 0.8, {-0.7, 2.9, 2.7}, {-0.021, -0.002, 0.002}, Intersection},
  };
  QORPolyBodyBooleanOptions options = Tolerant();
  options.SetOverlayingTolerance(Wide);
  for (const auto& [thickness, width, height, shift, turn, operation] : cases) {
    SCOPED_TRACE(testing::Message() << "thickness " << thickness << ", operation " << operation);
    const double wall = thickness * Wide;
    // The profile is an angle with two legs of the same thickness. The one that is sampled below
    // runs along x.
    const Soup angle = Prism({{0, 0}, {width, 0}, {width, wall}, {wall, wall}, {wall, height}, {0, height}},
                             0, 0.5),
               copy = Shifted(Moved(angle, QORMathTransformation(turn.Norm(), QORMathLine({0, 0, 0}, turn))),
                              shift * Wide);
    BodyPtr result;
    if (FAILED(BooleanRun(Road::Operator, *MakeSolid(angle), *MakeSolid(copy), options)
                   .GetResult(operation, result)))
      continue;
    const Soup soup = Welded(ToSoup(*result));
    // Places along the middle of one leg are tested one by one. A lost or doubled wall this thin
    // would hardly stand out in the total volume.
    int nbPlaces = 0, nbWrong = 0;
    // The places keep away from the other leg and from the ends. For a thickness of 3 there are
    // about 21 in x and 15 in z, so about 30 of them may be wrong.
    for (double x = 2 * wall; x < width - wall; x += wall)
      for (double z = wall; z < 0.5 - wall; z += wall) {
        const QORMathPoint place(x, wall / 2, z);
        const double depth = WindingNumber(copy, place);
        // Each place lies inside the first body, so it always belongs to the union. It belongs to
        // the intersection just if the copy contains it too.
        const bool isInside = operation == Union || depth > 0.5;
        ++nbPlaces;
        // The winding number should be 1 inside and 0 outside. A doubled wall gives 2 and counts
        // as wrong like a missing one. An empty result counts as 0 everywhere.
        nbWrong += std::fabs((soup.triangles.empty() ? 0 : WindingNumber(soup, place)) - isInside) > 0.5;
      }
    EXPECT_LE(nbWrong, nbPlaces / 10);
  }
}

/// An edge of the first tetrahedron lies in a side of the second one, beside an edge of that which is hardly
/// longer than the tolerance. The lines of the two edges differ by rounding only, and cross anywhere.
TEST(TolerantDriver, ACornerIsNotDrawnToAShortEdgeThatPointsAtIt) {
  // The coordinates must keep all their digits, since the case depends on lines that differ by
  // rounding. The short edge joins the first two points of the second solid and is about 1.4
  // tolerances long.
  const Soup a{{{0.52650624982347416, 0.0065647241299884923, 0.84064762980565422},
                {0, 0.9, 0.1},
                {0.2, 0.8, 1.2},
                {1.0621058282680822, 1.0797589338671574, 0.53195102843947561}},
               {{0, 2, 1}, {0, 1, 3}, {1, 2, 3}, {2, 0, 3}}},
      b{{{1.03639340516794, 1.02975799921353, 0.54748451114820651},
         {1.0425056312536412, 1.0420052187928064, 0.54396168645719933},
         {1.0056728038098746, -0.032165780911010688, 0.095219749878998838},
         {2.2, 0.5, 0.4}},
        {{0, 1, 2}, {2, 1, 3}, {1, 0, 3}, {0, 2, 3}}};
  QORPolyBodyBooleanOptions options = Tolerant();
  options.SetOverlayingTolerance(10 * Tolerance);
  const BodyPtr both = BooleanRun(Road::Operator, *MakeSolid(a), *MakeSolid(b), options)(Union);
  const Soup result = Welded(ToSoup(*both));
  EXPECT_TRUE(IsClosed(result));
  // This place has to be covered exactly once. A closed surface alone would not show that a part
  // was left out or covered twice.
  EXPECT_NEAR(WindingNumber(result, {0.953, 1.0222, 0.5671}), 1, 1e-3);
}

/// A corner of each tetrahedron lies in the other one, little deeper than the tolerance and in the sharp
/// angle between two sides. One of these sides lies on the other solid where it begins, and enters it farther
/// on.
TEST(TolerantDriver, ACurveGoesOnBesideFacesThatLieOnEachOther) {
  constexpr double Wide = 10 * Tolerance;
  const Soup a{{{0.68, -0.8, 0.48}, {0.4, -0.5, 1.1}, {1.1, 0.5, -0.2}, {1.012, -0.171, 0.87}},
               {{0, 1, 2}, {0, 2, 3}, {1, 0, 3}, {3, 2, 1}}},
      b{{{0.79, -0.29, 0.945}, {2.3, -0.4, 1.1}, {1.72, 0.23, 0.58}, {1.75, -0.06, 0.22}},
        {{0, 1, 2}, {1, 0, 3}, {0, 2, 3}, {2, 1, 3}}};
  QORPolyBodyBooleanOptions options = Tolerant();
  options.SetOverlayingTolerance(Wide);
  const BodyPtr both = BooleanRun(Road::Operator, *MakeSolid(a), *MakeSolid(b), options)(Union);
  unsigned char crosses = 0;
  EXPECT_EQ(QORPolyBodySelfIntersector(*both).Check(crosses), S_OK);
  EXPECT_FALSE(crosses);
  EXPECT_TRUE(IsClosed(Welded(ToSoup(*both))));
}

/// Both are inscribed in one cylinder, so that their sides cross within the tolerance everywhere. A result
/// that keeps the sides of both where they should cancel each other is worse than none.
TEST(TolerantDriver, ADifferenceOfCylindersMeshedApartHasNoSkin) {
  constexpr int Corners = 31;
  Random random(12);
  const QORMathTransformation motion = RandomMotion(random);
  const BodyPtr a = MakeSolid(Moved(Prism(RegularPolygon(48, 1), 0, 2), motion));
  const BodyPtr b = MakeSolid(Moved(Prism(RegularPolygon(Corners, 1), 0.5, 1.3), motion));
  QORPolyBodyBooleanOptions options = Tolerant();
  // The middle of a side of the 31-gon lies 1 - cos(π / 31), about 0.005, inside the cylinder.
  // Half as much again is allowed, so the sides of both prisms count as coinciding all around.
  options.SetOverlayingTolerance(1.5 * (1 - std::cos(std::numbers::pi / Corners)));
  BodyPtr rest;
  if (FAILED(BooleanRun(Road::Operator, *a, *b, options).GetResult(Subtraction, rest))) return;
  // Two discs remain, 1.2 high together. Their sides have 2π * 1.2 and their four ends 4π, about
  // 20.1 in all. A skin along the removed part, 0.8 high, would add about 5 for each layer.
  EXPECT_NEAR(Area(ToSoup(*rest)), 2 * std::numbers::pi * (1.2 + 2), 0.5);
}

TEST(TolerantDriver, AnEdgeThatHoversOverAMeshBecomesOneCurveOnIt) {
  Random random(5);
  // The ground is uneven by a fraction of the tolerance and has cells of 0.1, so the edge above it
  // passes over many triangles.
  const Soup rough = Sheet(4, 4, 40, 40, 0.3 * Tolerance, random);
  const BodyPtr ground = MakeBody(rough);
  const Soup ring = Prism(RegularPolygon(60, 1.5), 0.6 * Tolerance, 1);
  std::vector<int> faces;
  for (std::size_t t = 0; t < ring.triangles.size(); ++t)
    faces.push_back(ring.Corner(t, 0).z + ring.Corner(t, 1).z + ring.Corner(t, 2).z < 0.5);
  const BodyPtr prism = MakeBody(Shifted(ring, {2, 2, 0}), faces, true);

  QORPolyBodyOverlayOptions options;
  options.SetGMTolerance(&QORGetDefaultTolerance());
  QORPolyBodyOverlayBuilder builder(options, nullptr);
  ASSERT_GE(builder.RunOverlayingEdgeOperand1(*ground, nullptr, 0, *prism, nullptr, 1), 0);

  // Collects the curves that the builders hand over. Each list is moved out of its argument, so
  // the caller must not rely on its contents afterwards.
  struct Curves : PolyOverlay::SegmentFilter {
    Curves() : SegmentFilter(PolyOverlay::AnySegment) {}
    void AddCurve(QORPolyIndexLinkedList& curve) override { all.push_back(std::move(curve)); }
    std::vector<QORPolyIndexLinkedList> all;
  } curves;
  // Both ways of building curves write into the same collector. The first curve comes from the
  // overlay, the second from its plain list of segments, and the two must have equally many
  // points.
  PolyOverlay::BuildCurvesFromOverlay(*builder.GetOverlay(), curves);
  PolyOverlay::BuildCurvesFromSegments(builder.GetOverlay()->Segments().ToVector(), curves);
  ASSERT_EQ(curves.all.size(), 2u);
  const QORPolyIndexLinkedList& curve = curves.all[0];
  EXPECT_EQ(curves.all[1].GetCount(), curve.GetCount());
  EXPECT_TRUE(curve.isClosed);
  // The length starts with the piece from the last point back to the first, which closes the
  // curve. The walk below adds the pieces between neighbours.
  double length =
      curve.Get(curve.GetHead())->GetPosition().DistanceTo(curve.Get(curve.GetTail())->GetPosition());
  for (PolyOverlay::CurveSegmentWalk walk(curve); walk.segment; walk.Next()) {
    length += walk.copoint->GetPosition().DistanceTo(curve.Get(walk.handle)->GetPosition());
    EXPECT_LE(PolyOverlay::GetCopointDistance(walk.copoint->GetPoint()), 2 * Tolerance);
  }
  // A side of the polygon with 60 corners and radius 1.5 is 3 sin(π / 60) long, about 0.157, which
  // makes 9.42 in all. A curve that zigzags or runs back over itself would be longer.
  EXPECT_NEAR(length, 60 * 3 * std::sin(std::numbers::pi / 60), 20 * Tolerance);
}

}  // namespace
