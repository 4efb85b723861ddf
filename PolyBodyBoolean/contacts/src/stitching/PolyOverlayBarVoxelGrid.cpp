/*
 * Keeps bars in a sparse grid of voxels, so that a bar is stitched only with bars whose boxes come
 * within the tolerance. A bar is entered in every voxel its box covers, and that box is remembered
 * so that the same voxels can be found again on removal. Stitching looks up the neighbours of each
 * bar, hands the pairs to StitchBarPair and then enters the bars themselves.
 */
#include "PolyOverlayBarVoxelGrid.h"

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayElementPass.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayVoxels.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayReclassifier.h"

namespace PolyOverlay {

// A bar whose positions cannot be obtained gets an empty box, which covers no voxel and which
// FindNeighbours takes as the sign that the bar is gone.
QORMathBox BarVoxelGrid::GetBox(const Bar& bar) const {
  QORMathPoint first, second;
  return SUCCEEDED(GetBarPositions(_overlay, bar, first, second)) ? QORMathBox(first, second) : QORMathBox();
}

template <class Visitor>
void BarVoxelGrid::ForEachVoxel(const QORMathBox& box, const Visitor& visit) const {
  if (box.IsEmpty()) return;
  int iLow, iHigh, jLow, jHigh, kLow, kHigh;
  GetBoxVoxelRange(_partition, box, iLow, iHigh, jLow, jHigh, kLow, kHigh);
  for (int i = iLow; i <= iHigh; ++i)
    for (int j = jLow; j <= jHigh; ++j)
      for (int k = kLow; k <= kHigh; ++k) visit(_partition.GetVoxelNumber(i, j, k));
}

void BarVoxelGrid::AddBar(const Bar& bar) {
  // Removing first keeps a bar from being entered twice and clears the voxels of its former box if
  // it has moved.
  RemoveBar(bar);
  const QORMathBox box = GetBox(bar);
  _boxes.Insert(bar, box);
  ForEachVoxel(box, [&](std::int64_t voxel) { _voxels[voxel].push_back({bar, box}); });
}

void BarVoxelGrid::RemoveBar(const Bar& bar) {
  // The stored box is used, not a fresh one: the bar may have moved or vanished since, and its
  // entries are still where the old box put them.
  const QORMathBox* const box = _boxes.Find(bar);
  if (!box) return;
  ForEachVoxel(*box, [&](std::int64_t voxel) {
    // The last entry overwrites the one removed, so the order within a voxel is not kept.
    std::vector<Entry>& entries = _voxels[voxel];
    *std::find_if(entries.begin(), entries.end(), [&](const Entry& entry) { return entry.bar == bar; }) =
        entries.back();
    entries.pop_back();
  });
  _boxes.Remove(bar);
}

std::vector<Bar> BarVoxelGrid::FindNeighbours(const Bar& bar, double tolerance) const {
  QORMathBox reach = GetBox(bar);
  reach.Inflate(tolerance);
  std::vector<Bar> found;
  ForEachVoxel(reach, [&](std::int64_t voxel) {
    if (const auto entries = _voxels.find(voxel); entries != _voxels.end())
      for (const Entry& entry : entries->second)
        if (entry.box.IsIntersecting(reach)) found.push_back(entry.bar);
  });
  // A bar that covers several voxels is found once in each of them.
  SortUnique(found);
  // Entries can outlive their bars. Those without a current position, or whose vertices are no
  // longer adjacent in their cell, are dropped here.
  std::erase_if(found, [&](const Bar& other) {
    const QORPolyOverlayCell* const cell = _overlay.GetCell(other.cellId);
    return GetBox(other).IsEmpty() || !AreAdjacentVertices(cell, other.vertex[0], other.vertex[1]);
  });
  return found;
}

void BarVoxelGrid::StitchBars(std::span<const Bar> bars, const BarPairFilter& filter, double tolerance,
                              bool withinSet) {
  const QORPolyOverlayReclassifier reclassifier(_overlay.GetOptions(), false);
  // With withinSet a bar is entered right after its turn, so later bars of the set meet it and a
  // pair comes up once. Without it, the bars meet only what the grid held before.
  for (const Bar& bar : bars) {
    for (const Bar& neighbour : FindNeighbours(bar, tolerance))
      StitchBarPair(_overlay, tolerance, reclassifier, filter, neighbour, bar);
    if (withinSet) AddBar(bar);
  }
  if (!withinSet)
    for (const Bar& bar : bars) AddBar(bar);
}

}  // namespace PolyOverlay
