#pragma once

#include "CheckedEditorTypes.h"
#include "QORMathPlane.h"

/// Two ways to find a plane in which a hole can be triangulated.
namespace Poly::CheckedEditor {

/// Of the three middle planes of the points' oriented box, moved to their centre, gives the one nearest to
/// them.
HRESULT FitPlaneThroughPoints(const Editor& editor, const std::vector<Point>& points, QORMathPlane& plane);

/// Gives the plane through the centre of the triangles that faces the mean of their directions. Triangles
/// that face nearly the same way count as one direction, so that a finely cut side weighs no more than a
/// coarse one.
HRESULT FitPlaneFromTriangles(const Editor& editor, const std::vector<Triangle>& triangles,
                              QORMathPlane& plane);

}  // namespace Poly::CheckedEditor
