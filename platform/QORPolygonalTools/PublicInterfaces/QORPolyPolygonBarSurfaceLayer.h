#pragma once

#include "QORPolyBar2D.h"
#include "QORPolyPolygonLayer2D.h"

class QORIPolySurface;

/// From which surface each bar of a polygon comes.
class QORPolyPolygonBarSurfaceLayer : public QORPolyPolygonLayer2D<QORPolyBar2D, const QORIPolySurface*> {};
