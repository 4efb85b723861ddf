#include "LineSpacing.h"

#include <gtest/gtest.h>

using namespace Poly::Routing;

// The way of the first line was found in the highest row, but the line has to lie below the second one, which
// cannot leave the lowest row. The third line has nothing to do with that.
TEST(LineSpacing, ALineThatLeavesItsRowKeepsNoOtherOutOfTheirs) {
  const std::vector<double> rows{0, 10, 20, 30};
  const auto line = [](int row, double low, double high, double from) {
    return SpacedLine{.row = row,
                      .first = 0,
                      .last = 1,
                      .low = low,
                      .high = high,
                      .lowLimit = low,
                      .highLimit = high,
                      .from = from,
                      .to = from + 1};
  };
  std::vector<SpacedLine> lines{line(2, 0, 30, 0), line(0, 0, 10, 0), line(1, 10, 20, 5)};
  const LineOrder order(lines, 1, [](int a, int b) { return LineSide{a < b ? -1 : 1, true}; });
  LineSpacing(lines, {1, 1, false}, order, rows).Place();
  EXPECT_GT(lines[0].position, 0);
  EXPECT_GT(lines[1].position, lines[0].position);
  EXPECT_LE(lines[1].position, 10);
  EXPECT_EQ(lines[2].position, 15);
}
