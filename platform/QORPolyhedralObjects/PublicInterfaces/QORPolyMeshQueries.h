#pragma once

#include "QORIPolyCurve.h"
#include "QORIPolyMesh.h"

class QORMathBox;
class QORMathTransformation;

/// Questions to one mesh.
namespace Poly {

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
