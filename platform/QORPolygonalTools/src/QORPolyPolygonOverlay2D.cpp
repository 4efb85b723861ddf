/*
 * Runs the plane sweep over a polygon with the stored options.
 */
#include "QORPolyPolygonOverlay2D.h"

#include "PlaneSweep2D.h"

HRESULT QORPolyPolygonOverlay2D::Run(QORPolyPolygon2D& polygon) { return SweepPlane(polygon, _options); }
