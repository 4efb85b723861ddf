#pragma once

#include "QORMathBox.h"
#include "QORPolyBody.h"

class QORMathTransformation;

// Questions to a whole body. Those that test something answer 0 for yes, 1 for no and a negative code when
// the body cannot be read.

/// Adds all triangles, curves and points of the body to the box. E_FAIL when it has none.
QOR_EXPORT HRESULT QORPolyGetBoundingBox(const QORPolyBody& body, const QORMathTransformation* transformation,
                                         QORMathBox& box);
/// Largest distance between the facets and the true shape; 0 when unknown.
QOR_EXPORT double QORPolyGetSag(const QORPolyBody& body);

/// It is declared so, else: it has faces and is closed.
QOR_EXPORT HRESULT QORPolyIsSolidBody(const QORPolyBody& body);
/// It has faces and is no solid.
QOR_EXPORT HRESULT QORPolyIsSkinBody(const QORPolyBody& body);
/// It has edges and no faces.
QOR_EXPORT HRESULT QORPolyIsWireBody(const QORPolyBody& body);
/// It has vertices only.
QOR_EXPORT HRESULT QORPolyIsPointBody(const QORPolyBody& body);

namespace Poly {

QOR_EXPORT int GetNbFacets(const QORPolyBody& body);
/// Every face has a triangle mesh.
QOR_EXPORT bool WithTriMeshOnly(const QORPolyBody& body);
/// Declares the body solid.
QOR_EXPORT HRESULT SetSolidType(QORPolyBody& body);
/// Takes back that the body is a skin and no solid, so that its shape tells.
QOR_EXPORT void LetShapeTellSolid(QORPolyBody& body);

}  // namespace Poly
