/*
 * Ties a cell to its operand and supplies the answers that apply where a derived cell has none of
 * its own. The dimension taken from the cell at construction decides which downcast succeeds. By
 * default, index lookups give 0, record lookups give null, and requests to attach or detach a
 * single record give S_FALSE.
 */
#include "QORPolyOverlayCell.h"

#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayElement.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVertex.h"
#include "QORPolyOverlayVolume.h"

QORPolyOverlayCell::QORPolyOverlayCell(QORPolyOverlayOperand* operand_, QORPolyCell* cell_,
                                       QORPolyCell* origin_, unsigned id_)
    : operand(operand_), cell(cell_), origin(origin_), id(id_), flags(0), _dimension(cell_->GetDimension()) {
  // Copied at construction because the edge constructor reads it from its own flags to become
  // Editable, and the face constructor to mark itself modified.
  if (operand->flags & QORPolyOverlayOperand::HasEditableBody) flags |= HasEditableBody;
}

QORPolyBodyOverlay& QORPolyOverlayCell::GetOverlay() const { return *operand->overlay; }

// Both levels are marked, so a change can be noticed from the operand without visiting its cells.
void QORPolyOverlayCell::SetModified() {
  flags |= Modified;
  operand->flags |= QORPolyOverlayOperand::Modified;
}

// Translates the element's own cell and index into this cell's numbering. A null or implicit
// element gives 0, which stands for no vertex.
int QORPolyOverlayCell::GetVertexIndexOfElement(const QORPolyOverlayElement* tip) const {
  return tip && !tip->IsImplicit() ? GetVertexIndex(tip->cell, tip->index) : 0;
}

// Each end is looked up on its own here; an edge refines the pair afterwards, where one vertex
// cell stands at both ends of its curve.
void QORPolyOverlayCell::GetVertexIndicesOfEnds(const QORPolyOverlayElement* first,
                                                const QORPolyOverlayElement* second, int& a, int& b) const {
  a = GetVertexIndexOfElement(first);
  b = GetVertexIndexOfElement(second);
}

QORPolyOverlayVolume* QORPolyOverlayCell::AsVolume() {
  return _dimension == 3 ? static_cast<QORPolyOverlayVolume*>(this) : nullptr;
}
QORPolyOverlayFace* QORPolyOverlayCell::AsFace() {
  return _dimension == 2 ? static_cast<QORPolyOverlayFace*>(this) : nullptr;
}
QORPolyOverlayEdge* QORPolyOverlayCell::AsEdge() {
  return _dimension == 1 ? static_cast<QORPolyOverlayEdge*>(this) : nullptr;
}
QORPolyOverlayVertex* QORPolyOverlayCell::AsVertex() {
  return _dimension == 0 ? static_cast<QORPolyOverlayVertex*>(this) : nullptr;
}

// ---- what a cell without vertices and bars answers ----

QORPolyOverlayCell* QORPolyOverlayCell::GetOwnerOfVertex(int& vertex) const {
  // The index becomes 0, the same number an edge hands out when it passes an end to its vertex
  // cell.
  vertex = 0;
  return const_cast<QORPolyOverlayCell*>(this);
}
QORPolyOverlayCell* QORPolyOverlayCell::GetOwnerOfBar(int&, int&) const {
  return const_cast<QORPolyOverlayCell*>(this);
}
int QORPolyOverlayCell::GetVertexIndex(const QORPolyOverlayCell*, int) const { return 0; }
int QORPolyOverlayCell::GetBarIndex(int, int) const { return 0; }
int QORPolyOverlayCell::GetOrAddBarIndex(int, int) { return 0; }
HRESULT QORPolyOverlayCell::GetBarVertices(int, int&, int&) const { return E_FAIL; }
HRESULT QORPolyOverlayCell::GetVertexPosition(int, QORMathPoint&) const { return E_FAIL; }
QORPolyOverlayTip* QORPolyOverlayCell::GetTip(int) const { return nullptr; }
QORPolyOverlayBar* QORPolyOverlayCell::GetBar(int) const { return nullptr; }
QORPolyOverlayTip* QORPolyOverlayCell::GetOrAddTip(int) { return nullptr; }
QORPolyOverlayBar* QORPolyOverlayCell::GetOrAddBar(int) { return nullptr; }
HRESULT QORPolyOverlayCell::AttachTip(QORPolyOverlayTip*) { return S_FALSE; }
HRESULT QORPolyOverlayCell::DetachTip(QORPolyOverlayTip*) { return S_FALSE; }
HRESULT QORPolyOverlayCell::AttachBar(QORPolyOverlayBar*) { return S_FALSE; }
HRESULT QORPolyOverlayCell::DetachBar(QORPolyOverlayBar*) { return S_FALSE; }
HRESULT QORPolyOverlayCell::DetachAll() { return E_FAIL; }
