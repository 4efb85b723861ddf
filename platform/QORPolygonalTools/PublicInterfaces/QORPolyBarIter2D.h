#pragma once

#include "QORPolyElementIter2D.h"

/// The bars of a polygon by number.
using QORPolyBarIter2D = QORPolyElementIter2D<&QORPolyPolygon2D::GetBar, &QORPolyPolygon2D::GetMaxBarIndex>;
