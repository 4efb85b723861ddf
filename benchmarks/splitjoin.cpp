// How joining grows with the number of faces, and splitting with that of triangles, on one
// thread (threads:0) and on all (threads:1).
#include <benchmark/benchmark.h>

#include <optional>

#include "Bodies.h"
#include "LoosePatches.h"
#include "PolyThreadLimit.h"
#include "QORPolyBodyNaryJoin.h"
#include "QORPolyBodySplitter.h"
#include "QORSoftwareConfiguration.h"
#include "QORZULOverlayLevels.h"

namespace {

using BodyPtr = zul::SharedPtr<QORPolyBody>;

// The list holds one zero per triangle, which puts the whole soup into a single face.
BodyPtr MakeSheet(const test::Soup& soup) {
  return test::MakeBody(soup, std::vector<int>(soup.triangles.size()));
}

// A flat sheet of two triangles on z = height + 0.095 x + 0.06 y: at the corner (200, -200) that
// is 19 - 12 = 7 above the height. It reaches to 200 on either side, past a ball of radius 100
// around the origin, so it cuts the whole ball in two.
BodyPtr MakeSlantedSheet(double height) {
  return MakeSheet(
      {{{-200, -200, height - 31}, {200, -200, height + 7}, {200, 200, height + 31}, {-200, 200, height - 7}},
       {{0, 1, 2}, {0, 2, 3}}});
}

template <class Work>
void Measure(benchmark::State& state, const Work& work) {
  // Filled only for threads:0. It stands outside the loop so that the limit holds for all
  // iterations and ends with the run.
  std::optional<Poly::ThreadLimit> limit;
  if (state.range(1) == 0) limit.emplace(1);
  for (auto _ : state)
    if (!work()) return state.SkipWithError("refused");
}

template <int... Sizes>
void Over(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgNames({"n", "threads"})->ArgsProduct({{Sizes...}, {0, 1}});
  // The work may run on several threads, so the CPU time is taken from the whole process and not
  // just from the calling thread.
  benchmark->Unit(benchmark::kMillisecond)->UseRealTime()->MeasureProcessCPUTime();
}

/// A ring of n^2 loose faces of two triangles each, shifted, divided and turned at random.
void Join(benchmark::State& state, std::int16_t level) {
  constexpr double Tolerance = 0.01;
  const int n = static_cast<int>(state.range(0));
  const test::Soup ring = test::Torus({0, 0, 0}, 100, 40, n, n);
  std::vector<int> faces;
  // Triangles 0 and 1 form face 0, triangles 2 and 3 face 1, and so on up to n^2 faces.
  for (std::size_t t = 0; t < ring.triangles.size(); ++t) faces.push_back(static_cast<int>(t / 2));
  test::Random random(1);
  // Declared before the join, so that the sheets are destroyed after it.
  std::vector<BodyPtr> sheets;
  QORPolyBodyJoinOptions options;
  options.SetOverlayingTolerance(Tolerance);
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>(level).get());
  QORPolyBodyNaryJoin join;
  join.SetOptions(options);
  for (const test::Soup& patch : test::LoosePatches(ring, faces, Tolerance, 0.2, random))
    join.AddPolyBody(*sheets.emplace_back(MakeSheet(patch)), nullptr);
  // A success code other than S_OK counts as refused, too.
  Measure(state, [&] { return join.Run() == S_OK; });
  state.counters["faces"] = n * n;
}
// The argument is squared: 10 and 20 stand for 100 and 400 faces, and the 100 below for 10000.
BENCHMARK_CAPTURE(Join, OneAfterTheOther, 0)->Apply(Over<10, 20>);
BENCHMARK_CAPTURE(Join, AllAtOnce, QORZULVersionLevel_PolyOverlay_JoinRunAllAtOnce)
    ->Apply(Over<10, 20, 50, 100>);

/// One side of a ball of 8 n^2 triangles.
void SplitBySheet(benchmark::State& state) {
  const BodyPtr ball = test::MakeBody(test::Sphere({0, 0, 0}, 100, static_cast<int>(state.range(0))));
  const BodyPtr sheet = MakeSlantedSheet(0.1);
  // Each iteration has its own splitter, so none can reuse what an earlier one has computed.
  Measure(state, [&] {
    QORPolyBodySplitter splitter;
    return SUCCEEDED(splitter.Run(*ball, nullptr, *sheet, nullptr, 0)) &&
           splitter.GetResult(nullptr, QORPolyBodySplitter::eLHS, 0);
  });
}
BENCHMARK(SplitBySheet)->Apply(Over<16, 64, 128, 256>);

}  // namespace
