#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "BooleanJudge.h"
#include "Overlays.h"
#include "PolyOverlayPatchRegionBody.h"
#include "QORPolyBodyOverlayDebugStreamer.h"
#include "QORPolyOverlayExactConformity.h"

namespace test {
namespace {

namespace fs = std::filesystem;

const BodyPtr& GetOperand(int index) {
  static const BodyPtr operands[2] = {MakeSolid(Box({0, 0, 0}, {4, 4, 4})),
                                      MakeSolid(Box({1, 2, 0}, {5, 6, 3}))};
  return operands[index];
}

std::string Unite(const QORPolyBodyBooleanOptions& options) {
  return Describe(*BooleanRun(Road::Operator, *GetOperand(0), *GetOperand(1), options)(Union));
}

std::string Read(const fs::path& file) {
  std::ostringstream text;
  text << std::ifstream(file).rdbuf();
  return text.str();
}

/// Runs in a process of its own, since the environment is read only once.
void UniteWithAllSwitches(const fs::path& folder) {
  setenv("DebugQORPolyBodyOverlay", "1", 1);
  setenv("FolderToCapturePolyData", (folder / "").c_str(), 1);
  std::ofstream console(folder / "console");
  std::cout.rdbuf(console.rdbuf());

  QORPolyBodyOverlayDebugStreamer streamer((folder / "run").string());
  streamer.SetRange(1, 100);
  QORPolyBodyOverlayDebug debug;
  debug.Set<QORPolyBodyOverlayDebug::Callbacks>(&streamer);
  QORPolyBodyBooleanOptions options;
  options.SetDebugOverlay(&debug);
  options.SetDoTimer(true);
  Unite(options);
  std::ofstream(folder / "result") << Unite(options);
  console.flush();
  std::_Exit(0);
}

TEST(DebugOutput, ShowsTheRegionsUnderPatches) {
  const OverlayPtr overlay = MakeOverlay({GetOperand(0), GetOperand(1)});
  ASSERT_EQ(QORPolyOverlayExactConformity(*overlay, nullptr).Run(), S_OK);
  const unsigned nbSegments = overlay->GetNbSegments();
  for (const int operand : {0, 1}) {
    double area = 0;
    const auto measure = [&](QORPolyBody& body) { area = body.GetNbFaces() == 1 ? Area(ToSoup(body)) : -1; };
    EXPECT_EQ(PolyOverlay::PatchRegionBody::Build(*overlay, operand, measure), S_OK);
    EXPECT_NEAR(area, 3 * 2, 1e-12);
  }
  EXPECT_EQ(overlay->GetNbSegments(), nbSegments);
}

TEST(DebugOutput, ReportsAndCapturesButChangesNoResult) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The child finds the folder of its parent in the environment.
  const std::string fresh = testing::TempDir() + "overlay-debug-" + std::to_string(getpid());
  setenv("QOR_TEST_DEBUG_FOLDER", fresh.c_str(), 0);
  const fs::path folder = std::getenv("QOR_TEST_DEBUG_FOLDER");
  fs::create_directories(folder);
  ASSERT_EXIT(UniteWithAllSwitches(folder), testing::ExitedWithCode(0), "");

  EXPECT_TRUE(Read(folder / "result") == Unite({}));
  const std::string console = Read(folder / "console");
  for (const char* const line :
       {"*** QORPolyBodyBoolean ***", "=== OVERLAY BEGIN ===", "  Solid body. ", "Time (ms)",
        "*** GetResult: eBooleanUnion ***", "Done BuildBodyResult.", "=== OVERLAY END ==="})
    EXPECT_NE(console.find(line), std::string::npos) << line;
  for (const char* const word : {"FAILURE", "Logging Error"})
    EXPECT_EQ(console.find(word), std::string::npos) << word;

  // The second run has found the files of the first and begun a new series.
  for (const char* const name :
       {"S000-000.txt", "S000-000_Operand01.poly", "S000-000_Result.poly", "S001-000_Operand00.poly"})
    EXPECT_FALSE(Read(folder / name).empty()) << name;
  const auto isStreamed = [](const fs::path& file) { return file.string().ends_with("End_Op1.poly"); };
  EXPECT_EQ(std::count_if(fs::directory_iterator(folder), fs::directory_iterator(), isStreamed), 2);
  fs::remove_all(folder);
}

}  // namespace
}  // namespace test
