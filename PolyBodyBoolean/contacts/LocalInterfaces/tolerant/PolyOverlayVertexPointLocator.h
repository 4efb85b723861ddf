#pragma once

#include "PolyOverlayKeySet.h"
#include "PolyOverlayRecords.h"

class QORPolyVertex;

namespace PolyOverlay {

/// Gives a vertex of one operand a point on each triangle of the other that lies within the tolerance and has
/// no contact yet. For each vertex call `SetVertex`, `TestTriangle` with the candidates, and `Reset`.
class VertexPointLocator {
 public:
  explicit VertexPointLocator(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  /// A vertex that has a point already gets no more. E_FAIL unless the operand is 0 or 1.
  HRESULT SetVertex(QORPolyVertex* vertex, int operand);
  /// S_FALSE when the vertex is too far away.
  HRESULT TestTriangle(QORPolyOverlayFace* face, int triangle);
  /// S_FALSE when the point has been entered for this vertex before.
  HRESULT AddPoint(const QORPolyOverlayPoint& prototype);
  HRESULT Reset();

 private:
  QORPolyBodyOverlay& _overlay;
  QORPolyOverlayVertex* _vertex = nullptr;
  KeySet<QORPolyOverlayPoint*> _points;  ///< those of the current vertex
};

}  // namespace PolyOverlay
