/*
 * Times the interference operators for clearance, contact, penetration and collision, on heaps of
 * many small parts and on two large balls. Each benchmark fills a tree set, sets up its operator
 * and passes both to Run, which knows the operator only by its base class. Run gives the set as
 * the first operand alone, so its parts are checked against each other, and reads the counters
 * after the last repetition.
 */
#include <benchmark/benchmark.h>

#include <cmath>

#include "Bodies.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyInterfClashClearanceOper.h"
#include "QORPolyInterfClashContactOper.h"
#include "QORPolyInterfCollisionOper.h"

namespace {

using Tree = zul::SharedPtr<QORBVHTree>;

Tree MakeTree(const test::Soup& soup) { return QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(soup).get()); }

void Run(benchmark::State& state, QORPolyInterferenceOper& oper, QORBVHTreeSet& scene) {
  oper.SetFirstOperand(&scene);
  // The second argument is read as the thread count for all benchmarks, so each list of arguments
  // must supply one.
  oper.SetMaximalNumberOfThreads(static_cast<int>(state.range(1)));
  for (auto _ : state) oper.Run();
  state.counters["couples"] = oper.GetNbInputBVIntersections();
  state.counters["records"] = oper.GetResult()->Size();
}

/// Turned rings and rods of about 1,000 triangles, strewn equally densely however many they are.
void FillHeap(QORBVHTreeSet& scene, int count) {
  // A ring of 40 by 12 cells has 960 triangles, and the rod of 256 sides has about as many, so
  // both shapes weigh alike.
  const Tree shapes[2] = {MakeTree(test::Torus({}, 1, 0.2, 40, 12)),
                          MakeTree(test::Prism(test::RegularPolygon(256, 0.2), -1.2, 1.2))};
  test::Random random(1);
  // Leaves a volume of 8 for each part: 1,000 parts fill a cube of side 20, and 10,000 one of side
  // 43.
  const double side = 2 * std::cbrt(count);
  for (int i = 0; i < count; ++i) {
    const QORMathVector place{test::Uniform(random, 0, side), test::Uniform(random, 0, side),
                              test::Uniform(random, 0, side)};
    const QORMathTransformation position = QORMathTransformation(place) * test::RandomMotion(random);
    // Even numbers are rings and odd ones rods; all parts of a kind share one tree and differ only
    // in position.
    scene.AddTree(i, shapes[i % 2].get(), &position);
  }
}

void Parts(benchmark::internal::Benchmark* b) {
  b->ArgNames({"parts", "threads"})->Unit(benchmark::kMillisecond)->UseRealTime();
  b->ArgsProduct({{100, 1000, 10000}, {1, 8}});
}

void HeapWithClearance(benchmark::State& state) {
  QORBVHTreeSet scene;
  FillHeap(scene, static_cast<int>(state.range(0)));
  QORPolyInterfClashClearanceOper oper;
  oper.SetClearanceTolerance(0.2);
  // Asks for the smallest distance too, so its cost is part of the time.
  oper.ComputeMinDistance(true);
  Run(state, oper, scene);
}
BENCHMARK(HeapWithClearance)->Apply(Parts);

void HeapWithContacts(benchmark::State& state) {
  QORBVHTreeSet scene;
  FillHeap(scene, static_cast<int>(state.range(0)));
  QORPolyInterfClashContactOper oper;
  Run(state, oper, scene);
}
BENCHMARK(HeapWithContacts)->Apply(Parts);

/// Two balls of so many triangles, a little into each other.
void FillBalls(QORBVHTreeSet& scene, std::int64_t count) {
  // Turns the wanted count into n by count = 8 n^2; 130,000 gives 127 and so 129,032 triangles.
  const Tree ball = MakeTree(test::Sphere({}, 100, static_cast<int>(std::lround(std::sqrt(count / 8.0)))));
  // Centres 198 apart with radii of 100 leave an overlap 2 deep. The turn keeps the second ball
  // from being a merely shifted copy of the first.
  const QORMathTransformation aside = QORMathTransformation(QORMathVector(198, 0, 0)) *
                                      QORMathTransformation(1.0, QORMathLine({}, QORMathVector(1, 2, 3)));
  scene.AddTree(1, ball.get());
  scene.AddTree(2, ball.get(), &aside);
}

void Triangles(benchmark::internal::Benchmark* b) {
  b->ArgNames({"triangles", "threads"})->Unit(benchmark::kMillisecond)->UseRealTime();
  // Runs on one thread only, but still passes the number, because Run reads it.
  b->ArgsProduct({{2000, 30000, 130000, 500000}, {1}});
}

void PenetrationOfBalls(benchmark::State& state) {
  QORBVHTreeSet scene;
  FillBalls(scene, state.range(0));
  QORPolyInterfClashOper oper;
  oper.ComputePenetrationVectors(true);
  Run(state, oper, scene);
}
BENCHMARK(PenetrationOfBalls)->Apply(Triangles);

void CollisionOfBalls(benchmark::State& state) {
  QORBVHTreeSet scene;
  FillBalls(scene, state.range(0));
  QORPolyInterfCollisionOper oper;
  Run(state, oper, scene);
}
BENCHMARK(CollisionOfBalls)->Apply(Triangles);

}  // namespace
