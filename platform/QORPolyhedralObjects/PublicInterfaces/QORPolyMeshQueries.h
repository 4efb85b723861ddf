#pragma once

#include "QORIPolyCurve.h"
#include "QORIPolyMesh.h"

class QORMathBox;
class QORMathOBB;
class QORMathTransformation;

/// Questions to one mesh.
namespace Poly {

/// Smallest and largest number in use; both 0 for an empty mesh.
QOR_EXPORT HRESULT GetFacetRange(const QORIPolyMesh& mesh, int& smallest, int& largest);
QOR_EXPORT HRESULT GetVertexRange(const QORIPolyMesh& mesh, int& smallest, int& largest);

/// Adds the mesh's triangles, each corner moved, to the box.
QOR_EXPORT HRESULT AddToBox(const QORIPolyMesh& mesh, const QORMathTransformation* transformation,
                            QORMathBox& box);

/// The same for the vertices of a curve.
QOR_EXPORT HRESULT AddToBox(const QORIPolyCurve& curve, const QORMathTransformation* transformation,
                            QORMathBox& box);

/// The layer of doubles with that name; made when the surface has none.
QOR_EXPORT zul::SharedPtr<QORIPolySurfaceVertexDoublesLayer> AddNewLayer(QORIPolySurface& surface,
                                                                         const char* name);

/// Editable: a mesh of this library that is not frozen.
QOR_EXPORT bool IsEditable(const QORIPolySurface* surface);

}  // namespace Poly

/// A tight free box around the mesh's triangles; flat when they are.
QOR_EXPORT HRESULT QORPolyGetOBB(const QORIPolyMesh& mesh, QORMathOBB& box,
                                 const QORMathTransformation* transformation = nullptr);
