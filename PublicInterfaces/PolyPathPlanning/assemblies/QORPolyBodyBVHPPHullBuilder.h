#pragma once

#include "QORPolyBVHPPHullBuilderCommon.h"

/// Makes the hulls that the passes of an assembly problem test before the bodies themselves.
class QOR_EXPORT QORPolyBodyBVHPPHullBuilder : public QORPolyBVHPPHullBuilderCommon {
 public:
  /// Returns a new set with a hull for each group, which the caller deletes. Returns null if a hull could not
  /// be made, and if the hulls have more triangles than `ratioToUseHull` times those of the bodies; a ratio
  /// below 0 stands for 0.05. The filter box, which may be null, is in the world.
  QORPolyBodyBVHTreeSet* Run(const QORPolyBodyBVHTreeSet& treeSet, double voxelSize, double ratioToUseHull,
                             GroupMap idToGroupInHull, const QORMathBox* userFilterBox, double offsetToApply);
};
