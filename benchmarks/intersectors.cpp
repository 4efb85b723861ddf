#include <benchmark/benchmark.h>

#include <array>
#include <vector>

#include "QORPolyTriangleIntersector.h"
#include "RandomCases.h"

// Pairs as the leaves of a tree give them: triangles of equal size whose boxes meet.

namespace {

using Pair = std::array<QORMathPoint, 6>;

QORMathPoint Near(test::Random& random, const QORMathPoint& centre) {
  return centre + QORMathVector(test::Uniform(random, -1, 1), test::Uniform(random, -1, 1),
                                test::Uniform(random, -1, 1));
}

Pair General(test::Random& random) {
  const QORMathPoint centre = Near(random, {100, 50, 20}), other = Near(random, centre);
  Pair pair;
  for (int k = 0; k < 3; ++k) pair[k] = Near(random, centre), pair[3 + k] = Near(random, other);
  return pair;
}
Pair Crossing(test::Random& random) {
  QORPolyTriangleIntersector intersector(QORPolyExactArithmetic(QORPolyExactArithmetic::Floating));
  for (;;) {
    const Pair pair = General(random);
    if (intersector.Intersect(&pair[0], &pair[3]) == 2) return pair;
  }
}
Pair CommonCorner(test::Random& random) {
  Pair pair = General(random);
  pair[3] = pair[0];
  return pair;
}
Pair CommonEdge(test::Random& random) {
  Pair pair = General(random);
  pair[3] = pair[1], pair[4] = pair[0];
  return pair;
}
Pair OnePlane(test::Random& random) {
  Pair pair = General(random);
  for (QORMathPoint& p : pair) p.z = 20.3;
  return pair;
}

void Intersect(benchmark::State& state, Pair (*make)(test::Random&)) {
  test::Random random(1);
  std::vector<Pair> pairs(4096);
  for (Pair& pair : pairs) pair = make(random);
  QORPolyTriangleIntersector intersector(QORPolyExactArithmetic(QORPolyExactArithmetic::Floating));
  size_t i = 0, met = 0;
  for (auto _ : state) {
    const Pair& pair = pairs[++i % pairs.size()];
    met += intersector.Intersect(&pair[0], &pair[3]) != 0;
  }
  state.SetItemsProcessed(state.iterations());
  state.counters["met"] = static_cast<double>(met) / static_cast<double>(state.iterations());
}

}  // namespace

BENCHMARK_CAPTURE(Intersect, General, General);
BENCHMARK_CAPTURE(Intersect, Crossing, Crossing);
BENCHMARK_CAPTURE(Intersect, CommonCorner, CommonCorner);
BENCHMARK_CAPTURE(Intersect, CommonEdge, CommonEdge);
BENCHMARK_CAPTURE(Intersect, OnePlane, OnePlane);
