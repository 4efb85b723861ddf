// Zigzags of 100 points each, up to 10,000 points in all, on a wavy sheet of 500,000 triangles.
#include <benchmark/benchmark.h>

#include <cmath>
#include <ostream>

#include "Bodies.h"
#include "QORPolyBodyMeshCurveOptimizer.h"
#include "QORPolyMeshCurve.h"
#include "QORZULOutput.h"

namespace {

void OptimizeCurves(benchmark::State& state) {
  // 500 by 500 cells of two triangles each make the 500,000 triangles, with 501 vertices in a row.
  constexpr int NbCells = 500, NbPoints = 100;
  test::Random random(1);
  test::Soup sheet = test::Sheet(1000, 1000, NbCells, NbCells, 0, random);
  for (QORMathPoint& point : sheet.points) point.z = 5 * std::sin(point.x / 30) * std::cos(point.y / 40);
  const auto body = test::MakeBody(sheet);
  for (int row = 0; row < state.range(0) / NbPoints; ++row) {
    const auto curve =
        zul::SharedPtr<QORPolyMeshCurve>::Attach(QORPolyMeshCurve::New(body->GetFace(1)->GetMesh()));
    for (int i = 0; i < NbPoints; ++i)
      curve->AppendVertex(QORPolyMeshPointDef((4 * row + 10 + i % 2) * (NbCells + 1) + 10 + i));
    body->MakeEdge(curve.get(), body->MakeVertex(), body->MakeVertex());
  }
  std::ostream nowhere(nullptr);
  // A stream without a buffer drops what is written to it. The former stream must be put back
  // before this local one is destroyed.
  std::ostream* const before = QORZULOutput::SetOut(&nowhere);
  for (auto _ : state)
    if (!QORPolyBodyMeshCurveOptimizer(QORGetDefaultTolerance(), nullptr).Run(*body, nullptr, nullptr, false))
      state.SkipWithError("the operator failed");
  QORZULOutput::SetOut(before);
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(OptimizeCurves)->Arg(100)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

}  // namespace
