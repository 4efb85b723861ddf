#pragma once

#include "PolyOverlayRecords.h"

class QORPolyVertex;

namespace PolyOverlay {

/// Gives a vertex of one operand a point on each triangle of the other that lies within the tolerance and has
/// no contact yet. For each vertex call `SetVertex` and then `TestTriangle` with the candidates. All throw
/// `ExceptionHR`.
class VertexPointLocator {
 public:
  explicit VertexPointLocator(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  /// A vertex that has a point already gets no more. The operand is 0 or 1.
  void SetVertex(QORPolyVertex* vertex, int operand);
  void TestTriangle(QORPolyOverlayFace* face, int triangle);
  void AddPoint(const QORPolyOverlayPoint& prototype);
  void Reset() { _vertex = nullptr; }

 private:
  QORPolyBodyOverlay& _overlay;
  QORPolyOverlayVertex* _vertex = nullptr;
};

}  // namespace PolyOverlay
