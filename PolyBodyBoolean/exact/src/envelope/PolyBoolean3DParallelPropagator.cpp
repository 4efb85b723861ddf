// Before the exterior crosses an edge, all triangles that may hold it have to be cut. Whoever needs one cuts
// it, or waits for the worker who is just cutting it. That one never waits for anybody, so nobody waits for
// ever.
#include "PolyBoolean3DParallelPropagator.h"

#include "PolyForEachRange.h"
#include "PolyMeshArrangementLazyTriangulator.h"
#include "PolyMeshArrangementMeshAccess.h"

namespace Poly::Boolean3D {

ParallelPropagator::ParallelPropagator(const MeshArrangement::MeshAccess& mesh, ArrangementMesh& pieces,
                                       MeshArrangement::LazyTriangulator& triangulator)
    : SidePropagator(mesh, pieces, triangulator, AllThreads), _dependencies(mesh.Size() + std::size_t{1}) {}

void ParallelPropagator::RequestGroup(int triangle) {
  std::atomic<int>& state = _dependencies[triangle].state;
  int seen = state.load(std::memory_order_acquire);
  while (seen == GroupDependency::Idle) {
    if (!state.compare_exchange_weak(seen, GroupDependency::Taken, std::memory_order_acquire)) continue;
    const auto finish = [&](GroupDependency::State end) {
      state.store(end, std::memory_order_release);
      state.notify_all();
    };
    try {
      _triangulator.TriangulateTriangle(triangle);
    } catch (...) {
      finish(GroupDependency::Failed);
      throw;
    }
    return finish(GroupDependency::Done);
  }
  while (seen == GroupDependency::Taken) {
    state.wait(seen, std::memory_order_acquire);
    seen = state.load(std::memory_order_acquire);
  }
  if (seen == GroupDependency::Failed) throw Stopped();
}

void ParallelPropagator::RunQueue(Items left) {
  // Alone at first, which is all that small shells need.
  constexpr int NbSteps = 200;
  for (int step = 0; step < NbSteps && !left.empty(); ++step) GoOneStep(left);
  if (left.empty()) return;
  _queue.Push(std::move(left));
  ForEachRange(GetNbThreadsForCPUIntensiveUsage(), 1,
               [this](std::size_t, std::size_t, unsigned) { RunWorker(); });
}

void ParallelPropagator::RunWorker() {
  try {
    for (Items left; _queue.Pop(left); _queue.Finish())
      while (!left.empty()) {
        GoOneStep(left);
        if (left.size() < 2 || !_queue.IsShort()) continue;
        const auto middle = left.begin() + left.size() / 2;
        _queue.Push(Items(left.begin(), middle));
        left.erase(left.begin(), middle);
      }
  } catch (const Stopped&) {
  } catch (...) {
    _queue.Stop();
    throw;
  }
}

}  // namespace Poly::Boolean3D
