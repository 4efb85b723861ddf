#include "Sewing.h"

#include <gtest/gtest.h>

#include "MeshSides.h"
#include "Program.h"

namespace {

/// A box without a lid, and a lid a little above it whose borders have points in between.
Mesh MakeBox(double gap) {
  const double z = 2 + gap;
  return {{{0, 0, 0},
           {2, 0, 0},
           {2, 2, 0},
           {0, 2, 0},
           {0, 0, 2},
           {2, 0, 2},
           {2, 2, 2},
           {0, 2, 2},
           {0, 0, z},
           {1, 0, z},
           {2, 0, z},
           {2, 1, z},
           {2, 2, z},
           {1, 2, z},
           {0, 2, z},
           {0, 1, z},
           {1, 1, z}},
          {{0, 2, 1},
           {0, 3, 2},
           {0, 1, 5},
           {0, 5, 4},
           {1, 2, 6},
           {1, 6, 5},
           {2, 3, 7},
           {2, 7, 6},
           {3, 0, 4},
           {3, 4, 7},
           {16, 8, 9},
           {16, 9, 10},
           {16, 10, 11},
           {16, 11, 12},
           {16, 12, 13},
           {16, 13, 14},
           {16, 14, 15},
           {16, 15, 8}}};
}

TEST(SewGaps, JoinsBordersWhosePointsDoNotAnswerEachOther) {
  const Mesh sewn = SewGaps(MakeBox(0.01), 0.011);
  EXPECT_TRUE(IsClosed(sewn));
  EXPECT_NEAR(GetVolume(sewn), 8, 0.05);
}

TEST(SewGaps, LeavesWiderGapsAsTheyAre) {
  const Mesh mesh = MakeBox(0.01), sewn = SewGaps(mesh, 0.005);
  EXPECT_EQ(sewn.triangles, mesh.triangles);
  EXPECT_EQ(CountFreeSides(sewn), 12u);
}

}  // namespace
