/*
 * Runs Booleans and overlays on small boxes and checks what they tell their watchers: printed
 * lines, captured files, callbacks and diagnosis codes. A test hangs a listener on a debug object
 * or directly on the options, starts a run with them and then compares what the listener has
 * gathered with numbers worked out from the boxes. Listeners, debug objects and options are passed
 * by address and have to outlive the run. The level of printing comes from an environment variable
 * and the text goes through std::cout, both shared by the whole process, so they are changed
 * within a scope or in a child process.
 */
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <set>
#include <utility>

#include "BooleanJudge.h"
#include "Overlays.h"
#include "PolyOverlayPatchRegionBody.h"
#include "PolyOverlayPropagationDebugObserver.h"
#include "QORPolyBodyOverlayDebugStreamer.h"
#include "QORPolyBodyOverlayDiagnosis.h"
#include "QORPolyMeshCurve.h"
#include "QORPolyMeshCurveEditor.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayExactConformity.h"
#include "QORTolerance.h"

namespace test {
namespace {

namespace fs = std::filesystem;

// Both boxes are built on the first call and shared by all tests, which therefore must not change
// them. They overlap in x from 1 to 4, y from 2 to 4 and z from 0 to 3, and their bottoms lie in
// one plane.
const BodyPtr& GetOperand(int index) {
  static const BodyPtr operands[2] = {MakeSolid(Box({0, 0, 0}, {4, 4, 4})),
                                      MakeSolid(Box({1, 2, 0}, {5, 6, 3}))};
  return operands[index];
}

// The result is turned into text, so that two runs can be compared as strings.
std::string Unite(const QORPolyBodyBooleanOptions& options) {
  return Describe(*BooleanRun(Road::Operator, *GetOperand(0), *GetOperand(1), options)(Union));
}

// A file that can't be opened gives an empty string, so a check for content also covers a missing
// file.
std::string Read(const fs::path& file) {
  std::ostringstream text;
  text << std::ifstream(file).rdbuf();
  return text.str();
}

/// Sets the debug level, and catches the standard output.
class WatchedScope {
 public:
  explicit WatchedScope(const char* level) : _former(std::cout.rdbuf(_text.rdbuf())) {
    setenv("DebugQORPolyBodyOverlay", level, 1);
  }
  // The stream gets its former buffer back before the text buffer is destroyed; otherwise later
  // output would go to a dead object.
  ~WatchedScope() {
    std::cout.rdbuf(_former);
    unsetenv("DebugQORPolyBodyOverlay");
  }
  std::string GetText() const { return _text.str(); }
  int CountLines(const std::string& start) const {
    int count = 0;
    std::istringstream text(_text.str());
    // Each comparison adds 0 or 1. Only the start of a line counts, so leading blanks belong to
    // the text that is looked for.
    for (std::string line; std::getline(text, line);) count += line.starts_with(start);
    return count;
  }

 private:
  // This member has to be declared before the pointer, whose initializer already hands the buffer
  // of this stream to std::cout.
  std::ostringstream _text;
  std::streambuf* _former;
};

/// Runs in a process of its own, since the folder is read only once.
void UniteWithAllSwitches(const fs::path& folder) {
  setenv("DebugQORPolyBodyOverlay", "1", 1);
  // Joining an empty name ends the path with a separator, so that file names can be appended to it
  // directly.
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
  // The first union is run for its captures alone. The second one meets the files of the first and
  // has to open a new series, and its result is the one that is stored.
  Unite(options);
  std::ofstream(folder / "result") << Unite(options);

  QORPolyOverlayDebug context(nullptr);
  // The two unions take the series 0 and 1, so these two rounds open 2 and 3.
  for (int series = 0; series < 2; ++series) {
    context.OpenCaptureSeries(QORPolyOverlayDebug::eBoolean);
    context.CaptureOperand(*GetOperand(0), nullptr);
    context.CloseCaptureSeries();
  }
  // The exit below runs no destructors and flushes no streams, so the console file has to be
  // written out first. Leaving this way also ends the child before anything uses the redirected
  // std::cout again.
  console.flush();
  std::_Exit(0);
}

TEST(DebugOutput, ShowsTheRegionsUnderPatches) {
  const OverlayPtr overlay = MakeOverlay({GetOperand(0), GetOperand(1)});
  // The patches that are shown below exist only after this run has made the two boxes conformal.
  ASSERT_EQ(QORPolyOverlayExactConformity(*overlay, nullptr).Run(), S_OK);
  const unsigned nbSegments = overlay->GetNbSegments();
  for (const int operand : {0, 1}) {
    double area = 0;
    // The area becomes -1 unless the body has exactly one face, and it stays 0 if the callback is
    // never called. Both values fail the check below.
    const auto measure = [&](QORPolyBody& body) { area = body.GetNbFaces() == 1 ? Area(ToSoup(body)) : -1; };
    EXPECT_EQ(PolyOverlay::PatchRegionBody::Build(*overlay, operand, measure), S_OK);
    // The bottoms share the rectangle from (1, 2) to (4, 4), which is 3 by 2, seen alike from
    // either operand.
    EXPECT_NEAR(area, 3 * 2, 1e-12);
  }
  // Building the body for display must leave the overlay as it was.
  EXPECT_EQ(overlay->GetNbSegments(), nbSegments);
}

TEST(DebugOutput, ReportsAndCapturesButChangesNoResult) {
  // In this style the child starts the program afresh and runs the test from its beginning up to
  // the death statement, so the lines before it are executed in both processes.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The child finds the folder of its parent in the environment.
  const std::string fresh = testing::TempDir() + "overlay-debug-" + std::to_string(getpid());
  // The last argument 0 keeps a value that is already set. The child has another process number
  // and would otherwise name a folder of its own.
  setenv("QOR_TEST_DEBUG_FOLDER", fresh.c_str(), 0);
  const fs::path folder = std::getenv("QOR_TEST_DEBUG_FOLDER");
  fs::create_directories(folder);
  ASSERT_EXIT(UniteWithAllSwitches(folder), testing::ExitedWithCode(0), "");

  // This debug object has no callbacks, and the run happens without the switches of the child.
  // Equal results show that watching and capturing change nothing.
  QORPolyBodyOverlayDebug nobody;
  QORPolyBodyBooleanOptions options;
  options.SetDebugOverlay(&nobody);
  EXPECT_TRUE(Read(folder / "result") == Unite(options));
  const std::string console = Read(folder / "console");
  for (const char* const line : {"*** QORPolyBodyBoolean ***", "=== OVERLAY BEGIN ===", "  Solid body. ",
                                 "Time (ms)", "*** GetResult: eBooleanUnion ***",
                                 "Attempt 1, on exact points, between the operands: it has made the result.",
                                 "Done BuildBodyResult.", "=== OVERLAY END ==="})
    EXPECT_NE(console.find(line), std::string::npos) << line;
  for (const char* const word : {"FAILURE", "Logging Error"})
    EXPECT_EQ(console.find(word), std::string::npos) << word;

  // The second run has found the files of the first and begun a new series.
  // So do those that one context opens.
  for (const char* const name : {"S000-000.txt", "S000-000_Operand01.poly", "S000-000_Result.poly",
                                 "S001-000_Operand00.poly", "S002-000_Operand00.poly", "S003-000.txt"})
    EXPECT_FALSE(Read(folder / name).empty()) << name;
  // Each of the two unions is expected to stream one such file, and both must be kept side by
  // side.
  const auto isStreamed = [](const fs::path& file) { return file.string().ends_with("End_Op1.poly"); };
  EXPECT_EQ(std::count_if(fs::directory_iterator(folder), fs::directory_iterator(), isStreamed), 2);
  // Only the parent gets here, since the child has left inside the death statement.
  fs::remove_all(folder);
}

TEST(DebugOutput, ShowsWhereTheOperandsMeet) {
  struct Listener final : QORPolyBodyOverlayDebug::Callbacks {
    // Asking for the end stage alone leaves the contacts as they are when the search is over.
    bool DoBuildPoints(OperationType, unsigned stage) override { return stage == Poly::Overlay::Debug::eEnd; }
    bool DoBuildSegments(OperationType, unsigned stage) override {
      return stage == Poly::Overlay::Debug::eEnd;
    }
    void OverlayPoints(unsigned side, QORListValQORMathPoint& list) override {
      // Each call replaces the former content, so the last report for a side is what remains.
      points[side].assign(list.begin(), list.end());
    }
    void OverlaySegments(unsigned side, QORListValQORMathPoint& list) override {
      ends[side].assign(list.begin(), list.end());
    }
    // The first two entries belong to the operands. The third entry of the ends holds the segments
    // that join one operand to the other.
    std::vector<QORMathPoint> points[2], ends[3];
  } listener;
  QORPolyBodyOverlayDebug debug;
  debug.Set<QORPolyBodyOverlayDebug::Callbacks>(&listener);
  QORPolyBodyBooleanOptions options;
  options.SetDebugOverlay(&debug);
  options.SetGMTolerance(&QORGetDefaultTolerance());
  // The three bodies have to be reported at both levels. The listener is emptied in each round, so
  // the checks after the loop judge the run at level 0.
  for (const char* const level : {"1", "0"}) {
    const WatchedScope watched(level);
    listener = {};
    Unite(options);
    // These are the operands and the result.
    EXPECT_EQ(watched.CountLines("  QORPolyBody is 'QORBody ready'."), 3) << watched.GetText();
  }
  // All contacts join what lies in one place. They begin where an edge of one box pierces the other one.
  EXPECT_EQ(listener.points[0], listener.points[1]);
  EXPECT_EQ(listener.ends[0], listener.ends[1]);
  // Seen from above the outlines cross at (1, 4) and (4, 2), and the overlap reaches from z = 0 to
  // z = 3, which gives these four places.
  for (const QORMathPoint& pierced : {QORMathPoint(1, 4, 0), {4, 2, 0}, {1, 4, 3}, {4, 2, 3}})
    EXPECT_GT(std::ranges::count(listener.points[0], pierced), 0);
  // A segment is listed by its two ends, so there is exactly one joining segment for each contact
  // point.
  EXPECT_EQ(listener.ends[2].size(), 2 * listener.points[0].size());
}

TEST(DebugOutput, PrintsEveryRecordThatComesAndGoes) {
  // The watch starts before the overlay is made, so that the records of its construction are
  // counted too.
  const WatchedScope watched("3");
  const OverlayPtr overlay = MakeOverlay({GetOperand(0), GetOperand(1)});
  ASSERT_EQ(QORPolyOverlayExactConformity(*overlay, nullptr).Run(), S_OK);
  // What was added less what was removed must equal what the overlay still holds. The blank after
  // the kind keeps longer names with the same start from being counted.
  const auto countLeft = [&](const std::string& kind) {
    return watched.CountLines("Add" + kind + ' ') - watched.CountLines("Remove" + kind + ' ');
  };
  // A box has 6 faces, 12 edges and 8 vertices, so 26 cells, and the two operands make 52.
  EXPECT_EQ(countLeft("Cell"), 2 * (6 + 12 + 8));
  EXPECT_EQ(countLeft("Tip"), static_cast<int>(overlay->GetNbTips()));
  EXPECT_EQ(countLeft("Bar"), static_cast<int>(overlay->GetNbBars()));
  EXPECT_EQ(countLeft("Triangle"), static_cast<int>(overlay->GetNbTriangles()));
  EXPECT_EQ(countLeft("Point"), static_cast<int>(overlay->GetNbPoints()));
  EXPECT_EQ(countLeft("Segment"), static_cast<int>(overlay->GetNbSegments()));
  EXPECT_EQ(countLeft("Patch"), static_cast<int>(overlay->GetNbPatches()));
}

/// Each vertex of the curve is tied to what it lies on: a vertex, a bar or a triangle of the mesh.
TEST(DebugOutput, ShowsHowTheEditorTiesACurveToItsMesh) {
  const auto mesh = MakeMesh({{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {{0, 1, 2}, {0, 2, 3}}});
  const auto curve = zul::SharedPtr<QORPolyMeshCurve>::Attach(QORPolyMeshCurve::New(mesh.get()));
  // Counted from one, these are vertex 2, a place on the diagonal between vertices 1 and 3, and a
  // place inside triangle 2 with the corners 4, 1 and 3. The weights of each place sum to 1.
  for (const QORPolyMeshPointDef& point :
       {QORPolyMeshPointDef(2), {1, 3, 0.25, 0.75}, {2, 4, 1, 3, 0.5, 0.25, 0.25}})
    curve->AppendVertex(point);
  // The watch begins after the curve is complete, so only the records that the editor makes are
  // counted.
  const WatchedScope watched("3");
  const QORPolyMeshCurveEditor editor(*curve, nullptr);
  EXPECT_EQ(watched.CountLines("AddPoint "), 3) << watched.GetText();
  // Three tips belong to the vertices of the curve. The fourth is the mesh vertex that the first
  // of them lies on.
  EXPECT_EQ(watched.CountLines("AddTip "), 3 + 1);
  EXPECT_EQ(watched.CountLines("AddBar "), 1);
  EXPECT_EQ(watched.CountLines("AddTriangle "), 1);
}

TEST(DebugOutput, ShowsTheFacesThatLieOnEachOther) {
  struct Listener final : QORPolyBodyOverlayDebug::OverlapObserver {
    void Begin(double tolerance, double) override { overlayingTolerance = tolerance; }
    HRESULT ReportPair(unsigned, const QORMathPoint corners[6]) override {
      // The first three corners are one triangle, the last three the other. They are copied into a
      // soup, so nothing depends on the array after the call.
      pairs.push_back({{corners, corners + 6}, {{0, 1, 2}, {3, 4, 5}}});
      return S_OK;
    }
    void End(HRESULT code) override { result = code; }
    double overlayingTolerance = 0;
    std::vector<Soup> pairs;
    // Starting from a failure makes the later check for S_OK prove that End was really called.
    HRESULT result = E_FAIL;
  } listener;
  QORPolyBodyOverlayDebug debug;
  debug.Set<QORPolyBodyOverlayDebug::OverlapObserver>(&listener);
  QORPolyBodyBooleanOptions options;
  options.SetDebugOverlay(&debug);
  options.SetDoTolerant(true);
  options.SetOverlayingTolerance(1e-3);
  // The bottom of the stud, two triangles, lies within one triangle of the top.
  const BodyPtr stud = MakeSolid(Box({3, 0.5, 4}, {3.5, 1, 5}));
  {
    // The scope holds back the printed text and ends before the checks, so that their messages
    // reach the real output.
    const WatchedScope watched("0");
    BooleanRun(Road::Passes, *GetOperand(0), *stud, options)(Union);
  }
  EXPECT_EQ(listener.result, S_OK);
  EXPECT_EQ(listener.overlayingTolerance, 1e-3);
  ASSERT_EQ(listener.pairs.size(), 2u);
  for (const Soup& pair : listener.pairs) {
    EXPECT_TRUE(std::ranges::all_of(pair.points, [](const QORMathPoint& p) { return p.z == 4; }));
    // The triangle of the top has an area of 4 * 4 / 2 = 8 and each half of the stud's bottom 0.5
    // * 0.5 / 2 = 0.125. Each pair must hold one of either.
    EXPECT_NEAR(Area(pair), 8 + 0.125, 1e-12);
  }
}

TEST(DebugOutput, ShowsTheTrianglesAroundVerticesAndBars) {
  struct Hook final : QORPolyBodyOverlayDebug::WNPropagateObserver {
    void CaptureVertexFan(QORPolyBody& body, unsigned index, HRESULT) override {
      fans.push_back(ToSoup(body));
      // The fan is stored first, so an index that counts from one equals the new size.
      EXPECT_EQ(index, fans.size());
    }
    void CaptureBar(QORPolyBody& body, unsigned index, HRESULT code) override {
      bar = ToSoup(body);
      EXPECT_TRUE(index == 1 && code == S_FALSE);
    }
    std::vector<Soup> fans;
    Soup bar;
  } hook;
  PolyOverlay::WNPropagationDebugObserver observer(hook);
  const OverlayPtr overlay = MakeOverlay({GetOperand(0)});
  QORPolyOverlayFace* const face = overlay->GetOperand(0)->faces[0];
  QORMathPoint corner;
  face->GetVertexPosition(1, corner);
  // Of 40 requests for the same vertex the observer passes on 32 and drops the others.
  for (int i = 0; i < 40; ++i) observer.DumpVertexFan(face, 1);
  ASSERT_EQ(hook.fans.size(), 32u);  // The rest is too much.
  const Soup body = ToSoup(*GetOperand(0));
  // No triangle meets a vertex twice, so counting the corners at this position counts the
  // triangles around it, which depends on how the box is divided.
  std::size_t nbAround = 0;
  for (std::size_t t = 0; t < body.triangles.size(); ++t)
    for (int k = 0; k < 3; ++k) nbAround += body.Corner(t, k) == corner;
  const Soup& fan = hook.fans.back();
  EXPECT_EQ(fan.triangles.size(), nbAround);
  // The vertex itself has to come first in each triangle of its fan.
  for (std::size_t t = 0; t < fan.triangles.size(); ++t) EXPECT_EQ(fan.Corner(t, 0), corner);

  observer.AddBarTriangle(false, {0, 0, 9});  // No bar has begun.
  observer.BeginBar({0, 0, 0}, {1, 0, 0}, {0, 1, 0});
  observer.AddBarTriangle(true, {0, 0, 1});
  observer.EndBar(S_FALSE);
  ASSERT_EQ(hook.bar.triangles.size(), 2u);
  // The first triangle stands on the bar from (0, 0, 0) to (1, 0, 0). The added one starts at the
  // bar's second end, so it runs along the bar the other way. Each has an area of 0.5, and the
  // stray triangle from before must be absent.
  EXPECT_EQ(hook.bar.Corner(1, 0), QORMathPoint(1, 0, 0));
  EXPECT_NEAR(Area(hook.bar), 1, 1e-12);
}

TEST(Diagnosis, IsToldOfBadOperandsAndOfAnEmptyResult) {
  struct Listener final : QORPolyBodyOverlayDiagnosis {
    // Errors and warnings go into one set, so a code that is reported several times counts once.
    void ReportError(unsigned code) override { codes.insert(code); }
    void ReportWarning(unsigned code) override { codes.insert(code); }
    std::set<unsigned> codes;
  } listener;
  QORPolyBodyBooleanOptions options;
  options.SetDiagnosis(&listener);
  const BodyPtr apart = MakeSolid(Box({9, 9, 9}, {10, 10, 10}));
  BooleanRun(Road::Operator, *GetOperand(0), *apart, options)(Intersection);
  // The exchange hands out the codes and empties the set in one step, so each case starts with
  // nothing from the one before.
  EXPECT_EQ(std::exchange(listener.codes, {}), std::set<unsigned>{Listener::wResultEmpty});

  Soup open = Box({1, 1, 1}, {5, 5, 5});
  std::vector<int> faces = SidesOfBox(open);
  open.triangles.pop_back();
  // The list names a face for each triangle, so it has to shrink together with the triangles.
  faces.pop_back();
  const BodyPtr box = MakeBody(open, faces, true);
  BodyPtr result;
  BooleanRun(Road::Operator, *GetOperand(0), *box, options).GetResult(Union, result);
  EXPECT_EQ(std::exchange(listener.codes, {}),
            (std::set<unsigned>{Listener::eOperandNotWatertight, Listener::eDetectionContacts_Sides}));
  options.SetDoTolerant(true);
  options.SetOverlayingTolerance(1e-3);
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  BooleanRun(Road::Operator, *GetOperand(0), *box, options).GetResult(Union, result);
  // The tolerant run may report further codes, so only the one for the open operand is asked for.
  EXPECT_TRUE(std::exchange(listener.codes, {}).contains(Listener::eOperandNotWatertight));

  // A null body has to be refused with a null operand and an error code, without a run.
  EXPECT_EQ(MakeOverlay({GetOperand(0)}, options)->AddOperand(nullptr, nullptr, 1), nullptr);
  EXPECT_EQ(listener.codes, std::set<unsigned>{Listener::eOperand});
}

TEST(DebugOutput, TellsWhyARunFails) {
  // The skin of a box with a hole, which claims to bound a volume, and a box that crosses it elsewhere.
  Soup open = Box({0, 0, 0}, {4, 4, 4});
  std::vector<int> faces = SidesOfBox(open);
  open.triangles.pop_back();
  faces.pop_back();
  const BodyPtr a = MakeBody(open, faces, true);
  QORPolyBodyBooleanOptions options;
  options.SetDoTolerant(true);
  options.SetOverlayingTolerance(1e-3);
  struct Watcher final : QORPolyBodyOverlayDebug::StageCallBack {
    // Each beginning adds one and each end takes one away, over both kinds of stages. A failing
    // run must still close whatever it has opened, so the sum has to return to 0.
    void ReactBeginStage(Poly::Overlay::Debug::IterativeStage) override { ++nbOpen; }
    void ReactToEndStage(Poly::Overlay::Debug::IterativeStage) override { --nbOpen; }
    void ReactBeginStage(Poly::Overlay::Debug::GeneralStage) override { ++nbOpen; }
    void ReactToEndStage(Poly::Overlay::Debug::GeneralStage) override { --nbOpen; }
    int nbOpen = 0;
  } watcher;
  QORPolyBodyOverlayDebug debug;
  debug.Set<QORPolyBodyOverlayDebug::StageCallBack>(&watcher);
  options.SetDebugOverlay(&debug);
  const WatchedScope watched("1");
  BodyPtr result;
  EXPECT_TRUE(FAILED(BooleanRun(Road::Passes, *a, *GetOperand(1), options).GetResult(Union, result)));
  EXPECT_EQ(watched.CountLines("----- Logging Error: eOperandNotWatertight"), 1) << watched.GetText();
  // The reason for the refusal follows on the same line; the test fixes only its beginning and
  // that it is printed once.
  EXPECT_EQ(watched.CountLines("Attempt 1, in one run: refused, as "), 1) << watched.GetText();
  EXPECT_EQ(watcher.nbOpen, 0);

  QORPolyOverlayDebug context(nullptr);
  const OverlayPtr overlay = MakeOverlay({GetOperand(0)});
  // The overlay is announced to the context first. What is then reported to the diagnosis in its
  // options has to appear in the watched output.
  context.BeginOverlay(*overlay);
  overlay->GetOptions().GetDiagnosis()->ReportError(515);
  overlay->GetOptions().GetDiagnosis()->ReportWarning(QORPolyBodyOverlayDiagnosis::wResultEmpty);
  context.ReportFailure(QORPolyOverlayDebug::eNotConformal);
  // A code without a name must still leave a line, while the known warning is printed by its name.
  EXPECT_EQ(watched.CountLines("----- Logging Error: Unknown"), 1);
  EXPECT_EQ(watched.CountLines("----- Logging Warning: wResultEmpty"), 1);
  EXPECT_EQ(watched.CountLines("Overlay is not conformal."), 1);
}

}  // namespace
}  // namespace test
