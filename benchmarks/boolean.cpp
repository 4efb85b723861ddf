#include <benchmark/benchmark.h>

#include "QORPolyExactBoolean3D.h"
#include "QORPolyMeshImpl.h"
#include "Soup.h"

namespace {

using MeshPtr = zul::SharedPtr<QORPolyMeshImpl>;

MeshPtr ToMesh(const test::Soup& soup) {
  const MeshPtr mesh = MeshPtr::Attach(QORPolyMeshImpl::New());
  int number;
  for (const QORMathPoint& point : soup.points) mesh->AddVertex(point, number);
  for (const auto& [a, b, c] : soup.triangles) mesh->AddTriangle(a + 1, b + 1, c + 1, number);
  return mesh;
}

void Unite(benchmark::State& state, const test::Soup& a, const test::Soup& b) {
  const MeshPtr first = ToMesh(a), second = ToMesh(b);
  int triangles = 0;
  for (auto _ : state) {
    const MeshPtr working = MeshPtr::Attach(QORPolyMeshImpl::New());
    if (FAILED(QORPolyExactBoolean3D().Run(QORPolyBoolean::eBooleanUnion, *first, nullptr, *second, nullptr,
                                           *working, nullptr)))
      state.SkipWithError("failed");
    triangles = working->GetNbTriangles();
  }
  state.counters["triangles"] = triangles;
}

/// Two spheres that overlap by half, of 8 n^2 triangles each.
void Spheres(benchmark::State& state) {
  const int n = static_cast<int>(state.range(0));
  Unite(state, test::Sphere({0, 0, 0}, 1, n), test::Sphere({0.5, 0.31, 0.17}, 1, n));
}
BENCHMARK(Spheres)->Arg(16)->Arg(64)->Arg(128)->Arg(256)->Unit(benchmark::kMillisecond)->UseRealTime();

/// A sphere against a bumpy copy of itself: they cross in thousands of places.
void SmallContacts(benchmark::State& state) {
  const int n = static_cast<int>(state.range(0));
  test::Random random(1);
  test::Soup bumpy = test::Sphere({0, 0, 0}, 1, n);
  for (QORMathPoint& p : bumpy.points) p = p * test::Uniform(random, 0.999, 1.001);
  Unite(state, test::Sphere({0, 0, 0}, 1, n), bumpy);
}
BENCHMARK(SmallContacts)->Arg(16)->Arg(64)->Arg(128)->Unit(benchmark::kMillisecond)->UseRealTime();

/// Two slabs whose finely cut tops lie in one plane, shifted by a part of a triangle.
void CoplanarOverlaps(benchmark::State& state) {
  const int n = static_cast<int>(state.range(0));
  const auto slab = [&](double shift) {
    test::Soup soup;
    const auto add = [&](int i, int j, double z) {
      soup.points.push_back({i / double(n) + shift, j / double(n) + shift / 2, z});
    };
    for (int side = 0; side < 2; ++side)
      for (int i = 0; i <= n; ++i)
        for (int j = 0; j <= n; ++j) add(i, j, side);
    const int top = (n + 1) * (n + 1);
    const auto quad = [&](int a, int b, int c, int d) {
      soup.triangles.push_back({a, b, c});
      soup.triangles.push_back({a, c, d});
    };
    const auto at = [&](int i, int j) { return i * (n + 1) + j; };
    for (int i = 0; i < n; ++i) {
      for (int j = 0; j < n; ++j) {
        quad(at(i, j), at(i, j + 1), at(i + 1, j + 1), at(i + 1, j));
        quad(top + at(i, j), top + at(i + 1, j), top + at(i + 1, j + 1), top + at(i, j + 1));
      }
      quad(at(i, 0), at(i + 1, 0), top + at(i + 1, 0), top + at(i, 0));
      quad(at(i + 1, n), at(i, n), top + at(i, n), top + at(i + 1, n));
      quad(at(0, i + 1), at(0, i), top + at(0, i), top + at(0, i + 1));
      quad(at(n, i), at(n, i + 1), top + at(n, i + 1), top + at(n, i));
    }
    return soup;
  };
  Unite(state, slab(0), slab(0.0371));
}
BENCHMARK(CoplanarOverlaps)->Arg(16)->Arg(64)->Arg(128)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
