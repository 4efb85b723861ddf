#pragma once

#include "QORPolyBody.h"

/// Edits that change several cells and their geometry together.
namespace Poly {

/// Puts an editable copy under a face whose mesh is frozen; all numbers stay. 1 when the mesh is editable
/// already.
QOR_EXPORT HRESULT SubstituteWithEditableGeometry(QORPolyBody& body, QORPolyFace& face);

/// Joins the second face to the first, which gets its triangles, edges and vertices. The edges between them
/// go, and so do vertices that no edge needs any more. On success the second face is deleted and the pointer
/// null. Refused, with nothing changed, when no edge lies between these two faces alone or when they bound
/// different volumes.
QOR_EXPORT HRESULT MergeFaces(QORPolyBody& body, QORPolyFace& face, QORPolyFace*& merged);

}  // namespace Poly
