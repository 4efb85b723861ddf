#pragma once

#include "PolyOverlayForward.h"

namespace PolyOverlay {

/// Hears of the edits of the operands' meshes and curves. All numbers are those of the cell that is named.
/// "Prepare" comes while the old state can still be read, "React" when the new one can.
class CellEditObserver {
 public:
  virtual ~CellEditObserver() = default;

  virtual void ReactToAddVertex(QORPolyOverlayCell*, int /*vertex*/) {}
  virtual void PrepareToSplitBar(QORPolyOverlayCell*, int /*a*/, int /*b*/) {}
  virtual void ReactToSplitBar(QORPolyOverlayCell*, int /*a*/, int /*b*/, int /*newVertex*/) {}
  virtual void PrepareToAppendVertex(QORPolyOverlayCell*) {}
  virtual void ReactToAppendVertex(QORPolyOverlayCell*, int /*vertex*/) {}
  virtual void PrepareToMergeVertices(QORPolyOverlayCell*, int /*kept*/, int /*removed*/) {}
  virtual void ReactToMergeVertices(QORPolyOverlayCell*, int /*kept*/, int /*removed*/) {}
  virtual void PrepareToRemoveVertex(QORPolyOverlayCell*, int /*vertex*/) {}
  virtual void ReactToAddTriangle(QORPolyOverlayFace*, int /*triangle*/) {}
  virtual void PrepareToRemoveTriangle(QORPolyOverlayFace*, int /*triangle*/) {}
  virtual void PrepareToSetVertexPosition(QORPolyOverlayCell*, int /*vertex*/) {}
  virtual void ReactToSetVertexPosition(QORPolyOverlayCell*, int /*vertex*/) {}
  /// The triangle has got another number, or another vertex at one corner, or both.
  virtual void ReactToUpdateTriangle(QORPolyOverlayFace*, int /*formerTriangle*/, int /*triangle*/,
                                     int /*formerVertex*/, int /*newVertex*/) {}
  virtual void ReactToRenameTriangle(QORPolyOverlayFace*, int /*triangle*/, int /*formerTriangle*/) {}
  /// An end of the bar between these two vertices has moved.
  virtual void ReactToBarChange(QORPolyOverlayCell*, int /*a*/, int /*b*/) {}
  /// A corner of the triangle has moved.
  virtual void ReactToTriangleChange(QORPolyOverlayFace*, int /*triangle*/) {}
  /// The cell has changed at this vertex.
  virtual void ReactToCellChange(QORPolyOverlayCell*, int /*vertex*/) {}
};

}  // namespace PolyOverlay
