#pragma once

#include <array>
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
  /// Gives the corners of a face counter-clockwise. False unless the face is a triangle with nothing in it.
  static bool GetTriangularFace(const QORPolyFace2D*, std::array<QORPolyVertex2D*, 3>& corners);
};
