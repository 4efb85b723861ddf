#pragma once

#include "PolyOverlayForward.h"
#include "PolyOverlayWalk.h"

namespace PolyOverlay {

/// A vertex as one face numbers it.
struct FaceVertex {
  QORPolyOverlayFace* face;
  int vertex;
  bool operator==(const FaceVertex&) const = default;
};

/// The face cells around a vertex of a cell, each with the number that the vertex has there. A face that has
/// the vertex under two numbers, as along a seam, comes once for each.
class TipFaceCellIterator : public Walk<FaceVertex, 8> {
 public:
  explicit TipFaceCellIterator(const QORPolyOverlayTip* tip);
  /// The cell is taken as it is: a face gives only itself, also for a vertex on its border.
  TipFaceCellIterator(QORPolyOverlayCell* cell, int vertex);

  QORPolyOverlayFace* GetFaceCell() const { return Get().face; }
  int GetVertexIndex() const { return Get().vertex; }
};

}  // namespace PolyOverlay
