/*
 * Times how long the clash operator takes on pairs of bodies and on a crowd of balls, over a range
 * of triangle counts and for one or eight threads. Each benchmark builds its trees first, so that
 * this work stays out of the measured part. The pairwise ones hand two trees and a placement to
 * Run, which repeats the operator and turns its debug figures into counters. Scene has a loop of
 * its own, because it works on a whole tree set and walks a result iterator instead of curves.
 */
#include <benchmark/benchmark.h>

#include <cmath>

#include "Bodies.h"
#include "QORIPolyCurveIterator.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodySimpleClashOper.h"
#include "QORPolyBodySimpleClashResultIterator.h"
#include "StepOnKnownPart.h"

namespace {

using Oper = QORPolyBodySimpleClashOper;
using Tree = zul::SharedPtr<QORBVHTree>;

/// A ball of about `count` triangles.
Tree Ball(double radius, std::int64_t count) {
  // Solves count = 8 n^2 for n: 2000 gives sqrt(250) = 15.8, rounded to 16, hence 2048 triangles,
  // while 500000 gives exactly 250.
  const int n = static_cast<int>(std::lround(std::sqrt(count / 8.0)));
  return QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(test::Sphere({}, radius, n)).get());
}

void Sizes(benchmark::internal::Benchmark* b) {
  // Real time is what counts here, since the processor time of the main thread alone would miss
  // the work of the other seven.
  b->ArgNames({"triangles", "threads"})->Unit(benchmark::kMillisecond)->UseRealTime();
  for (const int count : {2000, 30000, 130000, 500000})
    for (const int threads : {1, 8}) b->Args({count, threads});
}

void Run(benchmark::State& state, const Tree& first, const Tree& second, const QORMathTransformation& place,
         Oper::ClashMode mode) {
  // The thread count is a static member and outlives this call, so each benchmark must set it anew
  // before it runs.
  Oper::nbthreads = static_cast<int>(state.range(1));
  Oper oper;
  oper.SetTrees(first.get(), second.get(), nullptr, &place);
  std::unique_ptr<QORIPolyCurveIterator> curves;
  Oper::ClashStatus status = Oper::Unknown;
  RepeatOnKnownPart(state, [&] {
    oper.Run(mode, curves, status);
    // The curves may be null, for instance when nothing was found; starting the iteration belongs
    // to the timed work.
    if (curves) curves->Begin();
  });
  std::int64_t boxes, none, couples, clashing, triangles;
  oper.GetDebugInfos(boxes, none, couples, clashing, triangles);
  state.counters["clash"] = status == Oper::Clash;
  state.counters["boxes"] = static_cast<double>(boxes);
  state.counters["couples"] = static_cast<double>(couples);
  state.counters["pairs"] = static_cast<double>(triangles);
}

/// The tip of a needle in a ball.
void NeedleInBall(benchmark::State& state) {
  // The tip lies about 99 from the centre, so 1 below the surface of the ball of radius 100; the
  // other three corners are about 200 away.
  const test::Soup needle = test::Tetrahedron({99, 0.3, 0.2}, {200, 1, 0}, {200, 0, 1}, {200, -1, -1});
  const Tree tree = QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(needle).get());
  Run(state, tree, Ball(100, state.range(0)), {}, Oper::AllCurves);
}
BENCHMARK(NeedleInBall)->Apply(Sizes);

/// Two balls side by side that nearly touch, or just do.
void BallsSideBySide(benchmark::State& state, double gap) {
  const Tree ball = Ball(100, state.range(0));
  const QORMathTransformation turn(1.0, QORMathLine({}, QORMathVector(1, 2, 3)));
  // The centres are 200 + gap apart and the radii add up to 200, so a gap of 1.0 parts the ideal
  // spheres and -0.1 lets them overlap by 0.1.
  const QORMathTransformation place = QORMathTransformation(QORMathVector(200 + gap, 0, 0)) * turn;
  Run(state, ball, ball, place, Oper::FirstClash);
}
BENCHMARK_CAPTURE(BallsSideBySide, apart, 1.0)->Apply(Sizes);
BENCHMARK_CAPTURE(BallsSideBySide, touching, -0.1)->Apply(Sizes);

/// The surfaces cross along a ring.
void BallsThatCross(benchmark::State& state) {
  const Tree ball = Ball(100, state.range(0));
  const QORMathTransformation turn(1.0, QORMathLine({}, QORMathVector(1, 2, 3)));
  // With centres 100 apart, ideal spheres of radius 100 meet in a circle of radius sqrt(100^2 -
  // 50^2), about 86.6.
  Run(state, ball, ball, QORMathTransformation(QORMathVector(100, 0, 0)) * turn, Oper::AllCurves);
}
BENCHMARK(BallsThatCross)->Apply(Sizes);

/// A ball in a shell that fits it closely, or touches it everywhere: every triangle has neighbours on the
/// other side.
void BallInShell(benchmark::State& state, double gap) {
  const Tree ball = Ball(100, state.range(0)), shell = Ball(100 + gap, state.range(0));
  const QORMathTransformation turn(1.0, QORMathLine({}, QORMathVector(1, 2, 3)));
  Run(state, ball, shell, turn, Oper::AllCurves);
}
BENCHMARK_CAPTURE(BallInShell, apart, 0.1)->Apply(Sizes);
BENCHMARK_CAPTURE(BallInShell, touching, 0.0)->Apply(Sizes);

/// 1,000 balls in a box, each against all others.
void Scene(benchmark::State& state, Oper::ClashMode mode) {
  const Tree ball = Ball(10, state.range(0));
  test::Random random(1);
  QORBVHTreeSet scene;
  for (int id = 1; id <= 1000; ++id) {
    const auto draw = [&] { return test::Uniform(random, 0, 200); };
    const QORMathTransformation place(QORMathVector(draw(), draw(), draw()));
    scene.AddTree(id, ball.get(), &place);
  }
  Oper::nbthreads = static_cast<int>(state.range(1));
  Oper oper;
  oper.SetFirstOperand(&scene);
  int found = 0;
  RepeatOnKnownPart(state, [&] {
    zul::SharedPtr<QORPolyBodySimpleClashResultIterator> results;
    oper.Run(mode, Oper::FaceFace, results);
    // Starts from zero in each repetition, so the counter reports the clashes of one run and not
    // their sum.
    for (found = 0; !results->End(); ++*results) ++found;
  });
  state.counters["clashes"] = found;
}
BENCHMARK_CAPTURE(Scene, which, Oper::FirstClash)->Apply(Sizes);
BENCHMARK_CAPTURE(Scene, where, Oper::AllCurves)->Apply(Sizes);

}  // namespace
