#include "QORPolyBooleanOper2D.h"

#include "PlaneSweep2D.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonTools2D.h"

HRESULT QORPolyBooleanOper2D::Set(QORPolyPolygon2D& polygon, int operand,
                                  QORPolyPolygonSplitBarsObserver2D* observer) {
  if (operand != 0 && operand != 1) return E_INVALIDARG;
  _polygon = &polygon;
  _splitObserver = observer;
  return S_OK;
}

HRESULT QORPolyBooleanOper2D::AddVertex(int /*operand*/, const QORMathPoint2D& position,
                                        QORPolyVertex2D*& vertex) {
  vertex = nullptr;
  return _polygon ? _polygon->AddVertex(position, vertex) : E_FAIL;
}

HRESULT QORPolyBooleanOper2D::AddBar(int operand, QORPolyVertex2D* start, QORPolyVertex2D* end,
                                     QORPolyBar2D*& bar, int multiplicity) {
  bar = nullptr;
  if (!_polygon) return E_FAIL;
  if (operand != 0 && operand != 1) return E_INVALIDARG;
  if (_options.IsForceMergeDuplicatedNewBar() && start && end) {
    bar = QORPolyPolygonTools2D::GetBar(start, end);
    if (bar) return AddBar(operand, bar, bar->ends[0].vertex == start->index ? multiplicity : -multiplicity);
  }
  const HRESULT code = _polygon->AddBar(start, end, bar);
  if (bar) bar->multiplicity[operand] = multiplicity;
  return code;
}

HRESULT QORPolyBooleanOper2D::AddBar(int operand, QORPolyBar2D* bar, int multiplicity) {
  if (!bar || (operand != 0 && operand != 1)) return E_INVALIDARG;
  bar->multiplicity[operand] += multiplicity;
  return S_OK;
}

int QORPolyBooleanOper2D::GetMultiplicity(int operand, const QORPolyBar2D* bar) const {
  return bar->multiplicity[operand];
}

int QORPolyBooleanOper2D::GetWindingNumber(int operand, const QORPolyFace2D* face) const {
  return face->winding[operand];
}

HRESULT QORPolyBooleanOper2D::Run(int operation, QORPolyPolygonSplitBarsObserver2D*) {
  if (!_polygon) return E_FAIL;
  if (operation != Overlay) return E_NOTIMPL;
  return SweepPlane(*_polygon, _options);
}
