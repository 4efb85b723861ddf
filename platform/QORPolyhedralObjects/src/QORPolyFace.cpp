#include "QORPolyFace.h"

QORPolyFace::QORPolyFace(QORPolyBody* body, unsigned tag, QORIPolySurface* surface)
    : QORPolyCell(body, tag, 2),
      _surface(surface),
      _places(zul::SharedPtr<QORPolyFacePlaces>::Attach(new QORPolyFacePlaces(this))) {}

QORPolyFace::~QORPolyFace() { _places->_face = nullptr; }

HRESULT QORPolyFacePlaces::GetCell(int vertex, QORPolyCell*& cell, int& number) const {
  cell = nullptr;
  number = 0;
  if (!_face || vertex < 1) return E_FAIL;
  if (const auto found = _places.find(vertex); found != _places.end()) {
    cell = found->second.cell;
    number = found->second.number;
  } else {
    cell = _face;
    number = vertex;
  }
  return S_OK;
}
