#include "QORPolyLine.h"

QORPolyLine* QORPolyLine::New() { return new QORPolyLine; }

HRESULT QORPolyLine::AppendVertex(const QORMathPoint& position) {
  if (!position.IsFinite()) return E_INVALIDARG;
  _positions.push_back(position);
  _rows->Append();
  return S_OK;
}
HRESULT QORPolyLine::GetVertexPosition(int vertex, QORMathPoint& position) const {
  if (!IsRow(vertex)) return E_FAIL;
  position = _positions[vertex - 1];
  return S_OK;
}
HRESULT QORPolyLine::SetVertexPosition(int vertex, const QORMathPoint& position) {
  if (!IsRow(vertex)) return E_FAIL;
  if (!position.IsFinite()) return E_INVALIDARG;
  _positions[vertex - 1] = position;
  return S_OK;
}
