#pragma once

#include <vector>

#include "QORPolyExactArithmetic.h"
#include "QORResult.h"

class QORPolyPolygon2D;
class QORPolyVertex2D;

/// Finds the convex hull of the vertices of a polygon, whether they have bars or not.
class QOR_EXPORT QORPolyConvexHullOper2D {
 public:
  explicit QORPolyConvexHullOper2D(const QORPolyExactArithmetic& arithmetic) : _arithmetic(arithmetic) {}

  /// The corners of the hull, counter-clockwise from the one of the smallest x, then y; vertices on its sides
  /// are none. Of several at one corner it is the first in the polygon. All vertices on one line give its two
  /// ends, all in one place a single corner. Edits nothing.
  HRESULT Run(const QORPolyPolygon2D&, std::vector<QORPolyVertex2D*>& corners) const;

 private:
  QORPolyExactArithmetic _arithmetic;
};
