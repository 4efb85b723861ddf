#include <benchmark/benchmark.h>

#include "Bodies.h"
#include "QORPolyPathPlanning.h"

namespace {

/// A way around a ball at a fiftieth of its radius, with nothing known before. The argument gives 8 n^2
/// triangles.
void AroundBall(benchmark::State& state) {
  const auto ball = test::MakeBody(test::Sphere({0, 0, 0}, 50, static_cast<int>(state.range(0))));
  QORRawCollPV bodies;
  bodies.Append(ball.get());
  bodies.Append(nullptr);
  QORPolyPathPlanning planner;
  for (auto _ : state) {
    planner.SetGeometry(bodies);
    benchmark::DoNotOptimize(planner.Run({-70, 1, 2}, {70, 3, 1}, 1));
  }
}
BENCHMARK(AroundBall)->Unit(benchmark::kMillisecond)->Arg(16)->Arg(64)->Arg(128)->Arg(256);

/// The same around a cube of 12 triangles. The first argument is its side in tolerances; with the second it
/// is tilted, so that no wall lies along the axes.
void AroundCube(benchmark::State& state) {
  const auto cube = test::MakeBody(test::Box({-50, -50, -50}, {50, 50, 50}));
  QORMathTransformation placement(QORMath3x3Matrix(state.range(1) ? 0.7 : 0.0, {1, 2, 3}), {});
  QORRawCollPV bodies;
  bodies.Append(cube.get());
  bodies.Append(&placement);
  QORPolyPathPlanning planner;
  for (auto _ : state) {
    planner.SetGeometry(bodies);
    benchmark::DoNotOptimize(planner.Run({-120, 0, 0}, {120, 0, 0}, 100.0 / state.range(0)));
  }
}
BENCHMARK(AroundCube)
    ->Unit(benchmark::kMillisecond)
    ->Args({100, 0})
    ->Args({1000, 0})
    ->Args({10000, 0})
    ->Args({100, 1})
    ->Args({300, 1});

/// From one half of a tilted room into the other. The argument is the width of the opening between them in
/// hundredths of what passes.
void ThroughOpening(benchmark::State& state) {
  constexpr double Room = 15, Thick = 0.1;
  const double half = state.range(0) / 100.0;
  const auto room =
      test::MakeBody(test::Together({test::Box({-Room, -Thick, -Room}, {-half, Thick, Room}),
                                     test::Box({half, -Thick, -Room}, {Room, Thick, Room}),
                                     test::Box({-half, -Thick, -Room}, {half, Thick, -half}),
                                     test::Box({-half, -Thick, half}, {half, Thick, Room}),
                                     test::Reversed(test::Box({-Room, -Room, -Room}, {Room, Room, Room}))}));
  QORMathTransformation placement(QORMath3x3Matrix(0.7, {1, 2, 3}), {});
  QORRawCollPV bodies;
  bodies.Append(room.get());
  bodies.Append(&placement);
  QORPolyPathPlanning planner;
  for (auto _ : state) {
    planner.SetGeometry(bodies);
    benchmark::DoNotOptimize(
        planner.Run(placement * QORMathPoint(3, -10, 2), placement * QORMathPoint(-2, 10, 1), 1));
  }
}
BENCHMARK(ThroughOpening)->Unit(benchmark::kMillisecond)->Arg(1)->Arg(90)->Arg(120)->Arg(400);

}  // namespace
