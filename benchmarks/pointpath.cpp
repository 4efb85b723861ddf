#include <benchmark/benchmark.h>

#include "Bodies.h"
#include "QORPolyPathPlanning.h"

namespace {

/// A way around a ball at a fiftieth of its radius, with nothing known before. The argument gives 8 n^2
/// triangles.
void AroundBall(benchmark::State& state) {
  const auto ball = test::MakeBody(test::Sphere({0, 0, 0}, 50, static_cast<int>(state.range(0))));
  QORPolyPathPlanning planner;
  for (auto _ : state) {
    planner.SetGeometry({{ball, {}}});
    benchmark::DoNotOptimize(planner.Run({-70, 1, 2}, {70, 3, 1}, 1));
  }
}
BENCHMARK(AroundBall)->Unit(benchmark::kMillisecond)->Arg(16)->Arg(64)->Arg(128)->Arg(256);

}  // namespace
