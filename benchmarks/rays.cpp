/*
 * Times ray casting and point inclusion on a ball of radius 100. Origins, targets and points are
 * drawn evenly from the cube around it. MillionRays and MillionPoints prepare a million inputs
 * before timing and work through all of them in each repetition, with a choice of threads.
 * SingleRays instead casts one ray per iteration and draws it inside the loop.
 */
#include <benchmark/benchmark.h>

#include <cmath>

#include "Bodies.h"
#include "PolyForEachRange.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyInclusion.h"
#include "QORPolyBodyRayCastingOper.h"
#include "StepOnKnownPart.h"

namespace {

constexpr int NbRays = 1'000'000;

zul::SharedPtr<QORBVHTree> MakeSphere(std::int64_t triangles) {
  // Inverts the count 8 n^2: 2048 gives n = 16 and 524288 gives 256. Other counts are rounded down
  // to the next fineness.
  const int n = static_cast<int>(std::sqrt(triangles / 8));
  return QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(test::Sphere({}, 100, n)).get());
}

void Sizes(benchmark::internal::Benchmark* b) {
  // Real time is needed because the work is spread over threads, whose processor time the calling
  // thread does not show.
  b->ArgNames({"triangles", "threads"})->Unit(benchmark::kMillisecond)->UseRealTime();
  for (const int count : {2048, 32768, 131072, 524288})
    for (const int threads : {1, 8}) b->Args({count, threads});
}

/// From everywhere to everywhere around the body; three of four rays hit it.
void MillionRays(benchmark::State& state) {
  QORBVHTreeSet scene;
  scene.AddTree(1, MakeSphere(state.range(0)).get());
  test::Random random(1);
  QORMathSetOfPoints origins(NbRays);
  QORMathSetOfVectors directions(NbRays);
  for (int i = 0; i < NbRays; ++i) {
    const auto point = [&] {
      return QORMathPoint(test::Uniform(random, -100, 100), test::Uniform(random, -100, 100),
                          test::Uniform(random, -100, 100));
    };
    origins[i] = point();
    // The direction leads to a second random point and is not normalised. It needs the origin set
    // just before.
    directions[i] = point() - origins[i];
  }
  const QORPolyBodyRayCastingOper caster(scene, static_cast<int>(state.range(1)));
  RepeatOnKnownPart(state, [&] {
    // Made anew in each repetition, so that hits do not pile up and their memory is paid for each
    // time.
    QORPolyBodyRayCastingIntersections hits;
    caster.CastMultipleRays(origins, directions, hits);
    benchmark::DoNotOptimize(hits);
  });
}
BENCHMARK(MillionRays)->Apply(Sizes);

/// The same rays one by one, as they come from a mouse or a sensor: all hits, or the nearest only.
void SingleRays(benchmark::State& state) {
  QORBVHTreeSet scene;
  scene.AddTree(1, MakeSphere(state.range(0)).get());
  test::Random random(1);
  const auto number = [&] { return test::Uniform(random, -100, 100); };
  QORPolyBodyRayCastingOper caster(scene);
  caster.KeepNearestOnly(state.range(1) != 0);
  QORPolyBodyRayCastingIntersection hits;
  for (auto _ : state) {
    const QORMathPoint origin(number(), number(), number());
    // The hits object is reused from ray to ray, unlike in MillionRays.
    caster.CastRay(origin, QORMathPoint(number(), number(), number()) - origin, hits);
    benchmark::DoNotOptimize(hits);
  }
}
BENCHMARK(SingleRays)
    ->ArgNames({"triangles", "nearest"})
    ->ArgsProduct({{2048, 32768, 131072, 524288}, {0, 1}});

/// Half of the points lie inside.
void MillionPoints(benchmark::State& state) {
  const auto tree = MakeSphere(state.range(0));
  test::Random random(1);
  std::vector<QORMathPoint> points(NbRays);
  for (QORMathPoint& point : points)
    point = {test::Uniform(random, -100, 100), test::Uniform(random, -100, 100),
             test::Uniform(random, -100, 100)};
  const QORPolyBodyInclusion inclusion;
  // Not a vector of bool, which packs several elements into one byte: threads writing neighbouring
  // elements would then disturb each other.
  std::vector<char> isInside(NbRays);
  const auto ask = [&](std::size_t begin, std::size_t end, unsigned) {
    for (std::size_t i = begin; i < end; ++i)
      isInside[i] = inclusion.IsPointInsidePolyBody(points[i], *tree) == S_OK;
  };
  // Points are handed out in blocks of 1000. The argument only chooses between the calling thread
  // and all threads, so 8 does not mean exactly eight.
  for (auto _ : state)
    Poly::ForEachRange(points.size(), 1000, ask, state.range(1) > 1 ? Poly::AllThreads : Poly::CallingThread);
  // The share comes from the last repetition. A ball fills pi / 6 of its cube, so about 0.52 is
  // expected for fine meshes.
  state.counters["inside"] = static_cast<double>(std::count(isInside.begin(), isInside.end(), 1)) / NbRays;
}
BENCHMARK(MillionPoints)->Apply(Sizes);

}  // namespace
