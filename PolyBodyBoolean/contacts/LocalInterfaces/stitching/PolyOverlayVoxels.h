#pragma once

#include <span>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"
#include "QORPolyVoxelPartition.h"
#include "QORResult.h"

class QORBVHNodeConst;

// What is needed to sort the bars or triangles of an overlay into voxels. Boxes are grown, never reset.

namespace PolyOverlay {

/// Adds the ends of the bar, and then inflates the box by the overlaying tolerance, also after a failure.
HRESULT AddBarToBox(const QORPolyBodyOverlay& overlay, const Bar& bar, QORMathBox& box,
                    int* vertices = nullptr, QORMathPoint* positions = nullptr);  // spare
/// Adds the corners of the triangle.
HRESULT AddTriangleToBox(const QORPolyBodyOverlay& overlay, const Triangle& triangle, QORMathBox& box,
                         int* vertices = nullptr, QORMathPoint* positions = nullptr);
/// Writes the first and the last index, along each axis, of the voxels that the box covers.
void GetBoxVoxelRange(const QORPolyVoxelPartition& partition, const QORMathBox& box, int& iLow, int& iHigh,
                      int& jLow, int& jHigh, int& kLow, int& kHigh);

/// Returns the mean extent of the leaves below a node of a tree over overlay faces, along the axis where that
/// is largest. Each leaf counts as often as it has triangles; without triangles the answer is 0.
double GetMeanLeafBoxSize(const QORBVHNodeConst& node);
/// Returns about ten times the length of a typical bar of the edges, 1 without any, and adds their points to
/// the box.
double GetVoxelSize(const QORPolyBodyOverlay& overlay, QORMathBox& box);
/// Adds the bars to the box, and returns a size at which they would fill a row of voxels with ten each.
double GetVoxelSizeOfBars(const QORPolyBodyOverlay& overlay, std::span<const Bar> bars, QORMathBox& box);

}  // namespace PolyOverlay
