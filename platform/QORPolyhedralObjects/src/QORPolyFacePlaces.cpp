/*
 * Tells to which cell of a body each vertex of a face's mesh belongs. Only vertices with an entry
 * belong to some other cell; the rest fall to the face itself under their own number. The table
 * joins the layers of the surface with its first entry and leaves them in `Clear`.
 */
#include "QORPolyFacePlaces.h"

#include "QORPolyFace.h"
#include "QORPolyMeshQueries.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolyVertex.h"

HRESULT QORPolyFacePlaces::GetCell(int vertex, QORPolyCell*& cell, int& number) const {
  cell = nullptr;
  number = 0;
  // `_face` is null once the face has been destroyed.
  if (!_face || vertex < 1) return E_FAIL;
  const Place* const place = _places.Find(vertex);
  if (!place) {
    cell = _face;
    number = vertex;
    return S_OK;
  }
  cell = place->cell;
  number = place->row;
  // A corner can be used several times, so its number counts uses up to the one at this vertex:
  // from row 0, a match at the second use gives 2.
  if (QORPolyVertex* const corner = cell->CastToVertex())
    for (const auto& use : corner->GetPointUses()) {
      ++number;
      if (use.face != _face) continue;
      const auto* const point = QORPolySurfaceVertex::Cast(use.point.get());
      if (point && point->GetSurfaceVertex() == vertex) break;
    }
  return S_OK;
}

QORPolyCell* QORPolyFacePlaces::Find(int vertex) const {
  const Place* const place = _places.Find(vertex);
  return place ? place->cell : nullptr;
}

void QORPolyFacePlaces::Set(int vertex, QORPolyCell* cell, int row) {
  // This has to be asked before the entry is stored, as the table is not empty afterwards.
  if (IsEmpty() && Poly::IsEditable(_face->GetSurface())) _face->GetSurface()->AddLayer(this);
  _places.Update(vertex, {cell, row});
}

void QORPolyFacePlaces::Clear() {
  _places.RemoveAll();
  _face->GetSurface()->RemoveLayer(this);
}
