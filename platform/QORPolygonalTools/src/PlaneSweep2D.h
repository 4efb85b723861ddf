#pragma once

#include "QORPolyPolygonOverlayOptions2D.h"
#include "QORResult.h"

class QORPolyPolygon2D;

/// Makes a graph plane and finds its faces, in one sweep from left to right.
///
/// Equal vertices and equal bars merge, bars are split where they cross or where a vertex lies on them. Face
/// 1 is the unbounded one. With `isFrozen` nothing may be edited: 1 when the graph is not plane.
HRESULT SweepPlane(QORPolyPolygon2D&, const QORPolyPolygonOverlayOptions2D&, bool isFrozen = false);
