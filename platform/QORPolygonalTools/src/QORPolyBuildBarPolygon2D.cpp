/*
 * Sweeps a polygon in frozen mode with default options.
 */
#include "QORPolyBuildBarPolygon2D.h"

#include "PlaneSweep2D.h"

HRESULT QORPolyBuildBarPolygon2D::Run(QORPolyPolygon2D& polygon) {
  return SweepPlane(polygon, QORPolyPolygonOverlayOptions2D(), SweepMode2D::Frozen);
}
