// Booleans of bodies beside the exact boolean of the same meshes, on one thread (threads:0) and on all
// (threads:1).
#include <benchmark/benchmark.h>

#include <array>
#include <optional>

#include "Bodies.h"
#include "DesignSteps.h"
#include "PolyThreadLimit.h"
#include "QORPolyBodyBooleanImpl.h"
#include "QORPolyBodyFromMeshBuilder.h"
#include "QORPolyBodyGriddedBoolean.h"
#include "QORPolyExactBoolean3D.h"

namespace {

/// `ExactPoints` is how an operator without a tolerance begins where it needs an overlay, `Passes` how one
/// with a tolerance does, and `WithoutOverlay` the way of SwitchOffQORPolyBodyOverlay.
enum Road { ExactBoolean, Passes, ExactPoints, WithoutOverlay };

/// Returns null after a failure.
zul::SharedPtr<QORPolyBody> Combine(Road road, QORPolyBoolean::BooleanOperation operation,
                                    const QORPolyBody& first, const QORPolyBody& second) {
  QORPolyBody* result = nullptr;
  if (road == WithoutOverlay) {
    QORPolyBodyGriddedBoolean(first, nullptr, second, nullptr).Run(operation, result, nullptr);
  } else {
    QORPolyBodyBooleanImpl boolean;
    boolean.AddOperand(first, nullptr, 0);
    boolean.AddOperand(second, nullptr, 1);
    PolyOverlay::BooleanAttempt attempt;
    attempt.way = road == Passes ? attempt.InPasses : attempt.BetweenOperands;
    if (SUCCEEDED(boolean.Make(attempt))) boolean.GetResult(result, nullptr, operation);
  }
  return zul::SharedPtr<QORPolyBody>::Attach(result);
}

void Unite(benchmark::State& state, const test::Soup& a, const test::Soup& b) {
  const auto road = static_cast<Road>(state.range(1));
  std::optional<Poly::ThreadLimit> limit;
  if (state.range(2) == 0) limit.emplace(1);
  for (auto _ : state) {
    // New bodies each time: meshes keep their neighbourhoods once they were asked for them.
    state.PauseTiming();
    const auto first = test::MakeBody(a), second = test::MakeBody(b);
    state.ResumeTiming();
    const bool isDone =
        road == ExactBoolean
            ? !!QORPolyExactBoolean3D().Run(QORPolyBoolean::eBooleanUnion, *first->GetFace(1)->GetMesh(),
                                            nullptr, *second->GetFace(1)->GetMesh(), nullptr)
            : !!Combine(road, QORPolyBoolean::eBooleanUnion, *first, *second);
    if (!isDone) return state.SkipWithError("refused");
  }
  state.SetLabel(std::array{"exact boolean", "passes", "exact points", "without overlay"}[road]);
  state.counters["in"] = static_cast<double>(a.triangles.size() + b.triangles.size());
}

template <int... Sizes>
void Over(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgNames({"n", "road", "threads"})
      ->ArgsProduct({{Sizes...}, {ExactBoolean, Passes, ExactPoints, WithoutOverlay}, {0, 1}});
  benchmark->Unit(benchmark::kMillisecond)->UseRealTime()->MeasureProcessCPUTime();
}

/// Two spheres that overlap by half, of 8 n^2 triangles each.
void Spheres(benchmark::State& state) {
  const int n = static_cast<int>(state.range(0));
  Unite(state, test::Sphere({0, 0, 0}, 1, n), test::Sphere({0.5, 0.31, 0.17}, 1, n));
}
BENCHMARK(Spheres)->Apply(Over<16, 64, 128, 256>);

/// A small cube that dips into a large sphere.
void SmallTool(benchmark::State& state) {
  Unite(state, test::Sphere({0, 0, 0}, 1, static_cast<int>(state.range(0))),
        test::Box({0.56, 0.55, 0.57}, {0.6, 0.61, 0.62}));
}
BENCHMARK(SmallTool)->Apply(Over<64, 256>);

/// A sphere against a bumpy copy of itself: they cross in thousands of places.
void SmallContacts(benchmark::State& state) {
  const int n = static_cast<int>(state.range(0));
  test::Random random(1);
  test::Soup bumpy = test::Sphere({0.001, 0.002, 0.003}, 1, n);
  for (QORMathPoint& p : bumpy.points) p = p * test::Uniform(random, 0.99, 1.01);
  Unite(state, test::Sphere({0, 0, 0}, 1, n), bumpy);
}
BENCHMARK(SmallContacts)->Apply(Over<16, 64>);

/// Ten steps on a part of about 8 n^2 triangles with planes and other forms as faces.
void Chain(benchmark::State& state) {
  const auto road = static_cast<Road>(state.range(1));
  std::optional<Poly::ThreadLimit> limit;
  if (state.range(2) == 0) limit.emplace(1);
  const DesignSteps design(static_cast<int>(state.range(0)));
  const auto make = [](const test::Soup& soup) {
    return QORPolyBodyFromMeshBuilder(QORPolyBodyFromMeshBuilder::Forms).Run(*test::MakeMesh(soup));
  };
  for (auto _ : state) {
    state.PauseTiming();
    zul::SharedPtr<QORPolyBody> part = make(design.drum);
    std::vector<zul::SharedPtr<QORPolyBody>> tools;
    for (const auto& step : design.steps) tools.push_back(make(step.tool));
    state.ResumeTiming();
    for (std::size_t i = 0; i < tools.size(); ++i) {
      part = Combine(road, design.steps[i].operation, *part, *tools[i]);
      if (!part) return state.SkipWithError("refused");
    }
    state.counters["faces"] = part->GetNbFaces();
  }
  state.counters["in"] = static_cast<double>(design.drum.triangles.size());
}
BENCHMARK(Chain)
    ->ArgNames({"n", "road", "threads"})
    ->ArgsProduct({{16, 64}, {Passes, ExactPoints, WithoutOverlay}, {0, 1}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->MeasureProcessCPUTime();

}  // namespace
