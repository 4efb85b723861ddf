#pragma once

#include "FPOffsetPatchQuery.h"

namespace Poly::FPOffset {

/// Makes the result of what the extractor has left: a face of each patch whose triangles come from the same
/// cells.
class TopoOptimizer {
 public:
  TopoOptimizer(const QORPolyMeshImpl& mesh, const FPOffsetTriangleLabels& labels,
                const FPOffsetFiliation& filiation)
      : _mesh(mesh), _labels(labels), _patches(mesh, filiation) {}

  void Run(ThreadMode mode);
  /// The normals point into the free space, or with the sign -1 out of it.
  zul::SharedPtr<QORPolyBody> BuildResultBody(int sign) const;

 private:
  class FiliationPatchQuery final : public PatchQuery {
   public:
    FiliationPatchQuery(const QORPolyMeshImpl& mesh, const FPOffsetFiliation& filiation)
        : PatchQuery(mesh), _filiation(filiation) {}

   private:
    bool AreCompatible(int first, int second, int) const override {
      return _filiation.SameSources(first, second);
    }

    const FPOffsetFiliation& _filiation;
  };

  /// A patch with an area beside the triangle, or `NoPatch`.
  int FindNeighborPatch(int triangle) const;

  const QORPolyMeshImpl& _mesh;
  const FPOffsetTriangleLabels& _labels;
  FiliationPatchQuery _patches;
  std::vector<int> _faceOf;  ///< by triangle: the patch that takes it
};

}  // namespace Poly::FPOffset
