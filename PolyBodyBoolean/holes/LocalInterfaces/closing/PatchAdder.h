#pragma once

#include "HoleRims.h"
#include "QORPolyBodyCheckedEditor.h"

namespace Poly::Holes {

/// Adds patches to a mesh, each wholly or not at all: a hole stays open if one of the triangles would cross
/// something, or be the third at a bar. The mesh must not be edited otherwise as long as this lives.
class PatchAdder {
 public:
  explicit PatchAdder(QORIPolyMesh& mesh);

  bool Add(const Patch& patch) { return !patch.empty() && TryToAdd(patch) == patch.size(); }
  /// Closes a hole on the vertices of its rim by the triangles of least area that cross nothing.
  bool AddSmallest(const HoleRim& rim);

 private:
  /// Returns the number of the triangle that was refused, or that of all.
  std::size_t TryToAdd(const Patch& patch);

  QORIPolyMesh& _mesh;
  QORPolyBodyCheckedEditor _editor;
};

}  // namespace Poly::Holes
