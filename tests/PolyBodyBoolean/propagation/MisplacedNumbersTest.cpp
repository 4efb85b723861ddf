#include <gtest/gtest.h>

#include "Measures.h"
#include "Overlays.h"
#include "QORPolyOverlayWNPropagator.h"

namespace {

using test::Box;

/// A shell has one number on each side. Where it passes through another one and has not been cut there, that
/// is wrong for a part of it.
TEST(MisplacedNumbers, AreRefusedOnRequest) {
  const test::Soup block = Box({0, 0, 0}, {4, 4, 4});
  const struct {
    test::Soup other;
    bool isSound;
  } cases[] = {{Box({1, 1, 1}, {2, 2, 3}), true},
               {Box({5, 1, 1}, {6, 2, 6}), true},
               {Box({1, 1, 3}, {2, 2, 6}), false},
               {Box({1, 1, -2}, {2, 2, 1}), false},
               {Box({1, 1, 1}, {6, 2, 2}), false}};
  for (const auto& [other, isSound] : cases)
    for (const bool isOneOperand : {false, true})
      for (const bool refuses : {false, true}) {
        SCOPED_TRACE(testing::Message() << test::Volume(other) << ", one operand " << isOneOperand);
        const test::OverlayPtr overlay =
            isOneOperand ? test::MakeOverlay({test::MakeBody(test::Together({block, other}))})
                         : test::MakeOverlay(block, other);
        QORPolyOverlayWNPropagator propagator(*overlay, nullptr);
        propagator.RefuseMisplaced = refuses;
        EXPECT_EQ(propagator.Run(), refuses && !isSound ? E_FAIL : S_OK);
      }
}

}  // namespace
