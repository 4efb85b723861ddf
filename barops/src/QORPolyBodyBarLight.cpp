/*
 * Translates a bar between the numberings it can be seen in: that of its own cell, that of an
 * adjacent face, and positions in space. A bar of an edge is numbered along the curve, and its
 * vertices in a face are found through the curve that the edge has there. S_FALSE means that the
 * bar has no such view, and the outputs are then left untouched.
 */
#include "QORPolyBodyBarLight.h"

#include "BarOpsBars.h"
#include "QORPolyCellQueries.h"

HRESULT QORPolyBodyBarLight::GetEdgeInformation(QORPolyEdge*& edge, int& firstVertex,
                                                int& secondVertex) const {
  if (!cell || !cell->CastToEdge()) return S_FALSE;
  edge = cell->CastToEdge();
  firstVertex = first;
  secondVertex = second;
  return S_OK;
}

HRESULT QORPolyBodyBarLight::GetFaceVertexIdentifier(const QORPolyFace& face, int& firstVertex,
                                                     int& secondVertex) const {
  if (cell == &face) {
    firstVertex = first;
    secondVertex = second;
    return S_OK;
  }
  QORIPolyCurve* const curve = cell ? Poly::GetCurve(cell->CastToEdge(), &face) : nullptr;
  if (!curve) return S_FALSE;
  // Only a curve that runs along surface vertices can name its points in the face; with another
  // kind there is nothing to translate.
  const auto* const line = QORIPolySurfaceVertexLine::Cast(curve);
  if (!line) return E_FAIL;
  firstVertex = line->GetSurfaceVertex(first);
  secondVertex = line->GetSurfaceVertex(second);
  return S_OK;
}

HRESULT QORPolyBodyBarLight::GetFirstCurveInformation(QORIPolyCurve*& curve) const {
  if (!cell || !cell->CastToEdge()) return S_FALSE;
  QORIPolyCurve* const found = Poly::GetCurve(cell->CastToEdge());
  if (!found) return E_FAIL;
  curve = found;
  return S_OK;
}

HRESULT QORPolyBodyBarLight::GetFirstFaceInformation(QORPolyFace*& face, int& firstVertex,
                                                     int& secondVertex) const {
  if (!cell) return E_FAIL;
  QORPolyFace* const found =
      cell->CastToFace() ? cell->CastToFace() : Poly::GetAdjacentFace(cell->CastToEdge());
  // S_FALSE passes SUCCEEDED although no vertices were written, so the test is against S_OK, and
  // callers here need to check for failure only.
  if (!found || GetFaceVertexIdentifier(*found, firstVertex, secondVertex) != S_OK) return E_FAIL;
  face = found;
  return S_OK;
}

double BarSquareLength(const QORPolyBodyBarLight& bar) {
  QORMathPoint first, second;
  // A bar whose ends cannot be read has length 0, just like one whose ends coincide.
  return BarOps::GetEnds(bar, first, second) ? first.SquareDistanceTo(second) : 0.0;
}
