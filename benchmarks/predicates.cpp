// Signs of determinants of explicit points: in general position, and of points that lie in one plane.
#include <benchmark/benchmark.h>

#include <vector>

#include "QORExpShewchuk.h"
#include "QORMathPoint.h"
#include "RandomCases.h"

namespace {

// The values are passed as benchmark arguments and cast back in Orient3D.
enum Kind { General, OnGridPlane, OnSlopedPlane };

std::vector<QORMathPoint> Points(Kind kind) {
  test::Random random(1);
  std::vector<QORMathPoint> points(4096);
  for (QORMathPoint& p : points) {
    p = {test::Uniform(random, -1000, 1000), test::Uniform(random, -1000, 1000),
         test::Uniform(random, -1000, 1000)};
    // Whole numbers divided by 8 and their sums are exact in a double, so the points satisfy z = x
    // + y without any error. For example, x = 3.4 becomes 0.375. The right side is evaluated
    // before p changes, so z still uses the old x and y.
    if (kind == OnGridPlane)
      p = {std::round(p.x) / 8, std::round(p.y) / 8, (std::round(p.x) + std::round(p.y)) / 8};
    if (kind == OnSlopedPlane) p.z = 0.1 * p.x + 0.3 * p.y;  // off the plane by rounding errors only
  }
  return points;
}

void Orient3D(benchmark::State& state) {
  const std::vector<QORMathPoint> points = Points(static_cast<Kind>(state.range(0)));
  // The last index from which four points can be read, 4092 of 4096. Each step moves on by one
  // point, so neighbouring calls share three of them.
  const std::size_t last = points.size() - 4;
  std::size_t i = 0;
  // Adding up the signs' values keeps every call in use; the sum is handed to DoNotOptimize once,
  // after the loop.
  double sum = 0;
  for (auto _ : state) {
    const QORMathPoint* p = &points[i];
    sum += QORExpShewchuk::orient3d(p[0].data(), p[1].data(), p[2].data(), p[3].data(), p[3].data(),
                                    p[3].data());
    i = i < last ? i + 1 : 0;
  }
  benchmark::DoNotOptimize(sum);
}
BENCHMARK(Orient3D)->Arg(General)->Arg(OnGridPlane)->Arg(OnSlopedPlane);

void Orient2D(benchmark::State& state) {
  const std::vector<QORMathPoint> points = Points(General);
  // Three points are read here, so the last start is 4093.
  const std::size_t last = points.size() - 3;
  std::size_t i = 0;
  double sum = 0;
  for (auto _ : state) {
    const QORMathPoint* p = &points[i];
    sum += QORExpShewchuk::orient2d(p[0].data(), p[1].data(), p[2].data(), p[2].data());
    i = i < last ? i + 1 : 0;
  }
  benchmark::DoNotOptimize(sum);
}
BENCHMARK(Orient2D);

}  // namespace
