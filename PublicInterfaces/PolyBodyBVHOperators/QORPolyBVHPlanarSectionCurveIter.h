#pragma once

#include "QORIPolyCurveIterator.h"
#include "QORPolyBVHPlanarSectionLeaves.h"

/// The curves in the leaves of a tree of wires that a plane may cut: what a planar section has to read.
class QOR_EXPORT QORPolyBVHPlanarSectionCurveIter final : public QORIPolyCurveIterator {
 public:
  /// The first transformation places the tree's volumes, the second one is that of the elements; each may be
  /// null. They and the tree have to outlive the walk.
  QORPolyBVHPlanarSectionCurveIter(const QORBVHNodeConst* root, const QORMathTransformation* ofVolumes,
                                   const QORMathTransformation* ofElements, const QORMathPlane& plane)
      : _leaves(root, ofVolumes, plane), _position(ofElements) {
    Begin();
  }

  void Begin() override;
  bool End() const override { return _leaves.End(); }
  QORIPolyCurveIterator& operator++() override;
  QORIPolyCurve* Get() const override;
  zul::SharedPtr<QORIPolyCurve> DummyGet() const { return GetAndRelease(); }
  const QORMathTransformation* GetPositionMatrix() const override { return _position; }

 private:
  QORPolyBVHPlanarSectionLeaves _leaves;
  const QORMathTransformation* _position;
};
