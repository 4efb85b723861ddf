// Offsets along normals and sweeps of balls of 2 thousand to a million triangles, on one thread.
#include <benchmark/benchmark.h>

#include "Bodies.h"
#include "QORPolyBodyOffsetOper.h"
#include "QORPolyBodyOffsetOperator.h"
#include "QORPolyBodySweptVolumeOper.h"
#include "StepOnKnownPart.h"

namespace {

// Shared frame of the three benchmarks: run gets the body and returns the operator's result, and
// anything but S_OK marks the benchmark as failed.
template <class Run>
void OnBall(benchmark::State& state, const Run& run) {
  const test::Soup ball = test::Sphere({}, 100, static_cast<int>(state.range(0)));
  const auto body = test::MakeBody(ball);
  RepeatOnKnownPart(state, [&] {
    if (run(*body) != S_OK) state.SkipWithError("the operator failed");
  });
  // The rate counts the triangles of the input ball, whatever the size of the result. The soup is
  // kept beside the body for this number.
  state.SetItemsProcessed(state.iterations() * ball.triangles.size());
}

void OffsetMesh(benchmark::State& state) {
  OnBall(state, [](const QORPolyBody& body) {
    // A new operator in each repetition, so that no state is carried over from the one before.
    QORPolyBodyOffsetOper oper;
    oper.SetMesh(body.GetFace(1)->GetMesh());
    oper.SetOffsetValue(1);
    return oper.Run();
  });
}

void OffsetBody(benchmark::State& state) {
  OnBall(state, [](const QORPolyBody& body) {
    QORPolyBodyOffsetOperator oper;
    oper.SetOffsetValue(1);
    return oper.Run(body);
  });
}

void Sweep(benchmark::State& state) {
  OnBall(state, [](const QORPolyBody& body) {
    // The first position is the default one, the second a shift. The count given to SetPositions
    // has to match this array.
    const QORMathTransformation way[] = {{}, QORMathTransformation(QORMathVector(30, 20, 10))};
    QORPolyBodySweptVolumeOper oper;
    oper.SetMesh(body.GetFace(1)->GetMesh());
    oper.SetPositions(2, way);
    return oper.Run();
  });
}

void Sizes(benchmark::internal::Benchmark* benchmark) {
  // The ball has 8 n^2 triangles, so 354 gives 1002528, just over a million.
  benchmark->Arg(16)->Arg(64)->Arg(128)->Arg(354)->Unit(benchmark::kMillisecond);
}

BENCHMARK(OffsetMesh)->Apply(Sizes);
BENCHMARK(OffsetBody)->Apply(Sizes);
BENCHMARK(Sweep)->Apply(Sizes);

}  // namespace
