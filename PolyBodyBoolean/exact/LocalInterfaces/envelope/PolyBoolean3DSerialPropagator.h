#pragma once

#include <vector>

#include "PolyBoolean3DSidePropagator.h"

namespace Poly::Boolean3D {

/// Does all the work on the calling thread.
class SerialPropagator final : public SidePropagator {
 public:
  SerialPropagator(const MeshArrangement::MeshAccess& mesh, ArrangementMesh& pieces,
                   MeshArrangement::LazyTriangulator& triangulator);

  void RequestGroup(int triangle) override;
  bool IsGroupRequested(int triangle) const override { return _isDone[triangle]; }

 private:
  void RunQueue(Items left) override;

  std::vector<char> _isDone;  ///< by triangle of the base
};

}  // namespace Poly::Boolean3D
