// Exact booleans, on one thread (threads:0) and on all (threads:1).
#include <benchmark/benchmark.h>

#include "Bodies.h"
#include "DesignSteps.h"
#include "PolyBoolean3DOperands.h"
#include "PolyBoolean3DPipeline.h"

namespace {

using Operation = QORPolyBoolean::BooleanOperation;
using MeshPtr = zul::SharedPtr<QORPolyMeshImpl>;

/// What QORPolyExactBoolean3D does, which leaves the number of threads to the environment.
MeshPtr Combine(Operation operation, const QORPolyMeshImpl& first, const QORPolyMeshImpl& second,
                Poly::ThreadMode mode) {
  MeshPtr working = test::MakeMesh({});
  Poly::Boolean3D::Operands operands(*working, mode);
  operands.CopyMeshes(first, nullptr, second, nullptr);
  Poly::Boolean3D::Pipeline(operands, 0, mode).RunOperation(operation, nullptr);
  return working;
}

/// Meshes remember what a boolean has found out about them, so each run gets new ones, unless they are meant
/// to be known.
void Unite(benchmark::State& state, const test::Soup& a, const test::Soup& b, bool areKnown = false) {
  const auto mode = static_cast<Poly::ThreadMode>(state.range(1));
  MeshPtr first = test::MakeMesh(a), second = test::MakeMesh(b);
  if (areKnown) Combine(QORPolyBoolean::eBooleanUnion, *first, *second, mode);
  for (auto _ : state) {
    if (!areKnown) {
      state.PauseTiming();
      first = test::MakeMesh(a), second = test::MakeMesh(b);
      state.ResumeTiming();
    }
    state.counters["out"] = Combine(QORPolyBoolean::eBooleanUnion, *first, *second, mode)->GetNbTriangles();
  }
  state.counters["in"] = static_cast<double>(a.triangles.size() + b.triangles.size());
}

template <int... Sizes>
void Over(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgNames({"n", "threads"})->ArgsProduct({{Sizes...}, {Poly::CallingThread, Poly::AllThreads}});
  benchmark->Unit(benchmark::kMillisecond)->UseRealTime();
}

/// Two spheres that overlap by half, of 8 n^2 triangles each.
void Spheres(benchmark::State& state) {
  const int n = static_cast<int>(state.range(0));
  Unite(state, test::Sphere({0, 0, 0}, 1, n), test::Sphere({0.5, 0.31, 0.17}, 1, n));
}
BENCHMARK(Spheres)->Apply(Over<16, 64, 128, 256>);

/// The same once both have been through a boolean.
void KnownSpheres(benchmark::State& state) {
  const int n = static_cast<int>(state.range(0));
  Unite(state, test::Sphere({0, 0, 0}, 1, n), test::Sphere({0.5, 0.31, 0.17}, 1, n), true);
}
BENCHMARK(KnownSpheres)->Apply(Over<16, 64, 128, 256>);

/// Ten steps on a part of about 8 n^2 triangles.
void Chain(benchmark::State& state) {
  const auto mode = static_cast<Poly::ThreadMode>(state.range(1));
  const DesignSteps design(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    state.PauseTiming();
    MeshPtr part = test::MakeMesh(design.drum);
    std::vector<MeshPtr> tools;
    for (const auto& step : design.steps) tools.push_back(test::MakeMesh(step.tool));
    state.ResumeTiming();
    for (std::size_t i = 0; i < tools.size(); ++i)
      part = Combine(design.steps[i].operation, *part, *tools[i], mode);
    state.counters["out"] = part->GetNbTriangles();
  }
  state.counters["in"] = static_cast<double>(design.drum.triangles.size());
}
BENCHMARK(Chain)->Apply(Over<16, 64, 128>);

/// A rod of long triangles across the axes, and a box far from it.
void SlantedRod(benchmark::State& state) {
  const test::Soup rod = test::Prism(test::RegularPolygon(16 * static_cast<int>(state.range(0)), 10), 0, 100);
  const QORMathTransformation motion(1, QORMathLine({0, 0, 0}, QORMathVector(1, 2, 3)));
  Unite(state, test::Moved(rod, motion), test::Box({1000, 0, 0}, {1010, 10, 10}));
}
BENCHMARK(SlantedRod)->Apply(Over<16, 64, 128>);

/// A sphere against a bumpy copy of itself: they cross in thousands of places.
void SmallContacts(benchmark::State& state) {
  const int n = static_cast<int>(state.range(0));
  test::Random random(1);
  test::Soup bumpy = test::Sphere({0, 0, 0}, 1, n);
  for (QORMathPoint& p : bumpy.points) p = p * test::Uniform(random, 0.999, 1.001);
  Unite(state, test::Sphere({0, 0, 0}, 1, n), bumpy);
}
BENCHMARK(SmallContacts)->Apply(Over<16, 64, 128>);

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
BENCHMARK(CoplanarOverlaps)->Apply(Over<16, 64, 128>);

}  // namespace
