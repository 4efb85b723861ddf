/*
 * Times splitting, collapsing and flipping of bars on balls of growing size. A benchmark builds
 * one source ball and hands it to Measure with a lambda that applies the operator; Measure copies
 * the source outside the timed part, so each pass starts from the same body. The lambda's number
 * of edits turns the time of a pass into time per edit. Splits and collapses are counted by the
 * change in triangles, flips by an observer on the meshes.
 */
#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "Bodies.h"
#include "QORPolyBodyBarCollapse.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyOptimizeTools.h"
#include "QORPolyBodyQueries.h"

// The bar operations run on one thread. Each counter tells the time of one edit with its queue.
namespace {

/// A ball of eight faces and 8 n^2 triangles, stretched along x.
zul::SharedPtr<QORPolyBody> MakeBall(int n, double stretch = 1) {
  test::Soup soup = test::Sphere({0, 0, 0}, 100, n);
  std::vector<int> faces;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
    // Three times the centre of the triangle; the missing division does not matter, as only the
    // signs are used.
    const QORMathPoint inside = soup.Corner(t, 0) + soup.Corner(t, 1) + soup.Corner(t, 2);
    // One bit per axis gives the octant as a face number from 0 to 7: x > 0, y < 0, z > 0 gives 1
    // + 0 + 4 = 5.
    faces.push_back((inside.x > 0) + 2 * (inside.y > 0) + 4 * (inside.z > 0));
  }
  for (QORMathPoint& point : soup.points) point.x *= stretch;
  return test::MakeBody(soup, faces);
}

/// Times `run` on a fresh copy each time; it returns the number of its edits.
template <class Run>
void Measure(benchmark::State& state, const QORPolyBody& source, Run run) {
  double nbEdits = 0;
  for (auto _ : state) {
    state.PauseTiming();
    const auto body = QORPolyBodyCopier(QORPolyBodyCopier::Editable).DoCopy(source);
    state.ResumeTiming();
    // Overwritten in each pass, so the counter below rests on the last one and expects all passes
    // to make the same number of edits.
    nbEdits = run(*body);
    state.counters["triangles"] = Poly::GetNbFacets(*body);
  }
  // The rate multiplies the edits by the iterations and divides by the time; inverting it yields
  // seconds per edit. 1000 edits in a pass of 2 ms show as 2 us.
  state.counters["edit"] = {nbEdits,
                            benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert};
}

/// The same for an operator that changes the number of triangles by two with each edit.
template <class Run>
void MeasureByTriangles(benchmark::State& state, const QORPolyBody& source, Run run) {
  Measure(state, source, [&](QORPolyBody& body) {
    // An error does not leave the lambda: the count is still returned, and the benchmark loop ends
    // before the next pass.
    if (FAILED(run(body))) state.SkipWithError("the operator failed");
    return std::abs(Poly::GetNbFacets(body) - Poly::GetNbFacets(source)) / 2;
  });
}

/// The length at which a ball gets about 8 n^2 triangles.
double LengthFor(const benchmark::State& state) { return 290.0 / static_cast<double>(state.range(0)); }

void Refine(benchmark::State& state) {
  // Starts from 8 * 4^2 = 128 triangles whatever the argument, which only sets the length.
  // Reaching 8192 triangles at 32 * 32 * 8 would count as (8192 - 128) / 2 = 4032 edits.
  MeasureByTriangles(state, *MakeBall(4), [&](QORPolyBody& body) {
    return QORPolyBodySplitRefiner(LengthFor(state), true).Run(body);
  });
}
BENCHMARK(Refine)->Arg(16)->Arg(64)->Arg(128)->Arg(256)->Arg(512)->Unit(benchmark::kMillisecond);

void Optimize(benchmark::State& state) {
  MeasureByTriangles(state, *MakeBall(4), [&](QORPolyBody& body) {
    return QORPolyBodyOptimizeTools::Optimizer(LengthFor(state), false).Run(body);
  });
}
BENCHMARK(Optimize)->Arg(16)->Arg(64)->Arg(128)->Arg(256)->Unit(benchmark::kMillisecond);

void CollapseByLength(benchmark::State& state) {
  // Here the argument sets both the ball and the length. Equal triangles on this ball would have
  // sides near 190 / n, so 290 / n keeps the same proportion to them at each size.
  MeasureByTriangles(state, *MakeBall(static_cast<int>(state.range(0))), [&](QORPolyBody& body) {
    QORPolyBodyBarCollapse collapse(CollapseInput<1>{LengthFor(state), nullptr});
    collapse.AddGeoFilter(0.5, std::numbers::pi, 1e-6);
    return collapse.Run(body);
  });
}
BENCHMARK(CollapseByLength)->Arg(16)->Arg(64)->Arg(128)->Arg(256)->Unit(benchmark::kMillisecond);

void CollapseByQuadrics(benchmark::State& state) {
  MeasureByTriangles(state, *MakeBall(static_cast<int>(state.range(0))), [&](QORPolyBody& body) {
    // The input points at the body being edited, so it has to be made anew for each copy.
    QORPolyBodyBarCollapse collapse(CollapseInput<2>{1, &body});
    collapse.AddGeoFilter(0.5, std::numbers::pi, 1e-6);
    return collapse.Run(body);
  });
}
BENCHMARK(CollapseByQuadrics)->Arg(16)->Arg(64)->Arg(128)->Arg(256)->Unit(benchmark::kMillisecond);

void Flip(benchmark::State& state) {
  // A flip leaves the number of triangles as it is, so the difference used by the other benchmarks
  // would be zero. The meshes report their flips here instead.
  struct Counter final : QORIPolyMeshObserver {
    HRESULT ReactToFlipBar(int, int) override {
      ++count;
      return S_OK;
    }
    int count = 0;
  };
  // The stretch by 8 draws the triangles out along x, which gives the operator bars to flip.
  Measure(state, *MakeBall(static_cast<int>(state.range(0)), 8), [&](QORPolyBody& body) {
    Counter flips;
    // One counter serves the meshes of all faces, so its count is the sum over the body.
    for (const QORPolyFace* const face : body.GetFaces()) face->GetMesh()->RegisterObserver(&flips);
    if (FAILED(QORPolyBodyBarFlip::ApplyBarFlip(body, nullptr, 0.5, 1, 0.7, false)))
      state.SkipWithError("the flips failed");
    // Reached after a failure too: the counter is local, and the meshes must not keep a pointer to
    // it once the lambda returns.
    for (const QORPolyFace* const face : body.GetFaces()) face->GetMesh()->UnregisterObserver(&flips);
    return flips.count;
  });
}
BENCHMARK(Flip)->Arg(16)->Arg(64)->Arg(128)->Arg(256)->Unit(benchmark::kMillisecond);

}  // namespace
