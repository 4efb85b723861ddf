#include <algorithm>
#include <numbers>
#include <numeric>
#include <set>

#include "BooleanJudge.h"
#include "LatticeBoxes.h"
#include "Origins.h"
#include "QORIPolyNarySplitterJsonReplay.h"
#include "QORTolerance.h"

using namespace test;

namespace {

/// A large square across one axis.
Soup Plane(int axis, double at) {
  Soup square = Square(20, at);
  for (QORMathPoint& p : square.points)
    p = QORMathPoint(p[(5 - axis) % 3], p[(6 - axis) % 3], p[(7 - axis) % 3]);
  return square;
}

/// Unit cubes in one surface, without the squares between them.
Soup Cubes(const std::set<std::array<int, 3>>& cells) {
  Soup surface;
  for (const std::array<int, 3>& cell : cells) {
    const QORMathPoint low(cell[0], cell[1], cell[2]);
    Soup cube = Box(low, low + QORMathVector(1, 1, 1));
    std::erase_if(cube.triangles, [&](const std::array<int, 3>& t) {
      const QORMathVector out =
          (cube.points[t[1]] - cube.points[t[0]]) ^ (cube.points[t[2]] - cube.points[t[0]]);
      return cells.contains({cell[0] + int(out.x), cell[1] + int(out.y), cell[2] + int(out.z)});
    });
    surface = Together({surface, cube});
  }
  return Welded(surface);
}

class NarySplitter : public testing::TestWithParam<bool> {
 protected:
  /// The tools get the tags -1, -2 and so on.
  QORPolyBodyNarySplitter Prepare(const BodyPtr& solid, const std::vector<BodyPtr>& tools) {
    QORPolyBodyNarySplitter::Options options(QORGetDefaultTolerance());
    if (GetParam()) options.Set(zul::MakeShared<QORSoftwareConfiguration>());
    QORPolyBodyNarySplitter splitter;
    splitter.SetOptions(options);
    splitter.SetOperandToSplit(*_bodies.emplace_back(solid), nullptr, 2'000'000'000);
    int tag = 0;
    for (const BodyPtr& tool : tools)
      splitter.AddSplitterOperand(*_bodies.emplace_back(tool), nullptr, --tag);
    return splitter;
  }

  static testing::AssertionResult Gives(QORPolyBodyNarySplitter splitter,
                                        const std::vector<double>& expected) {
    if (const HRESULT code = splitter.Run(); code != S_OK)
      return testing::AssertionFailure() << "code " << code;
    const std::vector<double> found = Volumes(*splitter.GetResult());
    if (std::ranges::equal(found, expected, [](double a, double b) { return std::abs(a - b) < 1e-9; }))
      return testing::AssertionSuccess();
    return testing::AssertionFailure() << testing::PrintToString(found);
  }

  const Soup _box = Box({0, 0, 0}, {4, 4, 4});
  std::vector<BodyPtr> _bodies;
};

TEST_P(NarySplitter, PiecesHaveTheirVolumes) {
  const auto sheet = [](int axis, double at) { return MakeSheet(Plane(axis, at)); };
  const struct {
    const char* name;
    std::vector<BodyPtr> tools;
    std::vector<double> volumes;
  } cases[] = {
      {"none", {}, {64}},
      {"parallel", {sheet(2, 1), sheet(2, 2.5)}, {16, 24, 24}},
      {"crossing", {sheet(0, 1), sheet(1, 1), sheet(2, 2)}, {2, 2, 6, 6, 6, 6, 18, 18}},
      {"twice the same", {sheet(0, 1), sheet(0, 1)}, {16, 48}},
      {"outside, on a face, ending inside", {sheet(0, 9), sheet(1, 4), MakeSheet(Square(2, 1))}, {64}},
      {"solids", {MakeBox(Box({1, 1, 1}, {2, 2, 2})), MakeBody(Box({3, 3, 3}, {9, 9, 9}))}, {1, 1, 62}},
  };
  for (const auto& each : cases) {
    EXPECT_TRUE(Gives(Prepare(MakeBox(_box), each.tools), each.volumes)) << each.name;
    EXPECT_TRUE(Gives(Prepare(MakeBody(_box), {each.tools.rbegin(), each.tools.rend()}), each.volumes))
        << each.name;
  }
}

/// Two cubes on a slab touch along an upright edge. Three of the four squares there belong to one face, which
/// hangs together elsewhere and does not meet the sheet.
TEST_P(NarySplitter, AFaceMayMeetAnEdgeThreeTimes) {
  const Soup solid = Cubes({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {0, 0, 1}, {1, 1, 1}});
  std::vector<int> faces;
  for (const auto& corners : solid.triangles)
    faces.push_back(std::ranges::all_of(
        corners, [&](int corner) { return solid.points[corner].x >= 1 && solid.points[corner].z >= 1; }));
  EXPECT_TRUE(Gives(Prepare(MakeBody(solid, faces, true), {MakeSheet(Plane(0, 0.5))}), {1.5, 4.5}));
}

TEST_P(NarySplitter, ShellsThatStandOnEachOther) {
  const Soup solid = Together({Box({0, 0, 0}, {8, 8, 1}), Box({2, 2, 1}, {6, 6, 3})});
  EXPECT_TRUE(Gives(Prepare(MakeBody(solid), {MakeSheet(Plane(0, 3))}), {8, 24, 24, 40}));
}

/// The tool meets the solid only where the walls of the two shells lie on each other. Rounding puts them in
/// the wrong order here and there: number 96 does so beside the tool.
TEST_P(NarySplitter, AToolMayStandOnTheWallBetweenShells) {
  for (int i = 0; i < Cases(100); ++i) {
    Random random(i);
    const QORMathTransformation motion = i == 0 ? QORMathTransformation() : RandomMotion(random);
    const auto make = [&](const Soup& soup) { return MakeBody(Moved(soup, motion)); };
    QORPolyBodyNarySplitter splitter =
        Prepare(make(Together({Box({0, 0, 0}, {1, 1, 1}), Box({1, 0, 0}, {2, 1, 2})})),
                {make(Box({1, 0.25, 0.25}, {1.5, 0.75, 0.75}))});
    ASSERT_EQ(splitter.Run(), S_OK) << i;
    const std::vector<double> volumes = Volumes(*splitter.GetResult());
    ASSERT_EQ(volumes.size(), 3u) << i;
    EXPECT_NEAR(volumes[0], 0.125, 0.01) << i;  // points move by the tolerance
    EXPECT_NEAR(volumes[2], 1.875, 0.01) << i;
  }
}

/// The common wall of two blocks has other triangles on each side. Turned, they cross all over by rounding.
TEST_P(NarySplitter, FineBlocksThatShareAWall) {
  constexpr int Size = 16, Coarser = 15;
  const Soup first = LatticeBox({0, 0, 0}, {Size, Size, Size});
  Soup second = LatticeBox({0, 0, 0}, {Coarser, Coarser, Coarser});
  constexpr double Scale = double{Size} / Coarser;
  for (QORMathPoint& p : second.points) p = QORMathPoint(Size + Scale * p.x, Scale * p.y, Scale * p.z);
  Random random(0);
  const QORMathTransformation motion = RandomMotion(random);
  const BodyPtr blocks = MakeBody(Moved(Together({first, second}), motion));
  QORPolyBodyNarySplitter splitter = Prepare(blocks, {MakeSheet(Moved(Square(100, 4.1), motion))});
  ASSERT_EQ(splitter.Run(), S_OK);
  const std::vector<double> pieces = Volumes(*splitter.GetResult());
  EXPECT_GE(pieces.size(), 2u);
  EXPECT_NEAR(std::accumulate(pieces.begin(), pieces.end(), 0.0), 2 * Size * Size * Size, 1e-6);
}

/// A turned sheet lies in a face only up to rounding.
TEST_P(NarySplitter, SheetsInTheFacesOfATurnedSolidTakeNothingFromIt) {
  Random random(7);
  for (int i = 0; i < Cases(8); ++i) {
    const QORMathTransformation motion = RandomMotion(random);
    const auto sheet = [&](int axis, double at) { return MakeSheet(Moved(Plane(axis, at), motion)); };
    QORPolyBodyNarySplitter splitter =
        Prepare(MakeSolid(Moved(_box, motion)),
                {sheet(0, 4), sheet(1, 4), sheet(2, 4), sheet(0, 0), sheet(1, 0), sheet(2, 0), sheet(2, 1)});
    ASSERT_EQ(splitter.Run(), S_OK) << i;
    const std::vector<double> volumes = Volumes(*splitter.GetResult());
    ASSERT_EQ(volumes.size(), 2u) << i;
    EXPECT_NEAR(volumes[0], 16, 0.05);  // points move by the tolerance
    EXPECT_NEAR(volumes[1], 48, 0.05);
  }
}

TEST_P(NarySplitter, ASliceThinnerThanTwiceTheToleranceGoesToItsNeighbour) {
  EXPECT_TRUE(Gives(Prepare(MakeBox(_box), {MakeSheet(Plane(2, 1)), MakeSheet(Plane(2, 1.0019))}), {16, 48}));
}

/// A plate that is thinner than twice the tolerance is not divided, and may be refused. Nor does a sheet that
/// lies nearly flat cut a wedge off that is so thin.
TEST_P(NarySplitter, ThinPlatesKeepTheirThickness) {
  const double tolerance = QORGetDefaultTolerance().GetResolution();
  for (const double tolerances : {0.6, 4.0}) {
    const double thickness = tolerances * tolerance;
    const Soup box = Box({-0.1, -0.05, 0}, {0.1, 0.05, thickness});
    const BodyPtr plate = MakeSolid(box);
    Random random(1);
    for (int i = 0; i < Cases(20); ++i) {
      const QORMathLine axis({0, 0, 0}, RandomHull(random, 4).points[0].ToVector());
      const QORMathTransformation turn(Uniform(random, 0, QOR2PI), axis);
      const QORMathVector normal = turn * QORMathVector(0, 0, 1);
      double below = 0, above = 0;  // how far the plate reaches from the sheet
      for (const QORMathPoint& corner : box.points) {
        below = std::max(below, -(normal * corner.ToVector()));
        above = std::max(above, normal * corner.ToVector());
      }
      const double wedge = std::min(below, above);
      if (std::abs(wedge - 2 * tolerance) < tolerance) continue;  // points move by the tolerance
      QORPolyBodyNarySplitter splitter = Prepare(plate, {MakeSheet(Moved(Square(1), turn))});
      const HRESULT code = splitter.Run();
      if (tolerances < 1 && code == E_FAIL) continue;
      ASSERT_EQ(code, S_OK) << i;
      const std::vector<double> volumes = Volumes(*splitter.GetResult());
      EXPECT_EQ(volumes.size(), std::min(thickness, wedge) < 2 * tolerance ? 1u : 2u) << i;
      const double whole = 0.02 * thickness;
      EXPECT_NEAR(std::accumulate(volumes.begin(), volumes.end(), 0.0), whole, 0.01 * whole) << i;
    }
  }
}

TEST_P(NarySplitter, SlantedSheetsPartASolidCompletely) {
  Random random(3);
  for (int i = 0; i < Cases(6); ++i) {
    const Soup solid = Moved(Box({-3, -3, -3}, {3, 3, 3}), RandomMotion(random));
    std::vector<BodyPtr> tools;
    for (int k = 0; k < 3; ++k) tools.push_back(MakeSheet(Moved(Square(20), RandomMotion(random))));
    QORPolyBodyNarySplitter splitter = Prepare(MakeSolid(solid), tools);
    OriginRecorder origins(/*withGeometry=*/true);
    splitter.SetObserver(&origins);
    ASSERT_EQ(splitter.Run(), S_OK) << i;
    const std::vector<double> volumes = Volumes(*splitter.GetResult());
    EXPECT_GE(volumes.size(), 4u);
    EXPECT_GT(volumes.front(), 0);
    EXPECT_NEAR(std::accumulate(volumes.begin(), volumes.end(), 0.0), 216,
                0.05);  // points move by the tolerance
    EXPECT_TRUE(origins.AreTrueOf(*splitter.GetResult(), 1e-3));
    const std::string first = Describe(*splitter.GetResult());
    ASSERT_EQ(splitter.Run(), S_OK);
    EXPECT_EQ(Describe(*splitter.GetResult()), first);
  }
}

/// Between the sheets lie needles of no volume, one along each bit of the common line. A triangle without an
/// area would hide that a neighbour lacks a vertex there.
TEST_P(NarySplitter, SheetsThroughOneLineLeaveNoNeedles) {
  Random random(5);
  constexpr int NbSheets = 5;
  constexpr double Size = 5000;
  for (int i = 0; i < Cases(20); ++i) {
    const QORMathTransformation motion = RandomMotion(random);
    const double start = Uniform(random, 0, 1);
    std::vector<BodyPtr> tools;
    for (int k = 0; k < NbSheets; ++k) {
      const double angle = start + k * std::numbers::pi / NbSheets;
      const QORMathVector along = QORMathVector(std::cos(angle), std::sin(angle), 0) * Size;
      const QORMathVector up(0, 0, Size);
      const QORMathPoint o;
      const Soup sheet = {{o - along - up, o + along - up, o + along + up, o - along + up},
                          {{0, 1, 2}, {0, 2, 3}}};
      tools.push_back(MakeSheet(Moved(sheet, motion)));
    }
    std::ranges::shuffle(tools, random);
    const double half = Size / 2;
    QORPolyBodyNarySplitter splitter =
        Prepare(MakeSolid(Moved(Box({-half, -half, -half}, {half, half, half}), motion)), tools);
    ASSERT_EQ(splitter.Run(), S_OK) << i;
    EXPECT_EQ(splitter.GetResult()->GetNbVolumes(), 2 * NbSheets) << i;
    const Soup pieces = ToSoup(*splitter.GetResult());
    for (std::size_t t = 0; t < pieces.triangles.size(); ++t) {
      const auto [a, b, c] = GetTriangle(pieces, t);
      EXPECT_GT(((b - a) ^ (c - a)).Norm(), 1e-6) << i;
    }
  }
}

TEST_P(NarySplitter, VolumesThatAreNotNamedStayWhole) {
  QORPolyBodyNarySplitter halves = Prepare(MakeBox(_box), {MakeSheet(Plane(0, 1))});
  ASSERT_TRUE(Gives(halves, {16, 48}));
  const BodyPtr two = halves.GetResult();
  QORPolyVolume* const small = two->GetVolume(Volume(ToSoup(*two->GetVolume(1))) < 20 ? 1 : 2);

  QORPolyBodyNarySplitter splitter = Prepare(two, {MakeSheet(Plane(2, 1)), MakeSheet(Plane(1, 2))});
  splitter.AddSplitterInfo(-1, {small});
  splitter.AddSplitterInfo(small, {77});
  EXPECT_TRUE(Gives(splitter, {2, 2, 6, 6, 24, 24}));
}

TEST_P(NarySplitter, Refusals) {
  const BodyPtr box = MakeBox(_box), sheet = MakeSheet(Plane(0, 1));
  QORPolyBodyNarySplitter withoutOptions;
  withoutOptions.SetOperandToSplit(*box, nullptr, 0);
  EXPECT_EQ(withoutOptions.Run(), E_FAIL);

  QORPolyBodyNarySplitter stopped = Prepare(box, {sheet}), foreign = Prepare(box, {sheet});
  stopped.SetProgressCallback(zul::MakeShared<RefusingProgress>().get());
  EXPECT_EQ(stopped.Run(), E_ABORT);
  EXPECT_FALSE(stopped.GetResult());
  foreign.AddSplitterInfo(-1, {sheet->GetFace(1)});
  EXPECT_EQ(foreign.Run(), E_FAIL);
}

/// Keeps what it hears where the test can see it.
class Recorder final : public QORIPolyNarySplitterJsonReplay {
 public:
  HRESULT Replay() override { return E_NOTIMPL; }
  HRESULT RecordInputs(const std::shared_ptr<QORPolyBodyOperandInfo>& operandToSplit,
                       const std::vector<QORPolyBodyOperandInfo>& splitters,
                       const std::shared_ptr<QORPolyBodyNarySplitter::Options>&,
                       const SplitterInfo& splitterInfo) override {
    tags = {operandToSplit->tag};
    for (const QORPolyBodyOperandInfo& splitter : splitters) tags.push_back(splitter.tag);
    for (const auto& [cell, allowed] : splitterInfo) tags.insert(tags.end(), allowed.begin(), allowed.end());
    return S_OK;
  }
  HRESULT RecordResult(QORPolyBody* body) override {
    result = body;
    return S_OK;
  }

  static inline std::vector<int> tags;
  static inline const QORPolyBody* result = nullptr;
};

TEST_P(NarySplitter, ARecorderHearsOfItsRuns) {
  struct Recording {
    Recording() { PolyJSON::Replay::SetRecordLevel(1); }
    ~Recording() { PolyJSON::Replay::SetRecordLevel(0); }
  } recording;
  const std::string name = QORIPolyNarySplitterJsonReplay::GetName();
  EXPECT_EQ(name, "NarySplitter");
  for (const bool isKnown : {false, true}) {
    // An empty library stands for this program.
    PolyJSON::Replay::SetDllMethodInfo(name, {"", isKnown ? "NewNarySplitterRecorder" : ""});
    const BodyPtr solid = MakeBox(_box);
    QORPolyBodyNarySplitter splitter = Prepare(solid, {MakeSheet(Plane(0, 1)), MakeSheet(Plane(1, 2))});
    splitter.AddSplitterInfo(solid->GetVolume(1), {-2, -1});
    ASSERT_EQ(splitter.Run(), S_OK);
    EXPECT_EQ(Recorder::tags, isKnown ? std::vector({2'000'000'000, -1, -2, -2, -1}) : std::vector<int>());
    EXPECT_EQ(Recorder::result, isKnown ? splitter.GetResult().get() : nullptr);
  }
  Recorder::tags.clear();
  Recorder::result = nullptr;
}

INSTANTIATE_TEST_SUITE_P(WithAndWithoutConfiguration, NarySplitter, testing::Bool());

}  // namespace

extern "C" QOR_EXPORT QORIPolyNarySplitterJsonReplay* NewNarySplitterRecorder() { return new Recorder; }
