#pragma once

#include "QORExport.h"

class QORPolyVertex2D;
class QORPolyBar2D;
class QORPolyFace2D;

/// Questions about the neighbourhood of the elements of a polygon.
class QOR_EXPORT QORPolyPolygonTools2D {
 public:
  /// The bar between two vertices, in either direction, or null.
  static QORPolyBar2D* GetBar(const QORPolyVertex2D*, const QORPolyVertex2D*);
  /// The face on the left of the bar when it is walked from this vertex, or null.
  static QORPolyFace2D* GetFace(const QORPolyVertex2D*, const QORPolyBar2D*);
};
