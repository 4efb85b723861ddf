#pragma once

#include <vector>

#include "QORPolyExactArithmetic.h"
#include "QORPolyVoxelPartition.h"

/// Finds the voxels through which a triangle passes. Every point of the triangle lies in one of them; a voxel
/// that the triangle only comes near, by less than the rounding of the voxel's limits, may be named as well.
class QOR_EXPORT QORPolyVoxelPartitionTriangleIntersector {
 public:
  explicit QORPolyVoxelPartitionTriangleIntersector(const QORPolyVoxelPartition& partition)
      : _partition(partition) {}

  /// Replaces the list by the numbers of the voxels whose boxes, grown by the tolerance, meet the triangle.
  /// They ascend.
  void Run(const QORMathPoint& p0, const QORMathPoint& p1, const QORMathPoint& p2, double tolerance,
           std::vector<std::int64_t>& voxels) const;

 private:
  bool IsCrossing(const QORMathPoint (&corners)[3], const QORMathBox& box) const;

  QORPolyVoxelPartition _partition;
  QORPolyExactArithmetic _arithmetic{QORPolyExactArithmetic::Floating};
};
