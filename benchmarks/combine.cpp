// How the operators on many bodies grow with their number, and clipping with the number of triangles. The
// second argument is 1 for one thread and 0 for all.

#include <benchmark/benchmark.h>

#include <cmath>

#include "Bodies.h"
#include "PolyThreadLimit.h"
#include "QORPolyBodyClipping.h"
#include "QORPolyBodyNaryCombine.h"
#include "QORPolyBodyNarySplitter.h"
#include "QORTolerance.h"

using namespace test;

namespace {

QORMathTransformation RandomPlacement(Random& random, double size) {
  const QORMathVector shift{Uniform(random, 0, size), Uniform(random, 0, size), Uniform(random, 0, size)};
  return QORMathTransformation(shift) * RandomMotion(random);
}

/// Turned boxes in a cube that grows with their number, so that each crosses a few others.
void CombineAllAtOnce(benchmark::State& state) {
  const auto box = MakeBody(Box({-1, -0.6, -0.3}, {1, 0.6, 0.3}));
  Random random(1);
  std::vector<QORMathTransformation> placements;
  for (int i = 0; i < state.range(0); ++i)
    placements.push_back(RandomPlacement(random, 1.6 * std::cbrt(state.range(0))));
  QORPolyBodyNaryCombine::Options options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  options.SetDisableMultithreading(state.range(1));
  QORPolyBodyNaryCombine combine;
  combine.SetOptions(options);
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
  for (int i = 0; i < state.range(0); ++i)
    placements.emplace_back(QORMathVector(-100, -90, -45 + 90.0 * i / state.range(0)));
  QORPolyBodyNarySplitter::Options options(QORGetDefaultTolerance());
  options.Set(zul::MakeShared<QORSoftwareConfiguration>());
  QORPolyBodyNarySplitter splitter;
  splitter.SetOptions(options);
  splitter.SetOperandToSplit(*ball, nullptr, -1);
  for (int i = 0; i < state.range(0); ++i) splitter.AddSplitterOperand(*sheet, &placements[i], i);
  const Poly::ThreadLimit limit(static_cast<int>(state.range(1)));
  for (auto _ : state)
    if (splitter.Run() != S_OK) state.SkipWithError("The split has failed.");
}
BENCHMARK(SplitBySheets)->ArgsProduct({{10, 30, 100}, {1, 0}})->Unit(benchmark::kMillisecond)->UseRealTime();

/// A ball of 8 n^2 triangles, clipped by a box.
void Clip(benchmark::State& state) {
  const auto ball = MakeBody(Sphere({}, 1, static_cast<int>(state.range(0))));
  const auto box = MakeBody(Box({-0.31, -0.52, -2}, {2, 2, 0.43}));
  QORPolyBodyClipping clipping;
  clipping.SetDisableMT(state.range(1));
  for (auto _ : state)
    if (clipping.Clip({ball.get(), nullptr, 0}, {box.get(), nullptr, 1}) != S_OK)
      state.SkipWithError("The clipping has failed.");
}
BENCHMARK(Clip)->ArgsProduct({{16, 64, 128, 256}, {1, 0}})->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
