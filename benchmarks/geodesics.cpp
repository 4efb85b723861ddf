#include <benchmark/benchmark.h>

#include "Bodies.h"
#include "QORPolyBodyGeodesic.h"
#include "QORPolyCellPoint.h"

namespace {

/// Bumpy, with hollows.
zul::SharedPtr<QORPolyBody> MakeRock(int n) {
  test::Random random(7);
  return test::MakeBody(test::RandomPolyhedron(random, n));
}

/// Reading the surface, once for each body.
void Build(benchmark::State& state) {
  const auto body = MakeRock(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    QORPolyBodyGeodesic geodesic(body.get());
    benchmark::DoNotOptimize(geodesic);
  }
}

/// Ways between vertices drawn anywhere on the body.
void FindWays(benchmark::State& state, const zul::SharedPtr<QORPolyBody>& body) {
  QORPolyFace* const face = body->GetFace(1);
  QORPolyBodyGeodesic geodesic(body.get());
  test::Random random(1);
  const auto draw = [&] {
    return QORPolyCellPoint{
        face, QORPolyMeshPointDef(test::UniformInt(random, 1, face->GetSurface()->GetNbVertices()))};
  };
  for (auto _ : state)
    if (geodesic.ComputeGeodesic(draw(), draw()) != 0) state.SkipWithError("failed");
}
void OverRocks(benchmark::State& state) { FindWays(state, MakeRock(static_cast<int>(state.range(0)))); }
/// Lines that pass a vertex of a flat place on both sides of it go on together.
void OverFlatSheets(benchmark::State& state) {
  const int n = 2 * static_cast<int>(state.range(0));
  test::Random random(7);
  FindWays(state, test::MakeBody(test::Sheet(1, 1, n, n, 0, random)));
}
/// Around a ball, ways on all sides are nearly as short.
void OverBalls(benchmark::State& state) {
  FindWays(state, test::MakeBody(test::Sphere({}, 1, static_cast<int>(state.range(0)))));
}

void Sizes(benchmark::internal::Benchmark* benchmark) {
  for (const int n : {16, 64, 128, 256}) benchmark->Arg(n);
  benchmark->Unit(benchmark::kMillisecond);
}

}  // namespace

BENCHMARK(Build)->Apply(Sizes);
BENCHMARK(OverRocks)->Apply(Sizes);
BENCHMARK(OverFlatSheets)->Apply(Sizes);
BENCHMARK(OverBalls)->Apply(Sizes);
