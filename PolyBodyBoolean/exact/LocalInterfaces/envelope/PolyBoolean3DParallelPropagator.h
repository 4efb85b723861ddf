#pragma once

#include <atomic>
#include <vector>

#include "PolyBoolean3DSidePropagator.h"

namespace Poly::Boolean3D {

/// Shares the work among all threads.
class ParallelPropagator final : public SidePropagator {
 public:
  ParallelPropagator(const MeshArrangement::MeshAccess& mesh, ArrangementMesh& pieces,
                     MeshArrangement::LazyTriangulator& triangulator);

  /// Waits if somebody else is just cutting the triangle.
  void RequestGroup(int triangle) override;
  bool IsGroupRequested(int triangle) const override {
    return _dependencies[triangle].state.load(std::memory_order_relaxed) != GroupDependency::Idle;
  }

 private:
  /// How far a triangle of the base is.
  struct GroupDependency {
    enum State : int { Idle, Taken, Done, Failed };
    std::atomic<int> state = Idle;
  };
  /// Ends a worker after the failure of another one.
  struct Stopped {};

  void RunQueue(Items left) override;
  void RunWorker();

  std::vector<GroupDependency> _dependencies;  ///< by triangle of the base
  PropagationQueue _queue;
};

}  // namespace Poly::Boolean3D
