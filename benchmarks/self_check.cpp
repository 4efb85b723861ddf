#include <benchmark/benchmark.h>

#include "Bodies.h"
#include "QORPolyBodySelfClearance.h"
#include "QORPolyBodySelfIntersector.h"
#include "StepOnKnownPart.h"

namespace {

/// A ball of 8 n^2 triangles, 100 in radius.
zul::SharedPtr<QORPolyBody> Ball(const benchmark::State& state) {
  return test::MakeBody(test::Sphere({}, 100, static_cast<int>(state.range(0))));
}

void Sizes(benchmark::internal::Benchmark* b) {
  b->ArgNames({"n", "threads"})->Unit(benchmark::kMillisecond)->UseRealTime();
  for (const int n : {16, 64, 128, 256})
    for (const int threads : {1, 8}) b->Args({n, threads});
}

void SelfIntersection(benchmark::State& state) {
  const auto body = Ball(state);
  QORPolyBodySelfIntersector check(*body);
  check.ForceNumberOfThreads(static_cast<int>(state.range(1)));
  unsigned char intersects = 0;
  RepeatOnKnownPart(state, [&] { check.Check(intersects); });
  if (intersects) state.SkipWithError("false alarm");
}
BENCHMARK(SelfIntersection)->Apply(Sizes);

/// The same ball with a face for every 32 triangles: many neighbours are only joined by edges of the body.
void ManyFaces(benchmark::State& state) {
  const test::Soup ball = test::Sphere({}, 100, static_cast<int>(state.range(0)));
  std::vector<int> faces;
  for (std::size_t t = 0; t < ball.triangles.size(); ++t) faces.push_back(static_cast<int>(t / 32));
  const auto body = test::MakeBody(ball, faces);
  QORPolyBodySelfIntersector check(*body);
  check.ForceNumberOfThreads(static_cast<int>(state.range(1)));
  unsigned char intersects = 0;
  RepeatOnKnownPart(state, [&] { check.Check(intersects); });
  if (intersects) state.SkipWithError("false alarm");
}
BENCHMARK(ManyFaces)->Apply(Sizes);

/// Closer than the length of an edge, so that nearly nothing is found.
void SelfClearance(benchmark::State& state) {
  const auto body = Ball(state);
  QORPolyBodySelfClearance check(*body);
  check.ComputeCurvesAndTriangles();
  check.ForceNumberOfThreads(static_cast<int>(state.range(1)));
  unsigned char findings = 0;
  RepeatOnKnownPart(state, [&] { check.Check(20.0 / static_cast<double>(state.range(0)), findings); });
}
BENCHMARK(SelfClearance)->Apply(Sizes);

/// Two balls that cross in one body: curves included.
void CrossingBalls(benchmark::State& state) {
  const int n = static_cast<int>(state.range(0));
  const auto body =
      test::MakeBody(test::Together({test::Sphere({}, 100, n), test::Sphere({70, 1, 2}, 100, n)}));
  QORPolyBodySelfIntersector check(*body);
  check.ComputeCurves();
  check.ForceNumberOfThreads(static_cast<int>(state.range(1)));
  unsigned char intersects = 0;
  RepeatOnKnownPart(state, [&] { check.Check(intersects); });
}
BENCHMARK(CrossingBalls)->Apply(Sizes);

}  // namespace
