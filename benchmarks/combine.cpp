// How the operators on many bodies grow with their number, and clipping with the number of triangles. The
// second argument is 1 for one thread and 0 for all.

#include <benchmark/benchmark.h>

#include <array>
#include <cmath>

#include "Bodies.h"
#include "PolyThreadLimit.h"
#include "QORPolyBodyBooleanImpl.h"
#include "QORPolyBodyClipping.h"
#include "QORPolyBodyNaryCombine.h"
#include "QORPolyBodyNarySplitter.h"
#include "QORPolyExactBoolean3D.h"
#include "QORTolerance.h"

using namespace test;

namespace {

QORMathTransformation RandomPlacement(Random& random, double size) {
  // Braces make the three draws happen from left to right, which parentheses would not promise, so
  // one seed gives the same shift with each compiler.
  const QORMathVector shift{Uniform(random, 0, size), Uniform(random, 0, size), Uniform(random, 0, size)};
  return QORMathTransformation(shift) * RandomMotion(random);
}

/// Turned boxes in a cube that grows with their number, so that each crosses a few others.
void CombineAllAtOnce(benchmark::State& state) {
  const auto box = MakeBody(Box({-1, -0.6, -0.3}, {1, 0.6, 0.3}));
  Random random(1);
  std::vector<QORMathTransformation> placements;
  // The side grows with the cube root of the number, which keeps the density: each box of volume
  // 1.44 has about 4.1 units of space, whether 10 boxes share a cube of side 3.4 or 1000 one of
  // side 16.
  for (int i = 0; i < state.range(0); ++i)
    placements.push_back(RandomPlacement(random, 1.6 * std::cbrt(state.range(0))));
  QORPolyBodyNaryCombine::Options options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  // Here the argument is a flag that turns threads off, so 1 means one thread; Poly::ThreadLimit
  // below takes the same 1 and 0 as a limit.
  options.SetDisableMultithreading(state.range(1));
  QORPolyBodyNaryCombine combine;
  combine.SetOptions(options);
  // Operands go in once, before the timed loop, and the same object then runs again and again.
  for (const QORMathTransformation& placement : placements) combine.AddPolyBody(*box, &placement);
  for (auto _ : state)
    if (combine.Run() != S_OK) state.SkipWithError("The combine has failed.");
}
BENCHMARK(CombineAllAtOnce)
    ->ArgsProduct({{10, 100, 300, 1000}, {1, 0}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

/// A ball of 2,048 triangles in slanted slices.
void SplitBySheets(benchmark::State& state) {
  Random random(1);
  const auto ball = MakeBody(Moved(Sphere({}, 50, 16), RandomMotion(random)));
  const auto sheet = MakeBody(Sheet(200, 200, 1, 1, 0, random));
  std::vector<QORMathTransformation> placements;
  // The heights start at -45 and stop one step short of 45: ten sheets lie 9 apart, from -45 to
  // 36.
  for (int i = 0; i < state.range(0); ++i)
    placements.emplace_back(QORMathVector(-100, -90, -45 + 90.0 * i / state.range(0)));
  QORPolyBodyNarySplitter::Options options(QORGetDefaultTolerance());
  options.Set(zul::MakeShared<QORSoftwareConfiguration>());
  QORPolyBodyNarySplitter splitter;
  splitter.SetOptions(options);
  splitter.SetOperandToSplit(*ball, nullptr, -1);
  // Takes addresses into the vector, so it must come after the last emplace_back, which could move
  // the elements. The sheets are numbered from 0, apart from the -1 of the ball.
  for (int i = 0; i < state.range(0); ++i) splitter.AddSplitterOperand(*sheet, &placements[i], i);
  // A named local, so that it lives until the function ends and spans all timed runs.
  const Poly::ThreadLimit limit(static_cast<int>(state.range(1)));
  for (auto _ : state)
    if (splitter.Run() != S_OK) state.SkipWithError("The split has failed.");
}
BENCHMARK(SplitBySheets)->ArgsProduct({{10, 30, 100}, {1, 0}})->Unit(benchmark::kMillisecond)->UseRealTime();

// The values 0 to 3 come straight from the second benchmark argument and also index the labels in
// DrillHoles, so the order here, the argument list and the labels must change together.
enum class Road { ExactBoolean, BodyBoolean, Combine, Split };

// Sets up one operator from scratch and runs it once, so the time of a road includes adding its
// operands. The first two roads read only allDrills, the other two only drills.
HRESULT Drill(Road road, const QORPolyBody& block, const std::vector<zul::SharedPtr<QORPolyBody>>& drills,
              const QORPolyBody& allDrills) {
  switch (road) {
    case Road::ExactBoolean:
      // Works on the bare meshes of the two bodies and reports success as a bool, which is turned
      // into an HRESULT so that the caller can treat all roads alike.
      return QORPolyExactBoolean3D().Run(QORPolyBoolean::eBooleanSubtraction, *block.GetFace(1)->GetMesh(),
                                         nullptr, *allDrills.GetFace(1)->GetMesh(), nullptr)
                 ? S_OK
                 : E_FAIL;
    case Road::BodyBoolean: {
      QORPolyBodyBooleanImpl boolean;
      boolean.AddOperand(block, nullptr, 0);
      boolean.AddOperand(allDrills, nullptr, 1);
      // Stays null if Make fails, in which case there is nothing to release; otherwise the
      // reference handed out by GetResult must be given back here.
      QORPolyBody* result = nullptr;
      // The passes give up on so many bores.
      PolyOverlay::BooleanAttempt attempt;
      attempt.way = attempt.BetweenOperands;
      // Make is not told which operation is wanted; the subtraction is only picked in GetResult,
      // which is asked only if Make has succeeded.
      HRESULT code = boolean.Make(attempt);
      if (SUCCEEDED(code)) code = boolean.GetResult(result, nullptr, QORPolyBoolean::eBooleanSubtraction);
      if (result) result->Release();
      return code;
    }
    // Neither this road nor the next sets a thread option; the limit that DrillHoles holds is what
    // tells their runs apart.
    case Road::Combine: {
      QORPolyBodyNaryCombine::Options options;
      options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
      QORPolyBodyNaryCombine combine;
      combine.SetOptions(options);
      combine.AddPolyBody(block, nullptr);
      for (const auto& drill : drills) combine.AddPolyBody(*drill, nullptr);
      return combine.Run();
    }
    case Road::Split: {
      QORPolyBodyNarySplitter::Options options(QORGetDefaultTolerance());
      options.Set(zul::MakeShared<QORSoftwareConfiguration>());
      QORPolyBodyNarySplitter splitter;
      splitter.SetOptions(options);
      splitter.SetOperandToSplit(block, nullptr, -1);
      for (std::size_t i = 0; i < drills.size(); ++i)
        splitter.AddSplitterOperand(*drills[i], nullptr, static_cast<int>(i));
      return splitter.Run();
    }
  }
  // Reached only by a value outside the enumeration, as each case above returns.
  return E_FAIL;
}

/// Bores of eight sides through a plate, in rows of ten, all in one run. The first two roads subtract them as
/// one body; the others take each as an operand, and unite it with the plate or part the plate by it.
void DrillHoles(benchmark::State& state) {
  Random random(1);
  const QORMathTransformation motion = RandomMotion(random);
  const int count = static_cast<int>(state.range(0));
  std::vector<Soup> bores;
  // Bore 23 stands at x = 3, y = 2, thanks to the integer division. With a radius of 0.3 and a
  // pitch of 1, neighbours stay at least 0.4 apart. The prisms reach from -1 to 2, past the plate
  // from 0 to 1, so that no end face falls together with a face of the plate.
  for (int i = 0; i < count; ++i)
    bores.push_back(Moved(
        Moved(Prism(RegularPolygon(8, 0.3), -1, 2), QORMathTransformation(QORMathVector(i % 10, i / 10, 0))),
        motion));
  // The plate gets the same motion as the bores, so they still fit together while the faces no
  // longer follow the axes.
  const auto block = MakeBody(Moved(Box({-1, -1, 0}, {10, count / 10 + 1.0, 1}), motion)),
             allDrills = MakeBody(Together(bores));
  std::vector<zul::SharedPtr<QORPolyBody>> drills;
  for (const Soup& bore : bores) drills.push_back(MakeBody(bore));
  const auto road = static_cast<Road>(state.range(1));
  const Poly::ThreadLimit limit(static_cast<int>(state.range(2)));
  // Returns at once on failure, so a failed case gets no label.
  for (auto _ : state)
    if (Drill(road, *block, drills, *allDrills) != S_OK) return state.SkipWithError("The run has failed.");
  state.SetLabel(std::array{"exact boolean", "body boolean", "combine", "split"}[state.range(1)]);
}
BENCHMARK(DrillHoles)
    ->ArgsProduct({{100, 300, 1000}, {0, 1, 2, 3}, {1, 0}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

/// A ball of 8 n^2 triangles, clipped by a box.
void Clip(benchmark::State& state) {
  const auto ball = MakeBody(Sphere({}, 1, static_cast<int>(state.range(0))));
  // Only the sides at x = -0.31, y = -0.52 and z = 0.43 cut the ball of radius 1; the other three
  // lie at a distance of 2 and miss it.
  const auto box = MakeBody(Box({-0.31, -0.52, -2}, {2, 2, 0.43}));
  QORPolyBodyClipping clipping;
  clipping.SetDisableMT(state.range(1));
  for (auto _ : state)
    if (clipping.Clip({ball.get(), nullptr, 0}, {box.get(), nullptr, 1}) != S_OK)
      state.SkipWithError("The clipping has failed.");
}
BENCHMARK(Clip)->ArgsProduct({{16, 64, 128, 256}, {1, 0}})->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
