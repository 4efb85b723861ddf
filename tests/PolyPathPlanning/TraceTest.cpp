/*
 * Checks the guards that decide what goes into the script trace, and the text that reaches the
 * file. The first test looks at the guards' flags and at how ids and values are formatted. The
 * second has a child process write a real trace, which the parent then reads back and compares as
 * a whole.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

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
  // Two calls for one object have to differ, so an id remembered per object would fail here.
  EXPECT_NE(PPJSStream::BuildID(&object, "node"), PPJSStream::BuildID(&object, "node"));
  EXPECT_EQ(PPJSStream::jsonstr({1, 0.5}), "double_stdvector.fromJsArray([1,0.5])");
}

// The trace is opened once in a process, so this needs one of its own.
TEST(Trace, KeepsTheLastCodeThatBuildsAnObject) {
  // The threadsafe style starts the binary afresh for the child, which runs this test again from
  // its top, so name has to come out the same both times.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const std::string name = testing::TempDir() + "qor_trace.js";
  setenv("PPJSStream", name.c_str(), 1);
  EXPECT_EXIT(
      {
        int object = 0;
        int part = 0;
        const auto write = [](const char* text) { return [text] { PPJSStream::jsout() << text; }; };
        for (const char* code : {"long, earlier code;", "new A("}) {
          // Building the same object again replaces its earlier code: "new A(" and ");" remain,
          // without a tail of the longer text. The guard on part is nested in this one, so "part"
          // is expected nowhere.
          const PPJSStream::ProtectRecursiveDumpConstructor outer(&object, write(code), write(");\n"));
          const PPJSStream::ProtectRecursiveDump inner(&part, write("part"), write("part"));
        }
        {
          const PPJSStream::ProtectRecursiveDump call(&object, write("a.call("), write(")\n"));
          PPJSStream::jsout() << PPJSStream::BuildID(&part, "node");
        }
        std::_Exit(PPJSStream::jsout_filename() != std::getenv("PPJSStream"));
      },
      testing::ExitedWithCode(0), "");
  unsetenv("PPJSStream");
  std::ostringstream text;
  text << std::ifstream(name).rdbuf();
  EXPECT_EQ(text.str(),
            "\nrequire.config({ async: false, paths: process.paths }); \n"
            "require(\"binary!OKTConsole\", function () {  });\nrequire(\"binary!PPJS\", function () {});\n"
            "PP = Korvalt.PP; // shorter alias\nnew A();\na.call(node_0)\n");
  std::filesystem::remove(name);
}
