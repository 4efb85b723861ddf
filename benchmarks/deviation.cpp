#include <benchmark/benchmark.h>

#include "Bodies.h"
#include "QOR3DPointSetKDTree.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyDeviation.h"
#include "StepOnKnownPart.h"

namespace {

constexpr int NbPoints = 1'000'000;

/// A bumpy ball of radius 100, as a scanned part and its model: points up to `away` from the model.
void Deviation(benchmark::State& state) {
  test::Random random(1);
  const int n = static_cast<int>(state.range(0));
  const double away = static_cast<double>(state.range(1));
  const auto mode = static_cast<Poly::ThreadMode>(state.range(2));
  test::Soup ball = test::Sphere({0, 0, 0}, 100, n);
  for (QORMathPoint& p : ball.points) p = p * (1 + 0.05 * std::sin(p.x / 7) * std::sin(p.y / 9));
  std::vector<QORMathPoint> points(NbPoints);
  for (QORMathPoint& p : points) {
    const int t = test::UniformInt(random, 0, static_cast<int>(ball.triangles.size()) - 1);
    const double u = test::Uniform(random, 0, 1), v = test::Uniform(random, 0, 1 - u);
    p = ball.Corner(t, 0) * u + ball.Corner(t, 1) * v + ball.Corner(t, 2) * (1 - u - v);
    p = p * (1 + test::Uniform(random, -away, away) / 100);
  }

  const QOR3DPointSetKDTree cloud(points);
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(ball).get());
  HRESULT code = S_OK;
  RepeatOnKnownPart(state, [&] {
    QORPolyDeviation deviation;
    code = FirstFailure(code, deviation.Initialize(&cloud, tree.get()));
    code = FirstFailure(code, deviation.Run(nullptr, mode));
  });
  if (code != S_OK) state.SkipWithError("failed");
  state.SetItemsProcessed(state.iterations() * NbPoints);
}

}  // namespace

// 2 thousand to 500 thousand triangles; points close to the surface and far away; one thread and all.
BENCHMARK(Deviation)
    ->ArgsProduct({{16, 64, 128, 256}, {1, 50}, {0, 1}})
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime();
