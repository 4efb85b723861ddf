#pragma once

#include "QORPolyElementIter2D.h"

/// The vertices of a polygon by number.
using QORPolyVertexIter2D =
    QORPolyElementIter2D<&QORPolyPolygon2D::GetVertex, &QORPolyPolygon2D::GetMaxVertexIndex>;
