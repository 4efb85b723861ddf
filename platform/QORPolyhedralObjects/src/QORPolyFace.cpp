#include "QORPolyFace.h"

#include "QORPolySurfaceVertex.h"
#include "QORPolyVertex.h"

QORPolyFace::QORPolyFace(QORPolyBody* body, unsigned tag, QORIPolySurface* surface)
    : QORPolyCell(body, tag, 2),
      _surface(surface),
      _places(zul::SharedPtr<QORPolyFacePlaces>::Attach(new QORPolyFacePlaces(this))) {}

QORPolyFace::~QORPolyFace() { _places->_face = nullptr; }

HRESULT QORPolyFacePlaces::GetCell(int vertex, QORPolyCell*& cell, int& number) const {
  cell = nullptr;
  number = 0;
  if (!_face || vertex < 1) return E_FAIL;
  const Place* const place = _places.Find(vertex);
  if (!place) {
    cell = _face;
    number = vertex;
    return S_OK;
  }
  cell = place->cell;
  number = place->row;
  if (QORPolyVertex* const corner = cell->CastToVertex())
    for (const auto& use : corner->GetPointUses()) {
      ++number;
      const auto* const point = QORPolySurfaceVertex::Cast(use.point.get());
      if (use.face == _face && point && point->GetSurfaceVertex() == vertex) break;
    }
  return S_OK;
}
