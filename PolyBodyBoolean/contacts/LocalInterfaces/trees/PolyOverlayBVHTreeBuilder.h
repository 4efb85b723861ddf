#pragma once

#include "PolyOverlayIterators.h"
#include "QORBVHTree.h"
#include "QORSharedPtr.h"

namespace PolyOverlay {

/// What encloses each cell of a tree besides the boxes along the axes that all nodes have.
enum class CellVolumeKind : unsigned {
  Box = 0,         ///< nothing more
  Sphere = 1,      ///< a ball
  OrientedBox = 2  ///< a box that is turned to fit; it parts long slanted cells
};

/// Builds a tree of boxes over the face cells (dimension 2) or the edge cells (1) of an overlay as they are
/// now. Each cell has a node with a CellBVHAttribute. The tree does not follow edits.
class OverlayBVHTreeBuilder {
 public:
  /// Leaves hold at most `leafSize` triangles, or a whole face when that is 0. Every volume is `inflation`
  /// wider on each side.
  OverlayBVHTreeBuilder(CellVolumeKind kind, unsigned leafSize, double inflation)
      : _kind(kind), _leafSize(leafSize), _inflation(inflation) {}

  /// The tree has no root when no cell is left, as for any other dimension. After a failure it is null.
  HRESULT Build(const QORPolyBodyOverlay& overlay, int dimension, CellFilter accept,
                zul::SharedPtr<QORBVHTree>& tree) const;
  HRESULT Build(const QORPolyOverlayOperand* operand, int dimension, CellFilter accept,
                zul::SharedPtr<QORBVHTree>& tree) const;

 private:
  CellVolumeKind _kind;
  unsigned _leafSize;
  double _inflation;
};

}  // namespace PolyOverlay
