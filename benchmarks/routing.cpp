#include <benchmark/benchmark.h>

#include "../tests/routing2d/RoutingPlan.h"

namespace {

using test::Plan;
using test::Random;
using test::Routing;
using test::Uniform;
using test::UniformInt;

/// Boxes at random places of a loose raster, as they come from an automatic layout, and connectors between
/// ports of their own on random sides.
Plan Layout(int side, int connectors) {
  Random random(7);
  Plan plan;
  plan.boxes.push_back(QORMathBox2D({0, 0}, {100.0 * side, 100.0 * side}));
  for (int column = 0; column < side; ++column)
    for (int row = 0; row < side; ++row) {
      const double x = 100 * column + Uniform(random, 10, 40), y = 100 * row + Uniform(random, 10, 40);
      plan.boxes.push_back(QORMathBox2D({x, y}, {x + Uniform(random, 20, 50), y + Uniform(random, 20, 50)}));
    }
  const auto addPort = [&](int box) {
    plan.ports.push_back({static_cast<unsigned>(box), static_cast<Routing::BoxSide>(UniformInt(random, 0, 3)),
                          Routing::Fixed, Uniform(random, 0.02, 0.98)});
    return static_cast<int>(plan.ports.size());
  };
  for (int k = 0; k < connectors; ++k) {
    const int start = addPort(UniformInt(random, 1, side * side));
    plan.connectors.push_back({start, addPort(UniformInt(random, 1, side * side))});
  }
  return plan;
}

/// All connectors, one after the other. Arguments: boxes along each side, connectors, mode.
void RouteAll(benchmark::State& state) {
  const Plan plan = Layout(static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
  const auto mode = static_cast<Routing::ConnectorComputeMode>(state.range(2));
  for (auto _ : state) {
    QORPoly2DOrthogonalRouting router(plan.boxes[0], 1);
    plan.Fill(router);
    benchmark::DoNotOptimize(router.Compute(mode));
  }
}
BENCHMARK(RouteAll)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond)
    ->ArgsProduct({{10}, {500}, {0, 1, 2, 3}})
    ->ArgsProduct({{32}, {5000}, {0, 1, 2, 3}});

/// The same again after one box has moved a little.
void MoveOneBox(benchmark::State& state) {
  const Plan plan = Layout(static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
  const auto mode = static_cast<Routing::ConnectorComputeMode>(state.range(2));
  QORPoly2DOrthogonalRouting router(plan.boxes[0], 1);
  plan.Fill(router);
  router.Compute(mode);
  QORMathBox2D box = plan.boxes[plan.boxes.size() / 2];
  for (auto _ : state) {
    box.xmin += 0.01, box.xmax += 0.01;
    router.MoveBox(static_cast<unsigned>(plan.boxes.size() / 2), box);
    benchmark::DoNotOptimize(router.Compute(mode));
  }
}
BENCHMARK(MoveOneBox)->UseRealTime()->Unit(benchmark::kMillisecond)->Args({32, 5000, 3});

}  // namespace
