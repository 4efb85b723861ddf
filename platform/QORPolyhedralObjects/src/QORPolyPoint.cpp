/*
 * Keeps a position of its own; SetPosition refuses one with an infinite or NaN coordinate, and the
 * old one stays.
 */
#include "QORPolyPoint.h"

QORPolyPoint* QORPolyPoint::New(const QORMathPoint& position) {
  auto* const point = new QORPolyPoint;
  point->_position = position;
  return point;
}
HRESULT QORPolyPoint::GetPosition(QORMathPoint& position) const {
  position = _position;
  return S_OK;
}
HRESULT QORPolyPoint::SetPosition(const QORMathPoint& position) {
  if (!position.IsFinite()) return E_INVALIDARG;
  _position = position;
  return S_OK;
}
