#pragma once

#include <cstdint>
#include <span>
#include <unordered_map>
#include <vector>

#include "PolyMap.h"
#include "PolyOverlayStitchBarPair.h"
#include "QORPolyVoxelPartition.h"

namespace PolyOverlay {

/// The bars of an overlay that later ones are to be stitched to, by the voxels that their boxes cover. Only
/// voxels with bars take memory. It does not follow edits, but passes over bars that no longer exist.
class BarVoxelGrid {
 public:
  BarVoxelGrid(QORPolyBodyOverlay& overlay, const QORPolyVoxelPartition& partition)
      : _overlay(overlay), _partition(partition) {}

  /// Registers the bar where it is now.
  void AddBar(const Bar& bar);
  void RemoveBar(const Bar& bar);
  /// Stitches each bar to the registered ones within the tolerance, and with `withinSet` to the others of the
  /// list. All of them are registered afterwards. Throws the first failure.
  void StitchBars(std::span<const Bar> bars, const BarPairFilter& filter, double tolerance, bool withinSet);

 private:
  struct Entry {
    Bar bar;
    QORMathBox box;
  };

  QORMathBox GetBox(const Bar& bar) const;
  template <class Visitor>
  void ForEachVoxel(const QORMathBox& box, const Visitor& visit) const;
  std::vector<Bar> FindNeighbours(const Bar& bar, double tolerance) const;

  QORPolyBodyOverlay& _overlay;
  QORPolyVoxelPartition _partition;
  std::unordered_map<std::int64_t, std::vector<Entry>> _voxels;
  Poly::Map<Bar, QORMathBox> _boxes;  ///< as they were when the bars were registered
};

}  // namespace PolyOverlay
