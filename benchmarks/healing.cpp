// Healing of a ball of 2 to 524 thousand triangles that a small one crosses and that has lost a few of them.
#include <benchmark/benchmark.h>

#include "Bodies.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "StepOnKnownPart.h"

namespace {

void HealBalls(benchmark::State& state) {
  using Options = QORPolyBodyHealingWithOverlayOptions;
  constexpr int Holes = 10;
  // The centre of the small ball is about 99.5 from the origin, so with its radius of 5 it pokes
  // through the surface of radius 100.
  test::Soup soup = test::Together(
      {test::Sphere({0, 0, 0}, 100, static_cast<int>(state.range(0))), test::Sphere({61, 52, 59}, 5, 8)});
  // Takes out ten triangles spread evenly over the list. The size shrinks with each one, so the
  // position is worked out afresh: of 2,560 triangles, the first to go are 0, 255 and 511.
  for (int hole = 0; hole < Holes; ++hole)
    soup.triangles.erase(soup.triangles.begin() + hole * soup.triangles.size() / Holes);
  Options options;
  options.SetContactMode(static_cast<Options::ContactMode>(state.range(1)));
  options.SetOverlayingTolerance(1e-3);
  options.SetFillTheHoles(true);
  options.SetBuildExternalHullVolumes(true);
  const auto body = test::MakeBody(soup);
  RepeatOnKnownPart(state, [&] {
    QORPolyBodyHealingWithOverlay healing(&options);
    if (FAILED(healing.Run(*body, nullptr, 0)) || !healing.GetResult(nullptr)) state.SkipWithError("refused");
  });
  // Counted after the removal, so it is what the operator really gets.
  state.counters["in"] = static_cast<double>(soup.triangles.size());
}
BENCHMARK(HealBalls)
    ->ArgNames({"n", "mode"})
    ->ArgsProduct({{16, 64, 128, 256}, {0, 1, 2}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
