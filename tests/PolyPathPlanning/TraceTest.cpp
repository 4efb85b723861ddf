#include <gtest/gtest.h>

#include "PPJSStream.h"

TEST(Trace, GuardsNestAndValuesAreWrittenAsScript) {
  using PPJSStream::ProtectRecursiveDump;
  int object = 0;
  {
    const ProtectRecursiveDump outer(&object, ProtectRecursiveDump::nodumpjs, ProtectRecursiveDump::nodumpjs);
    EXPECT_FALSE(outer.isDumping());
    EXPECT_TRUE(PPJSStream::ProtectRecursiveDumpConstructor(&object, {}, {}).isDumping());
  }
  EXPECT_FALSE(ProtectRecursiveDump(&object, {}, {}).isDumping());
  EXPECT_EQ(PPJSStream::BuildID(nullptr, "node"), "null");
  EXPECT_NE(PPJSStream::BuildID(&object, "node"), PPJSStream::BuildID(&object, "node"));
  EXPECT_EQ(PPJSStream::jsonstr({1, 0.5}), "double_stdvector.fromJsArray([1,0.5])");
}
