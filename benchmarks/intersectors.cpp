/*
 * Times triangle intersection and several distance computations on pairs of random triangles. A
 * pair is six points, the first triangle in places 0 to 2 and the second in 3 to 5. General draws
 * such a pair, and the other generators filter it, overwrite corners or flatten it. Intersect gets
 * its generator as a function pointer, Distance a callable that measures one pair. Both fill 4096
 * pairs from a fixed seed before timing starts, so drawing them does not count.
 */
#include <benchmark/benchmark.h>

#include <array>
#include <cmath>
#include <vector>

#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyMathGeoUtil.h"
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
  // The second centre is drawn around the first, so it has to come after it. In each coordinate
  // the first triangle stays within 1 of centre and the second within 2, which keeps the two close
  // together.
  const QORMathPoint centre = Near(random, {100, 50, 20}), other = Near(random, centre);
  Pair pair;
  for (int k = 0; k < 3; ++k) pair[k] = Near(random, centre), pair[3 + k] = Near(random, other);
  return pair;
}
Pair Crossing(test::Random& random) {
  QORPolyTriangleIntersector intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
  // Draws until a pair gives the result 2; there is no limit to the number of tries. This is slow
  // compared with the other generators, but runs before the timed loop.
  for (;;) {
    const Pair pair = General(random);
    if (intersector.Intersect(&pair[0], &pair[3]) == 2) return pair;
  }
}
Pair CommonCorner(test::Random& random) {
  Pair pair = General(random);
  // The coordinates are copied, so the two corners are equal to the last bit and not merely close.
  pair[3] = pair[0];
  return pair;
}
Pair CommonEdge(test::Random& random) {
  Pair pair = General(random);
  // The shared edge runs from corner 0 to 1 in the first triangle and from 1 to 0 in the second,
  // as between neighbours of the same orientation.
  pair[3] = pair[1], pair[4] = pair[0];
  return pair;
}
Pair OnePlane(test::Random& random) {
  Pair pair = General(random);
  // All six points get the very same double, so they lie exactly in one plane although 20.3 itself
  // has no exact binary form.
  for (QORMathPoint& p : pair) p.z = 20.3;
  return pair;
}

/// Neighbours in a plane face.
Pair OnePlaneCommonCorner(test::Random& random) {
  Pair pair = OnePlane(random);
  pair[3] = pair[0];
  return pair;
}
Pair ObliquePlane(test::Random& random) {
  Pair pair = OnePlane(random);
  for (QORMathPoint& p : pair) {
    // Rounding to multiples of 1/1024 leaves enough spare bits for 0.5 * u + 2 * v to be computed
    // without error. The points are thus exactly in a plane that is not parallel to any coordinate
    // plane. For example, x = 100.3 becomes 102707 / 1024.
    const double u = std::round(p.x * 1024) / 1024, v = std::round(p.y * 1024) / 1024;
    p = {u, v, 0.5 * u + 2 * v};
  }
  return pair;
}

void Intersect(benchmark::State& state, Pair (*make)(test::Random&)) {
  test::Random random(1);
  std::vector<Pair> pairs(4096);
  for (Pair& pair : pairs) pair = make(random);
  QORPolyTriangleIntersector intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
  size_t i = 0, met = 0;
  for (auto _ : state) {
    // The index is raised first, so the loop starts with pair 1 and comes to pair 0 after the last
    // one.
    const Pair& pair = pairs[++i % pairs.size()];
    met += intersector.Intersect(&pair[0], &pair[3]) != 0;
  }
  state.SetItemsProcessed(state.iterations());
  // The share of calls with a nonzero result, from 0 to 1. Summing the results also keeps the
  // calls from being optimised away.
  state.counters["met"] = static_cast<double>(met) / static_cast<double>(state.iterations());
}

}  // namespace

BENCHMARK_CAPTURE(Intersect, General, General);
BENCHMARK_CAPTURE(Intersect, Crossing, Crossing);
BENCHMARK_CAPTURE(Intersect, CommonCorner, CommonCorner);
BENCHMARK_CAPTURE(Intersect, CommonEdge, CommonEdge);
BENCHMARK_CAPTURE(Intersect, OnePlane, OnePlane);
BENCHMARK_CAPTURE(Intersect, OnePlaneCommonCorner, OnePlaneCommonCorner);
BENCHMARK_CAPTURE(Intersect, ObliquePlane, ObliquePlane);

// Distances of the same pairs.

namespace {

using Util = QORPolyMathGeoDistanceUtil;

// The callable is a template parameter and not a function pointer, so that the compiler can inline
// it and the loop adds little to the measured time.
template <class Measure>
void Distance(benchmark::State& state, const Measure& measure) {
  test::Random random(1);
  std::vector<Pair> pairs(4096);
  for (Pair& pair : pairs) pair = General(random);
  size_t i = 0;
  for (auto _ : state) benchmark::DoNotOptimize(measure(pairs[++i % pairs.size()]));
  state.SetItemsProcessed(state.iterations());
}

void PointToPreparedTriangle(benchmark::State& state) {
  test::Random random(1);
  // Built once, outside the timed loop, so only the query is measured. Distance starts from the
  // same seed, hence this is the first triangle of its pair 0.
  const Util::TriangleData triangle(General(random).data());
  Distance(state, [&](const Pair& pair) {
    QORMathPoint closest;
    int place;
    return Util::SqDistanceMin_PointTriangle(pair[3], triangle, closest, place);
  });
}
void Contact(benchmark::State& state) {
  Distance(state, [&](const Pair& pair) {
    double square = 0;
    QORMathPoint p, q;
    return QORPolyMathGeoUtil::FastTriangleToTriangleContact(&pair[0], &pair[3], 0.01, square, p, q);
  });
}
void SegmentSegment(benchmark::State& state) {
  Distance(state, [](const Pair& p) {
    // Takes the edge from corner 0 to corner 1 of each triangle.
    return Util::SqDistanceMin_SegmentSegment({p[0], p[1]}, {p[3], p[4]});
  });
}
void SegmentTriangle(benchmark::State& state) {
  Distance(state, [](const Pair& p) { return Util::SqDistanceMin_SegmentTriangle({p[0], p[1]}, &p[3]); });
}
void TriangleTriangle(benchmark::State& state) {
  Distance(state, [](const Pair& p) { return Util::SqDistanceMin_TriangleTriangle(&p[0], &p[3]); });
}
void TriangleTriangleAlongDirection(benchmark::State& state) {
  Distance(state, [](const Pair& p) {
    double square = 0;
    // The distance comes back through the last argument, so that is what is returned to Distance
    // to keep the computation alive.
    Util::SqDistanceMinDir_TriangleTriangle(&p[0], &p[3], {1, 2, 3}, 1e-6, square);
    return square;
  });
}

}  // namespace

BENCHMARK(PointToPreparedTriangle);
BENCHMARK(SegmentSegment);
BENCHMARK(SegmentTriangle);
BENCHMARK(TriangleTriangle);
BENCHMARK(Contact);
BENCHMARK(TriangleTriangleAlongDirection);
