/*
 * Computes boxes for bars and triangles and derives voxel sizes from the geometry to be sorted
 * into a grid. The size functions balance two costs: large voxels hold many items to compare,
 * while small ones make each item cover many voxels. Those for edges and for bars also extend the
 * caller's box, which then encloses the geometry they measured.
 */
#include "PolyOverlayVoxels.h"

#include <vector>

#include "PolyOverlayCellBVHAttribute.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "QORBVHTree.h"
#include "QORIPolyCurve.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayEdge.h"

namespace PolyOverlay {

namespace {

constexpr double BarsPerVoxel = 10;

// The largest side along an axis is meant, not the length of the diagonal.
double GetLargestExtent(const QORMathBox& box) {
  const QORMathVector extent = box.GetDiagonal();
  return std::max({extent.x, extent.y, extent.z});
}

}  // namespace

// Extends the box by both ends of the bar, and hands out vertices and positions if asked to. On
// failure neither output is written.
HRESULT AddBarToBox(const QORPolyBodyOverlay& overlay, const Bar& bar, QORMathBox& box, int* vertices,
                    QORMathPoint* positions) {
  QORMathPoint ends[2];
  const HRESULT code = GetBarPositions(overlay, bar, ends[0], ends[1]);
  for (int i = 0; i < 2 && SUCCEEDED(code); ++i) {
    box.AddInside(ends[i]);
    if (vertices) vertices[i] = bar.vertex[i];
    if (positions) positions[i] = ends[i];
  }
  // The box grows as a whole, including what it held before the call. AddTriangleToBox adds no
  // such margin.
  box.Inflate(overlay.GetOptions().GetOverlayingTolerance());
  return code;
}

HRESULT AddTriangleToBox(const QORPolyBodyOverlay& overlay, const Triangle& triangle, QORMathBox& box,
                         int* vertices, QORMathPoint* positions) {
  int ownVertices[3];
  QORMathPoint ownPositions[3];
  // The positions are needed for the box even if the caller does not want them, so a local array
  // stands in.
  if (!positions) positions = ownPositions;
  const HRESULT code =
      GetTriangleVerticesAndPositions(overlay, triangle, vertices ? vertices : ownVertices, positions);
  for (int i = 0; i < 3 && SUCCEEDED(code); ++i) box.AddInside(positions[i]);
  return code;
}

// The high indices are inclusive, so loops over the range have to run up to and including them.
void GetBoxVoxelRange(const QORPolyVoxelPartition& partition, const QORMathBox& box, int& iLow, int& iHigh,
                      int& jLow, int& jHigh, int& kLow, int& kHigh) {
  partition.GetVoxel(box.GetLow(), iLow, jLow, kLow);
  partition.GetVoxel(box.GetHigh(), iHigh, jHigh, kHigh);
}

// Averages the box diagonals of the leaves, weighted by their number of items, and returns the
// largest component. One item with (2, 0, 0) and three with (0, 4, 0) give sums of 2 and 12 over 4
// items, hence 3. A tree without items gives 0.
double GetMeanLeafBoxSize(const QORBVHNodeConst& node) {
  double count = 0;
  QORMathVector sums;
  // The nodes still to visit are kept in a list, so a deep tree needs no recursion.
  for (std::vector<const QORBVHNodeConst*> open{&node}; !open.empty();) {
    const QORBVHNodeConst& next = *open.back();
    open.pop_back();
    for (const QORBVHNodeConst& child : next.GetChildren()) open.push_back(&child);
    const CellBVHAttribute* const leaf = next.IsLeaf() ? CellBVHAttribute::Get(next) : nullptr;
    if (!leaf) continue;
    const double nbTriangles = static_cast<double>(leaf->GetItems().size());
    count += nbTriangles;
    sums += QORMathBox(next.GetBox()).GetDiagonal() * nbTriangles;
  }
  return count > 0 ? std::max({sums.x, sums.y, sums.z}) / count : 0;
}

// Returns the mean of the sizes that suit the single edges, weighted by edge length, so that long
// edges count for more. Without any length the result is 1.
double GetVoxelSize(const QORPolyBodyOverlay& overlay, QORMathBox& box) {
  double totalLength = 0, weightedSizes = 0;
  for (const QORPolyOverlayEdge* edge : CollectEdgeCells(overlay)) {
    if (!edge->curve) continue;
    QORMathBox own;
    QORMathPoint previous;
    double length = 0;
    // Starting at -1 makes the first vertex count as no bar, and it also keeps the distance to the
    // unset previous position out of the sum.
    int nbBars = -1;
    for (const int vertex : QORPolyCurveVertexIterator(*edge->curve)) {
      const QORMathPoint position = GetCellVertexPosition(edge, vertex);
      if (++nbBars > 0) length += position.DistanceTo(previous);
      own.AddInside(position);
      previous = position;
    }
    box.AddInside(own);
    // An edge that winds about has longer bars than its box tells, and each of them would cover many voxels.
    weightedSizes += length * std::max(BarsPerVoxel * GetLargestExtent(own), length) / std::max(nbBars, 1);
    totalLength += length;
  }
  return weightedSizes > 0 ? weightedSizes / totalLength : 1;
}

double GetVoxelSizeOfBars(const QORPolyBodyOverlay& overlay, std::span<const Bar> bars, QORMathBox& box) {
  constexpr double MostVoxelsAlong = 1000;
  int count = 0;
  double longest = 0;
  for (const Bar& bar : bars) {
    QORMathPoint first, second;
    if (FAILED(GetBarPositions(overlay, bar, first, second))) break;
    box.AddInside(QORMathBox(first, second));
    longest = std::max(longest, first.DistanceTo(second));
    ++count;
  }
  const double extent = GetLargestExtent(box);
  // Bars that all lie in one point give no scale, and a size of 0 would be useless for a grid.
  if (extent == 0) return 1;
  // The largest of three lower limits wins: at most 1000 voxels along the box, about ten for the
  // longest bar, and about ten bars per voxel if they were lined up. An extent of 100 with 200
  // bars of at most 5 gives 0.1, 0.5 and 5, so 5 is used.
  return std::max(
      {extent / MostVoxelsAlong, longest / BarsPerVoxel, count > 0 ? BarsPerVoxel * extent / count : extent});
}

}  // namespace PolyOverlay
