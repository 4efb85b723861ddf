// Which volumes are solid, situation by situation. Each is told by the walls between its volumes: their
// areas, and which side they enclose.
#include <gtest/gtest.h>

#include "PolyHWOWallTable.h"

namespace {

using namespace Poly::HWO;
using Wall = WallTable::Wall;

enum : unsigned { Space = 1, A, B, C };  // The first one is the outer volume.
constexpr double Rounding = 1e-4, Tiny = 1e-6;

/// A wall of faces that enclose its second volume once more than its first one, or so many times.
Wall Faces(double area, int jump = 1) { return {.telling = area, .jumps = {{jump, area}}}; }
/// It was made to close a hole, or two faces cancel each other there.
Wall Lid(double area) { return {.silent = area}; }

Wall ClosedSheet(double area, int jump) { return {.telling = area, .jumps = {{jump, area}}, .closed = area}; }
Wall SheetThatTurnsBothWays(double area) {
  return {.telling = area, .jumps = {{1, area}}, .undecided = area};
}
/// A part of an open sheet that was turned over to agree with the rest of it.
Wall SheetThatWasTurnedOver(double area) {
  return {.telling = area, .jumps = {{1, area}}, .turnedOver = area};
}

TEST(WallTable, TellsWhichVolumesAreSolid) {
  const std::map<unsigned, WallTable::Volume> flatA{{A, {.size = Tiny}}}, filmB{{B, {.isFilm = true}}};
  const struct {
    const char* situation;
    std::map<std::pair<unsigned, unsigned>, Wall> walls;
    std::vector<int> enclosures;  // of A, B and C: solid if above 0
    std::map<unsigned, WallTable::Volume> thin = {};
    double buriedArea = 0;
  } cases[] = {
      // Surfaces that are closed and turn the right way just add up.
      {"a box", {{{Space, A}, Faces(24)}}, {1}},
      {"a box in a box", {{{Space, A}, Faces(24)}, {{A, B}, Faces(6)}}, {1, 2}},
      {"a box with a cavity", {{{Space, A}, Faces(24)}, {{A, B}, Faces(6, -1)}}, {1, 0}},
      {"a box with a cavity, in which a box lies",
       {{{Space, A}, Faces(24)}, {{A, B}, Faces(6, -1)}, {{B, C}, Faces(1)}},
       {1, 0, 1}},
      {"two boxes in one place, of which one has a cavity",
       {{{Space, A}, Faces(24, 2)}, {{A, B}, Faces(6, -1)}},
       {2, 1}},
      {"two boxes side by side, whose common sides cancel",
       {{{Space, A}, Faces(5)}, {{Space, B}, Faces(5)}, {{A, B}, Lid(1)}},
       {1, 1}},

      // Nothing but a solid has a skin, and a sheet may be turned.
      {"a box that is inside out", {{{Space, A}, Faces(24, -1)}}, {1}},
      {"a box with a cavity, and one side of it given twice",
       {{{Space, A}, {.telling = 24, .jumps = {{1, 20}, {2, 4}}}}, {{A, B}, Faces(6, -1)}},
       {1, 0}},
      {"a box around a wall of which a third contradicts the rest",
       {{{Space, A}, Faces(24)}, {{A, B}, {.telling = 6, .jumps = {{-1, 4}, {1, 2}}}}},
       {1, 1}},
      {"a box around a shell that turns both ways: rather a cavity than a second solid in the same place",
       {{{Space, A}, Faces(24)}, {{A, B}, SheetThatTurnsBothWays(6)}},
       {1, 0}},
      {"the same in a cavity, where it is rather a solid than nothing",
       {{{Space, A}, Faces(24)}, {{A, B}, Faces(6, -1)}, {{B, C}, SheetThatTurnsBothWays(1)}},
       {1, 0, 1}},
      {"a box around an open shell that was turned over, and may have been a cavity",
       {{{Space, A}, Faces(24)}, {{A, B}, SheetThatWasTurnedOver(6)}},
       {1, 2},
       {},
       6},
      {"the same where it stays a cavity",
       {{{Space, A}, Faces(24)}, {{A, B}, {.telling = 6, .jumps = {{-1, 6}}, .turnedOver = 6}}},
       {1, 0}},

      // Lids say nothing.
      {"a recess under a lid",
       {{{Space, A}, Faces(23)}, {{Space, B}, Lid(1)}, {{A, B}, Faces(5, -1)}},
       {1, 0}},
      {"a recess under a face",
       {{{Space, A}, Faces(23)}, {{Space, B}, Faces(1)}, {{A, B}, Faces(5, -1)}},
       {1, 0}},
      {"a recess between two boxes, under a lid that leaves a strip of a face",
       {{{Space, A}, Faces(23)},
        {{Space, B}, {.telling = 1, .silent = 3, .jumps = {{1, 1}}}},
        {{Space, C}, Faces(23)},
        {{A, B}, Faces(5, -1)},
        {{B, C}, Faces(5)}},
       {1, 0, 1}},
      {"what lies between lids alone, and belongs to the box behind the larger one",
       {{{Space, A}, Faces(20)}, {{Space, B}, Lid(1)}, {{A, B}, Lid(4)}},
       {1, 1}},
      {"two lids over one hole, and what rounding leaves of a face between them",
       {{{Space, A}, {.telling = Tiny, .silent = 2, .jumps = {{1, Tiny}}}}},
       {0}},
      {"a flat sheet with a lid over its border",
       {{{Space, A}, {.telling = 1, .silent = 1, .jumps = {{1, 1}}}}},
       {0},
       flatA},
      {"a bowl with a lid over its border",
       {{{Space, A}, {.telling = 1, .silent = 1, .jumps = {{1, 1}}}}},
       {1}},
      {"a thin plate with a lid on one side",
       {{{Space, A}, {.telling = 1.2, .silent = 1, .jumps = {{1, 1.2}}}}},
       {1},
       flatA},
      {"a box with a flat slot in it, of which one side is a lid",
       {{{Space, A}, Faces(24)}, {{A, B}, {.telling = 1, .silent = 1, .jumps = {{-1, 1}}}}},
       {1, 0},
       {{B, {.size = Tiny}}}},

      // Open sheets part solids, but enclose nothing.
      {"a ship with two decks, whose triangles turn as if the low space between them was a cavity",
       {{{Space, A}, Faces(110)},
        {{Space, B}, Faces(3)},
        {{Space, C}, Faces(110)},
        {{A, B}, Faces(50, -1)},
        {{B, C}, Faces(50)}},
       {1, 1, 1}},
      {"a ship with a cavity in its lower half, which ends at the deck between them",
       {{{Space, A}, Faces(110)}, {{Space, B}, Faces(110)}, {{A, C}, Faces(9)}, {{B, C}, ClosedSheet(5, -1)}},
       {1, 1, 0}},
      {"a block on a box, open where it stands, so that only the box closes it",
       {{{Space, A}, Faces(50)}, {{Space, B}, Faces(10)}, {{A, B}, ClosedSheet(5, -1)}},
       {1, 1}},

      // Whatever the walls say
      {"a recess of which the body declares that it is a solid",
       {{{Space, A}, Faces(23)}, {{Space, B}, {.silent = 1, .isDeclared = true}}, {{A, B}, Faces(5, -1)}},
       {1, 1}},
      {"two boxes side by side, with a film between them",
       {{{Space, A}, Faces(5)}, {{A, B}, Faces(1, -1)}, {{B, C}, Faces(1)}, {{Space, C}, Faces(5)}},
       {1, 1, 1},
       filmB},
      {"a box with a film in it that a lid divides",
       {{{Space, A}, Faces(24)}, {{A, B}, Faces(3, -1)}, {{A, C}, Faces(3, -1)}, {{B, C}, Lid(Tiny)}},
       {1, 1, 1},
       {{B, {.isFilm = true}}, {C, {.isFilm = true}}}},
      {"a box around a cavity, whose wall is there twice with a film between",
       {{{Space, A}, Faces(24)}, {{A, B}, Faces(6, -1)}, {{B, C}, Lid(6)}},
       {1, 0, 0},
       filmB},
  };
  for (const auto& [situation, walls, enclosures, thin, buriedArea] : cases) {
    WallTable table{walls, std::vector<WallTable::Volume>(A + enclosures.size()), Rounding};
    for (const auto& [volume, own] : thin) table.volumes[volume] = own;
    const SolidDecision decision = FindSolids(table);
    std::vector<int> expected{0, 0};  // There is no volume 0, and the outer one is never solid.
    expected.insert(expected.end(), enclosures.begin(), enclosures.end());
    EXPECT_EQ(decision.enclosures, expected) << situation;
    EXPECT_EQ(decision.buriedArea, buriedArea) << situation;
  }
}

}  // namespace
