#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "PolyOverlayCellEditObserver.h"
#include "PolyOverlayCellWalks.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "QORPolyVoxelPartitionTriangleIntersector.h"

namespace PolyOverlay {

class TrianglePairOperator;

/// Triangles of an overlay, by the voxels that they cross. Only voxels with triangles take memory. It can be
/// kept up to date while triangles come and go, where a tree would have to be built again.
class TriangleVoxelGrid {
 public:
  enum Mode {
    ByBox = 0,     ///< a triangle is in every voxel that its box covers
    BySurface = 1  ///< only in those through which it passes
  };

  TriangleVoxelGrid(QORPolyBodyOverlay& overlay, const QORPolyVoxelPartition& partition, Mode mode)
      : _overlay(overlay), _partition(partition), _intersector(partition), _mode(mode) {}

  /// Does nothing for a triangle that does not exist.
  void Add(const Triangle& triangle);
  /// Must be called while the triangle still exists, and lies where it was when it was added.
  void Remove(const Triangle& triangle);

  /// Hands every pair of a triangle of the grid and one of the set whose boxes meet to the operation, the one
  /// of the grid first, and with `pairwise` before that those of two triangles of the set. Stops at a failure
  /// among the former. Returns the first failure, else all codes or-ed.
  HRESULT IntersectTriangles(const KeySet<Triangle>& triangles, TrianglePairOperator& operation,
                             bool pairwise) const;

 private:
  std::vector<std::int64_t> GetVoxelsOfBox(const QORMathBox& box) const;
  std::vector<std::int64_t> GetVoxels(const QORMathBox& box, const QORMathPoint corners[3]) const;

  QORPolyBodyOverlay& _overlay;
  QORPolyVoxelPartition _partition;
  QORPolyVoxelPartitionTriangleIntersector _intersector;
  Mode _mode;
  std::unordered_map<std::int64_t, std::vector<Triangle>> _voxels;
};

/// Adds all triangles of the accepted faces.
void FillVoxelGrid(const QORPolyBodyOverlay& overlay, TriangleVoxelGrid& grid, FaceFilter filter = {});

/// Keeps a grid up to date while the overlay's faces get and lose triangles. One whose corners move is entered
/// at its new place as well; what stays at the old one does no harm.
class VoxelGridUpdater final : public CellEditObserver {
 public:
  explicit VoxelGridUpdater(TriangleVoxelGrid& grid) : _grid(grid) {}

  void ReactToAddTriangle(QORPolyOverlayFace* face, int triangle) override;
  void PrepareToRemoveTriangle(QORPolyOverlayFace* face, int triangle) override;
  void ReactToUpdateTriangle(QORPolyOverlayFace* face, int formerTriangle, int triangle, int formerVertex,
                             int newVertex) override;
  void ReactToTriangleChange(QORPolyOverlayFace* face, int triangle) override;

 private:
  TriangleVoxelGrid& _grid;
};

}  // namespace PolyOverlay
