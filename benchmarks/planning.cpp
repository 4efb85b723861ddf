// How many ways through a narrow passage the solver finds in a second, by number of threads, and what a
// nearest node costs in trees of growing size.
#include <benchmark/benchmark.h>

#include "../tests/PolyPathPlanning/PlanningWorld.h"
#include "QORPolyPathPlanningSolver.h"

namespace {

using test::PlanningWorld;

/// A wall with a hole through which the moving thing has to go lengthwise.
PlanningWorld Passage(PlanningWorld::Motion motion) {
  PlanningWorld world;
  world.motion = motion;
  const double half = motion == PlanningWorld::Free ? 2 : 1;
  world.walls = {{{9, -1, -1}, {11, 10 - half, 21}}, {{9, 10 + half, -1}, {11, 21, 21}}};
  if (motion == PlanningWorld::Free) {
    world.walls.push_back({{9, 8, -1}, {11, 12, 10 - half}});
    world.walls.push_back({{9, 8, 10 + half}, {11, 12, 21}});
  }
  world.thing.clear();  // many balls, so that a test costs about what it does for a simple body
  for (int i = 0; i <= 60; ++i) world.thing.push_back({{-1.5 + i * 0.05, 0, 0}, 0.5});
  return world;
}

void BM_Solutions(benchmark::State& state) {
  const PlanningWorld world = Passage(static_cast<PlanningWorld::Motion>(state.range(0)));
  const unsigned threads = static_cast<unsigned>(state.range(1));
  const auto checker = zul::MakeShared<test::WorldChecker>(world);
  const bool free = world.motion == PlanningWorld::Free;
  const std::vector<double> from =
      free ? std::vector<double>{4, 4, 4, 1, 1, 1} : std::vector<double>{4, 4, 1};
  const std::vector<double> to =
      free ? std::vector<double>{16, 16, 16, 2, 0, 0} : std::vector<double>{16, 16, 2};
  unsigned seed = 0;
  for (auto _ : state) {
    const test::Output unread;
    QORPolyUniformRandomGenerator generator(++seed);
    const auto space = world.MakeSpace(generator);
    QORPolyPathPlanningSolver solver(*checker);
    solver.SetBidirectionalSolving(QORPolyPathPlanningSolver::TwoTrees);
    solver.SetRRTThread(threads - threads / 2, threads / 2);
    solver.SetProblemDefinition(zul::MakeShared<QORPolyPPDefinition>(space->CreatePosition(from, false),
                                                                     space->CreatePosition(to, false)));
    while (solver.RunMT(1000) == S_FALSE) {
    }
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(BM_Solutions)
    ->ArgNames({"motion", "threads"})
    ->ArgsProduct({{PlanningWorld::Turning, PlanningWorld::Free}, {1, 2, 4, 8}})
    ->Iterations(100)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void BM_NearestNode(benchmark::State& state) {
  PlanningWorld world;
  world.motion = static_cast<PlanningWorld::Motion>(state.range(0));
  QORPolyUniformRandomGenerator generator;
  const auto space = world.MakeSpace(generator);
  const auto tree = zul::MakeShared<QORPolyPPRRT>();
  tree->Initialize(space->GetRandomPosition());
  QORPolyPPRRTNode* node;
  for (int i = 0; i < state.range(1); ++i)
    tree->AddConfiguration(space->GetRandomPosition(), tree->GetRoot(), node);
  for (auto _ : state) benchmark::DoNotOptimize(tree->GetNearestNeighbor(*space->GetRandomPosition()));
}
BENCHMARK(BM_NearestNode)
    ->ArgNames({"motion", "nodes"})
    ->ArgsProduct({{PlanningWorld::Point, PlanningWorld::Turning, PlanningWorld::Free},
                   {1000, 10000, 100000}})
    ->Unit(benchmark::kMicrosecond);

}  // namespace
