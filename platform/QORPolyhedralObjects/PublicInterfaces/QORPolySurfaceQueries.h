#pragma once

#include "QORIPolySurface.h"
#include "QORPolyMathSurface.h"

/// Questions to the analytic surface behind a face.

/// Null when there is none.
QOR_EXPORT zul::SharedPtr<QORPolyMathSurface> QORPolyGetMathSurface(const QORIPolySurface& surface);
/// The number that the surface's maker gave it; 1 when it has none.
QOR_EXPORT HRESULT QORPolyGetID(const QORIPolySurface& surface, unsigned& identifier);
