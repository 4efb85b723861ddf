// Decimation of bumpy balls to a tenth, and stitching of loose triangles, from 2 thousand to 2 million
// triangles.
#include <benchmark/benchmark.h>

#include "Bodies.h"
#include "QORPolyBodyJoinDecimateBuilder.h"
#include "QORPolyBodyStitcher.h"
#include "StepOnKnownPart.h"

namespace {

void Decimate(benchmark::State& state) {
  test::Random random(1);
  const test::Soup soup = test::RandomPolyhedron(random, static_cast<int>(state.range(0)));
  const auto body = test::MakeBody(soup);
  RepeatOnKnownPart(state, [&] {
    // A new builder for each repetition, so that no operand or result of the last one is carried
    // over.
    QORPolyBodyJoinDecimateBuilder builder;
    builder.SetChordalDeviation(1, 1);
    builder.DoDecimateTargetPercentage(true, 0.1);
    builder.AddPolyBody(*body);
    if (!builder.Run()) state.SkipWithError("the operator failed");
  });
  // Counts the triangles that go in, not the tenth that is left.
  state.SetItemsProcessed(state.iterations() * soup.triangles.size());
}

void Stitch(benchmark::State& state) {
  test::Random random(1);
  test::Soup soup = test::Exploded(test::Sphere({}, 100, static_cast<int>(state.range(0))));
  // Copies of one corner are shifted separately along x, so they end up at most 1e-3 apart, half
  // of the stitching tolerance of 2e-3 set below.
  for (QORMathPoint& point : soup.points) point.x += test::Uniform(random, 0, 1e-3);
  const auto body = test::MakeBody(soup);
  RepeatOnKnownPart(state, [&] {
    QORPolyBodyStitcher stitcher;
    stitcher.SetStitchingTolerance(2e-3);
    stitcher.AddPolyBody(*body);
    if (!stitcher.Run()) state.SkipWithError("the operator failed");
  });
  state.SetItemsProcessed(state.iterations() * soup.triangles.size());
}

// The argument is n for 8 n^2 triangles: 16 gives 2,048 and 500 gives 2 million.
BENCHMARK(Decimate)->Arg(16)->Arg(64)->Arg(128)->Arg(256)->Arg(500)->Unit(benchmark::kMillisecond);
BENCHMARK(Stitch)->Arg(16)->Arg(64)->Arg(128)->Unit(benchmark::kMillisecond);

}  // namespace
