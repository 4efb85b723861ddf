#include <gtest/gtest.h>

#include "ContactScenes.h"

using namespace test;

namespace {

struct Stack {
  const char* name;
  double x, y, size;  ///< where the square footprint of the upper box lies on the unit square
  double area;
  int nbCorners;  ///< of the common region
};

constexpr Stack Stacks[] = {{"whole", 0, 0, 1, 1, 4},
                            {"by half", 0.5, 0, 1, 0.5, 4},
                            {"in quarters", 0.5, 0.5, 1, 0.25, 4},
                            {"other quarter", -0.5, 0.5, 1, 0.25, 4},
                            {"inside", 0.25, 0.375, 0.5, 0.25, 4},
                            {"around", -1, -1, 3, 1, 4}};

}  // namespace

TEST(FaceContact, StackedBoxesTouchWhereTheirFootprintsOverlap) {
  Random random(1);
  for (const Stack& stack : Stacks)
    for (const bool isTurned : {false, true})
      for (const double gap : {0.0, 0.5e-3, -0.5e-3}) {
        SCOPED_TRACE(testing::Message() << stack.name << (isTurned ? ", turned" : "") << ", gap " << gap);
        const Soup lower = Box({0, 0, 0}, {1, 1, 1});
        const Soup upper = Box({stack.x, stack.y, 1 + gap}, {stack.x + stack.size, stack.y + stack.size, 2});
        std::optional<QORMathTransformation> motion;
        if (isTurned) motion = RandomMotion(random);
        ContactScene scene;
        scene.Add(MakeSolid(lower), motion);
        scene.Add(MakeSolid(upper), motion);
        CellContacts contacts;
        ASSERT_GE(scene.Compute(contacts), 0);
        ASSERT_EQ(contacts.size(), 1u);
        const auto& contact = contacts[0];
        EXPECT_EQ(contact.Cells[0].Tag, 1);
        EXPECT_EQ(contact.Cells[1].Tag, 2);
        const double faceAreas[2] = {1, stack.size * stack.size};
        for (const int side : {0, 1}) {
          EXPECT_NEAR(GetArea(contact.Geos[side]), stack.area, 1e-9);
          EXPECT_NEAR(contact.Infos[side].Ratio, stack.area / faceAreas[side], 1e-9);
          ASSERT_EQ(contact.Geos[side].Overlaps.size(), 1u);
          ASSERT_EQ(contact.Geos[side].Overlaps[0].Borders.size(), 1u);
          EXPECT_TRUE(contact.Geos[side].Overlaps[0].Borders[0].Closed);
        }
      }
}

TEST(FaceContact, NothingTouchesBeyondTheTolerance) {
  for (const double gap : {1.5e-3, 0.1}) {
    ContactScene scene;
    scene.Add(Box({0, 0, 0}, {1, 1, 1}));
    scene.Add(Box({0, 0, 1 + gap}, {1, 1, 2}));
    CellContacts contacts;
    EXPECT_GE(scene.Compute(contacts), 0);
    EXPECT_TRUE(contacts.empty());
    scene.options.SetContactTolerance(2 * gap);
    EXPECT_GE(scene.Compute(contacts), 0);
    EXPECT_NEAR(GetAreas(contacts)[std::pair(1, 2)], 1, 1e-9);
  }
}
