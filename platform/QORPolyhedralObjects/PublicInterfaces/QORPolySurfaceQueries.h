#pragma once

#include "QORIPolySurface.h"
#include "QORPolyMathSurface.h"

class QORMathTransformation;

/// Questions to the analytic surface behind a face.

/// Null when there is none.
QOR_EXPORT zul::SharedPtr<QORPolyMathSurface> QORPolyGetMathSurface(const QORIPolySurface& surface);
/// The image of an analytic surface. Null where that is of another kind, as of a sphere stretched one way.
QOR_EXPORT zul::SharedPtr<QORPolyMathSurface> QORPolyGetMovedMathSurface(
    const QORPolyMathSurface& surface, const QORMathTransformation& transformation);
/// The number that the surface's maker gave it; 1 when it has none.
QOR_EXPORT HRESULT QORPolyGetID(const QORIPolySurface& surface, unsigned& identifier);
