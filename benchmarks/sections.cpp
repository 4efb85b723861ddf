/*
 * Times planar sections and the validity check on balls of radius 100. CutInSlices uses one
 * operator for all sections of an iteration, so comparing 1 with 1000 sections shows what is spent
 * once per body and what per cut. CheckShape varies the number of threads instead.
 */
#include <benchmark/benchmark.h>

#include "Bodies.h"
#include "QORPolyBodyGeoChecker.h"
#include "QORPolyBodyPlanarSectionOper.h"

namespace {

/// Parallel sections of a sphere in a slanted direction, from its lowest to its highest point.
void CutInSlices(benchmark::State& state) {
  const auto body = test::MakeBody(test::Sphere({0, 0, 0}, 100, static_cast<int>(state.range(0))));
  const int nbSections = static_cast<int>(state.range(1));
  // Normalised, so that height below is a true distance from the centre.
  const QORMathVector normal = QORMathVector(1, 2, 3).Normalized();
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  std::size_t nbBars = 0;
  for (auto _ : state) {
    // Reset in each iteration, so the counter shows the bars of one pass and not a sum that grows
    // with the number of iterations.
    nbBars = 0;
    QORPolyBodyPlanarSectionOper oper(arithmetic, *body, true);
    for (int i = 0; i < nbSections; ++i) {
      std::unique_ptr<QORPolyPolygon2D> polygon;
      std::unique_ptr<QORPolyPolygonVertex3DPositionLayer> positions;
      std::unique_ptr<QORPolyPolygonBarSurfaceLayer> surfaces;
      // Planes lie in the middle of equal slices and never touch the poles: one section gives
      // height 0, a thousand give -99.9 to 99.9 in steps of 0.2.
      const double height = 200.0 * (i + 0.5) / nbSections - 100.0;
      // Bars are counted only after S_OK, as the polygon is read only then.
      if (oper.Run(QORMathPlane(QORMathPoint() + normal * height, normal), polygon, positions, surfaces) ==
          S_OK)
        nbBars += polygon->GetNbBars();
    }
  }
  state.counters["triangles"] = 8.0 * state.range(0) * state.range(0);
  state.counters["bars"] = static_cast<double>(nbBars);
}
BENCHMARK(CutInSlices)->ArgsProduct({{16, 64, 128, 256}, {1, 1000}})->Unit(benchmark::kMillisecond);

/// The full check of a valid body, with one thread and with all.
void CheckShape(benchmark::State& state) {
  const auto body = test::MakeBody(test::Sphere({0, 0, 0}, 100, static_cast<int>(state.range(0))));
  QORPolyBodyGeoChecker checker;
  checker.ForceNumberOfThreads(static_cast<int>(state.range(1)));
  for (auto _ : state)
    if (checker.FullCheck(*body, 1e-3) != S_OK) state.SkipWithError("not valid");
  state.counters["triangles"] = 8.0 * state.range(0) * state.range(0);
}
// Real time, as the processor time of the calling thread would leave out the work of the others.
BENCHMARK(CheckShape)
    ->ArgsProduct({{16, 64, 128, 256}, {1, -1}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
