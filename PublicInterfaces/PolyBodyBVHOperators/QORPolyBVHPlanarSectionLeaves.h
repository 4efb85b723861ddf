#pragma once

#include <vector>

#include "QORBVHNodeConst.h"
#include "QORMathPlane.h"
#include "QORMathTransformation.h"

class QORPolyBVHAttribute;

/// Walks the leaves of a tree whose volumes a plane may cut. A root that is a leaf itself is not tested.
class QOR_EXPORT QORPolyBVHPlanarSectionLeaves {
 public:
  /// The transformation places the volumes; null: they lie where they are.
  QORPolyBVHPlanarSectionLeaves(const QORBVHNodeConst* root, const QORMathTransformation* transformation,
                                const QORMathPlane& plane)
      : _root(root), _transformation(transformation), _plane(plane) {}

  void Begin();
  bool End() const { return _left.empty(); }
  void Next();
  /// Of the present leaf; null when it has none, and past the end.
  QORPolyBVHAttribute* GetAttribute() const;

 private:
  bool IsCut(const QORPolyBoundingVolume* volume) const;
  void GoDown();  ///< until the last node left is a leaf

  const QORBVHNodeConst* _root;
  const QORMathTransformation* _transformation;
  QORMathPlane _plane;
  std::vector<const QORBVHNodeConst*> _left;  ///< still to be walked, the next one last
};
