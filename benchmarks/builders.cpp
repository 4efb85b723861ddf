// Bodies made of plain meshes, over growing numbers of triangles.

#include <benchmark/benchmark.h>

#include <cmath>

#include "Bodies.h"
#include "QORPolyBodyFromMeshBuilder.h"

namespace {

using test::Soup;

void Build(benchmark::State& state, int mode, const Soup& soup, bool normals = false) {
  const auto mesh = test::MakeMesh(soup, normals);
  if (normals)
    for (int i = 0; i < static_cast<int>(soup.points.size()); ++i)
      mesh->GetVertexNormalLayer()->Set(i + 1, soup.points[i].ToVector().Normalized());
  int nbFaces = 0;
  for (auto _ : state) {
    zul::SharedPtr<QORPolyBody> body;
    if (FAILED(QORPolyBodyFromMeshBuilder(mode).Run(*mesh, body))) state.SkipWithError("refused");
    if (body) nbFaces = body->GetNbFaces();
  }
  state.counters["faces"] = nbFaces;
  state.counters["triangles/s"] = benchmark::Counter(static_cast<double>(soup.triangles.size()),
                                                     benchmark::Counter::kIsIterationInvariantRate);
}

/// About so many triangles.
Soup Ball(const benchmark::State& state) {
  return test::Sphere({}, 100, static_cast<int>(std::lround(std::sqrt(state.range(0) / 8.0))));
}
Soup Scan(const benchmark::State& state) {
  Soup soup = Ball(state);
  for (QORMathPoint& p : soup.points) p = p * (1 + 0.1 * std::sin(p.x / 13) * std::cos(p.y / 17 + p.z / 11));
  return soup;
}

void ByNormals(benchmark::State& state) { Build(state, 0, Ball(state), true); }
void LooseTriangles(benchmark::State& state) { Build(state, 0, test::Exploded(Ball(state))); }
void FormsOfBall(benchmark::State& state) { Build(state, 1, Ball(state)); }
void FormsOfScan(benchmark::State& state) { Build(state, 1, Scan(state)); }

#define SIZES Arg(2'000)->Arg(30'000)->Arg(130'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond)
BENCHMARK(ByNormals)->SIZES;
BENCHMARK(LooseTriangles)->SIZES;
BENCHMARK(FormsOfBall)->SIZES;
BENCHMARK(FormsOfScan)->SIZES;

}  // namespace
