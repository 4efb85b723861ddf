/*
 * Spreads sides on the calling thread alone: steps take items from one list and add to it until it
 * is empty, so plain flags suffice for the cuts.
 */
#include "PolyBoolean3DSerialPropagator.h"

#include <utility>

#include "PolyMeshArrangementLazyTriangulator.h"
#include "PolyMeshArrangementMeshAccess.h"

namespace Poly::Boolean3D {

SerialPropagator::SerialPropagator(const MeshArrangement::MeshAccess& mesh, ArrangementMesh& pieces,
                                   MeshArrangement::LazyTriangulator& triangulator)
    : SidePropagator(mesh, pieces, triangulator, CallingThread), _isDone(mesh.Size() + std::size_t{1}) {}

void SerialPropagator::RequestGroup(int triangle) {
  // The flag is set before the cut, so a repeated request returns at once.
  if (!std::exchange(_isDone[triangle], true)) _triangulator.TriangulateTriangle(triangle);
}

void SerialPropagator::RunQueue(Items left) {
  while (!left.empty()) GoOneStep(left);
}

}  // namespace Poly::Boolean3D
