// The offset by blocks: how it grows with the triangles and with the distance. The second argument is the
// distance, the third says whether all threads work.
#include <benchmark/benchmark.h>

#include "Bodies.h"
#include "QORPolyBodyFPOffset.h"
#include "StepOnKnownPart.h"

namespace {

void Offset(benchmark::State& state, const test::Soup& soup) {
  const auto body = test::MakeBody(soup);
  QORPolyBodyFPOffset::Options options(QORGetDefaultTolerance());
  options.SetOffsetValue(static_cast<double>(std::abs(state.range(1))));
  options.SetDir(state.range(1) < 0 ? -1 : 1);
  options.SetMultiThread(state.range(2) != 0);
  RepeatOnKnownPart(state, [&] {
    if (QORPolyBodyFPOffset(options).Run({body.get()}) != S_OK) state.SkipWithError("the operator failed");
  });
  state.SetItemsProcessed(state.iterations() * soup.triangles.size());
}

/// Of 2 to 524 thousand triangles, whose blocks never overlap.
void Ball(benchmark::State& state) { Offset(state, test::Sphere({}, 100, static_cast<int>(state.range(0)))); }

/// Of 20 thousand triangles, where the distance does not matter below the radius of 20, and of 64, whose hole
/// closes beyond that: then the blocks around it all cross each other.
void Ring(benchmark::State& state) {
  test::Random random(1);
  const int around = static_cast<int>(state.range(0));
  Offset(state, test::Moved(test::Torus({}, 40, 20, 2 * around, around), test::RandomMotion(random)));
}

/// Of 512 triangles with sharp bends everywhere.
void Crag(benchmark::State& state) {
  test::Random random(1);
  Offset(state, test::Moved(test::RandomPolyhedron(random, static_cast<int>(state.range(0))),
                            QORMathTransformation::Scaling(100)));
}

BENCHMARK(Ball)->ArgsProduct({{16, 64, 128, 256}, {1}, {0, 1}})->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Ring)
    ->ArgsProduct({{71}, {-19, 1, 19}, {1}})
    ->ArgsProduct({{4}, {1, 10, 25}, {1}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(Crag)->ArgsProduct({{8}, {1, 4, 16}, {1}})->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
