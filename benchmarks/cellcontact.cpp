// Walls of bricks by their number, and two sheets that lie on one another by their triangles. The second
// argument is 1 for one thread and 0 for all.

#include <benchmark/benchmark.h>

#include <vector>

#include "Bodies.h"
#include "PolyThreadLimit.h"
#include "QORPolyBodyCellContactOperator.h"
#include "QORTolerance.h"

using namespace test;

namespace {

using Operands = std::vector<QORPolyBodyOperandInfo>;
using Bodies = std::vector<zul::SharedPtr<QORPolyBody>>;

// Numbers the operands 0, 1, 2 and so on by their place in the list. They hold plain pointers, so
// the bodies must outlive them.
Operands GetOperands(const Bodies& bodies) {
  Operands operands;
  for (const auto& body : bodies)
    operands.push_back({body.get(), nullptr, static_cast<int>(operands.size())});
  return operands;
}

/// n bricks a side, of 2 x 1 x 1; every second layer is moved by half a brick.
Bodies MakeWall(int n) {
  constexpr double Size = 10;
  Bodies bricks;
  for (int z = 0; z < n; ++z)
    for (int y = 0; y < n; ++y)
      for (int x = 0; x < n; ++x) {
        // Odd layers start one Size further along x, which is half a brick. For x = 1, y = 0, z =
        // 1 the brick runs from 30 to 50 and rests on the two below that run from 20 to 40 and
        // from 40 to 60.
        const QORMathPoint low(Size * (2 * x + z % 2), Size * y, Size * z);
        const Soup brick = Box(low, low + QORMathVector(2 * Size, Size, Size));
        bricks.push_back(MakeBody(brick, SidesOfBox(brick), true));
      }
  return bricks;
}

// Times the search together with the walk over its contacts. The operands are made once, and the
// finder is new in each pass, so no pass can use the results of the one before.
void FindContacts(benchmark::State& state, const Bodies& bodies) {
  const Operands operands = GetOperands(bodies);
  // Lives until the function returns, so the limit covers the whole loop.
  const Poly::ThreadLimit limit(static_cast<int>(state.range(1)));
  int nbContacts = 0;
  for (auto _ : state) {
    QORPolyBodyCellContactOperator finder(QORPolyBodyCellContactOptions(QORGetDefaultTolerance(), nullptr));
    if (FAILED(finder.ComputeContacts(operands))) return state.SkipWithError("The search has failed.");
    // Set back in each pass, so that the counter tells the contacts of one search and not their
    // sum.
    nbContacts = 0;
    finder.GetCellContact([&](const QORPolyBodyCellContact::CellContact&) { return ++nbContacts, S_OK; });
  }
  state.counters["contacts"] = nbContacts;
}

// The wall has n^3 bricks: 27, 125 and 1000 for the arguments below. It is a temporary that lives
// until FindContacts returns, as the pointers in the operands require.
void Wall(benchmark::State& state) { FindContacts(state, MakeWall(static_cast<int>(state.range(0)))); }
BENCHMARK(Wall)
    ->ArgsProduct({{3, 5, 10}, {1, 0}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->MeasureProcessCPUTime();

/// Two flat sheets of 2 n^2 triangles each, which do not share their vertices.
void Sheets(benchmark::State& state) {
  const int n = static_cast<int>(state.range(0));
  Random random(1);
  const Soup sheet = Sheet(100, 100, n, n, 0, random);
  // The shift has no part along z, so the second sheet stays in the plane of the first while its
  // vertices move off the others.
  FindContacts(state,
               {MakeBody(sheet), MakeBody(Moved(sheet, QORMathTransformation(QORMathVector(0.3, 0.4, 0))))});
}
BENCHMARK(Sheets)
    ->ArgsProduct({{16, 64, 128}, {1, 0}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->MeasureProcessCPUTime();

// Times the imprint alone. It needs the contacts of its finder, so a new finder searches for them
// in each pass while the clock is paused.
void ImprintWall(benchmark::State& state) {
  // Kept in a variable for the whole function, because the operands only point to the bricks.
  const Bodies bricks = MakeWall(static_cast<int>(state.range(0)));
  const Operands operands = GetOperands(bricks);
  const Poly::ThreadLimit limit(static_cast<int>(state.range(1)));
  for (auto _ : state) {
    state.PauseTiming();
    QORPolyBodyCellContactOperator finder(QORPolyBodyCellContactOptions(QORGetDefaultTolerance(), nullptr));
    // A failed search is remembered and reported only after the clock runs again; the check below
    // then skips the imprint.
    const bool isReady = SUCCEEDED(finder.ComputeContacts(operands));
    state.ResumeTiming();
    zul::SharedPtr<QORPolyBody> body;
    if (!isReady || FAILED(finder.ComputeImprint(body, nullptr)))
      return state.SkipWithError("The imprint has failed.");
  }
}
BENCHMARK(ImprintWall)
    ->ArgsProduct({{3, 5, 8}, {1, 0}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->MeasureProcessCPUTime();

}  // namespace
