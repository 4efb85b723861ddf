#pragma once

#include <functional>

#include "HoleRims.h"
#include "MeshImpl.h"
#include "PolyDisjointSets.h"

namespace Poly::Holes {

/// Adds patches to a mesh, each wholly or not at all. A triangle is refused if it would be the third at a
/// bar, or cross the piece of the surface that it closes. It may cross other pieces, as where a pin runs
/// through a plate. The mesh must not be edited otherwise as long as this lives.
class PatchAdder {
 public:
  /// `pieces` are those of the surface, as sets of vertices.
  PatchAdder(QORIPolyMesh& mesh, DisjointSets pieces);

  int AddVertex(const QORMathPoint& position);
  bool Add(const Patch& patch) { return !patch.empty() && TryToAdd(patch, false) == patch.size(); }
  /// Closes a hole on the vertices of its rim, by the triangles of least area that are not refused.
  bool AddSmallest(const HoleRim& rim);
  /// The same for a hole that is far narrower than long. Its sides may lie over each other, so its triangles
  /// may cross anything.
  bool CloseCrack(const HoleRim& rim);

 private:
  /// Returns the number of the triangle that was refused, or that of all.
  std::size_t TryToAdd(const Patch& patch, bool mayCross);
  bool AddToEditor(const Triangle& triangle, bool mayCross, CheckedEditor::Triangle& added);
  /// Returns the triangles of least area that the filter accepts, by their places in the rim.
  Patch SpanSmallest(const HoleRim& rim, const std::function<bool(const Triangle&)>& accepts) const;

  QORIPolyMesh& _mesh;
  CheckedEditor::MeshImpl _editor;  ///< over a copy with the same vertices
  DisjointSets _pieces;             ///< of vertices
};

}  // namespace Poly::Holes
