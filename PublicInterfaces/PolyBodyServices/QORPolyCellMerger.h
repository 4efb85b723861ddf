#pragma once

#include "QORPolyBody.h"

/// Cleans up the cells of a body.
namespace Poly {

/// Makes one edge of the two that meet at a vertex, which goes. Where they run on straight, within 0.01
/// radians, its points on the faces go too, unless a triangle would turn over. 1, with nothing changed,
/// unless exactly two edges meet there, both between the same two faces.
QOR_EXPORT HRESULT MergeEdges(QORPolyBody& body, QORPolyVertex* vertex);

/// Makes one face of the two beside an edge. E_INVALIDARG unless there are exactly two, E_FAIL when they
/// bound different volumes; then nothing was changed. The face has a new mesh, which can be edited.
QOR_EXPORT HRESULT MergeFaces(QORPolyBody& body, QORPolyEdge* edge);

/// Also takes two faces without a common edge; 1 when there is no second face.
QOR_EXPORT HRESULT MergeFacesObsolete(QORPolyBody& body, QORPolyFace& face, QORPolyFace*& merged);

}  // namespace Poly
