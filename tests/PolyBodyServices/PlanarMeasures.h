/*
 * Sums signed areas and bar lengths of planar polygons for the tests, by walking faces, loops and
 * bars with the iterators.
 */
#pragma once

#include <cmath>

#include "QORPolyBarIter2D.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyFaceLoopIter2D.h"
#include "QORPolyLoopBarIter2D.h"

namespace test {

inline double Area(const QORPolyFace2D* face) {
  double twice = 0;
  for (QORPolyFaceLoopIter2D loop(face); !loop.End(); ++loop)
    for (QORPolyLoopBarIter2D bar(*loop); !bar.End(); ++bar) {
      // A loop may run against a bar's own direction, so the end it leaves from counts as the
      // start. A loop that runs the other way round adds a negative area, which is how holes are
      // subtracted.
      const QORPolyVertex2D* const from = bar.GetVertex();
      const QORMathPoint2D& a = from->position;
      const QORMathPoint2D& b =
          (Poly::StartVertex(*bar) == from ? Poly::EndVertex(*bar) : Poly::StartVertex(*bar))->position;
      twice += a.x * b.y - a.y * b.x;
    }
  return twice / 2;
}

/// Of all faces that are no holes.
inline double Area(const QORPolyPolygon2D& polygon) {
  double area = 0;
  for (QORPolyFaceIter2D face(polygon, true); !face.End(); ++face) area += Area(*face);
  return area;
}

inline double Length(const QORPolyPolygon2D& polygon) {
  double length = 0;
  for (QORPolyBarIter2D bar(polygon); !bar.End(); ++bar)
    length += Poly::StartVertex(*bar)->position.DistanceTo(Poly::EndVertex(*bar)->position);
  return length;
}

}  // namespace test
