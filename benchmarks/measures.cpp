/*
 * Times volume, area and distance measures on balls and sheets of growing size. The first
 * benchmark argument sets the fineness of the mesh. The distance benchmarks build one tree and
 * pass it for both bodies, with a position for the second only. Except in FirstMinimalDistance,
 * they run the measure once before the loop, so that the loop sees a tree that has been measured
 * already.
 */
#include <benchmark/benchmark.h>

#include "Bodies.h"
#include "QORPolyBVHDirectionalMinimalDistance.h"
#include "QORPolyBVHMaximalDistance.h"
#include "QORPolyBVHMinimalDistance.h"
#include "QORPolyBodyArea.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyVolume.h"

namespace {

zul::SharedPtr<QORPolyBody> MakeBall(int n) { return test::MakeBody(test::Sphere({0, 0, 0}, 100, n)); }
// A ball of fineness n has 8 n^2 triangles: 2048 for 16 and 524288 for 256.
std::int64_t NbTriangles(const benchmark::State& state) { return 8 * state.range(0) * state.range(0); }

void Volume(benchmark::State& state) {
  const auto body = MakeBall(static_cast<int>(state.range(0)));
  Poly::SetSolidType(*body);  // else it is tested first whether the body is closed, which takes longer
  QORPolyBodyVolume measure(true);
  QORMathPoint center;
  double volume;
  for (auto _ : state) measure.ComputeBodyVolumeAndInertia(*body, center, volume);
  state.SetItemsProcessed(state.iterations() * NbTriangles(state));
}

void Area(benchmark::State& state) {
  const auto body = MakeBall(static_cast<int>(state.range(0)));
  QORMathPoint center;
  double area;
  // The operator is made anew in each iteration, so its construction is part of the time.
  for (auto _ : state) QORPolyBodyArea().ComputeBodyArea(*body, center, area);
  state.SetItemsProcessed(state.iterations() * NbTriangles(state));
}

/// Two balls that are `gap` apart, the second one turned.
template <class Measure>
void Distance(benchmark::State& state, Measure& measure, double gap) {
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(MakeBall(static_cast<int>(state.range(0))).get());
  const QORMathTransformation turn(1, QORMathLine({0, 0, 0}, QORMathVector(1, 2, 3)));
  // Both balls have radius 100, so centres 200 + gap apart leave the gap between the surfaces. A
  // negative gap makes them overlap: -20 puts the centres 180 apart.
  const QORMathVector way = QORMathVector(3, 1, 2).Normalized() * (200 + gap);
  // The ball is turned about its own centre first and shifted afterwards. In the other order the
  // shift would be turned too and no longer point along (3, 1, 2), which DirectionalDistance
  // relies on.
  const QORMathTransformation position = QORMathTransformation(way) * turn;
  measure.Run(tree.get(), tree.get(), nullptr, &position);  // the first run has a benchmark of its own
  for (auto _ : state) {
    if (measure.Run(tree.get(), tree.get(), nullptr, &position) != S_OK) state.SkipWithError("failed");
  }
}

void MinimalDistance(benchmark::State& state) {
  QORPolyBVHMinimalDistance measure;
  Distance(state, measure, static_cast<double>(state.range(1)));
}
/// The first measure of a tree looks at the whole body once.
void FirstMinimalDistance(benchmark::State& state) {
  const auto ball = MakeBall(static_cast<int>(state.range(0)));
  // The shift has length 300, since 200^2 + 100^2 + 200^2 = 90000, so the balls are 100 apart.
  const QORMathTransformation position(QORMathVector(200, 100, 200));
  QORPolyBVHMinimalDistance measure;
  for (auto _ : state) {
    // Each iteration needs a fresh tree, because a second run on the same one would no longer be a
    // first measure. Building it is kept out of the time.
    state.PauseTiming();
    const auto tree = QORPolyBodyBVHTreeBuilder().Run(ball.get());
    state.ResumeTiming();
    measure.Run(tree.get(), tree.get(), nullptr, &position);
  }
}
void MaximalDistance(benchmark::State& state) {
  QORPolyBVHMaximalDistance measure;
  Distance(state, measure, 10);
}
void DirectionalDistance(benchmark::State& state) {
  QORPolyBVHDirectionalMinimalDistance measure;
  // The same direction in which Distance shifts the second ball, so the balls face each other
  // along it.
  measure.SetDirection({3, 1, 2});
  Distance(state, measure, 10);
}

/// Two fine sheets, one above the other and both aslant: all their triangles are equally far apart.
void BetweenParallelFaces(benchmark::State& state) {
  test::Random random(1);
  const int n = 2 * static_cast<int>(state.range(0));
  // One rotation is used for the sheet, the shift and the direction. All three are therefore given
  // in the frame of the untilted sheet, and their relation does not change with the tilt.
  const QORMathTransformation turn(1, QORMathLine({0, 0, 0}, QORMathVector(1, 2, 3)));
  const auto tree =
      QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(test::Sheet(100, 100, n, n, 0, random)).get(), &turn);
  // In the sheet's own frame the copy moves by 3 and 4 sideways and by 5 along the third axis.
  const QORMathTransformation position(turn * QORMathVector(3, 4, 5));
  QORPolyBVHMinimalDistance minimal;
  QORPolyBVHDirectionalMinimalDistance directional;
  directional.SetDirection(turn * QORMathVector(1, 0, 2));
  // The cast gives both branches the common base type, so the reference binds to one of the two
  // objects without a copy. A second argument of 0 chooses the minimal distance, 1 the directional
  // one.
  QORPolyBVHMeasureBetween& measure =
      state.range(1) ? static_cast<QORPolyBVHMeasureBetween&>(directional) : minimal;
  // Sets the trees and the position, which the calls without arguments in the loop then use again.
  measure.Run(tree.get(), tree.get(), nullptr, &position);
  for (auto _ : state) measure.Run();
}

// Sets one argument only. Benchmarks that read range(1) have to be given their arguments by
// ArgsProduct instead.
void Sizes(benchmark::internal::Benchmark* benchmark) {
  for (const int n : {16, 64, 128, 256}) benchmark->Arg(n);
}

}  // namespace

BENCHMARK(Volume)->Apply(Sizes)->Unit(benchmark::kMillisecond);
BENCHMARK(Area)->Apply(Sizes)->Unit(benchmark::kMillisecond);
// Apart, close, and crossing each other.
BENCHMARK(MinimalDistance)->ArgsProduct({{16, 64, 128, 256}, {100, 1, -20}})->Unit(benchmark::kMicrosecond);
BENCHMARK(FirstMinimalDistance)->Apply(Sizes)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK(MaximalDistance)->Apply(Sizes)->Unit(benchmark::kMicrosecond);
BENCHMARK(DirectionalDistance)->Apply(Sizes)->Unit(benchmark::kMicrosecond);
// The minimal distance, and that along a direction.
BENCHMARK(BetweenParallelFaces)->ArgsProduct({{16, 64, 128, 256}, {0, 1}})->Unit(benchmark::kMicrosecond);
