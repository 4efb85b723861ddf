/*
 * Times the basic work on a mesh: adding triangles, finding neighbours, reading points, testing
 * for closedness and copying. MakeTorus supplies the input to all of them, a grid whose rows and
 * columns wrap around, so that the mesh has no border. Reading, testing and copying share one mesh
 * or body over their passes, while the neighbourhood benchmark needs a new mesh for each.
 */
#include <benchmark/benchmark.h>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBody.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyMeshImpl.h"

namespace {

/// A torus of 2 n n triangles, element by element.
zul::SharedPtr<QORPolyMeshImpl> MakeTorus(int n) {
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  int number;
  // The points form a flat n by n grid; only the connections make a torus, so the triangles that
  // wrap around stretch back across the grid.
  for (int i = 0; i < n * n; ++i) mesh->AddVertex({double(i % n), double(i / n), 0}, number);
  for (int i = 0; i < n; ++i)
    for (int j = 0; j < n; ++j) {
      // The remainder joins the last row and column to the first. With n = 4 and i = j = 3, k and
      // l are 0 and the triangles are 16, 4, 1 and 16, 1, 13; they run through their common side
      // in opposite directions.
      const int k = (i + 1) % n, l = (j + 1) % n;
      mesh->AddTriangle(i * n + j + 1, k * n + j + 1, k * n + l + 1, number);
      mesh->AddTriangle(i * n + j + 1, k * n + l + 1, i * n + l + 1, number);
    }
  return mesh;
}

void AddTriangles(benchmark::State& state) {
  // The mesh is a temporary, so its release is timed along with the vertices and triangles.
  for (auto _ : state) MakeTorus(static_cast<int>(state.range(0)));
  state.SetItemsProcessed(state.iterations() * 2 * state.range(0) * state.range(0));
}

void BuildNeighborhood(benchmark::State& state) {
  QORRawCollint triangles;
  for (auto _ : state) {
    state.PauseTiming();
    auto mesh = MakeTorus(static_cast<int>(state.range(0)));
    state.ResumeTiming();
    // A mesh keeps its neighbourhood once asked, so a single vertex is enough to have it built,
    // and a second question to the same mesh would not measure that again.
    mesh->GetTriangleNeighborsOfVertex(1, triangles);
    state.PauseTiming();
    // Released while the clock stands still; otherwise the end of the scope would add it to the
    // time.
    mesh.Reset();
    state.ResumeTiming();
  }
}

void ReadTriangles(benchmark::State& state) {
  const auto mesh = MakeTorus(static_cast<int>(state.range(0)));
  const QORIPolyMesh& read = *mesh;
  double sum = 0;
  for (auto _ : state)
    for (const int triangle : QORIPolyMeshTriangleIterator(read)) {
      QORMathPoint a, b, c;
      read.GetTrianglePoints(triangle, a, b, c);
      // Uses a coordinate of each corner, so that the compiler cannot drop the reads.
      sum += a.x + b.y + c.z;
    }
  benchmark::DoNotOptimize(sum);
  state.SetItemsProcessed(state.iterations() * 2 * state.range(0) * state.range(0));
}

void TestClosed(benchmark::State& state) {
  const auto body = QORPolyBody::New();
  body->MakeFace(MakeTorus(static_cast<int>(state.range(0))).get());
  // Compared with S_OK, because a success code such as S_FALSE must not pass for closed.
  for (auto _ : state)
    if (QORPolyBodyIsClosed::IsBodyClosed(*body) != S_OK) state.SkipWithError("not closed");
}

void CopyBody(benchmark::State& state) {
  const auto body = QORPolyBody::New();
  body->MakeFace(MakeTorus(static_cast<int>(state.range(0))).get());
  for (auto _ : state) QORPolyBodyCopier().DoCopy(*body);
}

void Sizes(benchmark::internal::Benchmark* benchmark) {
  // These are grid sides, not triangles: 32 stands for 2048 triangles and 1000 for two million.
  for (const int n : {32, 128, 256, 1000}) benchmark->Arg(n);
  benchmark->Unit(benchmark::kMillisecond);
}
BENCHMARK(AddTriangles)->Apply(Sizes);
BENCHMARK(BuildNeighborhood)->Apply(Sizes);
BENCHMARK(ReadTriangles)->Apply(Sizes);
BENCHMARK(TestClosed)->Apply(Sizes);
BENCHMARK(CopyBody)->Apply(Sizes);

}  // namespace
