/*
 * Times the building of bounding box trees and the search for overlapping boxes in them, on the
 * calling thread and on all threads. One benchmark builds the tree from a body with a mesh,
 * another from a bare list of boxes. The other two share one routine, which descends either within
 * a tree or between the tree and a placed copy of itself, and reports the number of pairs found as
 * a counter. Input is made before the timed loop, or while the clock is stopped.
 */
#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "PolyDescendPairs.h"
#include "QORPolyBody.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyMeshImpl.h"
#include "Soup.h"

namespace {

using Tree = zul::SharedPtr<QORBVHTree>;

/// The boxes of a torus of about `count` triangles, in rows around it.
std::vector<QORBVHItem> Torus(int count) {
  // Whole numbers make the count approximate: 2000 gives 44 around and 1000 / 44 = 22 across, so 2
  // * 44 * 22 = 1936 triangles. Fewer than 3 across would not enclose a tube.
  const int around = static_cast<int>(std::sqrt(count)), across = std::max(count / 2 / around, 3);
  const auto point = [&](int i, int j) {
    const double u = 2 * std::numbers::pi * i / around, v = 2 * std::numbers::pi * j / across;
    const double r = 100 + 30 * std::cos(v);
    return QORMathPoint(r * std::cos(u), r * std::sin(u), 30 * std::sin(v));
  };
  std::vector<QORBVHItem> items;
  items.reserve(2 * around * across);
  for (int i = 0; i < around; ++i)
    for (int j = 0; j < across; ++j) {
      // At the last i and j, i + 1 and j + 1 come to a full turn, which closes the torus up to
      // rounding.
      const QORMathPoint a = point(i, j), b = point(i + 1, j), c = point(i + 1, j + 1), d = point(i, j + 1);
      // The size is read before the item is added, so the items are numbered from 1 without gaps.
      items.push_back({QORPolyBoxf(QORMathBox(a, b, c)), static_cast<int>(items.size()) + 1});
      items.push_back({QORPolyBoxf(QORMathBox(a, c, d)), static_cast<int>(items.size()) + 1});
    }
  return items;
}

void Sizes(benchmark::internal::Benchmark* b) {
  b->ArgNames({"triangles", "threads"})->Unit(benchmark::kMillisecond)->UseRealTime();
  for (const int count : {2000, 30000, 130000, 500000})
    for (const int mode : {Poly::CallingThread, Poly::AllThreads}) b->Args({count, mode});
}

// Undoes the conversion to a plain number that Sizes makes for the benchmark's arguments.
Poly::ThreadMode Mode(const benchmark::State& state) { return static_cast<Poly::ThreadMode>(state.range(1)); }

/// The tree over a whole body, corners read from its mesh.
void BuildBodyTree(benchmark::State& state) {
  // A ball has 8 n^2 triangles, so this rounds down: 2000 / 8 = 250 gives n = 15 and 1800
  // triangles.
  const int n = static_cast<int>(std::sqrt(state.range(0) / 8));
  const test::Soup soup = test::Sphere({}, 100, n);
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  int number = 0;
  for (const QORMathPoint& point : soup.points) mesh->AddVertex(point, number);
  // The soup counts its points from 0, the mesh its vertices from 1.
  for (const auto& [a, b, c] : soup.triangles) mesh->AddTriangle(a + 1, b + 1, c + 1, number);
  const auto body = QORPolyBody::New();
  body->MakeFace(mesh.get());
  for (auto _ : state) benchmark::DoNotOptimize(QORPolyBodyBVHTreeBuilder(0.0, Mode(state)).Run(body.get()));
}
BENCHMARK(BuildBodyTree)->Apply(Sizes);

void BuildTree(benchmark::State& state) {
  const std::vector<QORBVHItem> items = Torus(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    // The tree takes its items by move, so each iteration needs a fresh copy, made while the clock
    // is stopped.
    state.PauseTiming();
    std::vector<QORBVHItem> copy = items;
    state.ResumeTiming();
    benchmark::DoNotOptimize(Tree::Attach(QORBVHTree::New(std::move(copy), 16, 0.0, Mode(state))));
  }
}
BENCHMARK(BuildTree)->Apply(Sizes);

/// Counts the pairs of triangles whose boxes touch.
struct Count {
  // Both are only referred to and have to outlive this object.
  const QORBVHTree& tree;
  const Poly::BoxOverlap& overlap;

  // Changes nothing but the count it is given, so one object can serve several threads.
  void operator()(const QORBVHNodeConst& a, const QORBVHNodeConst& b, std::size_t& count) const {
    for (const QORBVHItem& x : tree.GetItems(a))
      for (const QORBVHItem& y : tree.GetItems(b)) count += overlap(x.box, y.box);
  }
};

// Without a placement the tree is descended against itself; with one, the same root is given twice
// and the placement sets the two apart.
void Pairs(benchmark::State& state, const QORMathTransformation* placement) {
  const Tree tree = Tree::Attach(QORBVHTree::New(Torus(static_cast<int>(state.range(0))), 16));
  const QORBVHNodeConst& root = *tree->GetRoot();
  std::size_t count = 0;
  for (auto _ : state) {
    const Poly::BoxOverlap overlap(0.0, placement);
    const Count leaves{*tree, overlap};
    // Starts again each time, so that the counter shows the pairs of one descent and not the sum
    // over all iterations.
    count = 0;
    for (const std::size_t part :
         placement ? Poly::DescendPairs<std::size_t>(root, root, overlap, leaves, Mode(state))
                   : Poly::DescendPairs<std::size_t>(root, overlap, leaves, Mode(state)))
      count += part;
  }
  state.counters["pairs"] = static_cast<double>(count);
}

void PairsInsideOneTree(benchmark::State& state) { Pairs(state, nullptr); }
BENCHMARK(PairsInsideOneTree)->Apply(Sizes);

void PairsOfTwoPlacedTrees(benchmark::State& state) {
  const QORMathTransformation placement(1.0, QORMathLine({100, 0, 0}, QORMathVector(1, 2, 3)));
  Pairs(state, &placement);
}
BENCHMARK(PairsOfTwoPlacedTrees)->Apply(Sizes);

}  // namespace
