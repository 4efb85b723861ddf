/*
 * Checks that operands built of overlapping boxes are united and split as if each were one plain
 * solid. The boxes have whole-number corners, so a set of unit cubes tells the true volume and
 * area of each operand without asking the library. MakeSolids gives a body together with its set;
 * the tests get the expected figures from the sets and compare them with what the combine and the
 * two splitters return. Both operands of a case take the same motion, or their cubes would no
 * longer line up.
 */
#include <numeric>
#include <set>

#include "Origins.h"
#include "QORPolyBodyBoolean.h"
#include "QORPolyBodyCombine.h"
#include "QORPolyBodyNaryCombine.h"
#include "QORPolyBodyNarySplitter.h"
#include "QORPolyBodySplitter.h"
#include "QORTolerance.h"

using namespace test;

namespace {

using BodyPtr = zul::SharedPtr<QORPolyBody>;

// The cells stay in the grid as it was before the motion, while the body has the motion applied.
struct Solids {
  BodyPtr body;
  std::set<std::array<int, 3>> cells;  ///< the unit cubes that it fills
};

/// Three boxes on a grid in one body. They may cross, touch or hold each other.
Solids MakeSolids(Random& random, const QORMathTransformation& motion) {
  Solids solids;
  std::vector<Soup> boxes;
  for (int box = 0; box < 3; ++box) {
    int low[3], high[3];
    for (int axis = 0; axis < 3; ++axis) {
      low[axis] = UniformInt(random, 0, 3);
      high[axis] = low[axis] + UniformInt(random, 1, 3);
    }
    boxes.push_back(Box(QORMathPoint(low[0], low[1], low[2]), QORMathPoint(high[0], high[1], high[2])));
    // The set holds a cube once, however many boxes fill it, so its size is the volume of the
    // union. Boxes from (0, 0, 0) to (2, 1, 1) and from (1, 0, 0) to (3, 1, 1) give 3 cells, not
    // 4.
    for (int x = low[0]; x < high[0]; ++x)
      for (int y = low[1]; y < high[1]; ++y)
        for (int z = low[2]; z < high[2]; ++z) solids.cells.insert({x, y, z});
  }
  solids.body = MakeBody(Moved(Together(boxes), motion));
  return solids;
}

/// What lies in two solids of one operand counts once, and nothing of them is lost, whichever operator asks.
/// The parameter tells whether there is a configuration.
class OverlappingSolids : public testing::TestWithParam<bool> {};

TEST_P(OverlappingSolids, CountOnce) {
  const auto configuration =
      GetParam() ? zul::MakeShared<QORSoftwareConfiguration>() : zul::SharedPtr<QORSoftwareConfiguration>();
  QORPolyBodyOverlayOptions options;
  options.SetSoftwareConfiguration(configuration.get());
  for (int i = 0; i < Cases(8); ++i) {
    SCOPED_TRACE(i);
    Random random(i);
    const QORMathTransformation motion = i % 2 ? RandomMotion(random) : QORMathTransformation();
    const Solids a = MakeSolids(random, motion), b = MakeSolids(random, motion);
    const auto nbOfA = static_cast<double>(a.cells.size()), nbOfB = static_cast<double>(b.cells.size());
    const auto nbCommon = static_cast<double>(
        std::ranges::count_if(a.cells, [&](const auto& cell) { return b.cells.contains(cell); }));

    // The union holds the common cubes once: with 10 and 8 cubes of which 3 are common, 15 are
    // expected.
    QORPolyBodyNaryCombine united;
    united.SetOptions(options);
    united.AddPolyBody(*a.body, nullptr);
    united.AddPolyBody(*b.body, nullptr);
    EXPECT_EQ(united.Run(), S_OK);
    if (united.GetResult()) {
      EXPECT_NEAR(Volume(ToSoup(*united.GetResult())), nbOfA + nbOfB - nbCommon, 1e-9);
    }

    QORPolyBodySplitter sides(&options);
    EXPECT_EQ(sides.Run(*a.body, nullptr, *b.body, nullptr, 0), S_OK);
    // The left side of a solid tool is what lies inside it. A side without volume may come back as
    // no piece, which counts as 0.
    for (const auto& [side, volume] :
         {std::pair(QORPolyBodySplitter::eLHS, nbCommon), {QORPolyBodySplitter::eRHS, nbOfA - nbCommon}}) {
      const BodyPtr piece = sides.GetResult(nullptr, side, 0);
      EXPECT_NEAR(piece ? Volume(ToSoup(*piece)) : 0, volume, 1e-9) << side;
    }

    QORPolyBodyNarySplitter::Options splitterOptions(QORGetDefaultTolerance());
    splitterOptions.Set(configuration);
    QORPolyBodyNarySplitter splitter;
    splitter.SetOptions(splitterOptions);
    splitter.SetOperandToSplit(*a.body, nullptr, 0);
    splitter.AddSplitterOperand(*b.body, nullptr, 1);
    EXPECT_EQ(splitter.Run(), S_OK);
    // Here b only cuts a, so the pieces inside and outside b must add up to a alone.
    if (splitter.GetResult()) {
      const std::vector<double> pieces = Volumes(*splitter.GetResult());
      EXPECT_NEAR(std::accumulate(pieces.begin(), pieces.end(), 0.0), nbOfA, 1e-9);
    }
  }
}

INSTANTIATE_TEST_SUITE_P(WithAndWithoutConfiguration, OverlappingSolids, testing::Bool());

/// Turned, many of their faces lie in one plane only up to rounding. A fin without thickness that stays
/// between two of them counts in the area.
TEST(OverlappingTurnedSolids, AreCombinedWithHardlyAnyFins) {
  QORPolyBodyOverlayOptions options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  int nbWithFins = 0;
  for (int i = 0; i < Cases(40); ++i) {
    Random random(i);
    const QORMathTransformation motion = RandomMotion(random);
    const Solids a = MakeSolids(random, motion), b = MakeSolids(random, motion);
    std::set<std::array<int, 3>> cells = a.cells;
    cells.insert(b.cells.begin(), b.cells.end());
    // A side of a cube is on the surface only if the cube beyond it is empty. Two cubes side by
    // side give 5 + 5 = 10.
    double area = 0;
    for (const std::array<int, 3>& cell : cells)
      for (const int axis : {0, 1, 2})
        for (const int step : {-1, 1}) {
          std::array<int, 3> neighbour = cell;
          neighbour[axis] += step;
          area += !cells.contains(neighbour);
        }

    QORPolyBodyNaryCombine united;
    united.SetOptions(options);
    united.AddPolyBody(*a.body, nullptr);
    united.AddPolyBody(*b.body, nullptr);
    ASSERT_EQ(united.Run(), S_OK) << i;
    const Soup result = ToSoup(*united.GetResult());
    EXPECT_NEAR(Volume(result), static_cast<double>(cells.size()), 1e-9) << i;
    // A fin has no volume, so only the area can show it. Such a case is counted rather than
    // failed, and up to a tenth of the cases may have one.
    nbWithFins += Area(result) > area + 1e-6;
  }
  EXPECT_LE(nbWithFins, Cases(40) / 10);
}

}  // namespace
