/*
 * Splits a solid with a cavity by a flat sheet at z = 0 and measures the pieces. It first asks for
 * one side per run, then registers an observer for each operand and side, which a single run
 * fills.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBVHSplitterOperator.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyBinaryObserver.h"

namespace {

using namespace test;

struct Piece : QORPolyBodyBinaryObserver {
  void Result(QORPolyBody* body, const QORMathTransformation*) override { soup = Welded(ToSoup(*body)); }

  Soup soup;
};

TEST(TreeSplitter, GivesTheSidesThatAreAskedFor) {
  Random random(4);
  const Soup hollow = Together({Box({1, 1, -1}, {3, 3, 3}), Reversed(Box({1.5, 1.5, 1}, {2.5, 2.5, 2}))});
  std::vector<int> faces(24, 0);
  std::fill(faces.begin() + 12, faces.end(), 1);
  const auto solid = QORPolyBodyBVHTreeBuilder().Run(MakeBody(hollow, faces, true).get());
  const Soup flat = Sheet(4.3, 4.4, 3, 3, 0, random);
  const auto sheet =
      QORPolyBodyBVHTreeBuilder().Run(MakeBody(flat, std::vector<int>(flat.triangles.size(), 0)).get());

  QORPolyBVHSplitterOperator splitter(/*tolerance=*/1e-3, nullptr);
  EXPECT_EQ(splitter.Run(*solid, nullptr, *sheet, nullptr), S_FALSE);
  // The solid measures 2 * 2 * 4. Below the sheet lie 2 * 2 * 1 = 4, and above it 12 less the
  // cavity of 1.
  for (const auto& [side, volume] :
       {std::pair(QORPolyBodySplitter::eLHS, 4.0), {QORPolyBodySplitter::eRHS, 11.0}}) {
    Piece part;
    ASSERT_EQ(splitter.Run(*solid, nullptr, *sheet, nullptr, side, part), S_OK);
    EXPECT_TRUE(IsClosed(part.soup));
    EXPECT_NEAR(Volume(part.soup), volume, 1e-12);
  }

  Piece pieces[4];
  for (unsigned i = 0; i < 4; ++i)
    ASSERT_EQ(splitter.AddOperation(i / 2, i % 2 ? QORPolyBodySplitter::eRHS : QORPolyBodySplitter::eLHS,
                                    pieces[i]),
              S_OK);
  EXPECT_EQ(splitter.AddOperation(0, QORPolyBodySplitter::eLHS, pieces[0]), E_FAIL);
  ASSERT_EQ(splitter.Run(*solid, nullptr, *sheet, nullptr), S_OK);
  // The cut closes both pieces of the solid: 4 + 8 + 4 below, 4 + 24 + 4 above, and 6 for the
  // cavity. The sheet is parted into the 2 * 2 square inside the solid and the rest.
  const double areas[4] = {16, 32 + 6, 4, 4.3 * 4.4 - 4};
  for (int i = 0; i < 4; ++i) EXPECT_NEAR(Area(pieces[i].soup), areas[i], 1e-12) << i;
}

}  // namespace
