// Bodies made of plain meshes, over growing numbers of triangles.

#include <benchmark/benchmark.h>

#include <cmath>

#include "Bodies.h"
#include "QORPolyBodyFromMeshBuilder.h"
#include "QORPolyBodyFromTrianglesLinesBuilder.h"
#include "QORPolyBodyWithHealingBuilder.h"

namespace {

using test::Soup;

// Makes the mesh once and times only the builder, with a new body in each pass. The normals are
// the directions from the origin, so asking for them suits only a ball centred there.
void Build(benchmark::State& state, int mode, const Soup& soup, bool normals = false) {
  const auto mesh = test::MakeMesh(soup, normals);
  // The soup counts its points from 0 and the normal layer its vertices from 1.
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
  // The library multiplies the triangles of one pass by the iterations before it divides by the
  // time.
  state.counters["triangles/s"] = benchmark::Counter(static_cast<double>(soup.triangles.size()),
                                                     benchmark::Counter::kIsIterationInvariantRate);
}

/// About so many triangles.
Soup Ball(const benchmark::State& state) {
  // Solves 8 n^2 = count for n and rounds: 30,000 gives the root of 3750, about 61.2, so n = 61
  // and 29,768 triangles.
  return test::Sphere({}, 100, static_cast<int>(std::lround(std::sqrt(state.range(0) / 8.0))));
}
Soup Scan(const benchmark::State& state) {
  Soup soup = Ball(state);
  // Moves each point along its ray by at most a tenth, so the radius stays between 90 and 110. The
  // factor depends on the position alone, so equal points stay equal.
  for (QORMathPoint& p : soup.points) p = p * (1 + 0.1 * std::sin(p.x / 13) * std::cos(p.y / 17 + p.z / 11));
  return soup;
}

void ByNormals(benchmark::State& state) { Build(state, 0, Ball(state), true); }
void LooseTriangles(benchmark::State& state) { Build(state, 0, test::Exploded(Ball(state))); }
void FormsOfBall(benchmark::State& state) { Build(state, 1, Ball(state)); }
void FormsOfScan(benchmark::State& state) { Build(state, 1, Scan(state)); }
void FormsOfLooseScan(benchmark::State& state) { Build(state, 1, test::Exploded(Scan(state))); }
void FormsOfNoisyScan(benchmark::State& state, double noise) {
  test::Random random(1);
  Soup soup = Scan(state);
  // The noise comes before the shuffling, while triangles still share their points. At a radius
  // near 100, a noise of 0.001 moves a point by up to about 0.1. The fixed seed repeats the same
  // scan in each run.
  for (QORMathPoint& p : soup.points) p = p * test::Uniform(random, 1 - noise, 1 + noise);
  Build(state, 1, test::Shuffled(soup, random));
}

/// Loose triangles in arrays, welded exactly or within a tolerance.
void Arrays(benchmark::State& state, float tolerance) {
  const Soup soup = test::Exploded(Ball(state));
  std::vector<float> vertices;
  std::vector<unsigned> triangles;
  // Equal points round to equal floats, so the narrowing does not part corners that coincide, and
  // a tolerance of zero can still weld them.
  for (const QORMathPoint& p : soup.points)
    for (int axis = 0; axis < 3; ++axis) vertices.push_back(static_cast<float>(p[axis]));
  for (const auto& corners : soup.triangles)
    triangles.insert(triangles.end(), corners.begin(), corners.end());
  for (auto _ : state) {
    QORPolyBodyFromTrianglesLinesBuilder builder;
    // The box just holds the ball of radius 100.
    builder.Init(tolerance, {{-100, -100, -100}, {100, 100, 100}});
    builder.ConcatenateMesh(vertices.data(), static_cast<int>(soup.points.size()), triangles.data(),
                            static_cast<int>(soup.triangles.size()), nullptr, nullptr, 1);
    zul::SharedPtr<QORPolyBody> body;
    // Stricter than FAILED: a success code other than S_OK counts as a refusal as well.
    if (builder.BuildPolyBody(body) != S_OK) state.SkipWithError("refused");
  }
}

/// The slices of a ball, sewn together again.
void Healing(benchmark::State& state) {
  const Soup soup = Ball(state);
  std::vector<int> faces;
  // Cuts the height of 200 into slices of 21, numbered 0 to 9: z = 0 gives 100 / 21 and so 4, z =
  // 100 gives 9. Only the first corner decides, so a triangle that spans a border goes whole to
  // one slice and the seams are jagged.
  for (std::size_t t = 0; t < soup.triangles.size(); ++t)
    faces.push_back(static_cast<int>((soup.Corner(t, 0).z + 100) / 21));
  const auto slices = test::MakeBody(soup, faces);
  for (auto _ : state) {
    QORPolyBodyWithHealingBuilder builder;
    builder.SetTolerance(0.01f);
    builder.Concatenate(*slices);
    zul::SharedPtr<QORPolyBody> body;
    if (builder.BuildPolyBody(body) != S_OK) state.SkipWithError("refused");
  }
}

// A macro, so that the same chain of calls can follow both BENCHMARK and BENCHMARK_CAPTURE. The
// arguments are wanted numbers of triangles, which Ball turns into n.
#define SIZES Arg(2'000)->Arg(30'000)->Arg(130'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond)
BENCHMARK(ByNormals)->SIZES;
BENCHMARK(LooseTriangles)->SIZES;
BENCHMARK(FormsOfBall)->SIZES;
BENCHMARK(FormsOfScan)->SIZES;
BENCHMARK(FormsOfLooseScan)->SIZES;
BENCHMARK_CAPTURE(FormsOfNoisyScan, Smooth, 0.0002)->SIZES;
BENCHMARK_CAPTURE(FormsOfNoisyScan, Creased, 0.001)->SIZES;  // the larger, the more sides are sharp
BENCHMARK_CAPTURE(Arrays, Exact, 0)->SIZES;
BENCHMARK_CAPTURE(Arrays, Within, 0.001f)->SIZES;
BENCHMARK(Healing)->SIZES;

}  // namespace
