/*
 * Runs the hull builder twice on one scene with its dump switched on, and compares the JSON texts
 * that it writes with the expected ones, character by character. The builder works in a child
 * process, which reports failed expectations through its exit code. The parent sets the
 * environment before the child starts, then reads and removes the files once it has ended.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "Bodies.h"
#include "QORPolyBodyBVHPPHullBuilder.h"
#include "QORZULOutput.h"
#include "Soup.h"

namespace {

namespace fs = std::filesystem;

// The library reads its environment once, so this runs in a process of its own.
TEST(HullDump, DescribesEachRunWithItsBodies) {
  // In this style the child starts the test binary anew and runs this test from the top, so it
  // clears the folder and sets the variables itself before it builds.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const fs::path parent = fs::path(testing::TempDir()) / "qor_hull_dump";
  fs::remove_all(parent);
  setenv("QORPolyBodyBVHPPHullBuilderJSON", "1", 1);
  setenv("KVB_TZQ_OUT", parent.c_str(), 1);
  setenv("TZQ_LOG_NAME", "runs", 1);
  setenv("PPForceMixedRatio", "0.001", 1);  // a thousand triangles may stand for one
  EXPECT_EXIT(
      {
        QORZULOutput::SetOut(nullptr);
        QORPolyBodyBVHTreeSet scene;
        const auto cube = test::MakeBody(test::Box({0, 0, 0}, {1, 1, 1}));
        const QORMathTransformation aside(QORMathVector(2.5, 0, 0));
        scene.AddPolyBody(3, *cube);
        scene.AddPolyBody(5, *cube, &aside);
        const QORMathBox filter({-1, -1, -1}, {9, 9, 9.25});
        QORPolyBodyBVHPPHullBuilder builder;
        EXPECT_TRUE(std::unique_ptr<QORBVHTreeSet>(
            builder.Run(scene, 0.5, 0.05, {{3, {3, 5}}, {4, {}}}, &filter, 1e-7)));
        EXPECT_TRUE(std::unique_ptr<QORBVHTreeSet>(builder.Run(scene, -1, -1, {}, nullptr, 0)));
        std::exit(HasFailure());
      },
      testing::ExitedWithCode(0), "");
  // Later tests in this process must not find the dump switched on.
  for (const char* name :
       {"QORPolyBodyBVHPPHullBuilderJSON", "KVB_TZQ_OUT", "TZQ_LOG_NAME", "PPForceMixedRatio"})
    unsetenv(name);

  const std::string folder = parent.string() + "/runs/";
  const auto read = [&](int run) {
    std::ostringstream text;
    text << std::ifstream(folder + "QORPolyBVHPPHullBuilderCommon" + std::to_string(run) + ".json").rdbuf();
    return text.str();
  };
  // Body 5 was added with a shift of 2.5 along x, yet the identity is expected for it too. A
  // missing file makes `file_size` throw, which fails the test.
  const auto body = [&](int id) {
    const std::string name = folder + "bodyID" + std::to_string(id) + "_nb0.poly";
    EXPECT_GT(fs::file_size(name), 100u);
    return "{ \"id\":" + std::to_string(id) + ", \"bodies\":[\n{ \"polybody\":\"" + name +
           "\",\n\t\"Transformation\":[1,0,0,0,0,1,0,0,0,0,1,0,0,0,0,1]}\n]}";
  };
  const std::string trees = "\n\"bvhtree\":[\n" + body(3) + ",\n" + body(5) + "]\n}\n";
  EXPECT_EQ(
      read(0),
      "{\n\t\"Operator\":\"QORPolyBodyBVHPPHullBuilder\",\n\t\"voxelSize\":0.5,\n\t\"ratioToUseHull\":0.05,\n"
      "\t\"idToGroupInHull\":[\n{ \"id\":3,\"group\":[3,5]},\n{ \"id\":4,\"group\":[]}\n],\n"
      "\t\"OffsetToApply\":1e-07,\n\t\"UserFilterBox\":{\n\t\t\"Low\":[-1,-1,-1 ],\n"
      "\t\t\"High\":[9,9,9.25 ]\n\t}," +
          trees);
  // Without a filter the whole `UserFilterBox` entry is absent, and an empty map leaves just its
  // brackets.
  EXPECT_EQ(
      read(1),
      "{\n\t\"Operator\":\"QORPolyBodyBVHPPHullBuilder\",\n\t\"voxelSize\":-1,\n\t\"ratioToUseHull\":-1,\n"
      "\t\"idToGroupInHull\":[\n],\n\t\"OffsetToApply\":0," +
          trees);
  fs::remove_all(parent);
}

}  // namespace
