#pragma once

#include "QORMathPoint.h"
#include "QORPolyPolygonLayer2D.h"
#include "QORPolyVertex2D.h"

/// Where the vertices of a polygon lie in space.
class QORPolyPolygonVertex3DPositionLayer : public QORPolyPolygonLayer2D<QORPolyVertex2D, QORMathPoint> {};
