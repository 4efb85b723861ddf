#pragma once

#include "QORIPolyCurve.h"
#include "QORIPolyMesh.h"

/// Questions to one mesh.
namespace Poly {

/// The layer of doubles with that name; made when the surface has none.
QOR_EXPORT zul::SharedPtr<QORIPolySurfaceVertexDoublesLayer> AddNewLayer(QORIPolySurface& surface,
                                                                         const char* name);

/// Editable: a mesh of this library that is not frozen.
QOR_EXPORT bool IsEditable(const QORIPolySurface* surface);

}  // namespace Poly
