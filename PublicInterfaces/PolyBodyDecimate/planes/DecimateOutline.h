#pragma once

#include "QORExport.h"
#include "QORResult.h"

class QORPolyPolygon2D;

/// Simplifies the loops of the faces that are no holes. Going round each loop once, it drops vertices for as
/// long as one bar passes all of them within the tolerance. A loop keeps three vertices, and those where more
/// than two bars meet. Loops may come to cross, and the faces are gone: run an operator on the polygon
/// afterwards.
QOR_EXPORT HRESULT DecimateOutline(QORPolyPolygon2D& polygon, double tolerance);
