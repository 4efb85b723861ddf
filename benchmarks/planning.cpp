// How many ways through a narrow passage the solver finds in a second, by number of threads, and what a
// nearest node costs in trees of growing size.
#include <benchmark/benchmark.h>

#include "../tests/PolyPathPlanning/PlanningWorld.h"
#include "QORPolyPathPlanningSolver.h"

namespace {

using test::PlanningWorld;

/// A wall with a hole through which the moving thing has to go lengthwise.
PlanningWorld Passage(PlanningWorld::Motion motion) {
  // The wall fills x from 9 to 11, and its two parts leave y open from 10 - half to 10 + half.
  // Turning gets a slot 2 wide.
  PlanningWorld world;
  world.motion = motion;
  const double half = motion == PlanningWorld::Free ? 2 : 1;
  world.walls = {{{9, -1, -1}, {11, 10 - half, 21}}, {{9, 10 + half, -1}, {11, 21, 21}}};
  // With free motion the thing could also pass at any height, so two more boxes close the slot
  // below and above. What remains is an opening 4 by 4. Their y range from 8 to 12 is the slot for
  // half = 2 and has to follow if that value changes.
  if (motion == PlanningWorld::Free) {
    world.walls.push_back({{9, 8, -1}, {11, 12, 10 - half}});
    world.walls.push_back({{9, 8, 10 + half}, {11, 12, 21}});
  }
  world.thing.clear();  // many balls, so that a test costs about what it does for a simple body
  // 61 balls of radius 0.5 with centres from -1.5 to 1.5 along x make a rod 4 long and 1 thick.
  for (int i = 0; i <= 60; ++i) world.thing.push_back({{-1.5 + i * 0.05, 0, 0}, 0.5});
  return world;
}

void BM_Solutions(benchmark::State& state) {
  const PlanningWorld world = Passage(static_cast<PlanningWorld::Motion>(state.range(0)));
  const unsigned threads = static_cast<unsigned>(state.range(1));
  const auto checker = zul::MakeShared<test::WorldChecker>(world);
  // Free motion takes six coordinates, the other kind three. Both ends have x = 4 and x = 16, on
  // opposite sides of the wall.
  const bool free = world.motion == PlanningWorld::Free;
  const std::vector<double> from =
      free ? std::vector<double>{4, 4, 4, 1, 1, 1} : std::vector<double>{4, 4, 1};
  const std::vector<double> to =
      free ? std::vector<double>{16, 16, 16, 2, 0, 0} : std::vector<double>{16, 16, 2};
  unsigned seed = 0;
  for (auto _ : state) {
    const test::Output unread;
    // Seeds count from 1 in each run of the benchmark. With the fixed number of iterations, every
    // number of threads is thus tried with the same seeds.
    QORPolyUniformRandomGenerator generator(++seed);
    const auto space = world.MakeSpace(generator);
    QORPolyPathPlanningSolver solver(*checker);
    solver.SetBidirectionalSolving(QORPolyPathPlanningSolver::TwoTrees);
    // Shares the threads between the two numbers, the first getting the odd one: 1 gives 1 and 0,
    // 8 gives 4 and 4.
    solver.SetRRTThread(threads - threads / 2, threads / 2);
    solver.SetProblemDefinition(zul::MakeShared<QORPolyPPDefinition>(space->CreatePosition(from, false),
                                                                     space->CreatePosition(to, false)));
    // S_FALSE means to go on; any other result ends the search.
    while (solver.RunMT(1000) == S_FALSE) {
    }
  }
  // One item is one solved problem, so with real time the rate is solutions per second of wall
  // clock.
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(BM_Solutions)
    ->ArgNames({"motion", "threads"})
    ->ArgsProduct({{PlanningWorld::Turning, PlanningWorld::Free}, {1, 2, 4, 8}})
    ->Iterations(100)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

/// A point in a maze of square cells without loops. Its tests cost next to nothing, so this is the solver's
/// own time.
class MazeChecker : public QORPolyPPConfigurationChecker {
 public:
  // Carves the maze by a random walk that goes back when it is stuck. Every cell is entered just
  // once, through one opened wall, so size * size - 1 walls are open and a single way joins any
  // two cells. The size must be at least 1, as cell 0 is marked at once.
  MazeChecker(int size, unsigned seed) : _size(size), _isOpen(size * size) {
    SetDistanceScale(5);  // a step of half a wall
    QORPolyUniformRandomGenerator random(seed);
    std::vector<int> way{0};
    std::vector<bool> isSeen(size * size);
    isSeen[0] = true;
    while (!way.empty()) {
      const int cell = way.back(), x = cell % size, y = cell / size;
      std::vector<int> next;
      // The tests on x keep a step from wrapping into another row: for size 4, cell 4 has x = 0,
      // and cell 3 is the far end of the row below.
      if (x > 0 && !isSeen[cell - 1]) next.push_back(cell - 1);
      if (y > 0 && !isSeen[cell - size]) next.push_back(cell - size);
      if (x + 1 < size && !isSeen[cell + 1]) next.push_back(cell + 1);
      if (y + 1 < size && !isSeen[cell + size]) next.push_back(cell + size);
      // A dead end: go back one cell and look for unseen neighbours there. The maze is finished
      // when the way is empty.
      if (next.empty()) {
        way.pop_back();
        continue;
      }
      const int to = next[random.Rand() % next.size()];
      // A wall is stored with the lower of its two cells, 0 for the one to the right and 1 for the
      // one above. For size 4, going from 5 to 1 opens [1][1], and going from 5 to 6 opens [5][0].
      _isOpen[std::min(cell, to)][std::abs(to - cell) == size] = true;
      isSeen[to] = true;
      way.push_back(to);
    }
  }

  Collision TestConfiguration(const QORPolyPPPosition& q, unsigned char) override {
    constexpr double HalfWall = 0.05;
    // A point on the outer border belongs to the last cell: for size 4, q = 4.0 would give cell 4
    // and is brought back to 3.
    const int x = std::min(static_cast<int>(q[0]), _size - 1),
              y = std::min(static_cast<int>(q[1]), _size - 1);
    // Walls reach 0.05 into the cells on either side, so they are 0.1 thick.
    const bool left = q[0] - x < HalfWall, right = x + 1 - q[0] < HalfWall;
    const bool below = q[1] - y < HalfWall, above = y + 1 - q[1] < HalfWall;
    const int cell = y * _size + x;
    // Near two walls at once is a corner post, which is solid even where both walls are open.
    // Otherwise the wall that is near must be open. The border is closed: x > 0 and y > 0 guard
    // the index on the low sides, and walls on the high sides were never opened.
    const bool isFree = !((left || right) && (below || above)) &&
                        (!left || (x > 0 && _isOpen[cell - 1][0])) && (!right || _isOpen[cell][0]) &&
                        (!below || (y > 0 && _isOpen[cell - _size][1])) && (!above || _isOpen[cell][1]);
    return isFree ? Free : Clash;
  }

 private:
  int _size;
  std::vector<std::array<bool, 2>> _isOpen;  ///< of each cell, to the right and upwards
};

void BM_Maze(benchmark::State& state) {
  const int size = static_cast<int>(state.range(0));
  PlanningWorld world;
  world.size = size;
  unsigned seed = 0;
  for (auto _ : state) {
    const test::Output unread;
    // The same seed also draws the maze, so an iteration can be repeated from its number alone.
    QORPolyUniformRandomGenerator generator(++seed);
    const auto space = world.MakeSpace(generator);
    QORPolyPathPlanningSolver solver(*zul::MakeShared<MazeChecker>(size, seed));
    solver.SetBidirectionalSolving(QORPolyPathPlanningSolver::TwoTrees);
    // From the middle of the first cell to the middle of the last: for size 4, from (0.5, 0.5) to
    // (3.5, 3.5).
    solver.SetProblemDefinition(zul::MakeShared<QORPolyPPDefinition>(
        space->CreatePosition({0.5, 0.5}, false), space->CreatePosition({size - 0.5, size - 0.5}, false)));
    while (solver.RunStep() == S_FALSE) {
    }
  }
}
BENCHMARK(BM_Maze)->ArgName("cells")->Arg(4)->Arg(8)->Arg(16)->Iterations(60)->Unit(benchmark::kMillisecond);

void BM_NearestNode(benchmark::State& state) {
  PlanningWorld world;
  world.motion = static_cast<PlanningWorld::Motion>(state.range(0));
  QORPolyUniformRandomGenerator generator;
  const auto space = world.MakeSpace(generator);
  const auto tree = zul::MakeShared<QORPolyPPRRT>();
  // The root has to exist before the loop below can attach nodes to it.
  tree->Initialize(space->GetRandomPosition());
  QORPolyPPRRTNode* node;
  // All nodes hang directly from the root, since only their positions matter for the search and
  // not the ways between them.
  for (int i = 0; i < state.range(1); ++i)
    tree->AddConfiguration(space->GetRandomPosition(), tree->GetRoot());
  // The time includes drawing the random position that is asked for.
  for (auto _ : state)
    benchmark::DoNotOptimize(tree->GetNearestNeighbor(space->GetRandomPosition().get(), node));
}
BENCHMARK(BM_NearestNode)
    ->ArgNames({"motion", "nodes"})
    ->ArgsProduct({{PlanningWorld::Point, PlanningWorld::Turning, PlanningWorld::Free},
                   {1000, 10000, 100000}})
    ->Unit(benchmark::kMicrosecond);

}  // namespace
