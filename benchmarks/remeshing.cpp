// The remeshing operators on balls of 2 to 524 thousand triangles. All of them work on one thread.
#include <benchmark/benchmark.h>

#include "Bodies.h"
#include "QORPolyBodyRemeshOper.h"
#include "QORPolyBodySimplifiedParametrisationOperator.h"
#include "QORPolyBodySmoothingOper.h"
#include "QORPolyBodySubdivisionOper.h"
#include "StepOnKnownPart.h"

namespace {

// Builds the ball once and gives it to run in each repetition. The callable makes its own operator
// each time, so construction is timed with the work.
template <class Run>
void OnBall(benchmark::State& state, const Run& run) {
  const test::Soup ball = test::Sphere({}, 100, static_cast<int>(state.range(0)));
  const auto body = test::MakeBody(ball);
  RepeatOnKnownPart(state, [&] {
    // Any result but S_OK, S_FALSE included, marks the benchmark as failed.
    if (run(body.get()) != S_OK) state.SkipWithError("the operator failed");
  });
  // Counts input triangles, so the rates of the operators can be compared although their results
  // differ in size.
  state.SetItemsProcessed(state.iterations() * ball.triangles.size());
}

void Subdivide(benchmark::State& state) {
  OnBall(state, [](const QORPolyBody* body) { return QORPolyBodySubdivisionOper(body, 1).Run(); });
}

void Smooth(benchmark::State& state) {
  OnBall(state, [](const QORPolyBody* body) {
    QORPolyBodySmoothingOper oper(body);
    // The three passes are one repetition, so the rate counts each triangle once and not three
    // times.
    oper.SetNbIter(3);
    return oper.Run();
  });
}

void Remesh(benchmark::State& state) {
  OnBall(state, [](const QORPolyBody* body) {
    QORPolyBodyRemeshOper oper(body);
    oper.SetLevelOfSubdivision(3);
    return oper.Run();
  });
}

void Parametrise(benchmark::State& state) {
  OnBall(state,
         [](const QORPolyBody* body) { return QORPolyBodySimplifiedParametrisationOperator(body).Run(); });
}

void Sizes(benchmark::internal::Benchmark* benchmark) {
  // With 8 n^2 triangles these are 2048, 32768, 131072 and 524288.
  benchmark->Arg(16)->Arg(64)->Arg(128)->Arg(256)->Unit(benchmark::kMillisecond);
}

BENCHMARK(Subdivide)->Apply(Sizes);
BENCHMARK(Smooth)->Apply(Sizes);
BENCHMARK(Remesh)->Apply(Sizes);
BENCHMARK(Parametrise)->Apply(Sizes);

}  // namespace
