#include "PolyOverlayVertexPointLocator.h"

#include "PolyOverlayTolerantPoints.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVertex.h"

namespace PolyOverlay {

HRESULT VertexPointLocator::SetVertex(QORPolyVertex* vertex, int operand) {
  _vertex = nullptr;
  if (operand > 1 || !_overlay.GetOperand(operand)) return E_FAIL;
  QORPolyOverlayVertex* const cell = _overlay.GetOperand(operand)->GetOrAddVertexCell(vertex);
  if (cell && !(cell->tip && cell->tip->points)) _vertex = cell;
  return S_OK;
}

HRESULT VertexPointLocator::TestTriangle(QORPolyOverlayFace* face, int triangle) {
  if (!_vertex) return S_OK;
  QORPolyOverlayPoint prototype;
  const HRESULT code =
      MakeVertexTrianglePoint(MergeSettings(_overlay.GetOptions()), face, triangle, _vertex, prototype);
  if (code != S_OK) return code;
  // Where the faces cross or overlap already, the vertex is dealt with there.
  const QORPolyOverlayElement* const support = prototype.GetSupport(1 - GetSideIndex(_vertex));
  if (!support->IsTip() && (support->segments || support->patches)) return S_OK;
  return FAILED(AddPoint(prototype)) ? E_FAIL : S_OK;
}

HRESULT VertexPointLocator::AddPoint(const QORPolyOverlayPoint& prototype) {
  QORPolyOverlayPoint* point = nullptr;
  const HRESULT code = _overlay.AddPoint(prototype, point);
  return point ? _points.Insert(point) : code;
}

HRESULT VertexPointLocator::Reset() {
  _points.RemoveAll();
  _vertex = nullptr;
  return S_OK;
}

}  // namespace PolyOverlay
