/*
 * Offsets a unit cube in a child process whose environment asks for dumps, then checks in the
 * parent that the file of each stage is there and holds more than 100 bytes.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "Bodies.h"
#include "QORPolyBodyFPOffset.h"
#include "Soup.h"

namespace {

namespace fs = std::filesystem;

// The library reads its environment once, so this runs in a process of its own.
TEST(FPOffsetDump, ShowsEachStageInItsFolder) {
  // In this style the child starts the program anew and runs the test up to EXPECT_EXIT, so it
  // sets the variables itself before the library reads them.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The empty last part makes the path end in a separator.
  const fs::path folder = fs::path(testing::TempDir()) / "qor_offset_dump" / "";
  fs::remove_all(folder);
  fs::create_directories(folder);
  setenv("FPOffsetStream", "1", 1);
  setenv("FPOffsetFolder", folder.c_str(), 1);
  // The child exits with the result of Run, so code 0 means S_OK.
  EXPECT_EXIT(
      {
        const auto cube = test::MakeBody(test::Box({0, 0, 0}, {1, 1, 1}));
        QORPolyBodyFPOffset::Options options(QORGetDefaultTolerance());
        options.SetOffsetValue(0.5);
        std::exit(QORPolyBodyFPOffset(options).Run({cube.get(), nullptr}));
      },
      testing::ExitedWithCode(0), "");
  unsetenv("FPOffsetStream");
  unsetenv("FPOffsetFolder");
  for (const char* name :
       {"fpoffset_aftertrianglesadd.poly", "fpOffset_afterBarBlocAdd.poly", "fpOffset_afterNodeBlocAdd.poly",
        "BeforeExtractor__0.poly", "BeforeTopoOptim__0.poly"})
    EXPECT_TRUE(fs::exists(folder / name) && fs::file_size(folder / name) > 100) << name;
  fs::remove_all(folder);
}

}  // namespace
