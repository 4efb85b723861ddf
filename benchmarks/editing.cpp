#include <benchmark/benchmark.h>

#include "Bodies.h"
#include "Holes.h"
#include "QORPolyBodyFillHoles.h"
#include "QORPolyBodyNormalComputerImpl.h"
#include "QORPolyHoleBoundary.h"
#include "QORPolyHoleFilling.h"
#include "QORTolerance.h"

namespace {

using Editor = QORPolyBodyCheckedEditor;
enum Edit { Flip, Move, Merge, RemoveAndAdd };

/// Makes one edit at a random point of a ball of radius 50 with 8 n^2 triangles.
void EditAtRandom(Editor& editor, Edit edit, int n, test::Random& random) {
  Editor::IteratorPtr<Editor::Handle<2>> around;
  editor.GetTriangleNeighbors(Editor::Handle<0>(test::UniformInt(random, 1, 4 * n * n)), around);
  Editor::Handle<2> triangle = around->Get();
  Editor::Handle<0> points[3];
  if (FAILED(editor.GetTrianglePoints(triangle, points))) return;
  QORMathPoint position;
  editor.GetPointPosition(points[0], position);
  if (edit == Flip) editor.FlipBar({points[0], points[1]});
  if (edit == Move) editor.SetPointPosition(points[0], position * (1 + test::Uniform(random, -0.1, 0.1) / n));
  if (edit == Merge) editor.MergePoints(points[0], points[1]);
  if (edit == RemoveAndAdd && SUCCEEDED(editor.RemoveTriangle(triangle)))
    editor.AddTriangle(points, triangle);
}

/// The arguments: the kind of edit, n for 8 n^2 triangles, and how many flips and moves have gone before.
void CheckedEdit(benchmark::State& state) {
  const int n = static_cast<int>(state.range(1));
  Editor editor(*test::MakeMesh(test::Sphere({}, 50, n)), QORGetDefaultTolerance(),
                QORPolyExactArithmetic::Floating);
  test::Random random(1);
  for (int i = 0; i <= state.range(2); ++i) EditAtRandom(editor, i % 2 ? Flip : Move, n, random);
  for (auto _ : state) EditAtRandom(editor, static_cast<Edit>(state.range(0)), n, random);
}
BENCHMARK(CheckedEdit)
    ->Unit(benchmark::kMicrosecond)
    ->Iterations(10000)
    ->ArgsProduct({{Flip, Move}, {16, 64, 128}, {0}})
    ->ArgsProduct({{Flip, Move, Merge, RemoveAndAdd}, {256}, {0, 100000}});

/// What comes before the first edit: the copy, the neighbourhoods and the tree.
void FirstEdit(benchmark::State& state) {
  const int n = static_cast<int>(state.range(0));
  const auto mesh = test::MakeMesh(test::Sphere({}, 50, n));
  test::Random random(1);
  for (auto _ : state) {
    Editor editor(*mesh, QORGetDefaultTolerance(), QORPolyExactArithmetic::Floating);
    EditAtRandom(editor, Move, n, random);
  }
}
BENCHMARK(FirstEdit)->Unit(benchmark::kMillisecond)->Arg(16)->Arg(64)->Arg(128)->Arg(256);

/// A ball whose cap of about 23 degrees is missing; the argument is the number of sides of the hole.
test::Soup OpenBall(const benchmark::State& state) {
  return test::WithHole(test::UVSphere({}, 10, static_cast<int>(state.range(0)), 8),
                        [](const QORMathPoint& p) { return p.z > 9.24; });
}

void AdvancingFront(benchmark::State& state) {
  const test::Soup ball = OpenBall(state);
  const auto body = test::MakeBody(ball, std::vector<int>(ball.triangles.size()));
  QORPolyBodyNormalComputerImpl::ComputeVertexNormals(*body, -1);
  for (auto _ : state) {
    QORPolyHoleBoundary boundary(*body);
    QORPolyHoleFilling filling;
    filling.AddBoundary(boundary);
    filling.SetNbMaxIteSecond(100);
    benchmark::DoNotOptimize(filling.Run(*test::MakeMesh({}, true)));
  }
}
BENCHMARK(AdvancingFront)->Unit(benchmark::kMillisecond)->Arg(20)->Arg(80)->Arg(400)->Arg(2000);

void PlanarLid(benchmark::State& state) {
  const auto mesh = test::MakeMesh(OpenBall(state));
  for (auto _ : state) {
    Editor editor(*mesh, QORGetDefaultTolerance(), QORPolyExactArithmetic::Floating);
    benchmark::DoNotOptimize(QORPolyBodyFillHoles(editor).FillAllHoles(nullptr));
  }
}
BENCHMARK(PlanarLid)->Unit(benchmark::kMillisecond)->Arg(20)->Arg(80)->Arg(400)->Arg(2000);

}  // namespace
