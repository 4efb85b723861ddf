/*
 * Adds overlay points where a vertex of one operand touches a triangle. SetVertex chooses the
 * vertex and must come before TestTriangle, which builds a prototype point for each triangle it is
 * given and adds it unless the other side already has segments or patches there.
 */
#include "PolyOverlayVertexPointLocator.h"

#include "PolyExceptionHR.h"
#include "PolyOverlayTolerantPoints.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVertex.h"

namespace PolyOverlay {

void VertexPointLocator::SetVertex(QORPolyVertex* vertex, int operand) {
  _vertex = nullptr;
  if (operand > 1 || !_overlay.GetOperand(operand)) Poly::ThrowExceptionHR(E_FAIL);
  QORPolyOverlayVertex* const cell = _overlay.GetOperand(operand)->GetOrAddVertexCell(vertex);
  // A vertex whose tip already carries points is not kept, so later calls of TestTriangle return
  // at once.
  if (cell && !(cell->tip && cell->tip->points)) _vertex = cell;
}

void VertexPointLocator::TestTriangle(QORPolyOverlayFace* face, int triangle) {
  QORPolyOverlayPoint prototype;
  if (!_vertex ||
      !MakeVertexTrianglePoint(MergeSettings(_overlay.GetOptions()), face, triangle, _vertex, prototype))
    return;
  // Where the faces cross or overlap already, the vertex is dealt with there.
  const QORPolyOverlayElement* const support = prototype.GetSupport(1 - GetSideIndex(_vertex));
  if (!support->IsTip() && (support->segments || support->patches)) return;
  AddPoint(prototype);
}

void VertexPointLocator::AddPoint(const QORPolyOverlayPoint& prototype) {
  QORPolyOverlayPoint* point = nullptr;
  Poly::ThrowIfFailed(_overlay.AddPoint(prototype, point));
}

}  // namespace PolyOverlay
