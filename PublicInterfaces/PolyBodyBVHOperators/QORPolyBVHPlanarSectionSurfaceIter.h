#pragma once

#include "QORIPolySurfaceIterator.h"
#include "QORPolyBVHPlanarSectionLeaves.h"

/// The surfaces in the leaves of a body's tree that a plane may cut: what a planar section has to read.
/// Each leaf gives its own triangles only, so parts of a sheet that lie in the plane are cut into pieces.
class QOR_EXPORT QORPolyBVHPlanarSectionSurfaceIter final : public QORIPolySurfaceIterator {
 public:
  /// The first transformation places the tree's volumes, the second one is that of the elements; each may be
  /// null. They and the tree have to outlive the walk.
  QORPolyBVHPlanarSectionSurfaceIter(const QORBVHNodeConst* root, const QORMathTransformation* ofVolumes,
                                     const QORMathTransformation* ofElements, const QORMathPlane& plane)
      : _leaves(root, ofVolumes, plane), _position(ofElements) {
    Begin();
  }

  void Begin() override;
  bool End() const override { return _leaves.End(); }
  QORIPolySurfaceIterator& operator++() override;
  QORIPolySurface* GetSurface() const override;
  QORIPolySurface* Get() const { return GetSurface(); }
  QORIPolySurface* operator*() const { return GetSurface(); }
  QORPolyFace* GetFace() const override;
  const QORMathTransformation* GetPositionMatrix() const override { return _position; }

 private:
  QORPolyBVHPlanarSectionLeaves _leaves;
  const QORMathTransformation* _position;
};
